/*
 * Has the running program store a passphrase-protected ed25519 key, then checks from a separate
 * process that the stored data is usable. The second slot depends on the first: Qt Test runs slots
 * in the order of their declaration, and the probe is given just a port and a user name, no key
 * and no passphrase.
 */
#include "program_process.h"
#include "testing/servers/ssh_servers.h"

#include <QCoreApplication>
#include <QProcess>
#include <QTest>

// Saves an SSH key in the real program with nothing but the keyboard. What it stored, in the user's
// folder and keyring, then opens a tunnel.
class TestSavingAKey : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void byKeyboard()
    {
        SshServers &servers = SshServers::instance();
        const QString file = servers.addKey({"-t", "ed25519", "-N", "pass phrase"});
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.focuses("Databases"));
        program.press({"Down", "Down", "Down", "Return"});
        QVERIFY(program.shows("No Keys Yet"));
        QVERIFY(program.tabTo("Add SSH Key"));
        program.press({"Return"});
        QVERIFY(program.focuses("Key Name"));
        program.type("deploy");
        QVERIFY(program.tabTo("Load File"));
        program.press({"Return"});
        QVERIFY(program.focuses("File name:"));
        program.type(file);
        program.press({"Return"});
        // The file dialog has to give the focus back first, since tabbing goes on from the focused
        // control.
        QVERIFY(program.focuses("Load File"));
        QVERIFY(program.tabTo("Private Key Passphrase (optional)"));
        program.type("pass phrase");
        QVERIFY(program.tabTo("Save"));
        program.press({"Return"});
        QVERIFY(program.shows("deploy"));
        QVERIFY(program.shows("Type OpenSSH"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void opensATunnelAfterwards()
    {
        const QString port = QString::number(SshServers::instance().port(SshServers::Password));
        // The probe reports through its exit code, and 0 means success.
        QCOMPARE(QProcess::execute(KORVEL_TUNNEL_PROBE, {port, SshServers::user()}), 0);
    }
};

QTEST_GUILESS_MAIN(TestSavingAKey)
#include "tst_saving_a_key.moc"
