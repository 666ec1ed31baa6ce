/*
 * Drives the built program as a separate process, by keystrokes, from an empty data folder to an
 * open session: once with a new database file, once with a PostgreSQL server behind two SSH hops.
 * The steps alternate between input and a check for a text, a focus or a file, so a wrong step
 * stops the test near its cause. The folder is emptied between tests but not within one, which
 * lets the second test start the program again and find what it stored. main sets the application
 * name before anything asks for a path, because the folder that is emptied depends on that name.
 */
#include "connection_steps.h"
#include "testing/servers/postgres_server.h"
#include "testing/servers/ssh_servers.h"

#include <QCoreApplication>
#include <QDir>
#include <QStandardPaths>
#include <QTest>

// How somebody with an empty program comes to an open session, with nothing but the keyboard.
class TestFirstConnection : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void init()
    {
        // QTest calls this before each test, so neither one finds a connection saved by the other.
        // A folder that does not exist yet is no problem here.
        QDir(QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation))
            .removeRecursively();
    }

    void toANewFile()
    {
        const QDir documents(QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation));
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        // Only the data folder was emptied, not the documents. A file left there from before would
        // make the later check pass without the program having written anything.
        QVERIFY(!documents.exists("notes.db"));
        QVERIFY(openNewDatabaseFile(program, "Notes"));
        QVERIFY(documents.exists("notes.db"));
        QVERIFY(leaveConnection(program));
        QVERIFY(program.shows("Notes")); // on its card
    }

    void toAServerBehindAJumpHost()
    {
        const SshServers &ssh = SshServers::instance();
        const PostgresServer &server = PostgresServer::instance();
        {
            // The block bounds the first process. The one started below it can know the connection
            // only from what was stored.
            ProgramProcess program(KORVEL_PROGRAM);
            QVERIFY(program.start());
            QVERIFY(program.tabTo("Add Connection"));
            program.press({"Return"});
            QVERIFY(program.focuses("Database Type"));
            QVERIFY(fill(program, "Connection Name", "Orders"));
            QVERIFY(fill(program, "Host", "localhost"));
            QVERIFY(fill(program, "Port", QString::number(server.port())));
            QVERIFY(fill(program, "Database Name", "postgres"));
            QVERIFY(fill(program, "Username", server.user()));
            QVERIFY(fill(program, "Password", server.password()));
            QVERIFY(program.tabTo("SSH Tunnel"));
            program.press({"space"});
            QVERIFY(program.tabTo("Use SSH Tunnel"));
            program.press({"space"});
            QVERIFY(fill(program, "SSH Host", "127.0.0.1"));
            QVERIFY(fill(program, "SSH Port", QString::number(ssh.port(SshServers::Password))));
            QVERIFY(fill(program, "SSH Username", SshServers::user()));
            QVERIFY(fill(program, "SSH Password", SshServers::password()));
            QVERIFY(program.tabTo("Use SSH Jump Host (Bastion)"));
            program.press({"space"});
            QVERIFY(fill(program, "Jump Host", "127.0.0.1"));
            QVERIFY(fill(program, "Jump Port", QString::number(ssh.port(SshServers::Interactive))));
            QVERIFY(fill(program, "Jump Username", SshServers::user()));
            QVERIFY(fill(program, "Jump Password", SshServers::password()));

            program.press({"ctrl+t"});
            // In the order of the path: the jump host is dialled first, the SSH server behind it
            // second. Waiting until the address is gone keeps the next round from reading or
            // answering the old question.
            for (const auto hop : {SshServers::Interactive, SshServers::Password}) {
                const QString address = QString("127.0.0.1:%1").arg(ssh.port(hop));
                QVERIFY(program.shows(address));
                // The question opens with the focus on Cancel, so a hasty Return refuses an
                // unknown host. Accepting takes a deliberate move to the other button.
                QVERIFY(program.focuses("Cancel"));
                QVERIFY(program.tabTo("Trust & Connect"));
                program.press({"Return"});
                QVERIFY(program.hides(address));
            }
            QVERIFY(program.shows("Connection Successful"));
            QVERIFY(program.shows("Successfully connected to SSH tunnel"));
            // The success text does not tell which way was taken. An accepted login in both logs
            // shows that the jump host was used as well.
            for (const auto hop : {SshServers::Interactive, SshServers::Password})
                QVERIFY(ssh.log(hop).contains("Accepted "));
            QVERIFY(program.focuses("Close"));
            program.press({"Return"});
            // Closing the result gives the focus back to the field that was filled last, from
            // which the trial was started.
            QVERIFY(program.focuses("Jump Password"));

            program.press({"ctrl+s"});
            QVERIFY(program.shows("Create Linked Profiles?"));
            QVERIFY(program.focuses("Save"));
            program.press({"Return"});
            // No host question is answered here, so this also shows that the two acceptances from
            // the trial still hold.
            QVERIFY(program.shows("CONNECTED"));
            QVERIFY(leaveConnection(program));
            QVERIFY(program.shows("Orders"));
            QVERIFY2(program.closeWindow(), qPrintable(program.log()));
        }
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.shows("Orders"));
        QVERIFY(program.tabTo("Orders"));
        QVERIFY(program.tabTo("More"));
        program.press({"Return"});
        QVERIFY(program.shows("Move to Folder"));
        // The entry is reached by its position in the menu, two steps down. An entry added above
        // it would send Return elsewhere, which the title checked next would reveal.
        program.press({"Down", "Down", "Return"});
        QVERIFY(program.shows("Move Connection to Folder"));
        QVERIFY(program.tabTo("Create New Folder..."));
        program.press({"Return"});
        QVERIFY(program.focuses("New Folder Name"));
        program.type("Production");
        program.press({"Return"});
        QVERIFY(program.shows("1 connection"));
        QVERIFY(program.tabTo("Production"));
        program.press({"Return"});
        QVERIFY(program.tabTo("Orders"));
        program.press({"Return"});
        // This process was given neither a password nor an answer about a host, so the session
        // opens from stored data alone.
        QVERIFY(program.shows("CONNECTED"));
    }
};

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel"); // the program's own folders
    QCoreApplication application(argc, argv);
    TestFirstConnection test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_first_connection.moc"
