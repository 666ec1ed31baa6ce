/*
 * Stands between the buttons and the sync: each button starts a coroutine with a message for its
 * failure, and the coroutine acts only after the user has agreed. The work itself is done by
 * CloudSync or by the dialog opened at the end.
 */
#include "sync/sync_actions.h"

#include "flow/flow.h"
#include "sync/cloud_sync.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

SyncActions::SyncActions(CloudSync &sync, UiHolders &ui)
    : m_sync(sync)
    , m_ui(ui)
{ }

void SyncActions::disableSync()
{
    startFlow("Disabling the sync failed", askAndDisable());
}

QCoro::Task<void> SyncActions::askAndDisable()
{
    const QVariant answer
        = co_await whileAlive(this, m_ui.dialogs.open(moduleFile(u"Sync", u"DisableSyncDialog")));
    // A dismissed dialog gives an invalid answer. That differs from false, which switches the sync
    // off but leaves the data in the account.
    if (!answer.isValid())
        co_return;
    const bool deletesData = answer.toBool();
    const CloudSync::SwitchedOff result = co_await whileAlive(this, m_sync.switchOff(deletesData));
    // An error ends it here, so no success is told after it.
    if (!result.error.isEmpty()) {
        m_ui.snackBar.show(result.error, SnackBar::Danger);
        co_return;
    }
    const Translator &texts = m_ui.translator;
    QString told = texts.translate(deletesData ? u"sync_disabled_data_deleted_msg"_s
                                               : u"sync_disabled_msg"_s);
    // The count is added to either message, and only when something was left.
    if (result.leftCount > 0)
        told += u' ' + texts.translate(u"sync_disabled_left"_s, {{u"count"_s, result.leftCount}});
    m_ui.snackBar.show(told);
}

void SyncActions::replaceClosed()
{
    startFlow("Replacing entries of the account failed", askAndReplace());
}

QCoro::Task<void> SyncActions::askAndReplace()
{
    const bool isWanted
        = co_await whileAlive(this,
                              m_ui.confirm(u"sync_replace_button"_s, u"sync_replace"_s,
                                           u"sync_replace_button"_s, DialogAction::Destructive));
    if (isWanted)
        co_await whileAlive(this, m_sync.replaceClosed());
}

void SyncActions::runSyncKeyReset()
{
    startFlow("Resetting the sync key failed", askAndReset());
}

QCoro::Task<void> SyncActions::askAndReset()
{
    const bool isWanted
        = co_await whileAlive(this,
                              m_ui.confirm(u"e2e_reset_warn_title"_s, u"e2e_reset_warn_desc"_s,
                                           u"e2e_reset_warn_confirm"_s, DialogAction::Destructive));
    // The warning comes first, and nothing is reset in this method. What that dialog returns is
    // not read.
    if (isWanted)
        co_await m_ui.dialogs.open(moduleFile(u"Sync", u"SyncPasswordDialog"));
}
