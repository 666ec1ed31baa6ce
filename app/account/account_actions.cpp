/*
 * Two user-triggered actions, each handed as a coroutine to run(), which ignores a second request
 * while one is under way. Erasing first gathers what exists only on this device, puts it into the
 * question, and goes on to the session controller only after a yes and after endWork() agrees. The
 * deletion request asks as well, then inserts a support ticket. Errors that neither coroutine
 * catches end up in follow() of the base class, which shows them as the form's error text.
 */
#include "account/account_actions.h"

#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "store/file/store_error.h"
#include "store/sync_service.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

void AccountActions::logOutAndErase()
{
    run([this] { return erase(); });
}

static const QVariant uploadAnswer = u"upload"_s;

// Empty when nothing would be lost; erase() then drops the paragraph from its question.
static QString losses(const OnlyHere &entries, const Translator &texts)
{
    QStringList losses;
    if (entries.count > 0)
        losses.append(texts.translate(u"erase_only_here"_s, {{u"count"_s, entries.count}}));
    if (!entries.switchedOff.isEmpty())
        losses.append(texts.translate(u"erase_switched_off"_s,
                                      {{u"switches"_s, entries.switchedOff.join(u", "_s)}}));
    return losses.join(u' ');
}

QCoro::Task<void> AccountActions::erase(QString hindrance)
{
    AuthSessionController &user = account();
    // Held as a local reference because the steps after the erasing must not touch this: the page
    // may be gone by then.
    UiHolders &ui = user.ui();
    const OnlyHere entries = co_await whileAlive(this, user.sync().onlyHere());
    // A reason brought along from a failed upload says more than the general one, so it is kept.
    if (entries.isUnsure && hindrance.isEmpty())
        hindrance = translate(u"account_unreachable"_s);
    QStringList texts{translate(u"confirm_logout_desc"_s), losses(entries, ui.translator),
                      hindrance};
    texts.removeAll(QString());
    DialogQuestion question{
        .title = translate(u"confirm_logout_title"_s),
        .text = texts.join(u"\n\n"_s),
        .actions = {{translate(u"cancel"_s), {}, DialogAction::Dismiss},
                    {translate(u"logout_and_erase"_s), true, DialogAction::Destructive}}};
    if (entries.canUpload)
        question.actions.insert(1, {translate(u"erase_upload_first"_s), uploadAnswer});
    const QVariant answer = co_await whileAlive(this, ui.dialogs.ask(question));
    // This has to come before toBool(), since a non-empty text such as "upload" converts to true
    // and would count as consent to erase.
    if (answer == uploadAnswer) {
        const QString reason = co_await whileAlive(this, user.sync().upload());
        // Starts over with a fresh count and a fresh question, so that an upload alone never leads
        // to erasing.
        co_await whileAlive(this, erase(reason)); // what is left is told again
        co_return;
    }
    if (!answer.toBool())
        co_return;
    const bool mayGo = co_await whileAlive(this, user.endWork());
    if (!mayGo)
        co_return;
    const CancelToken finished;
    const QVariantMap nothing;
    // Not awaited: a QCoro task starts at once, so the dialog stands open beside the work until
    // the token is cancelled.
    const QCoro::Task<QVariant> notice
        = ui.dialogs.open(moduleFile(u"Account", u"SigningOutDialog"), nothing, finished);
    QString failure;
    bool hasAnswered = true;
    try {
        // From here on the flow only needs what outlives this page.
        hasAnswered = co_await user.logOutAndErase();
    } catch (const StoreError &error) {
        failure = error.text();
    }
    // Reached after success and after a StoreError alike, so that the notice closes before the
    // outcome is shown.
    finished.cancel();
    if (!failure.isEmpty())
        ui.snackBar.show(u"Error during logout: "_s + failure, SnackBar::Danger);
    else if (!hasAnswered)
        ui.snackBar.show(ui.translator.translate(u"account_signed_out_unanswered"_s));
}

void AccountActions::requestAccountDeletion()
{
    run([this] { return requestDeletion(); });
}

QCoro::Task<void> AccountActions::requestDeletion()
{
    AuthSessionController &user = account();
    const QString warning
        = u"Warning: Requesting account deletion will queue your account for permanent removal. "
          "All cloud sync data, saved connection configurations, and active sessions will be "
          "purged. This action cannot be undone.\n\nDo you want to submit a deletion ticket "
          "request?"_s;
    const bool isWanted = co_await whileAlive(
        this,
        user.ui().dialogs.confirm(u"Delete Account Request"_s, warning, u"Request Deletion"_s,
                                  DialogAction::Destructive));
    // The session may have ended while the dialog was open, and the ticket needs the user's id.
    if (!isWanted || !user.isSignedIn())
        co_return;
    const TableRows tickets(u"support_tickets"_s);
    const QJsonObject ticket{
        {u"user_id"_s, user.userId()},
        {u"title"_s, u"Account Deletion Request"_s},
        {u"description"_s,
         u"Please permanently delete my account and purge all data. Email: "_s + user.email()},
        {u"category"_s, u"other"_s},
        {u"priority"_s, u"high"_s},
        {u"status"_s, u"open"_s}};
    QString failure;
    // Caught here, so that the failure goes to the snack bar and the form counts the work as done
    // without an error.
    try {
        co_await whileAlive(this, user.client().insert(ActFor::User, tickets, ticket));
    } catch (const BackendError &error) {
        failure = error.text();
    }
    if (!failure.isEmpty()) {
        user.ui().snackBar.show(u"Failed to submit deletion request: "_s + failure,
                                SnackBar::Danger);
        co_return;
    }
    Q_EMIT user.ticketFiled();
    // Needs no whileAlive(), as nothing uses this afterwards.
    co_await user.ui().dialogs.tell(u"Request Submitted"_s,
                                    u"Your request has been filed as a support ticket."_s);
}
