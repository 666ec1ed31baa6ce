#include "sessions/session_holders.h"
#include "ssh/ssh_holders.h"
#include "store/store_holders.h"
#include "testing/awaited.h"
#include "testing/memory_secret_store.h"
#include "testing/standins.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

#include <QQuickView>
#include <QTemporaryDir>
#include <QTest>

// The way into the workspace and out of it, in a window.
class tst_session_openers : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        awaited(m_store.vault.refresh());
        m_ui.giveTo(m_view.engine());
        m_store.giveTo(m_view.engine());
        m_ssh.giveTo(m_view.engine());
        m_sessions.giveTo(m_view.engine());
        m_view.engine()->addImportPath("qrc:/qt/qml");
        m_view.setResizeMode(QQuickView::SizeRootObjectToView);
        m_view.resize(800, 600);
        m_view.setSource(moduleFile(u"Ui", u"WindowLayers"));
        m_view.show();
        QVERIFY(QTest::qWaitForWindowActive(&m_view));

        ConnectionSettings profile;
        profile.name = "Shop";
        profile.engine = EngineType::Sqlite;
        profile.database = m_folder.filePath("shop.db");
        QVERIFY(QFile(profile.database).open(QFile::WriteOnly));
        m_profile = m_store.connections.saveConnection({profile}).connection;
    }

    void init() { QTest::failOnWarning(QRegularExpression(".*")); }

    void connectsWhatItOpens()
    {
        m_sessions.openers.openConnectionSession(m_profile.id);
        QCOMPARE(m_ui.pages.depth(), 1);
        const QPointer<DatabaseSession> session = m_sessions.sessions.activeDatabase();
        QTRY_COMPARE(session->status(), DatabaseSession::Connected);
        leaveByKeyboard();
        QTRY_COMPARE(m_ui.pages.depth(), 0);
        QCOMPARE(m_sessions.sessions.count(), 0);
        QTRY_VERIFY(!session);
    }

    void takesThePlaceOfTheForm()
    {
        m_ui.pages.show(moduleFile(u"Ui", u"AppPage"), {{"title", "Form"}});
        QQuickItem *form = m_view.activeFocusItem();
        while (form && form->property("title") != "Form")
            form = form->parentItem();
        QVERIFY(form);
        m_sessions.openers.openSavedConnectionSession(m_profile.toMap());
        QMetaObject::invokeMethod(form, "finished", Q_ARG(QVariant, QVariant()));
        QTRY_COMPARE(m_ui.pages.depth(), 1);
        QTRY_COMPARE(m_sessions.sessions.activeDatabase()->status(), DatabaseSession::Connected);
        leaveByKeyboard();
        QTRY_COMPARE(m_ui.pages.depth(), 0);
    }

private:
    // The question opens with the focus on "No".
    void leaveByKeyboard()
    {
        QTest::keyClick(&m_view, Qt::Key_Escape);
        QTest::qWait(200);
        QTest::keyClick(&m_view, Qt::Key_Tab);
        QTest::keyClick(&m_view, Qt::Key_Return);
    }

    QTemporaryDir m_folder;
    StandInPreferences m_preferences;
    MemorySecretStore m_secrets;
    UiHolders m_ui{m_preferences, nullptr, nullptr};
    StoreHolders m_store{m_folder.path(), &m_secrets, m_preferences};
    SshHolders m_ssh{m_store, m_ui};
    SessionHolders m_sessions{m_ui, m_store, m_ssh.tunnels};
    ConnectionSettings m_profile;
    QQuickView m_view;
};

QTEST_MAIN(tst_session_openers)
#include "tst_session_openers.moc"
