// sync-probe FOLDER ADDRESS KEY STEPS FLOW: a process of its own that gives the device there
// another master password and is killed before one of its writes or requests. Part of
// tst_sync_killed.
#include "kept_device.h"

#include <QNetworkAccessManager>

#include <csignal>
#include <sqlite3.h>

static std::atomic_int stepsLeft = -1; // commits come from several threads

static void beginStep()
{
    if (stepsLeft-- == 0)
        std::raise(SIGKILL);
}

// Each request begins as a child of the network's object.
struct RequestWatch : QObject
{
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        if (event->type() == QEvent::ChildAdded && qobject_cast<QNetworkAccessManager *>(watched))
            beginStep();
        return false;
    }
};

static int watchCommits(sqlite3 *database, char **, const void *)
{
    const auto onCommit = [](void *) {
        beginStep();
        return 0;
    };
    sqlite3_commit_hook(database, onCommit, nullptr);
    return SQLITE_OK;
}

int main(int argc, char *argv[])
{
    QGuiApplication app(argc, argv);
    const QStringList arguments = app.arguments();
    sqlite3_auto_extension(reinterpret_cast<void (*)()>(watchCommits));
    RequestWatch requests;
    app.installEventFilter(&requests);
    KeptDevice device(arguments.value(1),
                      {.address = QUrl(arguments.value(2)), .key = arguments.value(3)}, beginStep);
    if (!QTest::qWaitFor([&device] { return device.account.isSignedIn(); }))
        return 1;
    awaited(device.account.checkDeviceSessionValid());

    const QString flow = arguments.value(5);
    const QString password = "second password";
    const OpenedCopy copy
        = flow == "change" ? OpenedCopy() : awaited(device.store.cloud.vault->opens(password));
    stepsLeft = arguments.value(4).toInt();
    device.store.vault.completeSetup(quickVault(device.store, password, "BBBB", copy));
    device.sync.switchOn();
    if (flow == "reset")
        awaited(device.account.endOtherSessions());
    const bool isSynced = awaited(device.sync.syncNow());
    return isSynced ? 0 : 2;
}
