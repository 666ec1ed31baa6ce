// File stores against the clients that people use: sftp and curl. All that our own road takes
// counts, from the queue to the last rename.
#include "figure.h"

#include "bench/stand_still.h"
#include "testing/fixtures/storage_fixture.h"
#include "testing/fixtures/store_connection.h"
#include "ui/module_file.h"

#include <QDirIterator>
#include <QQuickView>

#include <libssh/sftp.h>

// A decimal gigabyte. The product is computed as int, where it still fits; three times as much
// would overflow before it became a qint64.
static constexpr qint64 gigabyte = 1000 * 1000 * 1000;

// The storage side of the program with real stores. Each measurement makes its own, so
// longestStandStill covers the runs of that measurement only.
struct Bench : StorageFixture
{
    Bench()
    {
        useRealStores();
        trustSshServer(store.repositories.knownHosts,
                       SshServers::instance().port(SshServers::Password));
    }

    StorageHost add(const QString &kind)
    {
        const StorageHost host = testStore(kind);
        store.storageHosts.addHost(host);
        return host;
    }

    // The seconds until the queue is empty. Its user looks on: the event loop must never stand
    // still.
    double secondsToMove(QList<TransferItem> items, const StorageHost &host)
    {
        // The items come without a host, and the list is taken by value, so the same list can be
        // queued again in the next run.
        for (TransferItem &item : items)
            item.hostId = host.id;
        // Removes the items of the run before, so that the check below sees only those of this
        // one.
        storage.transfers.clearAll();
        QEventLoop loop;
        // The signal also comes when the queue gets its first item, hence the look at hasPending
        // before the loop ends.
        QObject::connect(&storage.transfers, &TransferQueue::hasPendingChanged, &loop, [&] {
            if (!storage.transfers.hasPending())
                loop.quit();
        });
        const StandStill watch;
        QElapsedTimer timer;
        timer.start();
        storage.transfers.enqueueAll(items);
        loop.exec();
        const double seconds = double(timer.nsecsElapsed()) / 1e9;
        longestStandStill = std::max(longestStandStill, watch.milliseconds());
        // An empty queue does not mean success: an item that failed is no longer pending either.
        for (const TransferItem &item : storage.transfers.items()) {
            if (item.status != TransferStatus::completed)
                throw std::runtime_error(item.errorMessage.toStdString());
        }
        return seconds;
    }

    double longestStandStill = 0;
};

// The time of a whole run of a program, its start included. A program that cannot start or returns
// an error throws, so a failed run never counts as a fast one.
static double secondsOf(const QString &program, const QStringList &arguments,
                        const QByteArray &input = {})
{
    QElapsedTimer timer;
    timer.start();
    QProcess process;
    process.start(program, arguments);
    process.write(input);
    // Without the end of input, a program that reads until then would not finish, and the wait
    // below has no limit.
    process.closeWriteChannel();
    if (!process.waitForFinished(-1) || process.exitCode() != 0)
        throw std::runtime_error(process.readAllStandardError().toStdString());
    return double(timer.nsecsElapsed()) / 1e9;
}

static double secondsOfSftp(const QString &keyFile, const QString &command)
{
    // "-b -" makes sftp read its commands from the input and stop with an error when one fails.
    // The known hosts go to /dev/null, so the test server's key does not stay in the user's own
    // file.
    return secondsOf("sftp",
                     {"-q", "-b", "-", "-P",
                      QString::number(SshServers::instance().port(SshServers::Password)), "-i",
                      keyFile, "-o", "StrictHostKeyChecking=no", "-o",
                      "UserKnownHostsFile=/dev/null", SshServers::user() + "@127.0.0.1"},
                     command.toUtf8() + '\n');
}

// How fast we are, as a part of the peer's speed. They take turns, and the best of each counts.
static double speed(const std::function<double()> &ours, const std::function<double()> &peer)
{
    // Larger than a run can take, so the first run replaces it.
    double best = 1e9;
    double bestOfPeer = 1e9;
    for (int run = 0; run < 5; ++run) {
        best = std::min(best, ours());
        bestOfPeer = std::min(bestOfPeer, peer());
    }
    // If we take 10 s and the peer 9 s, the result is 0.9; above 1, we are the faster one.
    return bestOfPeer / best;
}

// Writes in pieces of one megabyte, the last one cut to what is left. A size of 0 skips the loop
// but still creates the file, which measureListing relies on.
static void writeFile(const QString &path, qint64 size)
{
    QFile file(path);
    const QByteArray piece(1000 * 1000, 'b');
    if (!file.open(QFile::WriteOnly))
        throw std::runtime_error(file.errorString().toStdString());
    for (qint64 left = size; left > 0; left -= piece.size())
        file.write(piece.left(left));
}

static QList<TransferItem> one(TransferType type, const QString &from, const QString &to)
{
    return {TransferItem::make(type, from, to)};
}

