/*
 * Creates a QML object under a host item, turns its closing signal into an answer that can be
 * awaited, and returns the focus at the end. The host is the parent of both the object and its
 * wrapper. The signal, the object's destruction and the wrapper's destructor each give the answer,
 * so an end without a signal reaches the waiter too.
 */
#include "ui/qml_view.h"

#include "ui/second_click.h"

#include <QJSValue>
#include <QLoggingCategory>
#include <QQmlComponent>
#include <QQmlEngine>
#include <QQuickWindow>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(viewLog, "korvel.view")

QmlView *QmlView::create(QQuickItem *host, const QUrl &file, QVariantMap properties,
                         const char *answerSignal)
{
    QQmlComponent component(qmlEngine(host), file);
    if (component.isError()) { // creating it would drop the reasons
        qCWarning(viewLog, "%ls", qUtf16Printable(component.errorString()));
        return nullptr;
    }
    // As an initial property it is set before creation completes, so the object's completion
    // handlers already find their parent.
    properties.insert(u"parent"_s, QVariant::fromValue(host));
    // Some views take the focus as soon as they are made.
    QQuickItem *const focusBefore = focusedItemIn(host->window()->contentItem());
    const bool hadRing = focusBefore && focusBefore->property("visualFocus").toBool();
    QObject *object = component.createWithInitialProperties(properties, qmlContext(host));
    if (!object) {
        qCWarning(viewLog, "%ls", qUtf16Printable(component.errorString()));
        return nullptr;
    }
    // The QML engine must not collect the object: the host owns it as its parent, and the view's
    // destructor deletes it.
    QQmlEngine::setObjectOwnership(object, QQmlEngine::CppOwnership);
    object->setParent(host);

    auto *view = new QmlView(host);
    view->m_object = object;
    view->m_focusBefore = focusBefore;
    view->m_hadRing = hadRing;
    SecondClick::dropFrom(*host->window());
    connect(object, answerSignal, view, SLOT(take(QVariant)));
    connect(object, &QObject::destroyed, view, &QmlView::dismiss);
    return view;
}

QmlView::~QmlView()
{
    m_answer.give({});
    // Deferred, since this destructor may be reached from a handler of the object's own signal.
    if (m_object)
        m_object->deleteLater();
    // The tab reason makes a control show its focus ring again; the popup reason gives it the
    // focus without one.
    if (m_focusBefore && m_focusBefore->isVisible())
        m_focusBefore->forceActiveFocus(m_hadRing ? Qt::TabFocusReason : Qt::PopupFocusReason);
}

void QmlView::take(const QVariant &value)
{
    if (const auto *host = qobject_cast<QQuickItem *>(parent()); host && host->window())
        SecondClick::dropFrom(*host->window());
    // A value from QML may arrive wrapped as a script value. Unwrapped, a script object becomes a
    // map that C++ can read.
    const bool fromScript = value.metaType() == QMetaType::fromType<QJSValue>();
    m_answer.give(fromScript ? value.value<QJSValue>().toVariant() : value);
    // A page stays for a moment: a key that was pressed twice would save the same once more.
    if (auto *page = qobject_cast<QQuickItem *>(m_object))
        page->setEnabled(false);
}

// Each focus scope remembers a focused item of its own, so this walks down through nested scopes
// until one has none. A scope without focus inside gives itself, and null gives null.
QQuickItem *focusedItemIn(QQuickItem *scope)
{
    QQuickItem *item = scope;
    while (QQuickItem *inner = item ? item->scopedFocusItem() : nullptr)
        item = inner;
    return item;
}

QQuickItem *overlayOf(const QQuickWindow &window)
{
    for (QQuickItem *item : window.contentItem()->childItems()) {
        if (item->inherits("QQuickOverlay"))
            return item;
    }
    return nullptr;
}

QCoro::Task<void> handOn(QCoro::Task<QVariant> answer, QPointer<QQuickItem> host, QJSValue function)
{
    const QVariant value = co_await std::move(answer);
    // The host may have gone during the wait, and the engine that converts the value is found
    // through it.
    if (!host || !function.isCallable())
        co_return;
    const QJSValueList arguments{qmlEngine(host)->toScriptValue(value)};
    const QJSValue result = function.call(arguments);
    if (result.isError())
        qCWarning(viewLog, "%ls", qUtf16Printable(result.toString()));
}
