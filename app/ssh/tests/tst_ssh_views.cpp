#include "flow/flow.h"
#include "ssh/profiles/route_form.h"
#include "ssh/route/private_key.h"
#include "testing/fixtures/ssh_fixture.h"
#include "testing/fixtures/view_window.h"
#include "testing/servers/scripted_server.h"
#include "testing/servers/ssh_servers.h"
#include "ui/module_file.h"

#include <QProcess>
#include <QTcpSocket>
#include <QTest>

struct TestWindow : SshFixture, ViewWindow
{
    TestWindow()
        : ViewWindow(ui)
    {
        giveTo(view.engine());
        show("Korvel.Ssh", "TrustedHostsPage");
    }

    void fill(const QString &label, const QString &text)
    {
        QTRY_VERIFY2(shown(label), qPrintable(label));
        shown(label)->forceActiveFocus(Qt::TabFocusReason);
        QTest::keyClick(&view, Qt::Key_A, Qt::ControlModifier);
        type(text);
    }

    // Opens the list of a combo box and takes the entry that begins with the letters.
    void choose(const QString &label, const QString &letters)
    {
        fill(label, letters);
        key(Qt::Key_Return);
    }

    // The text of a read-only field.
    QString value(const QString &label) const
    {
        const QQuickItem *field = shown(label);
        return field ? field->property("text").toString() : QString();
    }
};

static QByteArray makeKey(const QStringList &arguments, QString *publicHalf = nullptr)
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("key");
    if (QProcess::execute("ssh-keygen", QStringList{"-q", "-f", path} + arguments) != 0)
        qFatal("ssh-keygen failed");
    QFile publicFile(path + ".pub");
    if (publicHalf && publicFile.open(QIODevice::ReadOnly))
        *publicHalf = QString::fromUtf8(publicFile.readAll()).trimmed();
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

static QString writeFile(const QTemporaryDir &folder, const QByteArray &content)
{
    const QString path = folder.filePath("chosen");
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size())
        qFatal("%s cannot be written", qPrintable(path));
    return path;
}

// Receives the signal of a page, which has no type in C++.
class Opener : public QObject
{
    Q_OBJECT

public:
    explicit Opener(std::function<void()> work)
        : m_work(std::move(work))
    { }

public Q_SLOTS:
    void run() { m_work(); }

private:
    const std::function<void()> m_work;
};

