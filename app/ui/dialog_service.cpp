/*
 * Shows QML dialogs over the host's window and turns their answers into awaitable values. ask(),
 * tell(), confirm() and mayDiscard() build a question that ends in open(), which creates the view,
 * waits for its answer and deletes it. The second half watches the popups in the window's overlay:
 * keepFocusOnTop() sends focus that lands beneath a modal popup back to it and remembers the item,
 * and giveFocusBeneath() hands the focus over when coverChanged() finds the way free.
 */
#include "ui/dialog_service.h"

#include "flow/flow.h"
#include "ui/module_file.h"

#include <QQmlEngine>
#include <QQuickWindow>

using namespace Qt::StringLiterals;

DialogService::DialogService(QObject *parent)
    : QObject(parent)
{
    // Something that closed may have been what the waiting item was held back by.
    connect(this, &DialogService::coverChanged, this, &DialogService::giveFocusBeneath);
}

static QString roleName(DialogAction::Role role)
{
    switch (role) {
    case DialogAction::Dismiss:
        return u"dismiss"_s;
    case DialogAction::Main:
        return u"main"_s;
    case DialogAction::Destructive:
        return u"destructive"_s;
    // Leaves the switch, so that a value outside the enum also gets a role.
    case DialogAction::Plain:
        break;
    }
    return u"plain"_s;
}

QCoro::Task<QVariant> DialogService::ask(DialogQuestion question, CancelToken closeWhen)
{
    QVariantList actions;
    for (const DialogAction &action : question.actions)
        actions.append(QVariantMap{{u"text"_s, action.text},
                                   {u"value"_s, action.value},
                                   {u"role"_s, roleName(action.role)}});
    return open(moduleFile(u"Ui", u"ConfirmDialog"),
                {{u"title"_s, question.title}, {u"text"_s, question.text}, {u"actions"_s, actions}},
                std::move(closeWhen));
}

QCoro::Task<void> DialogService::tell(QString title, QString text)
{
    const DialogQuestion message{
        .title = title, .text = text, .actions = {{u"OK"_s, true, DialogAction::Main}}};
    co_await ask(message);
}

static QCoro::Task<bool> isYes(QCoro::Task<QVariant> answer)
{
    const QVariant value = co_await std::move(answer);
    // The type is checked because toBool() alone would also turn a text such as "abc" into true.
    // Cancel carries an invalid value and so gives false.
    co_return value.typeId() == QMetaType::Bool &&value.toBool();
}

QCoro::Task<bool> DialogService::confirm(QString title, QString text, QString confirmText,
                                         DialogAction::Role role)
{
    return isYes(ask({.title = std::move(title),
                      .text = std::move(text),
                      .actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                                  {std::move(confirmText), true, role}}}));
}

QCoro::Task<bool> DialogService::mayDiscard(QString formTitle, CancelToken closeWhen)
{
    // A form without a title gets a sentence that names none.
    const QString text = formTitle.isEmpty()
        ? u"What you entered is not saved."_s
        : u"What you entered in “%1” is not saved."_s.arg(formTitle);
    return isYes(ask({.title = u"Discard Changes?"_s,
                      .text = text,
                      .actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                                  {u"Discard"_s, true, DialogAction::Destructive}}},
                     std::move(closeWhen)));
}

QCoro::Task<QVariant> DialogService::open(QUrl file, QVariantMap properties, CancelToken closeWhen)
{
    // A token cancelled beforehand opens nothing, and the caller gets the invalid value.
    if (!hasWindow() || closeWhen.isCancelled())
        co_return QVariant();
    // The view can be destroyed during the wait below, hence the guarded pointer.
    const QPointer<QmlView> dialog(
        QmlView::create(m_host, file, std::move(properties), SIGNAL(answered(QVariant))));
    if (!dialog)
        co_return QVariant();
    // However the popup comes to close, nobody may wait for ever.
    connect(dialog->object(), SIGNAL(closed()), dialog, SLOT(dismiss()));
    // Queued, so that dismiss() runs from the event loop and not inside the call that cancels. The
    // watch is a local and lasts until this coroutine ends.
    const auto watch = closeWhen.onCancel(
        [dialog] { QMetaObject::invokeMethod(dialog, &QmlView::dismiss, Qt::QueuedConnection); });
    QMetaObject::invokeMethod(dialog->object(), "open");
    Q_EMIT opened();

    const QVariant answer = co_await dialog->answer().wait();
    if (dialog && dialog->object())
        QMetaObject::invokeMethod(dialog->object(), "close");
    // Deleted before the answer is handed on, so the caller continues without the view. If it is
    // gone already, the pointer is null and this does nothing.
    delete dialog;
    co_return answer;
}

bool DialogService::isCovered()
{
    return hasPopupWith("focus"); // a tool tip is there too, but takes none
}

bool DialogService::isDimmed()
{
    return hasPopupWith("dim");
}

bool DialogService::hasPopupWith(const char *property)
{
    const QQuickItem *popups = overlay();
    // The item in the overlay is only the visible part; its QObject parent is the popup with the
    // properties. One that the popup lacks reads as false.
    return popups && std::ranges::any_of(popups->childItems(), [property](const QQuickItem *item) {
               return item->isVisible() && item->parent()
                   && item->parent()->property(property).toBool();
           });
}

QQuickItem *DialogService::overlay()
{
    QQuickItem *popups = hasWindow() ? overlayOf(*m_host->window()) : nullptr;
    // Made on each call because there is no overlay without a window; the unique connection keeps
    // repeats from adding up. Queued, the signal comes after the change is complete.
    if (popups)
        connect(popups, &QQuickItem::visibleChildrenChanged, this, &DialogService::coverChanged,
                Qt::ConnectionType(Qt::QueuedConnection | Qt::UniqueConnection));
    return popups;
}

static bool letsNobodyPast(const QQuickItem *popup)
{
    const QObject *type = popup ? popup->parent() : nullptr;
    // A popup that is closing is no longer opened, so it stops holding the focus although it may
    // still be visible.
    return type && type->property("opened").toBool() && type->property("modal").toBool();
}

void DialogService::keepFocusOnTop()
{
    const QQuickItem *popups = overlay();
    QQuickItem *const focused = popups ? m_host->window()->activeFocusItem() : nullptr;
    if (!focused)
        return;
    if (popups->isAncestorOf(focused)) {
        m_top = focused;
        // Climbs to the direct child of the overlay: from a button in a column to the column, then
        // to the popup's item. It ends there because the overlay is an ancestor.
        while (m_top->parentItem() != popups)
            m_top = m_top->parentItem();
        m_topHadRing = focused->property("visualFocus").toBool();
    } else if (letsNobodyPast(m_top) && m_host->isAncestorOf(focused)) {
        // A later item replaces an earlier one, so the last to ask gets the focus.
        m_wantsFocus = focused;
        // The tab reason brings back the focus ring if the popup's control had one.
        m_top->forceActiveFocus(m_topHadRing ? Qt::TabFocusReason : Qt::PopupFocusReason);
    }
}

void DialogService::giveFocusBeneath()
{
    if (!m_wantsFocus || letsNobodyPast(m_top))
        return;
    // Cleared before the focus moves, since that can lead back into keepFocusOnTop().
    QQuickItem *const item = std::exchange(m_wantsFocus, nullptr);
    // An item hidden in the meantime loses its claim.
    if (item->isVisible())
        item->forceActiveFocus(Qt::OtherFocusReason);
}

void DialogService::show(const QUrl &file, const QVariantMap &properties, const QJSValue &answered)
{
    startFlow("Showing a dialog failed", handOn(open(file, properties), m_host, answered));
}
