/*
 * Drives the real program through its windows against local S3, FTP and SFTP servers, with one
 * data row for each. A row makes a storage profile, uploads a folder, downloads part of it,
 * deletes two files, and then starts the program a second time to find the profile and the
 * finished transfers again. What lands on the server is read back by a separate command line
 * client, so a mistake that the program makes in both directions can't cancel itself out. The
 * steps share no state but the open window: each begins on the screen where the one before
 * stopped, and STEP ends the row once a step has failed.
 */
#include "connection_steps.h"
#include "program_process.h"
#include "testing/servers/file_servers.h"
#include "testing/servers/ssh_servers.h"

#include <QDir>
#include <QGuiApplication>
#include <QTest>

// A file store, the keys that make its profile, and a second client that sees what lies there.
struct Store
{
    // makeProfile() finds the protocol by this text, picks the button for the connection test by
    // it and, for S3 and FTP, expects it in the success message.
    QString name;
    // A field's label stands at an even index and its value right after it. The profile's own name
    // comes first, so fields[1] is the text to look for in the list of storages.
    QStringList fields; // names and values, as they stand in the form
    QString folder; // empty: the root
    // Takes the path with the folder already in front and returns the file's bytes. If the client
    // fails, it returns an error text or nothing, and the comparison in upload() fails.
    std::function<QByteArray(const QString &path)> witness;
};

// From an empty list of stores to files that went there and back, in the real program.
class TestStorageWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void movesFilesThereAndBack_data();
    void movesFilesThereAndBack();

private:
    static void makeProfile(ProgramProcess &program, const Store &store);
    static void addJumpHostAndProxy(ProgramProcess &program);
    static void opensWithoutItsClient(ProgramProcess &program, const Store &store);
    static void upload(ProgramProcess &program, const Store &store);
    static void downloadAndDelete(ProgramProcess &program, const Store &store);

    // The keys are the row names from movesFilesThereAndBack_data(). A row without its entry here
    // would get an empty Store from operator[], not an error.
    QMap<QString, Store> m_stores;
};

// Returns standard output with standard error behind it, so a client's complaint turns up in the
// failed comparison. The price is that a client has to stay silent on success: one extra line
// would spoil the bytes.
static QByteArray output(const QString &program, const QStringList &arguments,
                         const QStringList &environment = {})
{
    QProcess process;
    // setEnvironment() replaces the whole environment, so the system's variables go in first; with
    // the extra ones alone the client would lose HOME and the like.
    process.setEnvironment(QProcess::systemEnvironment() + environment);
    process.start(program, arguments);
    process.waitForFinished();
    return process.readAllStandardOutput() + process.readAllStandardError();
}

// Line ends, a letter outside ASCII and a four-byte UTF-8 character: a transfer that converts line
// ends or recodes text changes these bytes and fails.
static const QByteArray letter = "Dear Ada,\nüber alles \xf0\x9f\x98\x80\n";

static Store s3Store()
{
    // Captured by value in the witness, which runs long after this function has returned.
    const QString endpoint = QString("http://localhost:%1").arg(S3Server::instance().port());
    return {"S3 Compatible",
            {"Display Name", "Backups", "Access Key ID", S3Server::accessKey(), "Secret Access Key",
             S3Server::secretKey(), "Endpoint URL", endpoint, "Bucket Name", S3Server::bucket()},
            {},
            [endpoint](const QString &path) {
                // The final "-" makes the client write the object to standard output instead of a
                // file.
                return output("aws",
                              {"--endpoint-url", endpoint, "s3", "cp",
                               "s3://" + S3Server::bucket() + '/' + path, "-"},
                              {"AWS_ACCESS_KEY_ID=" + S3Server::accessKey(),
                               "AWS_SECRET_ACCESS_KEY=" + S3Server::secretKey(),
                               "AWS_DEFAULT_REGION=us-east-1"});
            }};
}