static QList<Figure> measureSftp()
{
    Bench bench;
    const StorageHost host = bench.add("SFTP");
    // The peer logs in with a key, since sftp in batch mode cannot ask for a password.
    const QString key = SshServers::instance().addKey({"-t", "ed25519", "-N", ""});
    const QString remote = SshServers::instance().filesFolder() + "/large";
    const QString local = bench.folder.filePath("large");
    writeFile(local, gigabyte);
    QList<Figure> figures;
    // The last argument turns the bound round: 0.9 is the smallest good value, so we may be at
    // most a little slower than sftp.
    figures << Figure{
        "1 GB up over SFTP: speed of sftp",
        speed([&] { return bench.secondsToMove(one(TransferType::upload, local, remote), host); },
              [&] { return secondsOfSftp(key, "put " + local + ' ' + remote); }),
        "x", 0.9, true};
    // Fetches the file that the uploads above have left on the server, so it has to come after
    // them.
    figures << Figure{
        "1 GB down over SFTP: speed of sftp",
        speed([&] { return bench.secondsToMove(one(TransferType::download, remote, local), host); },
              [&] { return secondsOfSftp(key, "get " + remote + ' ' + local); }),
        "x", 0.9, true};
    // Both large files are removed before the small ones are made, which frees their space on the
    // disk.
    QFile::remove(local);
    secondsOfSftp(key, "rm " + remote);

    const QString folder = bench.folder.filePath("small");
    QDir().mkpath(folder);
    QList<TransferItem> items;
    const QString target = SshServers::instance().filesFolder() + "/small";
    // The target folder must exist first, since the items name files in it.
    secondsOfSftp(key, "mkdir " + target);
    for (int i = 0; i < 5000; ++i) {
        const QString name = QString::number(i);
        writeFile(folder + '/' + name, 2000);
        items << TransferItem::make(TransferType::upload, folder + '/' + name, target + '/' + name);
    }
    // The login of sftp counts in its time. With 5,000 small files, the work per file weighs more
    // than the bytes.
    figures << Figure{
        "5,000 files of 2 KB up: speed of sftp put -r",
        speed([&] { return bench.secondsToMove(items, host); },
              [&] { return secondsOfSftp(key, "put -r " + folder + ' ' + target + "/again"); }),
        "x", 1, true};
    figures << Figure{"longest stand-still, SFTP", bench.longestStandStill, "ms", 16};
    return figures;
}

static QList<Figure> measureCurl(const QString &kind)
{
    Bench bench;
    const StorageHost host = bench.add(kind);
    const QString local = bench.folder.filePath("large");
    const QString remote = host.isS3() ? "large" : FtpServers::instance().filesFolder() + "/large";
    writeFile(local, gigabyte);
    // Shared by both directions: on a download -o names the file, on an upload it takes what the
    // server answers. With -f, an HTTP error becomes an exit code, which secondsOf turns into an
    // exception.
    QStringList curl{"-sS", "-f", "-o", local + ".peer"};
    if (host.isS3()) {
        curl << host.readEndpointUrl() + "/files/peer";
        // curl is not told to sign its requests, so the server is set to do without signatures
        // until the end of this function.
        S3Server::instance().set("signed no");
    } else {
        curl << "-u"
             << "tester:" + ServerScript::password()
             << "ftp://127.0.0.1:" + host.field("Port") + "/%2F" + remote + "-peer";
    }
    const auto upload = [&] {
        double seconds = 0;
        QStringList arguments = QStringList{"-T", local} + curl;
        if (host.isS3()) {
            // curl sends the body unsigned and so skips the SHA-256 that a signed payload needs.
            // The time of hashing the same file is added to its own: 2 s of hashing and 5 s of
            // curl count as 7 s.
            seconds = secondsOf("openssl", {"dgst", "-sha256", local});
            arguments << "-H"
                      << "x-amz-content-sha256: UNSIGNED-PAYLOAD";
        }
        return seconds + secondsOf("curl", arguments);
    };
    // "S3 by path" becomes "S3". Without a space, indexOf gives -1, and left then returns the
    // whole text.
    const QString name = kind.left(kind.indexOf(' '));
    QList<Figure> figures;
    figures << Figure{
        "1 GB up over " + name + ": speed of curl",
        speed([&] { return bench.secondsToMove(one(TransferType::upload, local, remote), host); },
              upload),
        "x", 0.9, true};
    // Each side fetches what its own uploads have left on the server, so this must follow the
    // upload figure.
    figures << Figure{
        "1 GB down over " + name + ": speed of curl",
        speed([&] { return bench.secondsToMove(one(TransferType::download, remote, local), host); },
              // Ours counts once it is on the disk.
              [&] { return secondsOf("curl", curl) + secondsOf("sync", {local + ".peer"}); }),
        "x", 0.9, true};
    figures << Figure{"longest stand-still, " + name, bench.longestStandStill, "ms", 16};
    if (host.isS3())
        S3Server::instance().set("signed yes");
    return figures;
}

