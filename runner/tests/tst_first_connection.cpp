#include "program_user.h"
#include "testing/postgres_server.h"
#include "testing/ssh_servers.h"

#include <QApplication>
#include <QDir>
#include <QStandardPaths>

// How somebody with an empty program comes to an open session, with nothing but the keyboard.
class TestFirstConnection : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void toANewFile()
    {
        const QDir documents(QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation));
        ProgramUser user;
        QVERIFY(user.open());
        QVERIFY(user.tabTo("Add Connection"));
        user.press({"Return"});
        QTRY_VERIFY(user.isFocused("Database Type"));
        user.press({"Down"});
        user.type("sqli");
        user.press({"Return"});
        QTRY_VERIFY(user.shows("SQLite Setup"));
        QVERIFY(user.fill("Connection Name", "Notes"));
        QVERIFY(user.tabTo("Create New DB"));
        user.press({"space"});
        QVERIFY(user.fill("Database Name", "notes.db"));
        QVERIFY(!documents.exists("notes.db"));
        user.press({"Return"});
        QTRY_VERIFY(user.shows("CONNECTED"));
        QVERIFY(documents.exists("notes.db"));
        leave(user);
        QTRY_VERIFY(user.shows("Notes")); // on its card
    }

    void toAServerBehindAJumpHost()
    {
        const SshServers &ssh = SshServers::instance();
        const PostgresServer &server = PostgresServer::instance();
        {
            ProgramUser user;
            QVERIFY(user.open());
            QVERIFY(user.tabTo("Add Connection"));
            user.press({"Return"});
            QTRY_VERIFY(user.isFocused("Database Type"));
            QVERIFY(user.fill("Connection Name", "Orders"));
            QVERIFY(user.fill("Host", "localhost"));
            QVERIFY(user.fill("Port", QString::number(server.port())));
            QVERIFY(user.fill("Database Name", "postgres"));
            QVERIFY(user.fill("Username", server.user()));
            QVERIFY(user.fill("Password", server.password()));
            QVERIFY(user.tabTo("SSH Tunnel"));
            user.press({"space"});
            QVERIFY(user.tabTo("Use SSH Tunnel"));
            user.press({"space"});
            QVERIFY(user.fill("SSH Host", "127.0.0.1"));
            QVERIFY(user.fill("SSH Port", QString::number(ssh.port(SshServers::Password))));
            QVERIFY(user.fill("SSH Username", SshServers::user()));
            QVERIFY(user.fill("SSH Password", SshServers::password()));
            QVERIFY(user.tabTo("Use SSH Jump Host (Bastion)"));
            user.press({"space"});
            QVERIFY(user.fill("Jump Host", "127.0.0.1"));
            QVERIFY(user.fill("Jump Port", QString::number(ssh.port(SshServers::Interactive))));
            QVERIFY(user.fill("Jump Username", SshServers::user()));
            QVERIFY(user.fill("Jump Password", SshServers::password()));

            user.press({"ctrl+t"});
            for (const auto hop : {SshServers::Interactive, SshServers::Password}) {
                const QString address = QString("127.0.0.1:%1").arg(ssh.port(hop));
                QTRY_VERIFY(user.shows(address));
                QTRY_VERIFY(user.isFocused("Trust & Connect"));
                user.press({"Return"});
                QTRY_VERIFY(!user.shows(address));
            }
            QTRY_VERIFY_WITH_TIMEOUT(user.shows("Connection Successful"), 20000);
            QVERIFY(user.shows("Successfully connected to SSH tunnel"));
            for (const auto hop : {SshServers::Interactive, SshServers::Password})
                QVERIFY(ssh.log(hop).contains("Accepted "));
            QTRY_VERIFY(user.isFocused("Close"));
            user.press({"Return"});
            QTRY_VERIFY(user.isFocused("Jump Password"));

            user.press({"ctrl+s"});
            QTRY_VERIFY(user.shows("Create Linked Profiles?"));
            QTRY_VERIFY(user.isFocused("Save"));
            user.press({"Return"});
            QTRY_VERIFY_WITH_TIMEOUT(user.shows("CONNECTED"), 20000);
            leave(user);
            QTRY_VERIFY(user.shows("Orders"));
        }
        ProgramUser user;
        QVERIFY(user.open());
        QTRY_VERIFY(user.shows("Orders"));
        QVERIFY(user.tabTo("Orders"));
        QVERIFY(user.tabTo("More"));
        user.press({"Return"});
        QTRY_VERIFY(user.shows("Move to Folder"));
        user.press({"Down", "Down", "Return"});
        QTRY_VERIFY(user.shows("Move Connection to Folder"));
        QVERIFY(user.tabTo("Create New Folder..."));
        user.press({"Return"});
        QTRY_VERIFY(user.isFocused("New Folder Name"));
        user.type("Production");
        user.press({"Return"});
        QTRY_VERIFY(user.shows("1 connection"));
        QVERIFY(user.tabTo("Production"));
        user.press({"Return"});
        QVERIFY(user.tabTo("Orders"));
        user.press({"Return"});
        QTRY_VERIFY_WITH_TIMEOUT(user.shows("CONNECTED"), 20000);
    }

private:
    static void leave(ProgramUser &user)
    {
        user.press({"Escape"});
        QTRY_VERIFY(user.isFocused("No"));
        QVERIFY(user.tabTo("Yes, close"));
        user.press({"Return"});
        QTRY_VERIFY(!user.shows("CONNECTED"));
    }
};

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel");
    QGuiApplication::setQuitOnLastWindowClosed(false);
    QApplication application(argc, argv);
    TestFirstConnection test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_first_connection.moc"
