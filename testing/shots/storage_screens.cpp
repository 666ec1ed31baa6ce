/*
 * Shows the storage pages, the file browser, the transfer queue and their dialogs without a real
 * server. Hosts and folders go into the store of the program, while the connector gets a replaced
 * maker of stores: files in memory, one that answers too late or one that throws. The replacement
 * has to come before the session, load or transfer that is to use it. Most browser pictures start
 * from showBrowser and then change the state it returns; the transfer pictures fill the queue
 * before their page opens.
 */
#include "shot.h"

#include "testing/fixtures/memory_storage.h"
#include "ui/module_file.h"

using namespace Qt::StringLiterals;

// Gives the host a new id and returns it, so that callers can put it into a folder, open it or
// bind transfers to it. Saving the same name twice makes two hosts.
static QString save(AppContext &program, const char *name, const QString &protocol,
                    const QMap<QString, QString> &fields)
{
    const StorageHost host{.id = generateUuidV4(),
                           .protocol = protocol,
                           .displayName = QString::fromUtf8(name),
                           .fields = fields};
    program.store.storageHosts.addHost(host);
    return host.id;
}

// Stores of every kind, in and outside of folders. Answers the id of the first.
static QString addStores(AppContext &program)
{
    const QString web = save(program, "Web server", StorageHost::sftp,
                             {{"Address", "web1.internal"}, {"Username", "deploy"}});
    const QString backups
        = save(program, "Backups", StorageHost::amazonS3, {{"Bucket Name", "acme-backups"}});
    save(program, "Build artefacts of all projects <b>", StorageHost::s3Compatible,
         {{"Endpoint URL", "https://minio.internal:9000"}, {"Bucket Name", "artefacts"}});
    save(program, "Print shop", StorageHost::ftp, {{"Address", "ftp.example.com"}});
    FoldersNotifier &folders = program.store.folders;
    // Web server and Backups end up in Production, the first through addFolderWith and the second
    // through moveProfile. The other two stay outside, and Archive stays empty, so the list has
    // every case.
    const QString production = folders.addFolderWith(u"Production"_s, u"storage"_s, web).id;
    folders.moveProfile(u"storage"_s, backups, production);
    folders.addFolder(u"Archive"_s, u"storage"_s);
    // This flips the state of the folder, so a second call for the same folder would undo the
    // first.
    program.storage.listPage.folders()->toggle(production);
    return web;
}

static const ShotSource listPage("storages", [](ShotStage &stage) {
    addStores(stage.program);
    stage.showHome(HomeSections::Storage);
});

static const ShotSource picker("storage-picker", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Storage", u"StorageTypePicker"));
});

static const ShotSource s3Form("storage-form-s3", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Storage", u"StorageHostFormPage"),
                   {{u"protocol"_s, u"S3 Compatible"_s}});
    // Only the protocol is filled in, so the picture has what the form answers to a save with its
    // other fields empty.
    stage.press("Save");
});

static const ShotSource ftpForm("storage-form-ftp", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Storage", u"StorageHostFormPage"),
                   {{u"protocol"_s, u"FTP / FTPS"_s}});
});

static void beSilent(ShotStage &stage)
{
    stage.program.storage.connector.replaceStores([](const StorageHost &) {
        // The picture has to be taken within these two seconds, before the error arrives. The wait
        // of 1300 ms in storage-browser-waiting keeps below that.
        QThread::sleep(2);
        throw StorageError(u"Too late for the picture"_s);
        // Never reached, but the lambda gets its return type from it. Without this line it would
        // return void and could not serve as a maker of adapters.
        return std::unique_ptr<StorageAdapter>();
    });
}

static const ShotSource formTesting("storage-form-testing", [](ShotStage &stage) {
    // The slow maker must be in place before the button starts the test.
    beSilent(stage);
    const QString id = save(stage.program, "Files", StorageHost::ftp,
                            {{u"Address"_s, u"files.example.com"_s},
                             {u"Port"_s, u"21"_s},
                             {u"Username"_s, u"ada"_s},
                             {u"Password"_s, u"secret"_s}});
    stage.showPage(moduleFile(u"Storage", u"StorageHostFormPage"), {{u"profileId"_s, id}});
    stage.press("Test FTP Connection");
});