// What any client has to do: log in and read the names.
static double secondsOfReaddir(const QByteArray &folder)
{
    const ssh_session session = ssh_new();
    const int port = SshServers::instance().port(SshServers::Password);
    ssh_options_set(session, SSH_OPTIONS_HOST, "127.0.0.1");
    ssh_options_set(session, SSH_OPTIONS_PORT, &port);
    ssh_options_set(session, SSH_OPTIONS_USER, SshServers::user().toUtf8().constData());
    // The login is tried only once the connection stands. The null user name makes libssh take the
    // one set in the options above.
    if (ssh_connect(session) != SSH_OK
        || ssh_userauth_password(session, nullptr, SshServers::password().toUtf8().constData())
            != SSH_AUTH_SUCCESS)
        throw std::runtime_error(ssh_get_error(session));
    const sftp_session sftp = sftp_new(session);
    sftp_init(sftp);
    // The clock starts after the login, so only opening the folder and reading its names are
    // timed. Our side has its session open by then too.
    QElapsedTimer timer;
    timer.start();
    const sftp_dir names = sftp_opendir(sftp, folder.constData());
    int count = 0;
    // sftp_readdir returns null at the end and also on an error, which is why the count is checked
    // below. Each entry belongs to the caller and has to be freed.
    while (const sftp_attributes entry = sftp_readdir(sftp, names)) {
        sftp_attributes_free(entry);
        ++count;
    }
    const double seconds = double(timer.nsecsElapsed()) / 1e9;
    sftp_closedir(names);
    // The SFTP session runs on the SSH session, so it has to be freed first.
    sftp_free(sftp);
    ssh_disconnect(session);
    ssh_free(session);
    if (count < 50000)
        throw std::runtime_error("Not all names came");
    return seconds;
}

static QList<Figure> measureListing()
{
    // Has to be set before the first Quick window is made, or it has no effect.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    const QString folder = SshServers::instance().filesFolder() + "/many";
    QDir().mkpath(folder);
    // Written straight into the folder that the server serves; only the names matter, so the files
    // are empty.
    for (int i = 0; i < 50000; ++i)
        writeFile(QString("%1/entry %2.txt").arg(folder).arg(i), 0);
    Bench bench;
    const StorageHost host = bench.add("SFTP");
    QQuickView view;
    view.engine()->addImportPath("qrc:/qt/qml");
    // The objects must be with the engine before setSource loads views that ask for them.
    bench.ui.giveTo(view.engine());
    bench.giveTo(view.engine());
    bench.ui.pageRegistry.add("workspace.storage", moduleFile(u"Storage", u"FileBrowserScreen"));
    // The session has to be open before browserOf below, which takes the first one in the list.
    bench.sessions.openers.openStorageSession(host.id);
    view.setResizeMode(QQuickView::SizeRootObjectToView);
    view.resize(1280, 800);
    view.setSource(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
    view.show();
    FileBrowserState &browser
        = *bench.storage.browsers.browserOf(bench.sessions.sessions.sessions().first().id);
    // Returns the seconds from the call to the first swapped frame at which loading is over and at
    // least the given number of entries is there. Frames drawn before that do not end the loop.
    const auto show = [&](const QString &path, int least) {
        const StandStill watch;
        QElapsedTimer timer;
        timer.start();
        browser.navigateTo(path);
        QEventLoop loop;
        QObject::connect(&view, &QQuickWindow::frameSwapped, &loop, [&] {
            if (!browser.isLoading() && browser.entryCount() >= least)
                loop.quit();
        });
        loop.exec();
        bench.longestStandStill = std::max(bench.longestStandStill, watch.milliseconds());
        return double(timer.nsecsElapsed()) / 1e9;
    };
    show("/", 1);
    bench.longestStandStill = 0; // the first frame makes the page
    // speed gives the peer's time divided by ours, and the inverse says how many times as long we
    // take: 0.6 s against 0.5 s gives 1.2, within the bound of 1.5.
    const double ratio = 1
        / speed(
                             [&] {
                                 const double seconds = show(folder, 50000);
                                 // Goes back outside the timed part, so that the next run has to
                                 // list the large folder anew. A stand-still on the way back still
                                 // counts.
                                 show("/", 1);
                                 return seconds;
                             },
                             [&] { return secondsOfReaddir(folder.toUtf8()); });
    return {{"50,000 entries to their frame: time of readdir", ratio, "x", 1.5},
            {"longest stand-still, listing", bench.longestStandStill, "ms", 16}};
}

// All four share one name, so "files" stands for them together. The two that use curl differ only
// in the kind of store, whose first word also names their figures.
static const FigureSource sftp("files", measureSftp);
static const FigureSource listing("files", measureListing);
static const FigureSource ftp("files", [] { return measureCurl("FTP by LIST"); });
static const FigureSource s3("files", [] { return measureCurl("S3 by path"); });
