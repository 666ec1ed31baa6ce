/*
 * Drives the adapters for SFTP, FTP, FTPS and S3 against test servers and checks that files arrive
 * whole, keep their names and modes, and take the place of no folder. A StoreConnection runs steps
 * on an adapter, and failureOf turns a thrown error into text, which is empty when nothing went
 * wrong. Many tests also work on the server's files directly on disk, to make links, set modes or
 * change a file during a transfer. BusyStore does the last of these between moveFile and an
 * adapter. ScriptedServer plays fixed conversations for answers that are wrong, odd or endless.
 */
#include "testing/fixtures/store_connection.h"

#include "storage/browser/folder_walk.h"
#include "storage/browser/taken_places.h"
#include "storage/transfers/move_file.h"
#include "store/vault/cipher.h"
#include "testing/servers/scripted_server.h"

#include <QDir>
#include <QProcess>
#include <QTest>

#include <sys/stat.h>

using namespace std::chrono_literals;

// Keeps the order of the list, so comparing the result also checks how a folder is sorted.
static QStringList namesIn(const QList<RemoteEntry> &entries)
{
    QStringList names;
    for (const RemoteEntry &entry : entries)
        names << entry.name;
    return names;
}

// Throws when it fails, so it can also be used inside the work of a BusyStore, where a QVERIFY
// would only leave the lambda. The file is closed on return, so others can then read all of it.
static void save(const QString &path, const QByteArray &content,
                 QIODevice::OpenMode mode = QIODevice::Truncate)
{
    QFile file(path);
    if (!file.open(QFile::WriteOnly | mode) || file.write(content) != content.size())
        throw std::runtime_error(file.errorString().toStdString());
}