class TestSshViews : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tellsKeyTypes_data()
    {
        QTest::addColumn<QStringList>("arguments");
        QTest::addColumn<QString>("type");
        QTest::addColumn<QString>("passphrase");
        const QStringList open{"-N", ""};
        const QStringList locked{"-N", "pass phrase"};
        QTest::newRow("ed25519") << QStringList{"-t", "ed25519"} + open << "ED25519"
                                 << "";
        QTest::newRow("locked ed25519") << QStringList{"-t", "ed25519"} + locked << "OpenSSH"
                                        << "pass phrase";
        QTest::newRow("rsa as PEM")
            << QStringList{"-t", "rsa", "-b", "2048", "-m", "PEM"} + open << "RSA"
            << "";
        QTest::newRow("locked rsa as PEM")
            << QStringList{"-t", "rsa", "-b", "2048", "-m", "PEM"} + locked << "RSA"
            << "pass phrase";
        QTest::newRow("locked ecdsa as PEM")
            << QStringList{"-t", "ecdsa", "-m", "PEM"} + locked << "ECDSA"
            << "pass phrase";
        QTest::newRow("ecdsa as PKCS#8")
            << QStringList{"-t", "ecdsa", "-m", "PKCS8"} + open << "ECDSA"
            << "";
    }
    void tellsKeyTypes()
    {
        QFETCH(QStringList, arguments);
        QFETCH(QString, type);
        QFETCH(QString, passphrase);
        QString publicHalf;
        const QByteArray key = makeKey(arguments, &publicHalf);
        QCOMPARE(detectSshKeyType(QString::fromLatin1(key)), type);
        QVERIFY(parsePrivateKey(key, passphrase));
        if (!passphrase.isEmpty()) {
            QVERIFY(!parsePrivateKey(key, "wrong"));
            QVERIFY(!parsePrivateKey(key, {}));
            QCOMPARE(publicHalfOf(QString::fromLatin1(key), {}, publicHalf), QString());
        }
        // Another one beside the private key is not believed.
        const QString text = QString::fromLatin1(key);
        const QString bare = publicHalf.section(' ', 0, 1);
        QCOMPARE(publicHalfOf(text, passphrase, publicHalf), publicHalf);
        QCOMPARE(publicHalfOf(text, passphrase, publicHalf + "\nssh-rsa AAAA"), publicHalf);
        for (const QString &given : {QString(), bare + "A", "ssh-rsa AAAA " + publicHalf})
            QCOMPARE(publicHalfOf(text, passphrase, given), bare);
    }

    void showsOnlyThePublicHalfOfTheKey()
    {
        TestWindow window;
        QString publicHalf;
        const QString key = makeKey({"-t", "ed25519", "-N", "locked"}, &publicHalf);
        const auto show = [&](const QString &passphrase) {
            const QString id = generateUuidV4();
            window.store.sshKeys.addKey({{"id", id},
                                         {"name", passphrase},
                                         {"private_key", key},
                                         {"passphrase", passphrase},
                                         {"public_key", "ssh-rsa AAAA elsewhere"}});
            window.ui.pages.show(moduleFile(u"Ssh", u"SshKeyForm"), {{"keyId", id}});
            return id;
        };
        show("locked");
        QTRY_VERIFY(window.shown(publicHalf.section(' ', 0, 1)));
        window.key(Qt::Key_Escape);
        QTRY_COMPARE(window.ui.pages.depth(), 0); // nothing was changed

        // What cannot be compared is kept, and not shown.
        const QString id = show("wrong");
        QTRY_VERIFY(window.shown("wrong"));
        QTest::qWait(0);
        QVERIFY(!window.shown("ssh-rsa AAAA elsewhere"));
        QVERIFY(window.press("Save"));
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        for (const SshKeyRecord &saved : window.store.sshKeys.list())
            QCOMPARE(saved.publicKey, "ssh-rsa AAAA elsewhere");
    }

    // The file says itself how much work it takes to open it.
    void refusesKeysThatWouldTakeHours()
    {
        QByteArray key = makeKey({"-t", "ed25519", "-N", "pass phrase"});
        QVERIFY(!wantsEndlessWork(key));
        const QByteArray begin = "-----BEGIN OPENSSH PRIVATE KEY-----\n";
        const QByteArray end = "-----END OPENSSH PRIVATE KEY-----\n";
        QByteArray content = QByteArray::fromBase64(key.sliced(begin.size()).chopped(end.size()));
        const qsizetype salt = content.indexOf("bcrypt") + 6 + 4 + 4;
        content.replace(salt + 16, 4, QByteArray::fromHex("7fffffff"));
        key = begin + content.toBase64() + '\n' + end;
        QVERIFY(wantsEndlessWork(key));
        QVERIFY(!parsePrivateKey(key, "pass phrase"));

        key = makeKey({"-t", "ecdsa", "-m", "PKCS8", "-N", "pass phrase"});
        QVERIFY(!wantsEndlessWork(key));
        const qsizetype line = key.indexOf('\n') + 1;
        const qsizetype lastLine = key.lastIndexOf("-----END");
        content = QByteArray::fromBase64(key.sliced(line, lastLine - line));
        // The salt gives two of its bytes to the number behind it.
        const qsizetype rounds = content.indexOf(QByteArray::fromHex("02020800"));
        QVERIFY(rounds > 0);
        const char saltSize
            = content.sliced(rounds - 10, 2) == QByteArray::fromHex("0408") ? 8 : 16;
        content[rounds - saltSize - 1] = char(saltSize - 2);
        content.replace(rounds - 2, 6, QByteArray::fromHex("02047fffffff"));
        const QByteArray pem = key.first(line) + content.toBase64() + '\n' + key.sliced(lastLine);
        QVERIFY(wantsEndlessWork(pem));
        QVERIFY(!parsePrivateKey(pem, "pass phrase"));
    }

    void savesKeys()
    {
        TestWindow window;
        const QByteArray key = makeKey({"-t", "ed25519", "-N", " locked "});
        window.show("Korvel.Ssh", "SshKeysPage");
        QTRY_VERIFY(window.shown("Add Key"));
        window.click("Add Key");
        QTRY_COMPARE(window.ui.pages.depth(), 1);
        QVERIFY(window.press("Save"));
        QTRY_VERIFY(window.shown("Key name is required"));
        QVERIFY(window.shown("Private key content is required"));

        window.fill("Key Name", " deploy ");
        window.fileDialogs.answer.paths = {writeFile(window.folder, "ssh-ed25519 AAAAC3Nz ada")};
        QVERIFY(window.press("Load File"));
        QTRY_VERIFY(window.shown("ssh-ed25519 AAAAC3Nz ada"));
        QVERIFY(window.press("Save"));
        QTRY_VERIFY(window.shown("Does not look like a valid private key PEM format"));

        window.fileDialogs.answer.paths = {writeFile(window.folder, "\n" + key + "\n")};
        QVERIFY(window.press("Load File"));
        QTRY_VERIFY(window.shown("\n" + key + "\n"));
        QVERIFY(!window.shown("Does not look like a valid private key PEM format"));
        window.fill("Private Key Passphrase (optional)", " locked ");

        const auto failsWith = [&window](const char *file, const QString &reason) {
            window.fileDialogs.answer.paths = {file};
            QVERIFY(window.press("Load File"));
            QTRY_COMPARE(window.ui.snackBar.text(), "Failed to read key file: " + reason);
        };
        failsWith("/no/such/file", "There is no such file");
        failsWith(qPrintable(writeFile(window.folder, "\x89PNG\r\n\x1a\n")),
                  "The file holds no text");
        failsWith(qPrintable(writeFile(window.folder, QByteArray(1024 * 1024 + 1, 'a'))),
                  "The file is larger than 1 MB");

        // What the store refuses stays in the form.
        SqliteDatabase &database = window.store.store.database();
        database.execute("CREATE TRIGGER full BEFORE INSERT ON ssh_keys_table"
                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        QVERIFY(window.press("Save"));
        QCOMPARE(window.ui.snackBar.text(), "The key was not saved: disk full");
        QCOMPARE(window.ui.pages.depth(), 1);
        QVERIFY(window.shown("\n" + key + "\n"));

        database.execute("DROP TRIGGER full");
        window.key(Qt::Key_Return);
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        const SshKeyRecord saved = window.store.sshKeys.list().value(0);
        QCOMPARE(saved.name, "deploy");
        QCOMPARE(saved.keyType, "OpenSSH");
        QCOMPARE(saved.privateKey, QString::fromLatin1(key.trimmed()));
        QCOMPARE(saved.passphrase, " locked ");
        QVERIFY(saved.publicKey.isNull());

        // Deleted while its form is open: the next save makes a new key of it.
        window.ui.pages.show(moduleFile(u"Ssh", u"SshKeyForm"), {{"keyId", saved.id}});
        window.store.sshKeys.deleteKey(saved.id);
        window.fill("Key Name", "again");
        QVERIFY(window.press("Save"));
        QVERIFY(window.ui.snackBar.text().startsWith("This key was deleted meanwhile."));
        QCOMPARE(window.store.sshKeys.list().size(), 0);
        window.key(Qt::Key_Return);
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        QCOMPARE(window.store.sshKeys.list().value(0).name, "again");
        QCOMPARE(window.store.sshKeys.list().value(0).passphrase, " locked ");
    }

    void opensARouteFromTheBlocks()
    {
        SshServers &servers = SshServers::instance();
        TestWindow window;
        QFile key(servers.addKey({"-t", "ed25519", "-N", ""}));
        QVERIFY(key.open(QIODevice::ReadOnly));
        window.store.sshKeys.addKey(
            {{"name", "deploy"}, {"private_key", QString::fromLatin1(key.readAll())}});

        window.ui.pages.show(QUrl::fromLocalFile(KORVEL_ROUTE_PAGE));
        auto *route = window.view.contentItem()->findChild<RouteForm *>();
        QVERIFY(route);
        window.fill("SSH Host", "127.0.0.1");
        window.fill("SSH Port", QString::number(servers.port(SshServers::Interactive)));
        window.fill("SSH Username", SshServers::user());
        window.choose("SSH Auth Method", "Pr");
        window.choose("Saved Private Key", "dep");
        QVERIFY(window.press("Use SSH Jump Host (Bastion)"));
        window.fill("Jump Host", "127.0.0.1");
        window.fill("Jump Port", QString::number(servers.port(SshServers::Password)));
        window.fill("Jump Username", SshServers::user());
        window.fill("Jump Password", SshServers::password());

        const ScriptedServer echo(QList<ScriptedServer::Step>{{ScriptedServer::Step::Echo}});
        const RouteSettings typed = route->settings();
        QStringList events;
        std::shared_ptr<SshTunnel> tunnel;
        const auto open = [&] {
            const MadeRouteSpec made = makeRouteSpec(typed, window.store.sshKeys.list());
            if (!made.error.isEmpty())
                qFatal("%s", qPrintable(made.error));
            tunnel = window.ssh.tunnels.openSshTunnel("test", made.spec, "127.0.0.1", echo.port());
            const auto follow
                = [](std::shared_ptr<SshTunnel> opening, QStringList *events) -> QCoro::Task<void> {
                const auto error = co_await opening->opened();
                events->append(error ? error->message : "open");
            };
            startFlow("Opening failed", follow(tunnel, &events));
        };
        QObject *page = window.shown("Route");
        QVERIFY(page);
        Opener opener(open);
        connect(page, SIGNAL(openRequested()), &opener, SLOT(run()));
        const auto pressOpen = [&window] { QVERIFY(window.press("Open")); };
        const auto echoes = [&tunnel] {
            const DialAddress address = tunnel->dial();
            QTcpSocket socket;
            socket.connectToHost(address.host, address.port);
            socket.write("through the tunnel");
            return socket.waitForReadyRead(10000) && socket.readAll() == "through the tunnel";
        };

        // The jump host's key is asked about first, then the server's.
        pressOpen();
        for (const auto server : {SshServers::Password, SshServers::Interactive}) {
            const QString address = "127.0.0.1:" + QString::number(servers.port(server));
            QTRY_VERIFY(
                window.shown("The authenticity of host " + address + " cannot be established."));
            QVERIFY(isPrinted(servers, server, window.value("Host Fingerprint (SHA256):"),
                              window.value("Host Fingerprint (MD5):")));
            QTRY_COMPARE(window.focused(), "Cancel");
            QVERIFY(window.press("Trust & Connect"));
        }
        QTRY_COMPARE(events, QStringList{"open"});
        QVERIFY(echoes());

        // Both are known now.
        pressOpen();
        QTRY_COMPARE(events, (QStringList{"open", "open"}));
        QVERIFY(echoes());

        // Return and Escape never accept a changed key; "Replace" does.
        events.clear();
        const QString known = window.store.repositories.knownHosts.loadAll().rows[1].fingerprint;
        servers.replaceHostKeys(SshServers::Interactive);
        pressOpen();
        QTRY_VERIFY(window.shown("The fingerprint for 127.0.0.1 has changed!"));
        QVERIFY(isPrinted(servers, SshServers::Interactive,
                          window.value("New Fingerprint (SHA256):"),
                          window.value("New Fingerprint (MD5):")));
        QCOMPARE(window.value("Expected Fingerprint (MD5):"), known);
        window.key(Qt::Key_Return);
        QTRY_COMPARE(events.size(), 1);
        QVERIFY2(events.first().endsWith("Host key not trusted"), qPrintable(events.first()));
        events.clear();
        pressOpen();
        QVERIFY(window.press("Replace"));
        QTRY_COMPARE(events, QStringList{"open"});

        // A host that is removed from the list is asked about again.
        window.shown("Route")->forceActiveFocus();
        window.key(Qt::Key_Escape);
        QTRY_COMPARE(window.ui.pages.depth(), 0);
        const QString jump = "127.0.0.1:" + QString::number(servers.port(SshServers::Password));
        const QString server
            = "127.0.0.1:" + QString::number(servers.port(SshServers::Interactive));
        QTRY_VERIFY(window.shown(jump) && window.shown(server));
        removeFirstHost(window);
        QTRY_COMPARE(window.store.repositories.knownHosts.loadAll().rows.size(), 1);
        QTRY_VERIFY(window.shown(server) && !window.shown(jump));
        events.clear();
        open();
        QTRY_VERIFY(window.shown("The authenticity of host " + jump + " cannot be established."));
        window.key(Qt::Key_Escape);
        QTRY_COMPARE(events.size(), 1);
    }

private:
    // ssh-keygen prints "256 SHA256:… comment (ED25519)", and "MD5:" before the other form.
    static bool isPrinted(const SshServers &servers, SshServers::Server server,
                          const QString &sha256, const QString &md5)
    {
        const QString type = server == SshServers::Password ? "ed25519" : "ecdsa";
        return !sha256.isEmpty() && !md5.isEmpty()
            && servers.hostKeyFingerprint(server, type, "sha256").contains(" " + sha256 + " ")
            && servers.hostKeyFingerprint(server, type, "md5").contains(" MD5:" + md5 + " ");
    }

    static void removeFirstHost(TestWindow &window)
    {
        QVERIFY(window.press("More"));
        QVERIFY(window.press("Delete"));
        QTRY_VERIFY(window.shown("Remove Trusted Host"));
        QVERIFY(window.press("Remove"));
    }
};

QTEST_MAIN(TestSshViews)
#include "tst_ssh_views.moc"
