/*
 * Silences Qt Quick items for screen readers, except for one item, what lies inside it and what
 * lies above it. The factory gives a silenced item an interface without children, text or role.
 * begin() first discards interfaces that Qt already holds, then installs the factory; end()
 * removes it and discards the silent ones, so that the next query builds ordinary interfaces
 * again. The two share the speaking item and the list of silenced objects.
 */
#include "shell/lock/silenced_items.h"

#include <QAccessible>
#include <QAccessibleObject>
#include <QPointer>
#include <QQuickItem>
#include <QQuickWindow>

// An item that has nothing to say.
class SilentItem : public QAccessibleObject
{
public:
    using QAccessibleObject::QAccessibleObject;

    QAccessibleInterface *parent() const override
    {
        return QAccessible::queryAccessibleInterface(static_cast<QQuickItem *>(object())->window());
    }
    QAccessibleInterface *child(int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface *) const override { return -1; }
    QString text(QAccessible::Text) const override { return {}; }
    QAccessible::Role role() const override { return QAccessible::NoRole; }
    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.invisible = true;
        return state;
    }
};

// Qt asks a plain function, so this cannot hang on an object.
static QPointer<QQuickItem> speakingItem;
static QList<QPointer<QObject>> silentObjects;

static bool isSilenced(const QQuickItem *item)
{
    // Ancestors are left alone because a screen reader reaches the speaking item through them. The
    // pointer is not checked here, so it has to be set before the call.
    return item != speakingItem && !speakingItem->isAncestorOf(item)
        && !item->isAncestorOf(speakingItem);
}

static QAccessibleInterface *silenceItems(const QString &, QObject *object)
{
    auto *item = qobject_cast<QQuickItem *>(object);
    if (!item || !speakingItem || !isSilenced(item))
        return nullptr;
    silentObjects.append(object);
    return new SilentItem(object);
}

static void forget(QObject *object)
{
    if (QAccessibleInterface *known = QAccessible::queryAccessibleInterface(object))
        QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(known));
}

static void forgetBelow(QQuickItem *item)
{
    if (isSilenced(item))
        forget(item);
    for (QQuickItem *child : item->childItems())
        forgetBelow(child);
}

void SilencedItems::begin(QQuickWindow &window, QQuickItem &speaking)
{
    if (!QAccessible::isActive())
        return;
    // This has to come before forgetBelow(), where isSilenced() follows the pointer.
    speakingItem = &speaking;
    // What screen readers know already would go on speaking.
    forgetBelow(window.contentItem());
    QAccessible::installFactory(silenceItems);
}

void SilencedItems::end()
{
    QAccessible::removeFactory(silenceItems);
    speakingItem = nullptr;
    // Objects that died meanwhile have left a null pointer. The exchange empties the list for the
    // next begin().
    for (const QPointer<QObject> &object : std::exchange(silentObjects, {})) {
        if (object)
            forget(object);
    }
}