static Store ftpStore()
{
    const FtpServers &servers = FtpServers::instance();
    const QString port = QString::number(servers.port(FtpServers::Mlsd));
    return {"FTP / FTPS",
            {"Display Name", "Print shop", "Host Address", "127.0.0.1", "Port", port, "Username",
             "tester", "Password", ServerScript::password()},
            servers.filesFolder(),
            [port](const QString &path) {
                // FTP addresses start at the login folder; the encoded slash makes curl start at
                // the server's root. A space can't stand in an address, so "New Year" becomes
                // "New%20Year". With -sS curl drops its progress meter, which would otherwise mix
                // into the result, but still reports errors.
                return output(
                    "curl",
                    {"-sS", "-u", "tester:" + ServerScript::password(),
                     "ftp://127.0.0.1:" + port + "/%2F" + QString(path).replace(' ', "%20")});
            }};
}

static Store sftpStore()
{
    SshServers &servers = SshServers::instance();
    const QString port = QString::number(servers.port(SshServers::Password));
    // The program logs in with the password from the form. scp takes no password as an argument,
    // so the witness gets a key instead.
    const QString key = servers.addKey({"-t", "ed25519", "-N", ""});
    return {"SFTP",
            {"Session Name", "Web server", "SSH Host", "127.0.0.1", "SSH Port", port,
             "SSH Username", SshServers::user(), "SSH Password", SshServers::password()},
            servers.filesFolder(),
            [key, port](const QString &path) {
                const QString copy = QDir::home().filePath("witness");
                // Without this, a failed scp would leave the copy from an earlier call, and the
                // check would pass on old bytes.
                QFile::remove(copy);
                // -s makes scp speak SFTP. The two host key options keep it from asking about an
                // unknown host and from remembering it.
                output("scp",
                       {"-s", "-P", port, "-i", key, "-o", "StrictHostKeyChecking=no", "-o",
                        "UserKnownHostsFile=/dev/null", SshServers::user() + "@127.0.0.1:" + path,
                        copy});
                QFile file(copy);
                return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
            }};
}

void TestStorageWalk::initTestCase()
{
    // Built once and shared by the rows; the servers' ports are read here and written into the
    // form fields and the witnesses.
    m_stores = {{"S3", s3Store()}, {"FTP", ftpStore()}, {"SFTP", sftpStore()}};
    // These three files on two levels are what upload() sends. The counts and names in the later
    // steps depend on them: 3 files go up, and 2027 holds exactly one.
    for (const char *name : {"Letters/2027/ada.txt", "Letters/list.csv", "Letters/old.tmp"}) {
        QDir::home().mkpath(QFileInfo(name).path());
        QFile file(QDir::home().filePath(name));
        QVERIFY(file.open(QFile::WriteOnly) && file.write(letter) > 0);
    }
}

void TestStorageWalk::movesFilesThereAndBack_data()
{
    QTest::addColumn<QString>("store");
    for (const char *store : {"S3", "FTP", "SFTP"})
        QTest::newRow(store) << store;
}

void TestStorageWalk::addJumpHostAndProxy(ProgramProcess &program)
{
    // Called by makeProfile() with the SFTP form open and its own fields filled. It adds a second
    // SSH server as jump host and a SOCKS proxy, then runs the connection test and leaves the form
    // ready to be saved.
    const SshServers &servers = SshServers::instance();
    QVERIFY(program.tabTo("Use SSH Jump Host (Bastion)"));
    program.press({"space"});
    QVERIFY(fill(program, "Jump Host", "127.0.0.1"));
    QVERIFY(fill(program, "Jump Port", QString::number(servers.port(SshServers::Interactive))));
    QVERIFY(fill(program, "Jump Username", SshServers::user()));
    QVERIFY(fill(program, "Jump Password", SshServers::password()));
    QVERIFY(program.tabTo("Use Proxy (HTTP/SOCKS5)"));
    program.press({"space"});
    QVERIFY(fill(program, "Proxy Host", "127.0.0.1"));
    QVERIFY(fill(program, "Proxy Port", QString::number(servers.socksPort())));
    QVERIFY(fill(program, "Proxy Username (optional)", SshServers::user()));
    QVERIFY(fill(program, "Proxy Password (optional)", SshServers::password()));

    program.press({"ctrl+t"});
    // The program asks about the host keys in the order of the way, jump host first and target
    // second. Waiting until an address has gone keeps the next Return from answering the same
    // question twice.
    for (const auto hop : {SshServers::Interactive, SshServers::Password}) {
        const QString address = QString("127.0.0.1:%1").arg(servers.port(hop));
        QVERIFY(program.shows(address));
        QVERIFY(program.tabTo("Trust & Connect"));
        program.press({"Return"});
        QVERIFY(program.hides(address));
    }
    QVERIFY(program.shows("SSH Success"));
    program.press({"Return"});
}

