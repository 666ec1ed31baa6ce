#pragma once

#include "account/backend_error.h"

#include <QCoroTask>
#include <QObject>
#include <QtQml/qqmlregistration.h>

#include <functional>

class AuthSessionController;

// What a page or dialog of the account shows while it works: one request at a time, and the text of
// the last failure. Whatever still comes for a form that is gone changes nothing.
class AccountForm : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("The base of all forms")
    Q_PROPERTY(bool busy READ isBusy NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)

public:
    using QObject::QObject;
    // For a form that lives without a page.
    void setAccount(AuthSessionController *account) { m_account = account; }

    bool isBusy() const { return m_isBusy; }
    QString errorText() const { return m_errorText; }
    Q_INVOKABLE void clearError() { setState(m_isBusy, {}); }

Q_SIGNALS:
    void changed();
    void codeSent(); // by mail
    void done();
    // The text says why. After no answer a code may be spent, so that another one is wanted.
    void failed(bool isUnanswered);

protected:
    using Work = std::function<QCoro::Task<void>()>;

    AuthSessionController &account() const;
    // Does nothing while something else is under way.
    void run(Work work);
    // Nobody waits for what is under way any more.
    void abandon();
    void setError(const QString &text) { setState(m_isBusy, text); }
    QString translate(const QString &key) const;

private:
    QCoro::Task<void> follow(Work work);
    void setState(bool isBusy, const QString &errorText);

    mutable AuthSessionController *m_account = nullptr;
    bool m_isBusy = false;
    QString m_errorText;
    int m_run = 0;
};
