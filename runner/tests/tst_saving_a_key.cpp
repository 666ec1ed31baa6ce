#include "runner/main_window.h"
#include "testing/ssh_servers.h"

#include <QApplication>
#include <QProcess>
#include <QQmlEngine>
#include <QQuickItem>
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
        MainWindow window;
        window.awake();
        QVERIFY(QTest::qWaitForWindowActive(&window, 60000));
        QTRY_VERIFY(window.engine()
                        ->property("StoreStatus")
                        .value<QObject *>()
                        ->property("isOpen")
                        .toBool());

        press({"Down", "Down", "Down", "Return"});
        QTRY_VERIFY(shows(window, "No Keys Yet"));
        QVERIFY(tabTo(window, "Add SSH Key"));
        press({"Return"});
        QTRY_VERIFY(isFocused(window, "Key Name"));
        type("deploy");
        QVERIFY(tabTo(window, "Load File"));
        press({"Return"});
        QTRY_VERIFY(QApplication::activeModalWidget()
                    && QApplication::activeModalWidget()->isActiveWindow());
        type(file);
        press({"Return"});
        QTRY_VERIFY(!QApplication::activeModalWidget() && window.isActive());
        QVERIFY(tabTo(window, "Private Key Passphrase (optional)"));
        type("pass phrase");
        QVERIFY(tabTo(window, "Save"));
        press({"Return"});
        QTRY_VERIFY(shows(window, "deploy") && shows(window, "Type OpenSSH"));
    }

    void opensATunnelAfterwards()
    {
        const QString port = QString::number(SshServers::instance().port(SshServers::Password));
        QCOMPARE(QProcess::execute(KORVEL_TUNNEL_PROBE, {port, SshServers::user()}), 0);
    }

private:
    // The display server sends the keys to whatever has its focus.
    static void press(const QStringList &keys)
    {
        QProcess::execute("xdotool", QStringList{"key", "--delay", "30"} + keys);
    }
    static void type(const QString &text)
    {
        QProcess::execute("xdotool", {"type", "--delay", "20", text});
    }

    static bool shows(const QQuickItem *item, const QString &text)
    {
        if (!item->isVisible())
            return false;
        if (item->property("text") == text)
            return true;
        const QList<QQuickItem *> children = item->childItems();
        return std::any_of(children.begin(), children.end(),
                           [&text](const QQuickItem *child) { return shows(child, text); });
    }
    static bool shows(const MainWindow &window, const QString &text)
    {
        return shows(window.contentItem(), text);
    }

    // Whether the focus is on the field or button of this name. The input of a field lies inside
    // the item that has the name.
    static bool isFocused(const MainWindow &window, const QString &name)
    {
        const QQuickItem *item = window.activeFocusItem();
        for (int level = 0; item && level < 4; ++level, item = item->parentItem()) {
            for (const char *property : {"label", "text", "toolTip"}) {
                if (item->property(property) == name)
                    return true;
            }
        }
        return false;
    }

    static bool tabTo(const MainWindow &window, const QString &name)
    {
        for (int tries = 0; tries < 20; ++tries) {
            const QQuickItem *before = window.activeFocusItem();
            press({"Tab"});
            if (!QTest::qWaitFor([&] { return window.activeFocusItem() != before; }))
                return false;
            if (isFocused(window, name))
                return true;
        }
        return false;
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
