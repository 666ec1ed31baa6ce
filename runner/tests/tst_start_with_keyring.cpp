/*
 * Runs the main window inside the test process and takes the keyring away, brings it, locks it and
 * unlocks it around that window. The tests build on one another: the window, the keyring and the
 * store on disk pass from one to the next, so they have to run in this order. Messages and focus
 * are read from the item tree, while the keyring's entries are counted over D-Bus and the store is
 * compared byte by byte.
 */
#include "runner/main_window.h"
#include "testing/fixtures/keyring.h"
#include "testing/fixtures/known_user.h"

#include <QDBusMetaType>
#include <QQmlEngine>
#include <QQuickItem>
#include <QStandardPaths>

using Attributes = QMap<QString, QString>;

// The visible item that shows a text, or null.
static QQuickItem *findText(QQuickItem *item, const QString &text)
{
    // A hidden item ends the search for its children too, so a page that is not shown does not
    // count.
    if (!item->isVisible())
        return nullptr;
    // The beginning is enough, so callers may pass the first words of a longer message.
    if (item->property("text").toString().startsWith(text))
        return item;
    for (QQuickItem *child : item->childItems()) {
        if (QQuickItem *found = findText(child, text))
            return found;
    }
    return nullptr;
}

// The real program with the real keyring: missing, unlocked, locked. The bus of this test starts
// nothing on demand.
class TestStartWithKeyring : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        // Comes first, because the folder of the store that storeFile() reads is derived from this
        // name.
        QCoreApplication::setApplicationName("korvel");
        writeKnownUser(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation));
        // Needed before entries() can send a map of texts over D-Bus.
        qDBusRegisterMetaType<Attributes>();
        m_keyring.end();
    }

    void startsWithoutAKeyring()
    {
        startProgram();
        QTRY_VERIFY(shows("This system's secure key store does not answer."));
        QTRY_COMPARE(focusedText(), "Retry");

        click("Settings");
        QTRY_VERIFY(!shows("Your saved profiles are not available"));
        click("Databases");
        QTRY_VERIFY(shows("Your saved profiles are not available"));
        // Coming back to the page leaves the focus elsewhere, so Tab has to lead to Retry.
        QTest::keyClick(m_window.get(), Qt::Key_Tab);
        QTRY_COMPARE(focusedText(), "Retry");

        const QByteArray before = storeFile();
        QTest::keyClick(m_window.get(), Qt::Key_Return);
        // The message must go and come back. Checking just the second would also pass if Return
        // had done nothing.
        QTRY_VERIFY(!shows("Your saved profiles are not available"));
        QTRY_VERIFY(shows("This system's secure key store does not answer."));
        QTRY_COMPARE(focusedText(), "Retry");
        QVERIFY(storeFile() == before);
    }

    void opensOnceTheKeyringIsThere()
    {
        // The window of the test before is still open with the focus on Retry, so Return tries
        // again without a new start.
        m_keyring.start({"--unlock"});
        QTest::keyClick(m_window.get(), Qt::Key_Return);
        QTRY_VERIFY(isOpen());
        QVERIFY(!shows("Your saved profiles are not available"));
        QCOMPARE(entries(), 2);
        QCOMPARE(runProbe("save"), 0);
        QCOMPARE(runProbe("read"), 0);
    }

    void opensAtTheNextStart()
    {
        // The window goes first, so that the program started below has the data folder to itself.
        m_window.reset();
        QProcess program;
        program.setProcessChannelMode(QProcess::MergedChannels);
        program.start(KORVEL_PROGRAM);
        QByteArray log;
        // readAll() gives just what is new, and the macro evaluates this repeatedly, so the pieces
        // are gathered until the line is complete.
        QTRY_VERIFY((log += program.readAll()).contains("The saved profiles are open, 0 entries"));
        program.terminate();
        QVERIFY(program.waitForFinished());
        QVERIFY(!log.contains("not available:"));
    }

    void waitsForALockedKeyring()
    {
        const QByteArray before = storeFile();
        m_keyring.start({});
        startProgram();
        QTRY_VERIFY(shows("The secure key store is locked or refuses access."));
        // The two entries made earlier are still there, now locked. A refused keyring must lead
        // neither to new entries nor to a changed store.
        QCOMPARE(entries(), 2);
        QVERIFY(storeFile() == before);

        m_keyring.start({"--replace", "--unlock"});
        QTRY_COMPARE(focusedText(), "Retry");
        QTest::keyClick(m_window.get(), Qt::Key_Return);
        QTRY_VERIFY(isOpen());
        QVERIFY(!shows("Your saved profiles are not available"));
        QCOMPARE(runProbe("read"), 0);
        QCOMPARE(entries(), 2);
    }

    void cleanupTestCase()
    {
        m_window.reset();
        m_keyring.end();
    }

private:
    // Callers need m_window to be empty: make_unique builds the new window before the assignment
    // destroys an old one. Keys and focus need the window to be active, hence the wait.
    void startProgram()
    {
        m_window = std::make_unique<MainWindow>();
        m_window->awake();
        QVERIFY(QTest::qWaitForWindowActive(m_window.get()));
    }

    bool shows(const QString &text) const { return findText(m_window->contentItem(), text); }

    bool isOpen() const
    {
        return m_window->engine()->property("StoreStatus").value<QObject *>()->property("isOpen")
            == true;
    }

    // Without a focused item the text is empty, so a comparison can go on trying.
    QString focusedText() const
    {
        const QQuickItem *item = m_window->activeFocusItem();
        return item ? item->property("text").toString() : QString();
    }

    void click(const QString &text)
    {
        const QQuickItem *item = findText(m_window->contentItem(), text);
        QVERIFY2(item, qPrintable(text));
        // The mouse needs a place in the window, so the centre is mapped out of the item's own
        // coordinates.
        const QPointF centre = item->mapToScene({item->width() / 2, item->height() / 2});
        QTest::mouseClick(m_window.get(), Qt::LeftButton, {}, centre.toPoint());
    }

    // How many entries of the program the keyring holds, locked ones included.
    static int entries()
    {
        QDBusMessage search
            = QDBusMessage::createMethodCall(Keyring::service, "/org/freedesktop/secrets",
                                             "org.freedesktop.Secret.Service", "SearchItems");
        search.setArguments({QVariant::fromValue(Attributes{{"server", "KORVEL Secure Storage"}})});
        int count = 0;
        // The reply holds two lists, unlocked and locked entries. Two entries count as 2 + 0 with
        // an open keyring and as 0 + 2 with a locked one.
        for (const QVariant &paths : QDBusConnection::sessionBus().call(search).arguments())
            count += int(qdbus_cast<QList<QDBusObjectPath>>(paths).size());
        return count;
    }

    static QByteArray storeFile()
    {
        QFile file(QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation)
                   + "/connections.db");
        // A store that cannot be opened reads as empty, so two snapshots without a file are equal.
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    static int runProbe(const QString &what)
    {
        // A probe that cannot start or crashes gives a negative number, so 0 stands for a run that
        // ended well.
        return QProcess::execute(KORVEL_PROFILE_PROBE, {what});
    }

    std::unique_ptr<MainWindow> m_window;
    Keyring m_keyring;
};

QTEST_MAIN(TestStartWithKeyring)
#include "tst_start_with_keyring.moc"
