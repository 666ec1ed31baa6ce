#include "program_user.h"
#include "testing/ssh_servers.h"

#include <QApplication>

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
        ProgramUser user;
        QVERIFY(user.open());

        user.press({"Down", "Down", "Down", "Return"});
        QTRY_VERIFY(user.shows("No Keys Yet"));
        QVERIFY(user.tabTo("Add SSH Key"));
        user.press({"Return"});
        QTRY_VERIFY(user.isFocused("Key Name"));
        user.type("deploy");
        QVERIFY(user.tabTo("Load File"));
        user.press({"Return"});
        QTRY_VERIFY(QApplication::activeModalWidget()
                    && QApplication::activeModalWidget()->isActiveWindow());
        user.type(file);
        user.press({"Return"});
        QTRY_VERIFY(!QApplication::activeModalWidget() && user.window.isActive());
        QVERIFY(user.tabTo("Private Key Passphrase (optional)"));
        user.type("pass phrase");
        QVERIFY(user.tabTo("Save"));
        user.press({"Return"});
        QTRY_VERIFY(user.shows("deploy") && user.shows("Type OpenSSH"));
    }

    void opensATunnelAfterwards()
    {
        const QString port = QString::number(SshServers::instance().port(SshServers::Password));
        QCOMPARE(QProcess::execute(KORVEL_TUNNEL_PROBE, {port, SshServers::user()}), 0);
    }
};

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel");
    QGuiApplication::setQuitOnLastWindowClosed(false);
    QApplication application(argc, argv);
    TestSavingAKey test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_saving_a_key.moc"