// The browser in a tab of the workspace, over files in memory.
static FileBrowserState &showBrowser(ShotStage &stage, int manyFiles = 0)
{
    AppContext &program = stage.program;
    auto &storage = stage.keep(std::make_shared<MemoryStorage>());
    auto &files = storage.content().files;
    // A key that ends in a slash is a folder, and its content stays empty. The assets folder gets
    // no files, which the picture of an empty folder uses.
    for (const char *folder : {"/", "/srv/", "/srv/www/", "/srv/www/assets/", "/srv/www/logs/"})
        files.insert(QString::fromLatin1(folder), {});
    for (const auto &[name, size] :
         {std::pair("index.html", 2100), std::pair("logo.png", 48211),
          std::pair("offer <b>2027.pdf", 1260000), std::pair("orders.sql", 5300000),
          std::pair("release.zip", 700), std::pair("intro.mp4", 90000),
          std::pair("README.md", 512)})
        files.insert(u"/srv/www/"_s + QString::fromLatin1(name), QByteArray(size, 'x'));
    for (int i = 0; i < manyFiles; ++i)
        files.insert(u"/srv/www/logs/access-%1.log"_s.arg(i, 4, 10, QChar(u'0')), "x");
    // From here on a connection gets the files in memory. The session below is opened after this,
    // else it would try the address of the saved host.
    program.storage.connector.replaceStores(storage.maker());
    stage.view.setSource(moduleFile(u"Shell", u"AppRoot"));
    program.sessions.openers.openStorageSession(addStores(program));
    // The browser belongs to a session and is found by the id of that session, not of the host.
    // This takes the first session, so the stage should have no earlier one.
    FileBrowserState &browser
        = *program.storage.browsers.browserOf(program.sessions.sessions.sessions().first().id);
    browser.navigateTo(manyFiles > 0 ? u"/srv/www/logs"_s : u"/srv/www"_s);
    // The listing comes in later, and callers select rows or turn pages right after this returns.
    stage.wait(200);
    return browser;
}

static const ShotSource browserList("storage-browser",
                                    [](ShotStage &stage) { showBrowser(stage); });

static const ShotSource browserGrid("storage-browser-grid", [](ShotStage &stage) {
    // The property is set by its name. With a name that the class doesn't declare, Qt would add a
    // dynamic property and the view would stay a list.
    showBrowser(stage).setProperty("isGridView", true);
});

static const ShotSource browserSelection("storage-browser-selection", [](ShotStage &stage) {
    FileBrowserState &browser = showBrowser(stage);
    browser.toggleSelected(0);
    browser.toggleSelected(3);
});

static const ShotSource browserPages("storage-browser-pages", [](ShotStage &stage) {
    showBrowser(stage, 450).setPageIndex(1);
});

static const ShotSource browserEmpty("storage-browser-empty", [](ShotStage &stage) {
    showBrowser(stage).navigateTo(u"/srv/www/assets"_s);
    stage.wait(100);
    stage.press("Add");
    stage.wait(400);
});

// The server lists a part of the folder, or nothing.
static void showGap(ShotStage &stage, const QString &folder, const QString &gap)
{
    // The browser first opens over the usual files and then gets a second storage, whose gap text
    // tells why a listing is not complete. Only /many has files there; /closed has none, so its
    // picture has the text without any rows.
    FileBrowserState &browser = showBrowser(stage);
    auto &storage = stage.keep(std::make_shared<MemoryStorage>());
    storage.content().files.insert(u"/many/access.log"_s, QByteArray(700, 'x'));
    storage.content().files.insert(u"/many/index.html"_s, QByteArray(2100, 'x'));
    storage.content().gap = gap;
    stage.program.storage.connector.replaceStores(storage.maker());
    // The running work ends before the next folder is asked for, so that the listing comes from
    // the new storage and not from the old one.
    browser.cancel();
    browser.navigateTo(folder);
    stage.wait(200);
}
static const ShotSource browserGap("storage-browser-gap", [](ShotStage &stage) {
    showGap(stage, u"/many"_s, u"Output truncated to 10000 matches"_s);
});
static const ShotSource browserClosed("storage-browser-closed", [](ShotStage &stage) {
    showGap(stage, u"/closed"_s, u"Transfer done (but failed to open directory)."_s);
});

static const ShotSource browserError("storage-browser-error", [](ShotStage &stage) {
    FileBrowserState &browser = showBrowser(stage);
    stage.program.store.storageHosts.deleteHost(browser.host().id);
    stage.program.storage.connector.replaceStores([](const StorageHost &host) {
        // The display name becomes the text of the error, so the picture shows how the page copes
        // with a name in that place.
        throw StorageError(host.displayName);
        return std::unique_ptr<StorageAdapter>();
    });
    const QString other = stage.program.store.storageHosts.list().last().id;
    stage.program.sessions.openers.openStorageSession(other);
    stage.wait(200);
});

static const ShotSource browserWait("storage-browser-waiting", [](ShotStage &stage) {
    FileBrowserState &browser = showBrowser(stage);
    beSilent(stage);
    // The browser already has its files. It must drop that work and load again to meet the slow
    // maker.
    browser.cancel();
    browser.loadFolder();
    stage.wait(1300);
});

