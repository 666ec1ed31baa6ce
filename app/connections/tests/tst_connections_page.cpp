/*
 * Shows the connections page in a window and uses it as a user would, with presses, typing and
 * focus keys, while the tests also change the store underneath it. The store opens and the page
 * follows it with some delay, so most checks wait with QTRY macros, and tests that write first
 * wait until the store is open. The labels of a profile are checked on plain JSON, without a
 * window.
 */
#include "store/file/sqlite.h"
#include "testing/fixtures/connections_fixture.h"
#include "testing/fixtures/view_window.h"

// The page in a window, on a store of its own.
struct PageWindow : ConnectionsFixture
{
    PageWindow()
    {
        // The engine gets its objects before the page is loaded, because the page's bindings look
        // for them while it is being made.
        giveTo(window.view.engine());
        window.show("Korvel.Connections", "ConnectionsPage");
    }

    // Writes straight to the store and not through the page, so the page has to notice the new
    // profile by itself.
    void addDatabaseFile(const QString &name) { save(sqliteProfile(name)); }

    // As a member it is destroyed before the fixture it derives from, so the window goes while the
    // store still stands.
    ViewWindow window{ui};
};

class TestConnectionsPage : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void saysWhereConnectionsLead_data()
    {
        QTest::addColumn<QJsonObject>("profile");
        QTest::addColumn<QString>("host");
        QTest::addColumn<QString>("database");

        // The descriptor lies in the field of the database name, and the flag tells that it is
        // one. There is no host beside it.
        const auto oracle = [](const char *descriptor) {
            return QJsonObject{
                {"type", "Oracle"}, {"useOracleConnectionString", true}, {"dbName", descriptor}};
        };
        QTest::newRow("server") << QJsonObject{{"type", "PostgreSQL"},
                                               {"host", "db1:5432"},
                                               {"dbName", "orders"}}
                                << "db1:5432"
                                << "Database: orders";
        QTest::newRow("all databases")
            << QJsonObject{{"type", "PostgreSQL"}, {"host", "db1:5432"}, {"allDatabases", true}}
            << "db1:5432"
            << "All Databases";
        QTest::newRow("file") << QJsonObject{{"type", "SQLite"}, {"host", "/a/b.db"}} << "/a/b.db"
                              << "";
        QTest::newRow("Oracle") << QJsonObject{{"type", "Oracle"},
                                               {"host", "erp:1521"},
                                               {"dbName", "orcl"}}
                                << "erp:1521"
                                << "SID: orcl";
        // The quotes are dropped and the port is joined to the host, which gives db1:1522. The
        // next row has spaces around the equals sign and no port, and gets 1521.
        QTest::newRow("descriptor") << oracle("(host='db1')(PORT=1522)") << "db1:1522"
                                    << "TNS Connection";
        QTest::newRow("without port") << oracle("(HOST = db1)") << "db1:1521"
                                      << "TNS Connection";
        // Where no host can be found in the text, both labels fall back to the general one.
        QTest::newRow("without host") << oracle("erp") << "TNS Connection"
                                      << "TNS Connection";
        // A profile without a type is described like a server, so the label's prefix stands alone.
        QTest::newRow("nothing stored") << QJsonObject{} << ""
                                        << "Database: ";
    }
    void saysWhereConnectionsLead()
    {
        QFETCH(QJsonObject, profile);
        QTEST(connectionHostLabel(profile), "host");
        QTEST(connectionDatabaseLabel(profile), "database");
    }

    void opensAConnectionFromANewFolder()
    {
        PageWindow page;
        QTRY_VERIFY(page.window.shown("No Connections Yet"));
        page.addDatabaseFile("notes");
        QTRY_VERIFY(page.window.shown("notes"));
        // While there are no folders, the heading for profiles outside of them would only be in
        // the way.
        QVERIFY(!page.window.shown("Uncategorized"));

        QVERIFY(page.window.press("More"));
        QVERIFY(page.window.press("Move to Folder"));
        QVERIFY(page.window.press("Create New Folder..."));
        QTRY_VERIFY(page.window.shown("New Folder Name"));
        QTest::qWait(50); // the dialog before may still give the focus back
        page.window.type(" Work ");
        page.window.key(Qt::Key_Return);
        // The new folder starts closed: its count is in sight, but its card is not.
        QTRY_VERIFY(page.window.shown("1 connection"));
        QVERIFY(page.window.shown("Work"));
        QVERIFY(!page.window.shown("notes"));

        page.pageState.folders()->toggle(page.store.folders.list().first().id);
        QTRY_VERIFY(page.window.shown("notes"));
        page.window.click("notes");
        // There is no active database until the click has taken effect, so its existence is
        // awaited before its status is read through the pointer.
        QTRY_VERIFY(page.sessions.sessions.activeDatabase());
        QTRY_COMPARE(page.sessions.sessions.activeDatabase()->status(), DatabaseSession::Connected);
        // Index 1 is the line with the cards of the opened folder. Its first card has to be marked
        // as the active one.
        const QVariant line
            = page.pageState.lines()->data(page.pageState.lines()->index(1), ProfileLines::Cards);
        QCOMPARE(line.toList().value(0).toMap()["isActive"], true);
    }

    void keepsDialogsOpenWhileTheStoreFails()
    {
        PageWindow page;
        QTRY_VERIFY(page.store.status.isOpen());
        page.addDatabaseFile("notes");
        // Makes every update of the table fail. This stops the deletion because deleting a
        // connection updates its row; a mere DELETE would not set off the trigger.
        page.store.store.database().execute("CREATE TRIGGER full BEFORE UPDATE ON connections_table"
                                            " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        QVERIFY(page.window.press("More"));
        QVERIFY(page.window.press("Delete"));
        QTRY_VERIFY(page.window.shown("Delete Connection"));
        // The first press was on the menu's entry, this one is on the button of the dialog.
        QVERIFY(page.window.press("Delete"));
        QTRY_VERIFY(page.window.shown("Nothing was deleted: disk full"));
        QCOMPARE(page.store.connections.list().size(), 1);

        page.store.store.database().execute("DROP TRIGGER full");
        // Pressed without opening the menu again: the dialog must still be there, so that the user
        // can simply try once more.
        QVERIFY(page.window.press("Delete"));
        QTRY_VERIFY(page.window.shown("No Connections Yet"));
    }

    // A folder of another page, or a deleted one, must not swallow a connection.
    void showsEveryConnectionSomewhere()
    {
        PageWindow page;
        QTRY_VERIFY(page.store.status.isOpen());
        page.addDatabaseFile("notes");
        const QString id = page.store.connections.list().first().id;
        // A folder of the kind "ssh" is not among those of this page. The store accepts the move
        // and keeps the folder's id, and the page has to show the card outside of any folder.
        const QString terminals = page.store.folders.addFolder("Terminals", "ssh").id;
        QVERIFY(page.store.folders.moveProfile("connection", id, terminals).isOk());
        QCOMPARE(page.store.connections.find(id)->folderId, terminals);
        QTRY_VERIFY(page.window.shown("notes"));
        QVERIFY(page.pageState.folders()->all().isEmpty());
    }

    // Return on a card that has become another one's would open another server.
    void keepsTheFocusOnAProfileWhileOthersGo()
    {
        PageWindow page;
        QTRY_VERIFY(page.store.status.isOpen());
        for (const char *name : {"a", "b", "c", "d", "e"})
            page.addDatabaseFile(name);
        // The focus may be on something inside a card, such as its menu button, so the search
        // climbs the parents up to the first item with a profile. It gives an empty name if there
        // is none.
        const auto focused = [&page] {
            const QQuickItem *item = page.window.view.activeFocusItem();
            while (item && !item->property("profile").isValid())
                item = item->parentItem();
            return item ? item->property("profile").toMap()["name"].toString() : QString();
        };
        // Deletes in the store, as if it happened elsewhere, so the page gets no chance to move
        // the focus beforehand.
        const auto removeFirst = [&page] {
            const QString id = page.store.connections.list().first().id;
            QVERIFY(page.store.connections.deleteConnection(id).isOk());
        };
        QTRY_VERIFY(page.window.shownType("ConnectionCard"));
        page.window.shownType("ConnectionCard")->forceActiveFocus(Qt::TabFocusReason);
        // The limit lets a broken tab order fail in the comparison below instead of looping
        // forever.
        for (int presses = 0; presses < 20 && focused() != "c"; ++presses)
            page.window.key(Qt::Key_Tab);
        QCOMPARE(focused(), "c");
        removeFirst(); // its line goes to the place of another
        QTRY_COMPARE(focused(), "c");

        page.window.key(Qt::Key_Tab); // to its menu
        page.window.key(Qt::Key_Return);
        QVERIFY(page.window.press("Delete"));
        // Escape only reaches the dialog once it has the focus, so this has to be awaited.
        QTRY_COMPARE(page.window.focused(), "Cancel");
        // The cards move again while the dialog is open. Closing it must give the focus back to
        // the profile, not to the place where its card was.
        removeFirst();
        page.window.key(Qt::Key_Escape);
        QTRY_COMPARE(focused(), "c");
    }

    // Lines are made as they come into sight, and gone behind it.
    void goesThroughAllCardsByTab()
    {
        PageWindow page;
        QTRY_VERIFY(page.store.status.isOpen());
        QStringList names;
        // All numbers have two digits, so their order as text is also their order as numbers; the
        // comparisons of names below rely on it.
        for (int number = 10; number < 50; ++number)
            names.append(QString::number(number));
        for (const QString &name : names)
            page.addDatabaseFile(name);
        QTRY_VERIFY(page.window.shown(names.first()));
        // The last card must be out of sight at first, or the walk would not prove that lines are
        // made on the way.
        QVERIFY(!page.window.shown(names.last()));

        // Notes each focused item that has a profile itself and passes over the others, such as
        // buttons inside a card. While nothing is noted, value(-1) gives an empty string, so the
        // loop starts; 200 presses leave several for each of the 40 cards.
        const auto walk = [&page](Qt::Key key, const QString &last) {
            QStringList visited;
            for (int presses = 0; presses < 200 && visited.value(visited.size() - 1) != last;
                 ++presses) {
                const QQuickItem *item = page.window.view.activeFocusItem();
                const QString name = item->property("profile").toMap()["name"].toString();
                if (!name.isEmpty())
                    visited.append(name);
                page.window.key(key);
                // Lets the event loop run, so that the next line can be made before the next key
                // asks for it.
                QTest::qWait(1);
            }
            return visited;
        };
        QVERIFY(page.window.shownType("ConnectionCard"));
        page.window.shownType("ConnectionCard")->forceActiveFocus(Qt::TabFocusReason);
        // Equal lists mean that no card was skipped, visited twice or out of order.
        QCOMPARE(walk(Qt::Key_Tab, names.last()), names);
        QVERIFY(!page.window.shown(names.first()));
        // The walk presses the key once more after noting its last name, so the way back starts
        // behind the last card and notes that one again.
        const QStringList back = walk(Qt::Key_Backtab, names.first());
        QCOMPARE(QStringList(back.crbegin(), back.crend()), names);

        page.window.shownType("ConnectionCard")->forceActiveFocus(Qt::TabFocusReason);
        const auto cardBehind = [&page](Qt::Key key) {
            page.window.key(key);
            const QQuickItem *item = page.window.view.activeFocusItem();
            return item->property("profile").toMap()["name"].toString();
        };
        QCOMPARE(cardBehind(Qt::Key_Right), names[1]);
        QCOMPARE(cardBehind(Qt::Key_End), names.last());
        QCOMPARE(cardBehind(Qt::Key_Home), names.first());
        // How many cards fit into a row depends on the width of the window, so only the direction
        // is checked: Down goes forward, and PageDown goes farther than one row.
        const QString below = cardBehind(Qt::Key_Down);
        QVERIFY(below > names.first());
        QVERIFY(cardBehind(Qt::Key_PageDown) > below);
        cardBehind(Qt::Key_PageUp);
        QCOMPARE(cardBehind(Qt::Key_Up), names.first());
        // There is nothing before the first card, so the focus stays where it is.
        QCOMPARE(cardBehind(Qt::Key_Left), names.first());
    }
};

// The page needs a real window and focus, so this test runs with a full GUI application.
QTEST_MAIN(TestConnectionsPage)
#include "tst_connections_page.moc"
