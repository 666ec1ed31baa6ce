/*
 * Searches the saved connections and opens them from the switcher by keyboard and mouse. The tests
 * share the program, the window and the five entries that initTestCase adds, and they build on
 * each other. The first walk through the dialog leaves a tab for "3" at index 0 and moves "2" to
 * the end of the list; the last test counts on that tab when it expects "2" at index 1. So their
 * order must stay.
 */
#include "shell/app_context.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/standin_services.h"
#include "testing/fixtures/view_window.h"

class TestQuickSwitcher : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        awaited(store.vault.refresh());
        // The second is an old one.
        for (const auto &[id, name, key, host, type] :
             {std::array{"1", "Orders", "dbHost", "db1.internal", "PostgreSQL"},
              std::array{"2", "Billing", "host", "10.2.0.14:3306", "MySQL"},
              std::array{"3", "", "dbHost", "", "MySQL"}})
            store.connections.addConnection(
                {{"id", id}, {"name", name}, {key, host}, {"type", type}});
        store.connections.addConnection(
            {{"id", "4"}, {"name", "Notes"}, {"host", "/home/ada/notes.db"}, {"type", "SQLite"}});
        store.sshClients.addClient(
            {{"id", "5"}, {"name", "Bastion"}, {"username", "eve"}, {"host", "10.3.0.1"}});
        program.giveTo(window.view.engine());
        window.show("QtQuick", "Item");
    }

    void findsConnections_data()
    {
        QTest::addColumn<QString>("search");
        QTest::addColumn<QString>("found");
        QTest::newRow("all") << ""
                             << "12345";
        QTest::newRow("blanks") << "  "
                                << "12345";
        QTest::newRow("name") << "ORD"
                              << "1";
        QTest::newRow("host") << " 10.2"
                              << "2";
        QTest::newRow("type") << "mysql"
                              << "23";
        QTest::newRow("file") << "ada/notes"
                              << "4";
        QTest::newRow("SSH client") << "10.3"
                                    << "5";
        // The user's name is displayed in the list but is not searched.
        QTest::newRow("not by its user") << "eve"
                                         << "";
        QTest::newRow("nothing") << "mysql 8"
                                 << "";
    }
    void findsConnections()
    {
        QFETCH(QString, search);
        state.setSearch(search);
        QString ids;
        // The ids are strung together through the groups, so the expected text fixes their order
        // too: "mysql" finds the rows 2 and 3 and gives "23".
        for (const QVariant &group : state.groups()) {
            for (const QVariant &row : group.toMap()["rows"].toList())
                ids += row.toMap()["id"].toString();
        }
        QTEST(ids, "found");
    }

    void opensATabByKeyboard()
    {
        sessions.openers.openNewSession();
        // Entry "3" was saved with neither a name nor a host, and these two texts take their
        // place.
        QTRY_VERIFY(window.shown("Unnamed Connection"));
        QVERIFY(window.shown("MySQL • localhost"));
        QVERIFY(window.shown("eve@10.3.0.1"));
        QVERIFY(window.shown("SQLite • /home/ada/notes.db"));
        // No session is open yet. Once this test has opened one, opensWhatWasJustMade does find
        // "Open".
        QVERIFY(!window.shown("Open"));
        // The key that has opened the dialog is still down.
        QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, {}, "\r", true);
        // The event is marked as a repeat of a held key. If it counted as a choice, the dialog
        // would be gone before the search is typed.
        QCoreApplication::sendEvent(&window.view, &held);
        window.type("mysql");
        QTRY_VERIFY(!window.shown("Orders"));
        // The search leaves "2" and "3", and Down goes from the first to the second.
        window.key(Qt::Key_Down);
        // What another device has changed moves to the end of the list.
        const QJsonObject moved = store.connections.find("2")->map();
        store.connections.addConnection(moved);
        QCOMPARE(store.connections.list().last().id, "2");
        // The list is now "3", "2", with the choice made before the change. It has to stay with
        // its entry: if it kept to the second place, Return would open "2".
        window.key(Qt::Key_Return);
        QTRY_COMPARE(sessions.sessions.count(), 1);
        QCOMPARE(sessions.sessions.indexOfProfile("3"), 0);
    }

    void foldsAGroupByKeyboard()
    {
        sessions.openers.openNewSession();
        QTRY_VERIFY(window.shown("Notes"));
        QQuickItem *heading = window.shown("DATABASES");
        // The text itself can't take the focus, so this climbs to the parent that is the tab stop.
        // One of the parents must have that property, as nothing else ends the loop.
        while (!heading->property("isTabStop").isValid())
            heading = heading->parentItem();
        heading->forceActiveFocus(Qt::TabFocusReason);
        window.key(Qt::Key_Space);
        QTRY_VERIFY(!window.shown("Notes"));
        // A second Space unfolds the group again, so that the entries are there for the next test.
        window.key(Qt::Key_Space);
        QTRY_VERIFY(window.shown("Notes"));
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!window.shown("CREATE NEW"));
    }

    void opensWhatWasJustMade()
    {
        sessions.openers.openNewSession();
        QTRY_VERIFY(window.shown("Open"));
        // The first round leaves the page by "Back", after which the dialog must still be there to
        // press "Database" again. The second round reports the id "2", which opens its tab and
        // closes the dialog.
        for (const char *id : {"", "2"}) {
            QVERIFY(window.press("Database"));
            QTRY_COMPARE(ui.pages.depth(), 1);
            // The page lies open to the mouse, though the dialog waits.
            for (const char *label : {"Host", "Password"}) {
                window.click(label);
                QVERIFY(window.shown(label)->hasActiveFocus());
            }
            if (*id) {
                QObject *page = window.shown("Connection Setup");
                // The page's signal is raised by its name, as if the page had just saved the
                // profile. Nothing is typed or saved; "2" has been there since initTestCase.
                QMetaObject::invokeMethod(page, "finished", Q_ARG(QVariant, QString(id)));
            } else {
                window.click("Back");
            }
            QTRY_COMPARE(ui.pages.depth(), 0);
        }
        QTRY_COMPARE(sessions.sessions.indexOfProfile("2"), 1);
        QTRY_VERIFY(!window.shown("CREATE NEW"));
    }

private:
    // The program comes first, as the references below and the window are made from its parts.
    AppContext program{standInServices()};
    UiHolders &ui = program.ui;
    StoreHolders &store = program.store;
    SessionHolders &sessions = program.sessions;
    QuickSwitcherState &state = program.quickSwitcher;
    ViewWindow window{ui};
};

QTEST_MAIN(TestQuickSwitcher)
#include "tst_quick_switcher.moc"