static void showTransfers(ShotStage &stage, bool ended)
{
    // Makes an item of 10,000,000 bytes. A completed one has all of them, any other status
    // 3,500,000, which is 35 percent. A failed item is an upload, the others are downloads.
    const auto add = [&](const char *name, TransferStatus status, const char *error = "") {
        TransferItem item = TransferItem::make(
            status == TransferStatus::failed ? TransferType::upload : TransferType::download,
            u"/srv/www/"_s + QString::fromLatin1(name),
            u"/home/ada/Downloads/"_s + QString::fromLatin1(name));
        item.totalBytes = 10'000'000;
        item.transferredBytes = status == TransferStatus::completed ? 10'000'000 : 3'500'000;
        item.status = status;
        item.errorMessage = QString::fromLatin1(error);
        return item;
    };
    auto &storage = stage.keep(std::make_shared<MemoryStorage>());
    storage.content().files.insert(u"/srv/www/orders.sql"_s, QByteArray(3'500'000, 'x'));
    // Holds up the transfers for two seconds, so that they are still under way when the picture is
    // taken after 300 ms.
    storage.content().beforeTransfer = [](const QString &) { QThread::sleep(2); };
    stage.program.storage.connector.replaceStores(storage.maker());
    const QString host = addStores(stage.program);
    QList<TransferItem> items{
        add("orders.sql", TransferStatus::completed),
        add("offer.pdf", TransferStatus::failed,
            "SFTP: Failed to upload to /srv/www/offer.pdf: Permission denied"),
        add("intro.mp4", TransferStatus::cancelled),
    };
    // The temporary text behind qPrintable lives until the end of this statement, and add copies
    // it into strings of its own before that.
    for (int i = 1; i <= 7; ++i)
        items << add(qPrintable(u"access-%1.log"_s.arg(i)), TransferStatus::queued);
    // The items are made without a host; the queue needs the id to know which store they belong
    // to, so it is set before they go in.
    for (TransferItem &item : items)
        item.hostId = host;
    stage.program.storage.transfers.enqueueAll(items);
    stage.program.storage.transfers.noteFailuresSeen(); // else the page opens at them
    stage.showPage(moduleFile(u"Storage", u"TransferQueueScreen"));
    stage.wait(300);
    // The label counts the completed, the failed and the cancelled item. Another ended item in the
    // list above needs another number here, or the press finds nothing.
    if (ended)
        stage.press("Completed (3)");
}

static const ShotSource activeTransfers("transfers",
                                        [](ShotStage &stage) { showTransfers(stage, false); });
static const ShotSource endedTransfers("transfers-ended",
                                       [](ShotStage &stage) { showTransfers(stage, true); });

static const ShotSource certificate("storage-certificate", [](ShotStage &stage) {
    showBrowser(stage);
    // The dialog gets its values directly, so no connection and no real certificate are involved.
    stage.holders.dialogs.show(
        moduleFile(u"Storage", u"UnknownCertificateDialog"),
        {{u"name"_s, u"ftp.internal"_s},
         {u"endDate"_s, u"2027-06-30"_s},
         {u"problem"_s,
          u"Nobody that this device trusts has signed the certificate of the server."_s},
         {u"sha256"_s,
          u"4F:8A:11:0C:72:9D:E3:55:01:B8:6E:2A:90:DD:31:47:5C:F0:8B:19:A6:3E:74:C2:0D:95:EA:68:"
          "13:BF:27:50"_s}});
});

static const ShotSource replace("storage-replace", [](ShotStage &stage) {
    showBrowser(stage);
    DialogQuestion question;
    question.title = u"Replace Files?"_s;
    question.text = u"2 of 14 files exist already, index.html among them."_s;
    question.actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                        {u"Skip Existing"_s, 1, DialogAction::Plain},
                        {u"Replace"_s, 2, DialogAction::Destructive}};
    // The lambda has no captures because it is gone after this statement, while the coroutine
    // still waits for an answer. Its parameters live on in the coroutine: the question as a copy,
    // the service as a reference to one that the stage outlasts.
    [](DialogService &dialogs, DialogQuestion question) -> QCoro::Task<void> {
        co_await dialogs.ask(std::move(question));
    }(stage.holders.dialogs, question);
});

static const ShotSource sftpForm("storage-form-sftp", [](ShotStage &stage) {
    addStores(stage.program);
    // The page is the form of SSH clients in its SFTP mode, so the first host of the list has to
    // be the SFTP one.
    const QString id = stage.program.store.storageHosts.list().first().id;
    stage.showPage(moduleFile(u"Ssh", u"SshClientFormPage"),
                   {{u"clientId"_s, id}, {u"sftpMode"_s, true}});
});
