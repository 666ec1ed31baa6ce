/*
 * Gives an input an accessible interface of its own that reports name, role and state but not the
 * typed text. One property on the input both carries the name and marks it, and the factory
 * answers only for objects that have it. The factory is installed when a SecretText begins, the
 * mark is set when it is complete.
 */
#include "ui/secret_field_access.h"

#include <QAccessibleObject>
#include <QQuickWindow>

// Marks the input, too.
static constexpr char nameProperty[] = "nameForScreenReaders";

class SecretFieldAccess : public QAccessibleObject
{
public:
    using QAccessibleObject::QAccessibleObject;

    // Items without a telling role are passed over, so the nearest one above that has such a role
    // counts as the parent. If there is none, the window does.
    QAccessibleInterface *parent() const override
    {
        for (QQuickItem *above = item()->parentItem(); above; above = above->parentItem()) {
            QAccessibleInterface *known = QAccessible::queryAccessibleInterface(above);
            if (known && known->role() != QAccessible::NoRole
                && known->role() != QAccessible::Client)
                return known;
        }
        return QAccessible::queryAccessibleInterface(item()->window());
    }
    QAccessibleInterface *child(int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface *) const override { return -1; }

    // Any kind but the name gets an empty string, a request for the value included.
    QString text(QAccessible::Text kind) const override
    {
        // The attached texts of Qt Quick are out of reach from here.
        return kind == QAccessible::Name ? item()->property(nameProperty).toString() : QString();
    }
    QAccessible::Role role() const override { return QAccessible::EditableText; }
    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.editable = true;
        state.focusable = true;
        state.focused = item()->hasActiveFocus();
        state.invisible = !item()->isVisible();
        state.disabled = !item()->isEnabled();
        return state;
    }
    QRect rect() const override
    {
        const QPointF corner = item()->mapToGlobal({0, 0});
        return {corner.toPoint(), item()->size().toSize()};
    }

private:
    // The cast is unchecked. It holds because the factory takes marked objects only and the mark
    // is put on a QQuickItem; setting that property on another kind of object would break this.
    QQuickItem *item() const { return static_cast<QQuickItem *>(object()); }
};

static QAccessibleInterface *describeSecretField(const QString &, QObject *object)
{
    return object && object->property(nameProperty).isValid() ? new SecretFieldAccess(object)
                                                              : nullptr;
}

void SecretText::classBegin()
{
    // A static is initialized once, so the factory is not installed again for each further field.
    static const bool isInstalled = (QAccessible::installFactory(describeSecretField), true);
    Q_UNUSED(isInstalled)
}

void SecretText::componentComplete()
{
    // The mark has to be there before the known interface is deleted: the next query then asks the
    // factory, which recognizes the input.
    m_input->setProperty(nameProperty, m_name);
    // Screen readers may have heard of the field while it was being made.
    if (QAccessibleInterface *known = QAccessible::queryAccessibleInterface(m_input))
        QAccessible::deleteAccessibleInterface(QAccessible::uniqueId(known));
}

void SecretText::setName(const QString &name)
{
    // Kept here in any case, because componentComplete copies it to the input. Only later changes
    // are written to the input directly.
    m_name = name;
    // Before that, the input may still be another one.
    if (m_input && m_input->property(nameProperty).isValid())
        m_input->setProperty(nameProperty, name);
}
