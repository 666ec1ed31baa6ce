#include "storage/storage_holders.h"

#include "sessions/session_holders.h"
#include "store/store_holders.h"
#include "ui/ui_holders.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

static QCoro::Task<bool> mayStop(TransferQueue *transfers, DialogService *dialogs)
{
    if (!transfers->hasPending())
        co_return true;
    DialogQuestion question;
    question.title = u"Transfers Running"_s;
    question.text = u"Closing stops the uploads and downloads that are not done yet."_s;
    question.actions = {{u"Keep Running"_s, {}, DialogAction::Dismiss},
                        {u"Stop"_s, true, DialogAction::Destructive}};
    const QVariant answer = co_await dialogs->ask(std::move(question));
    co_return answer.toBool();
}

StorageHolders::StorageHolders(StoreHolders &store, SshHolders &ssh, SessionHolders &sessions,
                               UiHolders &ui, UrlLauncher *launcher)
    : connector(store, ssh)
    , transfers(connector, QFileInfo(store.store.filePath()).path(), store.preferences,
                ui.closingSteps)
    , targets(launcher, ui.snackBar)
    , browsers(sessions.sessions, connector, transfers, ui)
    , listPage(store.storageHosts, store.folders, sessions.sessions)
    , form(store, connector, sessions.openers, ui)
{
    ui.closingSteps.addQuestion(
        &transfers, [this, dialogs = &ui.dialogs] { return mayStop(&transfers, dialogs); });
}

void StorageHolders::giveTo(QJSEngine *engine)
{
    setEngineObject(engine, &transfers);
    setEngineObject(engine, &targets);
    setEngineObject(engine, &browsers);
    setEngineObject(engine, &listPage);
    setEngineObject(engine, &form);
}