void TestStorageWalk::makeProfile(ProgramProcess &program, const Store &store)
{
    QVERIFY(program.click("Storage"));
    QVERIFY(program.shows("Your Storages"));
    QVERIFY(program.click("Add Storage"));
    QVERIFY(program.shows("Select Protocol"));
    QVERIFY(program.tabTo(store.name));
    program.press({"Return"});
    // Goes in pairs: for S3, i = 0 fills "Display Name" with "Backups" and i = 2 goes on with
    // "Access Key ID". A list of odd length would read past its end.
    for (qsizetype i = 0; i < store.fields.size(); i += 2)
        QVERIFY(fill(program, store.fields[i], store.fields[i + 1]));
    if (store.name == "SFTP") {
        STEP(addJumpHostAndProxy(program));
    } else {
        QVERIFY(program.click(store.name.startsWith("S3") ? "Test Storage Connection"
                                                          : "Test FTP Connection"));
        QVERIFY(program.shows("Successfully connected to " + store.name + " host!"));
    }
    program.press({"ctrl+s"});
    // Saving leads straight into the new storage; upload() starts from this view.
    QVERIFY(program.shows("Root Directory"));
}

// Answers the system's file dialog.
static void choose(ProgramProcess &program, const QString &title, const QString &path)
{
    // Keys typed before the dialog is there would go to the program's own window, and a click
    // before it has gone would miss that window.
    QVERIFY(program.shows(title));
    program.type(path);
    program.press({"Return"});
    QVERIFY(program.hides(title));
}

void TestStorageWalk::upload(ProgramProcess &program, const Store &store)
{
    // A folder such as "/srv/files" gives two rounds, "srv" and "files"; an empty one gives none
    // and the walk stays in the root. The search narrows the list to the folder, and the loop
    // waits for the search field to go before opening it again.
    for (const QString &folder : store.folder.split('/', Qt::SkipEmptyParts)) {
        QVERIFY(program.click("Search"));
        program.type(folder);
        QVERIFY(program.click(folder));
        QVERIFY(program.hides("Search files and folders..."));
    }
    QVERIFY(program.click("Add"));
    QVERIFY(program.click("New Folder"));
    QVERIFY(program.shows("Create Folder"));
    program.type("New Year");
    program.press({"Return"});
    QVERIFY(program.click("New Year"));
    // Makes sure that the new folder is the open one before anything is uploaded into it.
    QVERIFY(program.shows("This folder is empty"));

    QVERIFY(program.click("Add"));
    QVERIFY(program.click("Upload Folder"));
    STEP(choose(program, "Upload Folder", QDir::home().filePath("Letters")));
    QVERIFY(program.shows("Enqueued 3 files for upload.*"));
    QVERIFY(program.click("Transfers Queue"));
    // An empty queue means the transfers are over; only then can the witness find the file.
    QVERIFY(program.shows("Active / Queue (0)"));
    QVERIFY(program.click("Completed (*)"));
    QVERIFY(program.shows("ada.txt"));
    program.press({"Escape"});

    // No slash may lead the S3 path: an empty folder gives "New Year/Letters/2027/ada.txt", while
    // "/srv/files" gives "/srv/files/New Year/Letters/2027/ada.txt".
    const QString folder = store.folder.isEmpty() ? QString() : store.folder + '/';
    QCOMPARE(store.witness(folder + "New Year/Letters/2027/ada.txt"), letter);
}

