/*
 * Leads the guided tours through the real window and checks that each step points at a visible
 * control, that a tour counts as seen just at its end, and that it waits while the user is busy.
 * The slots share one program and one window, which initTestCase unlocks, gives a PIN and shows.
 * Each slot therefore first sets the preference of its tour back to false. takeSteps then walks
 * through the cards by keyboard, and showsTarget compares the card with its control.
 */
#include "shell/app_context.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/sessions_fixture.h"
#include "testing/fixtures/standin_services.h"
#include "testing/fixtures/view_window.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"
#include "testing/sqlserver/tds_server.h"
#include "ui/module_file.h"

static const char homeKey[] = "home_tutorial_shown";
static const char workspaceKey[] = "workspace_tutorial_shown";

// Somebody who has seen no tour yet, in the window of the whole program.
class TestTours : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        awaited(program.store.vault.refresh());
        // An empty key means that no error was reported. The lock row of isPutOff types this PIN
        // later.
        QCOMPARE(awaited(program.security.enableAppLock("4711")).key, "");
        // The engine needs the program's objects before show loads the page that uses them.
        program.giveTo(window.view.engine());
        window.show(moduleFile(u"Shell", u"AppRoot"), {1280, 800});
    }

    // Without an account there is no button to sync.
    void leadsThroughTheHome_data()
    {
        QTest::addColumn<bool>("isSynced");
        QTest::addColumn<int>("steps");
        QTest::newRow("alone") << false << 2;
        QTest::newRow("with an account") << true << 3;
    }
    void leadsThroughTheHome()
    {
        QFETCH(bool, isSynced);
        QFETCH(int, steps);
        program.store.sections.setSynced(isSynced);
        preferences().setValue(homeKey, false);
        // Going away and coming back makes a change of section even if the databases were already
        // selected.
        program.homeSections.selectSection(HomeSections::Settings);
        program.homeSections.selectSection(HomeSections::Databases);
        takeSteps(steps, homeKey);
    }

    void findsEachControlOfAWorkspace_data()
    {
        QTest::addColumn<ConnectionSettings>("profile");
        QTest::addColumn<int>("steps");
        // A row keeps a copy of the profile, so the variable can be filled anew for the next
        // server.
        auto profile = newDatabaseOn<ConnectionSettings>(PostgresServer::instance());
        QTest::newRow("PostgreSQL") << profile << 7;
        profile = newDatabaseOn<ConnectionSettings>(MariaDbServer::instance());
        profile.engine = EngineType::MariaDb;
        QTest::newRow("MariaDB") << profile << 7;
        profile = newDatabaseOn<ConnectionSettings>(TdsServer::instance());
        profile.engine = EngineType::SqlServer;
        QTest::newRow("SQL Server") << profile << 7;
        // A file has no other database to choose.
        QTest::newRow("SQLite") << newDatabaseFile(m_folder, "notes") << 6;
    }
    void findsEachControlOfAWorkspace()
    {
        QFETCH(ConnectionSettings, profile);
        QFETCH(int, steps);
        // The row before has ended its tour and set this to true.
        preferences().setValue(workspaceKey, false);
        openSession(program.store, program.sessions, profile);
        // The rows share one window. The first one shows the host page, and the later ones open
        // their session in the page that is already there.
        if (program.ui.pages.depth() == 0)
            program.ui.pages.show(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
        takeSteps(steps, workspaceKey);
    }

    void isPutOff_data()
    {
        using Act = std::function<void(QQuickItem &)>;
        // The test function has to fetch the same type as the column, which is why both name it
        // alike.
        QTest::addColumn<Act>("disturb");
        QTest::addColumn<Act>("clear");
        const auto row = [](const char *name, Act disturb, Act clear) {
            QTest::newRow(name) << disturb << clear;
        };
        // For typing, which passes by itself and leaves nothing to clear away.
        const Act nothing = [](QQuickItem &) {};
        const Act typeKey = [this](QQuickItem &) { window.type("s"); };
        const Act openDialog = [this](QQuickItem &) {
            program.ui.dialogs.show(moduleFile(u"Shell", u"AboutDialog"));
        };
        const Act closeDialog = [this](QQuickItem &) { window.key(Qt::Key_Escape); };
        const Act lock = [this](QQuickItem &) { program.security.lockIfEnabled(); };
        const Act unlock = [this](QQuickItem &) { window.type("4711"); };
        const Act hide = [](QQuickItem &page) { page.setVisible(false); };
        const Act show = [](QQuickItem &page) { page.setVisible(true); };
        row("by typing", typeKey, nothing);
        row("by a dialog", openDialog, closeDialog);
        row("by the lock", lock, unlock);
        row("by another tab", hide, show);
    }
    void isPutOff()
    {
        using Act = std::function<void(QQuickItem &)>;
        QFETCH(Act, disturb);
        QFETCH(Act, clear);
        preferences().setValue(workspaceKey, false);
        // The page is a child of the window's root and ends with this slot. It can be hidden
        // without hiding the program.
        QQuickItem page(window.view.rootObject());
        // With a single step the card starts with Finish instead of Next.
        const QVariantList steps{QVariantMap{{"title", "Something new"}}};
        program.ui.tours.showOnce(workspaceKey, &page, steps);
        disturb(page);
        // Absence cannot be waited for with QTRY, so the tour gets half a second in which it must
        // not appear.
        QTest::qWait(500);
        QVERIFY(!window.shown("Something new"));
        clear(page);
        // Closing a dialog or the lock takes time, and a tour asked for before that would be put
        // off again.
        QTRY_VERIFY(!program.ui.dialogs.isCovered());

        // The attempt that was put off must not have used up the one showing.
        program.ui.tours.showOnce(workspaceKey, &page, steps);
        QTRY_VERIFY(window.shown("Something new"));
        QTRY_COMPARE(window.focused(), "Finish");
        // Leaving with Escape counts as seen too.
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(preferences().isOn(workspaceKey));
    }

private:
    // The service must be registered, since the result of find is used without a check.
    PreferencesStore &preferences() { return *program.services.find<PreferencesStore>(); }

    // Each of them finds its control, in the smallest window too.
    void takeSteps(int steps, const char *preference)
    {
        // A failed check leaves just this function and not its caller, so callers do nothing after
        // it.
        for (int step = 1; step <= steps; ++step) {
            QTRY_VERIFY(window.shown(QString("Step %1 of %2").arg(step).arg(steps)));
            // The larger size comes last, so the next step starts in the window's usual size.
            for (const QSize size : {QSize(800, 600), QSize(1280, 800)}) {
                window.view.resize(size);
                QTRY_VERIFY2(showsTarget(), qPrintable(QString::number(step)));
            }
            QTRY_COMPARE(window.focused(), step < steps ? "Next" : "Finish");
            // Were the program to end now, the tour would begin again.
            QVERIFY(!preferences().isOn(preference));
            // Return presses the focused button, which is why the focus is checked first.
            window.key(Qt::Key_Return);
        }
        QTRY_VERIFY(preferences().isOn(preference));
        QVERIFY(!window.shown("Skip Tutorial"));
    }

    // The step's control is in the window, and the card leaves it free.
    bool showsTarget() const
    {
        // Climbs from the skip button to the first ancestor with a target property. At each move
        // the card takes over the item just left, so it ends as the direct child of the surface.
        // Without a button or such an ancestor the surface is null and the answer is false.
        const QQuickItem *surface = window.shown("Skip Tutorial");
        const QQuickItem *card = surface;
        while (surface && !surface->property("target").isValid())
            card = std::exchange(surface, surface->parentItem());
        if (!surface)
            return false;
        // The target is compared with the surface's own rectangle and with the card's position in
        // its parent, the surface, so all three use the same coordinates.
        const QRectF target = surface->property("target").toRectF();
        return !target.isEmpty() && surface->boundingRect().contains(target)
            && !QRectF(card->position(), card->size()).intersects(target);
    }

    // Holds the SQLite file and is declared first, so that it outlasts the program that has the
    // file open.
    QTemporaryDir m_folder;
    AppContext program{standInServices({{homeKey, false}, {workspaceKey, false}})};
    ViewWindow window{program.ui};
};

QTEST_MAIN(TestTours)
#include "tst_tours.moc"