static QByteArray contentOf(const QString &path)
{
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// A store at which somebody else is at work: does something each time when the first piece of a
// file has been moved.
class BusyStore : public StorageAdapter
{
public:
    // The work is copied into a new File for each upload or download, so a second try by moveFile
    // is disturbed again. The store is only referred to and has to outlive this object.
    BusyStore(StorageAdapter &store, std::function<void()> work)
        : m_store(store)
        , m_work(std::move(work))
    { }

    // None of these is passed on to m_store. The adapter that run hands over is ready for use, and
    // only the moves matter here.
    void connect(const StorageLink &) override { }
    FolderListing listFolder(const QString &) override { return {}; }
    void createFolder(const QString &) override { }
    void deletePath(const RemoteEntry &) override { }
    void cleanUpAfter(const QString &, const QString &) override { }
    void upload(const QString &path, QIODevice &from, const QString &id,
                TransferProgress &progress) override
    {
        // If the adapter reads from the empty file all the same, the File below does the work a
        // second time, so the work must bear being repeated.
        if (from.size() == 0)
            m_work(); // there is no first piece
        File file(from, m_work);
        m_store.upload(path, file, id, progress);
    }
    SourceChange download(const QString &path, QIODevice &to, TransferProgress &progress) override
    {
        File file(to, m_work);
        return m_store.download(path, file, progress);
    }

private:
    // Passes reads and writes on to the real file and does the work once, right after the first of
    // them.
    class File : public QIODevice
    {
    public:
        File(QIODevice &file, std::function<void()> work)
            : m_file(file)
            , m_work(std::move(work))
        {
            // Unbuffered, so that a read by the adapter goes straight to readData. A buffer here
            // would fetch more than was asked for and so move the moment at which the work is
            // done.
            open(ReadWrite | Unbuffered);
        }
        qint64 size() const override { return m_file.size(); }
        // Both positions have to move: QIODevice counts its own, and the wrapped file does the
        // actual reading.
        bool seek(qint64 place) override { return QIODevice::seek(place) && m_file.seek(place); }

    protected:
        qint64 readData(char *to, qint64 most) override { return moved(m_file.read(to, most)); }
        qint64 writeData(const char *from, qint64 size) override
        {
            return moved(m_file.write(from, size));
        }

    private:
        qint64 moved(qint64 size)
        {
            // Whoever asks this object why a read or write failed gets the reason of the real
            // file.
            setErrorString(m_file.errorString());
            // The exchange empties m_work before calling it, so it runs once for this File,
            // whatever size came back.
            if (m_work)
                std::exchange(m_work, {})();
            return size;
        }

        QIODevice &m_file;
        std::function<void()> m_work;
    };

    StorageAdapter &m_store;
    const std::function<void()> m_work;
};

class TestStorageAdapters : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // The row's tag picks the test store. The text is compared in full after %1 has been replaced
    // by the path, and the FTP rows end in the words of the server itself.
    void movesFiles_data()
    {
        QTest::addColumn<QString>("missing"); // what a file that is not there is called
        QTest::newRow("SFTP") << "SFTP: Failed to download %1: No such file";
        QTest::newRow("SFTP with small pieces") << "SFTP: Failed to download %1: No such file";
        QTest::newRow("FTP by MLSD")
            << "FTP: Failed to download %1: 550 nothing: No such file or directory";
        QTest::newRow("FTP by LIST") << "FTP: Failed to download %1: 550 Could not get file size.";
        QTest::newRow("FTP by NLST") << "FTP: Failed to download %1: 550 Could not get file size.";
        QTest::newRow("FTP of a web host")
            << "FTP: Failed to download %1: 550 Can't check for file existence";
        QTest::newRow("FTPS explicit")
            << "FTP: Failed to download %1: 550 Could not get file size.";
        QTest::newRow("FTPS implicit")
            << "FTP: Failed to download %1: 550 Could not get file size.";
        QTest::newRow("FTPS by MLSD")
            << "FTP: Failed to download %1: 550 nothing: No such file or directory";
        QTest::newRow("S3 by path") << "S3 GetObject failed (404)";
        QTest::newRow("S3 by host") << "S3 GetObject failed (404)";
    }
    void movesFiles()
    {
        StorageHost host = testStore(QTest::currentDataTag());
        // The certificate has to be in host before the StoreConnection is made from it.
        if (host.displayName.startsWith("FTPS"))
            trustServer(host);
        StoreConnection store(host);
        const QString folder = testFolder(host);
        const bool isS3 = host.isS3();

        store.createFolder(folder);
        QCOMPARE(store.list(folder).size(), 0);
        const QString inner = joinRemotePath(folder, "z");
        // The second call finds the folder there and must not fail, unlike createFolder, which has
        // to fail for the same folder further down.
        store.createFolderIfMissing(inner);
        store.createFolderIfMissing(inner);
        // An odd number, so the last piece is shorter than the others whatever even size they
        // have.
        const QByteArray large = randomBytes(3000001);
        const QString file = joinRemotePath(folder, "b.txt");
        store.upload(file, large);
        store.upload(joinRemotePath(folder, "A.txt"), "");
        // The folder stands in front of the files, although z comes last in the alphabet.
        QCOMPARE(namesIn(store.list(folder)), QStringList({"z", "A.txt", "b.txt"}));

        const RemoteEntry entry = store.entry(folder, "b.txt");
        QCOMPARE(entry.path, file);
        QCOMPARE(entry.size, large.size());
        QVERIFY(!entry.isDirectory && store.entry(folder, "z").isDirectory);
        // A whole day of tolerance, so a time that is off by a time zone passes and only a wrong
        // date fails.
        QVERIFY(std::abs(entry.modified.secsTo(QDateTime::currentDateTime())) < 24 * 3600);
        if (isS3) // a folder is part of a name there
            QVERIFY(!store.entry(folder, "z").modified.isValid());
        QVERIFY(store.download(file) == large);
        QCOMPARE(store.download(joinRemotePath(folder, "A.txt")), "");

        // 5 bytes over 3000001: if the old file were written over but not cut, the rest of it
        // would follow.
        store.upload(file, "short");
        QCOMPARE(store.download(file), "short");
        QCOMPARE(store.list(folder).size(), 3);

        const QString nothing = joinRemotePath(folder, "nothing");
        QFETCH(QString, missing);
        QCOMPARE(failureOf([&] { store.download(nothing); }), missing.replace("%1", nothing));
        const RemoteEntry folderEntry{folder, "", true};
        QVERIFY(failureOf([&] { store.remove(folderEntry); }).endsWith("The folder is not empty"));
        if (!isS3) {
            // Never somewhere else instead.
            QVERIFY(!failureOf([&] { store.upload(nothing + "/x.txt", "x"); }).isEmpty());
            QVERIFY(!failureOf([&] { store.list(nothing); }).isEmpty());
            QVERIFY(!failureOf([&] { store.createFolder(inner); }).isEmpty());
            // A file takes the place of no folder, nor of a link to one.
            const QString link = joinRemotePath(folder, "current");
            QVERIFY(QFile::link(inner, link));
            QVERIFY(!failureOf([&] { store.upload(inner, "x"); }).isEmpty());
            QVERIFY(!failureOf([&] { store.upload(link, "x"); }).isEmpty());
            QVERIFY(QFileInfo(link).isSymLink() && QFile::remove(link));
        }

        for (const RemoteEntry &left : store.list(folder))
            store.remove(left);
        QCOMPARE(store.list(folder).size(), 0);
        store.remove(folderEntry);
        // The S3 folder ends in a slash, which is taken off to look for its name one level up.
        // When no such name is listed, entry gives back an empty one.
        if (isS3)
            QCOMPARE(store.entry("", folder.chopped(1)).name, "");
        else
            QVERIFY(!QFile::exists(folder));
    }

    void keepsEveryName_data()
    {
        // Names that this store has to turn down. In FTP a line break ends a command, so the
        // second half of such a name would go out as a command of its own, here one that deletes
        // the neighbour.
        QTest::addColumn<QStringList>("refused");
        QTest::newRow("SFTP") << QStringList();
        QTest::newRow("FTP by MLSD") << QStringList("line\nDELE neighbour");
        QTest::newRow("FTP by LIST") << QStringList("line\nDELE neighbour");
        QTest::newRow("S3 by path") << QStringList();
    }
    void keepsEveryName()
    {
        QFETCH(QStringList, refused);
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        const QString neighbour = joinRemotePath(folder, "neighbour");
        store.upload(neighbour, "neighbour");
        // A name that is trimmed, decoded or split would hit the file next to it: " neighbour"
        // loses its space, "a -> neighbour" looks like a link in a LIST line, "a; neighbour" like
        // the facts of an MLSD line. 255 letters are the longest name that common Linux file
        // systems take, so nothing can be added to that one.
        QStringList names{" neighbour",
                          ".hidden",
                          "neighbour ",
                          "a -> neighbour",
                          "a; neighbour",
                          "%2Fneighbour",
                          "back\\slash",
                          "<b>&amp;",
                          QString(255, 'n'),
                          QString::fromUtf8("ü€😀"),
                          QString(QChar::ByteOrderMark) + "neighbour",
                          "line\nDELE neighbour",
                          "-rf",
                          "#?&+=%20"};
        // XML 1.0 has no way to write character 1, so an S3 list has to bring it in another form.
        // The other servers get a byte that is not valid UTF-8 at this place.
        if (host.isS3())
            names << QString(QChar(1)) + "control";
        else
            names << textOfName("caf\xe9");
        for (const QString &name : names) {
            const QString path = joinRemotePath(folder, name);
            const auto addIt = [&] { store.upload(path, name.toUtf8()); };
            if (refused.contains(name)) {
                QCOMPARE(failureOf(addIt), "Names with line breaks cannot be sent to this server");
                // Must neither throw for such a name nor let its second line through: the last
                // check finds the neighbour still there.
                store.createFolderIfMissing(path);
                continue;
            }
            addIt();
            const RemoteEntry entry = store.entry(folder, name);
            QCOMPARE(entry.path, path);
            QCOMPARE(store.download(entry.path), name.toUtf8());
            store.remove(entry);
            QCOMPARE(namesIn(store.list(folder)), QStringList("neighbour"));
        }
        QCOMPARE(store.download(neighbour), "neighbour");
    }

    void followsLinksOnceAndDeletesThemAlone_data()
    {
        addRows({"SFTP", "FTP by MLSD", "FTP by LIST", "FTP of a web host"});
    }
    void followsLinksOnceAndDeletesThemAlone()
    {
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        store.createFolder(folder + "/real");
        store.upload(folder + "/real/file", "old");
        // The targets are relative to the folder in which the links lie, and "missing" does not
        // exist.
        for (const auto &[link, target] :
             {std::pair("/to folder", "real"), std::pair("/to file", "real/file"),
              std::pair("/to nothing", "missing")})
            QVERIFY(QFile::link(target, folder + link));

        const RemoteEntry toFolder = store.entry(folder, "to folder");
        const RemoteEntry toFile = store.entry(folder, "to file");
        QVERIFY(toFolder.isDirectory && toFolder.isLink);
        QVERIFY(!toFile.isDirectory && toFile.isLink);
        // The size of the file behind the link, which holds "old". The link itself would have 9,
        // the length of "real/file".
        QCOMPARE(toFile.size, 3);
        // Some servers do not list a link that leads nowhere.
        const RemoteEntry toNothing = store.entry(folder, "to nothing");
        QVERIFY(!toNothing.isDirectory);
        QCOMPARE(namesIn(store.list(toFolder.path)), QStringList("file"));
        // The file behind the link gets the new content, and keeps its mode.
        QFile::setPermissions(folder + "/real/file", QFile::ReadOwner | QFile::WriteOwner);
        store.upload(toFile.path, "new");
        QCOMPARE(store.download(folder + "/real/file"), "new");
        // 0x0700 holds Qt's bits for the user who runs the test. They depend on who that is, so
        // they are left out of the comparison.
        QCOMPARE(QFile::permissions(folder + "/real/file") & ~QFile::Permissions(0x0700),
                 QFile::ReadOwner | QFile::WriteOwner);
        QVERIFY(QFileInfo(folder + "/to file").isSymLink());
        for (const RemoteEntry &entry : {toFolder, toFile, toNothing}) {
            // An entry that was not listed has an empty path, as toNothing has at some servers,
            // and there is nothing to remove then.
            if (!entry.path.isEmpty())
                store.remove(entry);
        }
        QCOMPARE(namesIn(store.list(folder)), QStringList("real"));
        QCOMPARE(namesIn(store.list(folder + "/real")), QStringList("file"));
    }

    // The server would wait at a pipe for ever, and our connection with it.
    void downloadsNoPipe()
    {
        const StorageHost host = testStore("SFTP");
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        QCOMPARE(mkfifo((folder + "/pipe").toLocal8Bit().constData(), 0666), 0);
        QVERIFY(QFile::link("pipe", folder + "/link"));
        store.upload(folder + "/file", "");
        // downloadOf only makes the item, so nothing is written to /nowhere. The pipe and the link
        // to it have to come out as failed at this point, before a read can begin.
        for (const auto &[name, status] :
             {std::pair("pipe", TransferStatus::failed), std::pair("link", TransferStatus::failed),
              std::pair("file", TransferStatus::queued)})
            QCOMPARE(downloadOf(store.entry(folder, name), "/nowhere").status, status);
    }

    void keepsWhoseAReplacedFileIs_data()
    {
        // The user id that the page has to have after the upload. Root can give the new file to
        // 65534 again; tester cannot and becomes its owner with 1000.
        QTest::addColumn<int>("owner");
        QTest::newRow("root") << 65534;
        QTest::newRow("tester") << 1000; // who cannot give files away
    }
    // Else the web server could not read its page any more.
    void keepsWhoseAReplacedFileIs()
    {
        StorageHost host = testStore("SFTP");
        QFile key(SshServers::instance().addKey({"-t", "ed25519", "-N", ""}));
        QVERIFY(key.open(QFile::ReadOnly));
        host.fields["Username"] = QTest::currentDataTag();
        host.fields["Authentication"] = "SSH Key";
        // The field takes the text of the key here, although its name speaks of a path.
        host.fields["PasswordKeyPath"] = QString::fromLatin1(key.readAll());
        const QString page = SshServers::instance().filesFolder() + "/page";
        StoreConnection(host).upload(page, "new");
        // QFile has no flag for the setgid bit, the 02000 in 02664, so stat is asked. A change of
        // owner can clear that bit, so a mode set before it might come out as 0664.
        struct stat now;
        QCOMPARE(stat(page.toLocal8Bit().constData(), &now), 0);
        QCOMPARE(now.st_size, 3);
        QTEST(int(now.st_uid), "owner");
        QCOMPARE(now.st_gid, gid_t(1001));
        QCOMPARE(now.st_mode & 07777, mode_t(02664));
    }

    void putsNoFileInThePlaceOfAFolder_data()
    {
        addRows(
            {"SFTP", "SFTP with small pieces", "FTP by MLSD", "FTP by LIST", "FTP of a web host"});
    }
    // A store that moves the old file aside before it renames the new one could do the same to a
    // folder, and the upload would seem to work. So the folder has to keep its name and its
    // content after the failure.
    void putsNoFileInThePlaceOfAFolder()
    {
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        store.createFolder(folder + "/data");
        store.upload(folder + "/data/a", "content");
        QVERIFY(!failureOf([&] { store.upload(folder + "/data", "file"); }).isEmpty());
        QCOMPARE(namesIn(store.list(folder)), QStringList("data"));
        QCOMPARE(store.download(folder + "/data/a"), "content");
    }

    void keepsThePermissionsOfAReplacedFile_data()
    {
        addRows({"FTP by MLSD", "FTP by LIST", "FTP of a web host"});
    }
    void keepsThePermissionsOfAReplacedFile()
    {
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        // Qt's digits stand for owner, user, group and others, so 0x7755 is rwxr-xr-x and 0x6600
        // is rw-------. The first gives the name "a -> b 30549", which looks like a link in a LIST
        // line; the mode has to be found all the same.
        for (const int permissions : {0x7755, 0x6600}) {
            const QString path = folder + "/a -> b " + QString::number(permissions);
            store.upload(path, "old");
            QVERIFY(QFile::setPermissions(path, QFile::Permissions(permissions)));
            store.upload(path, "new");
            QCOMPARE(store.download(path), "new");
            QCOMPARE(int(QFile::permissions(path) & ~QFile::Permissions(0x0700)),
                     permissions & ~0x0700);
        }
    }

    void replacesWhereTheServerDoesNotRename()
    {
        // This one renames over no file.
        const StorageHost host = testStore("SFTP with small pieces");
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        store.upload(folder + "/a", "old");
        // Left by a connection that broke off just before the end.
        store.upload(joinRemotePath(folder, asideNameOf("a")), "older");
        // Now "a" and its older version under the aside name exist together. The upload needs that
        // name for itself and must leave neither of the two old versions behind.
        store.upload(folder + "/a", "new");
        QCOMPARE(store.download(folder + "/a"), "new");
        QCOMPARE(QDir(folder).entryList(QDir::Files | QDir::Hidden), QStringList("a"));
    }

    void putsBackWhatAnEarlierUploadMovedAway_data()
    {
        addRows({"SFTP with small pieces", "FTP by MLSD"});
    }
    // Before anything else: this upload may fail too.
    void putsBackWhatAnEarlierUploadMovedAway()
    {
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        // 244 characters, which leaves 11 up to the usual limit of 255. So the aside name cannot
        // be this one with a long addition.
        const QString name = QString(240, 'a') + ".php";
        store.upload(joinRemotePath(folder, asideNameOf(name)), "old");
        const QString failure = failureOf([&] {
            store.run([path = joinRemotePath(folder, name)](StorageAdapter &adapter) {
                QBuffer buffer;
                buffer.setData("new");
                buffer.open(QIODevice::ReadOnly);
                TransferProgress progress;
                // Cancelled before the upload begins, so the new content cannot arrive. What
                // counts is that the old file gets its name back before the upload gives up.
                progress.stop.cancel();
                adapter.upload(path, buffer, "87654321-b", progress);
            });
        });
        QCOMPARE(failure, "Cancelled");
        QCOMPARE(QDir(folder).entryList(QDir::Files | QDir::Hidden), QStringList(name));
        QCOMPARE(store.download(joinRemotePath(folder, name)), "old");
    }

    void takesNoPartForTheWholeFolder_data()
    {
        addRows({"FTP by MLSD", "FTP by LIST", "FTP by NLST", "FTP of a web host"});
    }
    // One folder may be listed only in part, the other not at all. Files that a list does not show
    // must not be taken for files that do not exist.
    void takesNoPartForTheWholeFolder()
    {
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection store(host);
        const QString own = testFolder(host);
        QVERIFY(QDir().mkpath(own + "/closed") && QDir().mkpath(own + "/many"));
        QVERIFY(QFile::setPermissions(own, QFile::Permissions(0x7755)));
        QList<TransferItem> uploads;
        for (int i = 0; i < 40; ++i) {
            const QString name = QString("/%1").arg(i);
            save(own + "/many" + name, "x");
            save(own + "/closed" + name, "x");
            for (const char *folder : {"/many", "/closed"})
                uploads << TransferItem::make(TransferType::upload, "/a", own + folder + name);
        }
        // Write and search for the owner, search alone for the others, read for nobody: a path
        // inside can be asked for, but a list cannot be had.
        QVERIFY(QFile::setPermissions(own + "/closed", QFile::Permissions(0x3311)));
        uploads << TransferItem::make(TransferType::upload, "/a", own + "/many/new")
                << TransferItem::make(TransferType::upload, "/a", own + "/closed/new")
                << TransferItem::make(TransferType::upload, "/a", own + "/new/new");

        store.run([&](StorageAdapter &adapter) {
            const FolderListing closed = adapter.listFolder(own + "/closed");
            QVERIFY(closed.entries.isEmpty() && !closed.isWhole());
            const FolderListing many = adapter.listFolder(own + "/many");
            const bool isCut = host.displayName == "FTP of a web host";
            // The web host stops at 30 of the 40 files, and its remark ends up in gap. The other
            // servers show all 40 and leave gap empty.
            QCOMPARE(many.gap, isCut ? "Output truncated to 30 matches" : "");
            QVERIFY(isCut || many.entries.size() == 40);
            // 83 paths are asked about. 40 exist in each of the two folders; the three called
            // "new" do not, and the last of them lies in a folder that is missing as well. So 80
            // are taken, although the lists show fewer.
            QCOMPARE(takenRemotePaths(adapter, uploads, own, {}).size(), 80);
            FolderWalk walk;
            const RemoteEntry folder{own, "own", true};
            // A folder that is not listed whole has to end the walk with an error, or a download
            // of the folder would lack files and look complete.
            const QString failure
                = failureOf([&] { walkRemoteFolder(adapter, folder, "/nowhere", {}, walk); });
            QVERIFY2(failure.startsWith("The server does not list all of " + own + "/closed: "),
                     qPrintable(failure));
        });
    }

    void fillsADropBox()
    {
        const StorageHost host = testStore("FTP by MLSD");
        StoreConnection store(host);
        const QString folder = FtpServers::instance().filesFolder() + "/drop";
        QVERIFY(QDir().mkpath(folder));
        QVERIFY(QFile::setPermissions(folder, QFile::Permissions(0x7777)));
        store.upload(folder + "/a", "content");
        // Read from the disk and not through the store, so that only the upload has to work in
        // this folder.
        QFile file(folder + "/a");
        QVERIFY(file.open(QFile::ReadOnly));
        QCOMPARE(file.readAll(), "content");
    }

    // It would hold the connection whose end tells the server that the file is whole.
    void givesNoConnectionToAnotherProgram()
    {
        // Starts another program at the first read, in the middle of the upload. It lives for 5 s
        // and would hold an inherited connection that long, while the store below is given waits
        // of 2 s.
        struct File : QBuffer
        {
            qint64 readData(char *to, qint64 most) override
            {
                if (pos() == 0)
                    QProcess::startDetached("sleep", {"5"});
                return QBuffer::readData(to, most);
            }
        };
        const StorageHost host = testStore("FTP by MLSD");
        StoreConnection store(host, {10s, 2s, 2s});
        const QString folder = testFolder(host);
        store.createFolder(folder);
        store.run([folder](StorageAdapter &adapter) {
            File file;
            file.setData("content");
            file.open(QIODevice::ReadOnly);
            TransferProgress progress;
            adapter.upload(folder + "/a", file, "12345678-a", progress);
        });
        QCOMPARE(store.download(folder + "/a"), "content");
    }

    void uploadsAFileThatGrows_data() { addRows({"FTP by MLSD", "S3 by path"}); }
    // As a log does.
    void uploadsAFileThatGrows()
    {
        // Claims 5 bytes while 14 can be read, like a file that grows after its size was asked
        // for. Only the announced bytes may be sent, so "first" arrives and " and more" does not.
        struct GrowingFile : QBuffer
        {
            qint64 size() const override { return 5; }
        };
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.createFolder(folder);
        const QString path = joinRemotePath(folder, "log");
        store.run([path](StorageAdapter &adapter) {
            GrowingFile file;
            file.setData("first and more");
            file.open(QIODevice::ReadOnly);
            TransferProgress progress;
            adapter.upload(path, file, "12345678-a", progress);
        });
        QCOMPARE(store.download(path), "first");
    }

    void downloadsAFileThatGrows()
    {
        // While the first bytes arrive, more is added than fits between server and client.
        struct Copy : QBuffer
        {
            // The very file that the server sends, opened through the disk. It is opened
            // unbuffered below, so that added bytes are there for the server at once.
            QFile source;
            bool hasGrown = false;

            qint64 writeData(const char *from, qint64 size) override
            {
                // Only the first write adds to the source; otherwise each piece that arrives would
                // bring another 50 MB.
                if (!std::exchange(hasGrown, true))
                    source.write(QByteArray(50'000'000, 'b'));
                return QBuffer::writeData(from, size);
            }
        };
        StorageHost host = testStore("FTPS explicit");
        trustServer(host);
        StoreConnection store(host);
        const QString path = FtpServers::instance().filesFolder() + "/log";
        const QByteArray content = store.run([path](StorageAdapter &adapter) {
            Copy copy;
            copy.source.setFileName(path);
            if (!copy.source.open(QFile::WriteOnly | QFile::Unbuffered)
                || copy.source.write(QByteArray(8'000'000, 'a')) < 0)
                throw StorageError(copy.source.errorString());
            copy.open(QIODevice::WriteOnly);
            TransferProgress progress;
            adapter.download(path, copy, progress);
            return copy.data();
        });
        // 8000000 times a and not a single b: the download has to end at the size the file had at
        // its beginning.
        QVERIFY(content == QByteArray(8'000'000, 'a'));
    }

    void movesNoHalfOfAFileThatIsSavedMeanwhile_data()
    {
        QTest::addColumn<QString>("store");
        QTest::addColumn<bool>("isUpload");
        QTest::addColumn<QList<int>>("sizes"); // as it is saved, in MB
        QTest::addColumn<bool>("isLog");
        QTest::addColumn<bool>("arrives");
        for (const char *store :
             {"SFTP", "FTP by MLSD", "FTP by LIST", "FTP of a web host", "S3 by path"}) {
            for (const bool isUpload : {true, false}) {
                // For a download the source is changed through its path on the server's disk, and
                // S3 names are not used as such paths here.
                if (!isUpload && QByteArray(store).startsWith("S3"))
                    continue;
                const auto row
                    = [&](const char *name, const QList<int> &sizes, bool isLog, bool arrives) {
                          QTest::addRow("%s %s: %s", store, isUpload ? "up" : "down", name)
                              << store << isUpload << sizes << isLog << arrives;
                      };
                // The file has 30 MB at first. {20} is one save during the first try, so the
                // second is quiet and brings 20 MB. {31, 32} disturbs both tries and has to fail.
                // The log grows by 1 MB in a try and is taken nevertheless, since what was there
                // before has not changed.
                row("once, shorter", {20}, false, true);
                row("once, longer", {40}, false, true);
                row("again and again", {31, 32}, false, false);
                row("a log", {1, 1}, true, true);
            }
        }
    }
    void movesNoHalfOfAFileThatIsSavedMeanwhile()
    {
        QFETCH(QString, store);
        QFETCH(bool, isUpload);
        QFETCH(QList<int>, sizes);
        QFETCH(bool, isLog);
        QFETCH(bool, arrives);
        const StorageHost host = testStore(store);
        StoreConnection connection(host);
        const QString folder = testFolder(host);
        connection.createFolder(folder);
        const QTemporaryDir local;
        const QString remotePath = joinRemotePath(folder, "file");
        const QString localPath = local.filePath("file");
        // Large enough that the first piece is only a fraction of the file when the work is done.
        QByteArray content(30'000'000, 'a');
        TransferItem item;
        if (isUpload) {
            item = TransferItem::make(TransferType::upload, localPath, remotePath);
            connection.upload(remotePath, "old");
        } else {
            item = TransferItem::make(TransferType::download, remotePath, localPath);
            // The folder was made through the server and may belong to another user, but the test
            // has to save the source in it.
            QVERIFY(QFile::setPermissions(folder, QFile::Permissions(0x7777)));
            save(localPath, "old");
        }
        save(item.sourcePath, content);
        const auto work = [&] {
            if (sizes.isEmpty())
                return;
            const QByteArray more(sizes.takeFirst() * 1'000'000, char('z' - sizes.size()));
            save(item.sourcePath, more, isLog ? QIODevice::Append : QIODevice::Truncate);
            // Follows the source from save to save, so at the end it is what a whole copy has to
            // equal.
            content = isLog ? content + more : more;
        };
        const QString failure = failureOf([&] {
            connection.run([&](StorageAdapter &adapter) {
                BusyStore busy(adapter, work);
                TransferProgress progress;
                moveFile(busy, item, progress);
            });
        });
        const QByteArray arrived
            = isUpload ? connection.download(remotePath) : contentOf(localPath);
        if (arrives) {
            QCOMPARE(failure, "");
            // A log may lack its latest lines, but has to be an unbroken beginning of the source
            // and longer than the first 30 MB. Another file has to be the last one saved, byte for
            // byte.
            QVERIFY(isLog ? arrived.size() > 30'000'000 && content.startsWith(arrived)
                          : arrived == content);
        } else {
            QVERIFY2(failure.endsWith("changed while it was sent, also at the second try"),
                     qPrintable(failure));
            QCOMPARE(arrived, "old");
        }
        // Just "file" itself, so no part was left behind, not even by an upload that failed.
        if (isUpload)
            QCOMPARE(connection.list(folder).size(), 1);
    }

    void movesWhatIsSavedBehindTheLastPiece_data()
    {
        QTest::addColumn<QString>("store");
        // What the file holds when the upload begins. The empty one is like a save that has cut
        // the old content and not yet written the new.
        QTest::addColumn<QByteArray>("before");
        for (const char *store : {"SFTP", "FTP by MLSD", "FTP by LIST", "S3 by path"}) {
            QTest::addRow("%s", store) << store << QByteArray("before");
            QTest::addRow("%s: empty for a moment", store) << store << QByteArray();
        }
    }
    // A small file is read long before the server has it.
    void movesWhatIsSavedBehindTheLastPiece()
    {
        QFETCH(QString, store);
        QFETCH(QByteArray, before);
        const StorageHost host = testStore(store);
        StoreConnection connection(host);
        const QString folder = testFolder(host);
        connection.createFolder(folder);
        const QTemporaryDir local;
        const TransferItem item = TransferItem::make(TransferType::upload, local.filePath("file"),
                                                     joinRemotePath(folder, "file"));
        save(item.sourcePath, before);
        const auto saveAnew = [&] {
            // Once the file holds "new" this is false, so a second try runs undisturbed, and a
            // second call within the same try does no harm.
            if (contentOf(item.sourcePath) == before)
                save(item.sourcePath, "new");
        };
        connection.run([&](StorageAdapter &adapter) {
            BusyStore busy(adapter, saveAnew);
            TransferProgress progress;
            moveFile(busy, item, progress);
        });
        // The first piece is already the whole of so small a file, so the change comes after it.
        // It can only be noticed by looking at the source again.
        QCOMPARE(connection.download(item.destPath), "new");
    }

    void leavesNothingToAnEarlierTry_data()
    {
        QTest::addColumn<QString>("store");
        for (const char *store : {"SFTP", "FTP by MLSD", "FTP by LIST", "FTP of a web host"})
            QTest::newRow(store) << store;
    }
    // A server that was held up may write what it got long after the next try has begun.
    void leavesNothingToAnEarlierTry()
    {
        QFETCH(QString, store);
        const StorageHost host = testStore(store);
        StoreConnection connection(host);
        const QString folder = testFolder(host);
        connection.createFolder(folder);
        const QString id = "12345678-a";
        const QString part = joinRemotePath(folder, partNameOf(id));
        connection.upload(part, "earlier", "another");
        QFile earlierTry(part);
        // The open file plays the server process that still serves the earlier try. It stays with
        // that file even when the name goes to another.
        QVERIFY(earlierTry.open(QFile::ReadWrite | QFile::Unbuffered));
        const QString path = joinRemotePath(folder, "file");
        connection.upload(path, "new", id);
        // Written from the start of the earlier file, after the new upload is done. Had the upload
        // reused that file as its part, these 7 bytes would now stand in "file", which would read
        // "earlier" and not "new".
        QCOMPARE(earlierTry.write("earlier"), 7);
        QCOMPARE(connection.download(path), "new");
        QCOMPARE(connection.list(folder).size(), 1);
    }

    void takesNoHalfOfAFileThatGoesMeanwhile_data()
    {
        QTest::addColumn<QString>("missing");
        QTest::newRow("SFTP") << "No such file";
        QTest::newRow("FTP by MLSD") << "550 file: No such file or directory";
        QTest::newRow("FTP by LIST") << "550 Could not get file size.";
        QTest::newRow("FTP of a web host") << "550 Can't check for file existence";
    }
    void takesNoHalfOfAFileThatGoesMeanwhile()
    {
        QFETCH(QString, missing);
        const StorageHost host = testStore(QTest::currentDataTag());
        StoreConnection connection(host);
        const QString folder = testFolder(host);
        connection.createFolder(folder);
        const QTemporaryDir local;
        const TransferItem item = TransferItem::make(
            TransferType::download, joinRemotePath(folder, "file"), local.filePath("file"));
        save(item.destPath, "old");
        save(item.sourcePath, QByteArray(30'000'000, 'a'));
        QFile source(item.sourcePath);
        QVERIFY(source.open(QFile::ReadWrite));
        const QDateTime before = QDateTime::currentDateTime().addDays(-1);
        // A day back, so that the write during the download shows in the modification time even
        // where a server gives it only to the minute.
        QVERIFY(source.setFileTime(before, QFile::FileModificationTime));
        const auto work = [&source] {
            // The server may still have the file open and send it to its end, partly a and partly
            // z. That the name is gone has to be enough to drop what arrived.
            source.write(QByteArray(30'000'000, 'z'));
            source.remove();
        };
        const QString failure = failureOf([&] {
            connection.run([&](StorageAdapter &adapter) {
                BusyStore busy(adapter, work);
                TransferProgress progress;
                moveFile(busy, item, progress);
            });
        });
        QVERIFY2(failure.endsWith(missing), qPrintable(failure));
        QCOMPARE(contentOf(item.destPath), "old");
    }

    void beginsAnewWhenTheServerGivesUpAKeptConnection()
    {
        const StorageHost host = testStore("S3");
        StoreConnection store(host);
        const QString folder = testFolder(host);
        store.upload(folder + "a", "content");
        // Set after the first upload, so that the connection kept from it is the one that breaks.
        // The second upload has to get through without an error.
        S3Server::instance().set("fault hang-up");
        store.upload(folder + "a", "newer content");
        QCOMPARE(store.download(folder + "a"), "newer content");
    }

    void proposesOnlyAnAddressThatWorks()
    {
        StorageHost host = testStore("S3 by path");
        S3Server &server = S3Server::instance();
        // The host seems to name the bucket, but the server wants it in the path.
        host.fields["Endpoint URL"] = QString("http://files.localhost:%1").arg(server.port());
        // instance() is one server for the whole run, so the setting lasts until it is put back
        // below. The inner block ends the store before that.
        server.set("path-only yes");
        const QString folder = testFolder(host);
        {
            StoreConnection store(host);
            store.upload(folder + "a", "content");
            QCOMPARE(store.entry(folder, "a").size, 7);
        }
        server.set("path-only no");
        // Read through the ordinary address, which shows that the upload went to the same bucket
        // and under the right name.
        QCOMPARE(StoreConnection(testStore("S3 by path")).download(folder + "a"), "content");
        host.fields["Bucket Name"] = " ";
        QCOMPARE(failureOf([&] { StoreConnection(host).list(""); }), "S3: Bucket name is required");
    }

    void listsAllPages_data()
    {
        QTest::addColumn<QByteArray>("setting");
        QTest::newRow("today's stores") << QByteArray("old-lists no");
        QTest::newRow("old stores") << QByteArray("old-lists yes");
    }
    void listsAllPages()
    {
        QFETCH(QByteArray, setting);
        S3Server &server = S3Server::instance();
        const StorageHost host = testStore("S3 by host");
        StoreConnection store(host);
        const QString folder = testFolder(host);
        for (const char *name : {"a", "b", "c/", "d", "e"})
            store.upload(folder + name, "");
        // Five names at two a page need at least three pages, so the store has to ask for more
        // than once after the first answer.
        server.set("page-size 2");
        server.set(setting);
        const QStringList names = namesIn(store.list(folder));
        // Put back before the comparison, which leaves the function when it fails; the tests after
        // it would then get the small pages too.
        server.set("page-size 1000");
        server.set("old-lists no");
        QCOMPARE(names, QStringList({"c", "a", "b", "d", "e"}));
    }

    // Else whoever asked would wait for ever.
    void answersWhateverAStepThrows()
    {
        StoreConnection store(testStore("S3"));
        QCOMPARE(failureOf([&] {
                     // Not a StorageError, so errors that the storage code did not raise itself
                     // have to come back as well. The list afterwards shows that the store still
                     // takes steps.
                     store.run([](StorageAdapter &) { throw std::runtime_error("No memory"); });
                 }),
                 "No memory");
        store.list("");
    }

    void refusesWhatCannotWork_data()
    {
        QTest::addColumn<QString>("protocol");
        QTest::addColumn<QMap<QString, QString>>("fields");
        QTest::addColumn<QString>("error");
        using Fields = QMap<QString, QString>;
        // "h" is none of the test servers: the missing password has to be noticed from the fields,
        // before a connection matters.
        const Fields login{{"Address", "h"}, {"Username", "u"}};
        QTest::newRow("protocol") << "sftp" << Fields{} << "Unknown storage protocol: sftp";
        QTest::newRow("S3 key") << "Amazon S3" << Fields{{"AccessKeyId", "a"}}
                                << "S3: Access key and secret key are required";
        QTest::newRow("SFTP host")
            << "SFTP" << Fields{{"Username", "u"}} << "SFTP: Host and username are required";
        QTest::newRow("SFTP password")
            << "SFTP" << login << "SFTP: Password is required for password authentication";
        Fields withKey = login;
        withKey["Authentication"] = "SSH Key";
        QTest::newRow("SFTP key") << "SFTP" << withKey
                                  << "SFTP: SSH key is required for key authentication";
        QTest::newRow("FTP host") << "FTP / FTPS" << Fields{} << "FTP: Host address is required";
        QTest::newRow("FTP host with more")
            << "FTP / FTPS" << Fields{{"Address", "evil.example/ftp.example"}}
            << "FTP: \"evil.example/ftp.example\" is not a host";
    }
    void refusesWhatCannotWork()
    {
        QFETCH(QString, protocol);
        // The alias is needed, because the comma in QMap<QString, QString> would split the
        // arguments of the macro.
        QFETCH(Fields, fields);
        const StorageHost host{.protocol = protocol, .fields = fields};
        QTEST(failureOf([&] { StoreConnection(host).list("/"); }), "error");
    }

    void endsWithAnErrorAtAnotherServer_data()
    {
        addRows({"SFTP", "FTP by LIST", "FTPS implicit", "S3 by path"});
    }
    // Never in an empty folder.
    void endsWithAnErrorAtAnotherServer()
    {
        using Step = ScriptedServer::Step;
        // Answers in HTTP whoever connects. SFTP and FTP get a greeting that is not theirs, FTPS
        // gets no handshake, and S3 gets a web page in place of a list.
        const ScriptedServer server(
            {{Step::Send, "HTTP/1.1 200 OK\r\nContent-Length: 20\r\n\r\n<html><p>hello</html>"},
             {Step::Wait, {}, 300},
             {Step::Close}});
        const StorageHost host = testStore(QTest::currentDataTag(), server.port());
        const StoragePatience patience{5s, 2s, 2s};
        QVERIFY(!failureOf([&] { StoreConnection(host, patience).list("/"); }).isEmpty());
    }

    void stopsAnEndlessAnswer()
    {
        using Step = ScriptedServer::Step;
        // Without a Content-Length the client cannot know the size beforehand and has to count
        // what arrives. The body has 136314880 bytes, which is more than 128 MB whether a megabyte
        // is 1000000 or 1048576 bytes.
        const ScriptedServer server({{Step::Send, "HTTP/1.1 200 OK\r\n\r\n"},
                                     {Step::Send, QByteArray(130 * 1024 * 1024, 'x')}});
        const StorageHost host = testStore("S3 by path", server.port());
        QVERIFY(failureOf([&] { StoreConnection(host).list("/"); }).contains("longer than 128 MB"));
    }

    // Else an upload would replace it unasked.
    void listsWhatStandsOnAnOddLine()
    {
        using Step = ScriptedServer::Step;
        // The first line describes a properly; the second holds a name but no facts that can be
        // read. So the store asks again with NLST, which gives bare names, and tries CWD on b,
        // which it knows only from there. The 550 tells it that b is not a folder.
        const ScriptedServer lines(
            {{Step::Send, "type=file;size=5; a\r\n??? ? b\r\n"}, {Step::Close}});
        const ScriptedServer names({{Step::Send, "a\r\nb\r\n"}, {Step::Close}});
        const auto passive = [](const ScriptedServer &data) {
            // An EPSV answer names just a port, so each list gets a server of its own for its
            // data: lines for MLSD, names for NLST.
            return "229 Passive (|||" + QByteArray::number(data.port()) + "|)\r\n";
        };
        // This store is made only to learn the user name, and nothing connects to port 1.
        const QByteArray user = testStore("FTP by MLSD", 1).readUsername().toUtf8();
        // The 230 comes right after USER, so no PASS is expected, and a single TYPE A holds for
        // both lists.
        const ScriptedServer server({{Step::Send, "220 Hello\r\n"},
                                     {Step::Expect, "USER " + user + "\r\n"},
                                     {Step::Send, "230 Welcome\r\n"},
                                     {Step::Expect, "PWD\r\n"},
                                     {Step::Send, "257 \"/\"\r\n"},
                                     {Step::Expect, "CWD /\r\n"},
                                     {Step::Send, "250 Yes\r\n"},
                                     {Step::Expect, "EPSV\r\n"},
                                     {Step::Send, passive(lines)},
                                     {Step::Expect, "TYPE A\r\n"},
                                     {Step::Send, "200 Yes\r\n"},
                                     {Step::Expect, "MLSD\r\n"},
                                     {Step::Send, "150 Here\r\n226 Done\r\n"},
                                     {Step::Expect, "EPSV\r\n"},
                                     {Step::Send, passive(names)},
                                     {Step::Expect, "NLST\r\n"},
                                     {Step::Send, "150 Here\r\n226 Done\r\n"},
                                     {Step::Expect, "CWD /b\r\n"},
                                     {Step::Send, "550 No folder\r\n"}});
        StoreConnection store(testStore("FTP by MLSD", server.port()));
        QCOMPARE(namesIn(store.list("/")), QStringList({"a", "b"}));
    }

    // A step that only hears of it from the server's refusal may not be done again.
    void noticesThatTheServerHungUpMeanwhile()
    {
        using Step = ScriptedServer::Step;
        const QByteArray user = testStore("FTP by LIST", 1).readUsername().toUtf8();
        const ScriptedServer server({{Step::Send, "220 Hello\r\n"},
                                     {Step::Expect, "USER " + user + "\r\n"},
                                     {Step::Send, "230 Welcome\r\n"},
                                     {Step::Expect, "PWD\r\n"},
                                     {Step::Send, "257 \"/\"\r\n"},
                                     {Step::Wait, {}, 100},
                                     {Step::Send, "421 Timeout\r\n"},
                                     {Step::Close}});
        StoreConnection store(testStore("FTP by LIST", server.port()));
        // 1000 rounds with 10 ms between them take at least 10 s, while the server hangs up after
        // about 100 ms. If keepAlive did not notice, the loop would end without an error and the
        // text would be empty.
        const auto rest = [](StorageAdapter &adapter) {
            for (int i = 0; i < 1000; ++i) {
                adapter.keepAlive();
                QThread::msleep(10);
            }
        };
        QCOMPARE(failureOf([&] { store.run(rest); }), "FTP: The server closed the connection");
        QTRY_VERIFY(store.thread().hasEnded()); // a moment behind the answer
    }

private:
    using Fields = QMap<QString, QString>;

    // The tests read the row's tag and not the column. The column is there because QTest takes no
    // rows before one has been added.
    static void addRows(std::initializer_list<const char *> stores)
    {
        QTest::addColumn<QString>("store");
        for (const char *store : stores)
            QTest::newRow(store) << store;
    }

    // As the user does when asked about the certificate.
    static void trustServer(StorageHost &host)
    {
        // The first try has to fail, since its error carries the certificate. The fingerprint goes
        // into the caller's host, so a StoreConnection made from it afterwards accepts this
        // server.
        try {
            StoreConnection(host).list("/");
            QFAIL("An unknown certificate was taken");
        } catch (const StorageError &error) {
            QCOMPARE(error.kind, StorageError::NotTrusted);
            QCOMPARE(error.certificate->name, "KORVEL test server");
            QVERIFY(error.certificate->problem.startsWith("Nobody that this device trusts"));
            host.setField("FtpCertificate", error.certificate->sha256);
        }
    }
};

// No window is shown in these tests, so an application without a GUI is enough.
QTEST_GUILESS_MAIN(TestStorageAdapters)
#include "tst_storage_adapters.moc"
