#pragma once

#include "flow/cancel_token.h"
#include "ui/engine_objects.h"
#include "ui/qml_view.h"
#include "ui/second_click.h"

#include <QCoroTask>
#include <QJSValue>
#include <QPointer>
#include <QQuickItem>
#include <QQuickWindow>
#include <QUrl>
#include <QVariantMap>
#include <QtQml/qqmlregistration.h>

struct DialogAction
{
    enum Role { Dismiss, Plain, Main, Destructive };

    QString text;
    QVariant value;
    Role role = Plain;
};

struct DialogQuestion
{
    QString title;
    QString text;
    QList<DialogAction> actions;
};

// Opens dialogs over the whole window and lets a flow await the answer. No answer (the dialog was
// dismissed, or there is no window) is an invalid value and never means yes.
class DialogService : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    explicit DialogService(QObject *parent);
    static DialogService *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<DialogService>(engine);
    }

    // The value of the pressed action. The token closes it from outside.
    QCoro::Task<QVariant> ask(DialogQuestion question, CancelToken closeWhen);
    QCoro::Task<QVariant> ask(DialogQuestion question)
    {
        return ask(std::move(question), CancelToken());
    }
    // An English message, until the user has read it.
    QCoro::Task<void> tell(QString title, QString text);
    // An English question with "Cancel" and one confirming action: true only when that one was
    // pressed.
    QCoro::Task<bool> confirm(QString title, QString text, QString confirmText,
                              DialogAction::Role role = DialogAction::Main);
    // Asks before entries that are not saved go away, and names their form: another one may be on
    // the screen. The token closes the question, which then is no yes.
    QCoro::Task<bool> mayDiscard(QString formTitle, CancelToken closeWhen);
    // A dialog of a room: a QML file whose root is a ConfirmDialog.
    QCoro::Task<QVariant> open(QUrl file, QVariantMap properties, CancelToken closeWhen);
    QCoro::Task<QVariant> open(QUrl file, QVariantMap properties)
    {
        return open(std::move(file), std::move(properties), CancelToken());
    }
    QCoro::Task<QVariant> open(QUrl file) { return open(std::move(file), QVariantMap()); }
    // For views: the function gets the answer, once the dialog is gone.
    Q_INVOKABLE void show(const QUrl &file, const QVariantMap &properties = {},
                          const QJSValue &answered = {});

    // For views, see focusedItemIn().
    Q_INVOKABLE QQuickItem *focusedItem(QQuickItem *scope) const { return focusedItemIn(scope); }

    // For views where a click brings something else beneath the mouse.
    Q_INVOKABLE void dropSecondClick(QQuickItem *item) const
    {
        if (item && item->window())
            SecondClick::dropFrom(*item->window());
    }

    // Whether a dialog can be shown now.
    bool hasWindow() const { return m_host && m_host->window(); }

    // Whether a dialog, a menu or the app lock lies over the window.
    Q_INVOKABLE bool isCovered();
    // The same without menus and lists, beneath which the page looks as before.
    Q_INVOKABLE bool isDimmed();

    // The item that dialogs lie in; the root of the window gives it.
    Q_INVOKABLE void setHost(QQuickItem *host) { m_host = host; }
    // Each time the focus has moved, also from the root of the window. What ends beneath a dialog
    // or a menu takes the focus for what it leaves, and would get the key that is meant as an
    // answer: it has to wait for it.
    Q_INVOKABLE void keepFocusOnTop();

Q_SIGNALS:
    // Also when one that is open is missed: something may lie above it.
    void opened();
    // Something has opened or closed over the window. Comes only after isCovered() or isDimmed().
    void coverChanged();

private:
    bool hasPopupWith(const char *property);
    QQuickItem *overlay();
    void giveFocusBeneath();

    QPointer<QQuickItem> m_host;
    QPointer<QQuickItem> m_top; // the popup that had the focus last
    bool m_topHadRing = false;
    QPointer<QQuickItem> m_wantsFocus; // beneath it
};
