/*
 * Runs one coroutine at a time for a form and turns its outcome into the busy flag and the error
 * text. run() marks the form busy and starts follow(), which awaits the work and reports.
 * abandon() frees the form at once, and the run number keeps the late result out.
 */
#include "account/account_form.h"

#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "store/file/store_error.h"
#include "ui/ui_holders.h"

AuthSessionController &AccountForm::account() const
{
    // Kept: a form whose page is about to be deleted has no engine any more.
    if (!m_account)
        m_account = engineObject<AuthSessionController>(qmlEngine(this));
    return *m_account;
}

QString AccountForm::translate(const QString &key) const
{
    return account().ui().translator.translate(key);
}

void AccountForm::run(Work work)
{
    if (m_isBusy)
        return;
    setState(true, {});
    startFlow("A form of the account failed", follow(std::move(work)));
}

QCoro::Task<void> AccountForm::follow(Work work)
{
    // If this is run 1 and abandon() raises m_run to 2, the comparisons below fail and the outcome
    // is dropped.
    const int run = ++m_run;
    // Becomes null with the form, so the handler can test it before it touches a member.
    const QPointer<AccountForm> form(this);
    QString error;
    bool isUnanswered = false;
    try {
        co_await whileAlive(this, work());
    } catch (const BackendError &failure) {
        error = failure.text();
        isUnanswered = failure.kind == BackendError::Unreachable;
    } catch (const StoreError &failure) {
        error = failure.text();
    } catch (const FlowAbandoned &) {
        // What the work waited for has gone, but perhaps not the form.
        if (form && run == m_run)
            setState(false, {});
        throw;
    }
    if (run != m_run)
        co_return;
    setState(false, error);
    if (!error.isEmpty())
        Q_EMIT failed(isUnanswered);
}

void AccountForm::abandon()
{
    ++m_run;
    setState(false, {});
}

void AccountForm::setState(bool isBusy, const QString &errorText)
{
    m_isBusy = isBusy;
    m_errorText = errorText;
    Q_EMIT changed();
}