void TestStorageWalk::downloadAndDelete(ProgramProcess &program, const Store &)
{
    // Starts in "New Year", where upload() has left the window.
    QVERIFY(program.click("Letters"));
    QVERIFY(program.shows("old.tmp"));
    QVERIFY(program.click("Search"));
    program.type("list");
    QVERIFY(program.hides("old.tmp"));
    program.press({"ctrl+a"}); // the text of the search
    program.press({"Escape"});
    QVERIFY(program.shows("old.tmp"));

    QVERIFY(program.click("Select Items"));
    QVERIFY(program.click("2027"));
    QVERIFY(program.click("list.csv"));
    QVERIFY(program.shows("2 selected"));
    const QString target = QDir::home().filePath("Back");
    // The row before has left its files here. If they stayed, the wait for the download would end
    // at once on old copies.
    QDir(target).removeRecursively();
    QDir::home().mkpath("Back");
    QVERIFY(program.click("Download Selected"));
    STEP(choose(program, "Select Download Folder", target));
    // The folder counts as the files in it: ada.txt from 2027 and list.csv make 2.
    QVERIFY(program.shows("Enqueued 2 files for download.*"));
    // The message only says that the transfers are queued, so the files are polled for until they
    // exist.
    QTRY_VERIFY(QFile::exists(target + "/2027/ada.txt") && QFile::exists(target + "/list.csv"));
    QFile file(target + "/2027/ada.txt");
    QVERIFY(file.open(QFile::ReadOnly));
    QCOMPARE(file.readAll(), letter);

    QVERIFY(program.click("Select Items"));
    QVERIFY(program.click("list.csv"));
    QVERIFY(program.click("old.tmp"));
    QVERIFY(program.click("Delete Selected"));
    // The question opens with the focus on Cancel, so Return alone would delete nothing; the walk
    // has to move to Delete first.
    QVERIFY(program.focuses("Cancel"));
    QVERIFY(program.tabTo("Delete"));
    program.press({"Return"});
    QVERIFY(program.hides("old.tmp"));
    // Deleting took the two chosen files and left their neighbour.
    QVERIFY(program.shows("2027"));
}

// The way leads through jump host and proxy all the same.
void TestStorageWalk::opensWithoutItsClient(ProgramProcess &program, const Store &store)
{
    const SshServers &servers = SshServers::instance();
    // The SSH server logs a line with "Accepted " for a successful login; this counts them at the
    // jump host.
    const auto logIns
        = [&servers] { return servers.log(SshServers::Interactive).count("Accepted "); };
    QVERIFY(program.click("SSH Terminals"));
    QVERIFY(program.shows("Web server"));
    QVERIFY(program.click("More"));
    QVERIFY(program.click("Delete"));
    QVERIFY(program.focuses("Cancel"));
    QVERIFY(program.tabTo("Delete"));
    program.press({"Return"});
    QVERIFY(program.hides("Web server"));
    // Taken just before the storage is opened, so the logins from makeProfile() don't count
    // towards the rise.
    const auto before = logIns();
    QVERIFY(program.click("Storage"));
    QVERIFY(program.click(store.fields[1]));
    QVERIFY(program.shows("Root Directory"));
    // An entry of the server's root shows that the listing itself has arrived, not just the
    // heading.
    QVERIFY(program.shows("bin"));
    QVERIFY(logIns() > before);
}

void TestStorageWalk::movesFilesThereAndBack()
{
    QFETCH(QString, store);
    const Store &place = m_stores[store];
    {
        // The braces destroy this program before the second one starts on the same folders.
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        STEP(makeProfile(program, place));
        STEP(upload(program, place));
        STEP(downloadAndDelete(program, place));
        QVERIFY(program.click("Parent Folder"));
        QVERIFY(program.click("Letters"));
        QVERIFY(program.shows("2027"));
        // The window is closed with the search still open, and the program has to end properly
        // from there too.
        QVERIFY(program.click("Search"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click("Storage"));
    QVERIFY(program.shows(place.fields[1]));
    QVERIFY(program.click("Transfers Queue"));
    QVERIFY(program.click("Completed (*)"));
    QVERIFY(program.shows("list.csv"));
    // Only the SFTP storage comes with an entry under SSH Terminals that can be deleted from under
    // it.
    if (store == "SFTP") {
        program.press({"Escape"});
        STEP(opensWithoutItsClient(program, place));
    }
}

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel"); // the program's own folders
    QGuiApplication application(argc, argv);
    TestStorageWalk test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_storage_walk.moc"
