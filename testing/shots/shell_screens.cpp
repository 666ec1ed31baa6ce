/*
 * Brings the window into the states of the shell that get a picture: home sections, dialogs,
 * guided tours, the update check and the notice of data in use. Each static ShotSource joins a
 * name to a function that works on the stage it is given. The tours, updates and data notice share
 * helpers, which write preferences, environment or view properties first and open the page after
 * that, so that the page starts with them. Waits follow the steps that need timers or an answer
 * from a server.
 */
#include "shot.h"

#include "platform/preferences_store.h"
#include "testing/fixtures/sessions_fixture.h"
#include "testing/servers/web_answer.h"
#include "ui/module_file.h"

using namespace Qt::StringLiterals;

static const ShotSource home("home",
                             [](ShotStage &stage) { stage.showHome(HomeSections::Databases); });

static const ShotSource settings("settings",
                                 [](ShotStage &stage) { stage.showHome(HomeSections::Settings); });

static const ShotSource about("about", [](ShotStage &stage) {
    stage.showHome(HomeSections::Settings);
    stage.holders.dialogs.show(moduleFile(u"Shell", u"AboutDialog"));
    stage.holders.snackBar.show(u"Connection saved."_s, SnackBar::Success);
});

static const ShotSource licenses("licenses", [](ShotStage &stage) {
    stage.showHome(HomeSections::Settings);
    stage.showPage(moduleFile(u"Shell", u"LicensesPage"));
});

// Setting the flag to false makes the program believe that the tour was not shown yet. Callers do
// this before they open the page, as a flag written later could miss the start of the tour.
static void forgetTour(ShotStage &stage, const char *preference)
{
    stage.program.services.find<PreferencesStore>()->setValue(QString::fromLatin1(preference),
                                                              false);
}

static const ShotSource homeTour("tour-home", [](ShotStage &stage) {
    forgetTour(stage, "home_tutorial_shown");
    stage.showHome(HomeSections::Databases);
    stage.wait(800);
});

static const ShotSource syncedTour("tour-home-synced", [](ShotStage &stage) {
    forgetTour(stage, "home_tutorial_shown");
    stage.program.store.sections.setSynced(true);
    stage.showHome(HomeSections::Databases);
    stage.wait(800);
});

static void showWorkspaceTour(ShotStage &stage)
{
    forgetTour(stage, "workspace_tutorial_shown");
    // A QTemporaryDir deletes its folder when it is destroyed, so the stage keeps it for as long
    // as the session has the database file in it open.
    const QTemporaryDir &folder = stage.keep(std::make_shared<QTemporaryDir>());
    openSession(stage.program.store, stage.program.sessions, newDatabaseFile(folder, u"Notes"_s));
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
    stage.wait(800);
}

static const ShotSource workspaceTour("tour-workspace", showWorkspaceTour);

static const ShotSource laterStep("tour-workspace-execute", [](ShotStage &stage) {
    showWorkspaceTour(stage);
    // The tour opens at its first step; the presses for 1, 2 and 3 lead to the fourth. The wait
    // lets one step settle before the next press looks for its button.
    for (int step = 1; step < 4; ++step) {
        stage.press(u"Next"_s);
        stage.wait(400);
    }
});

// Walks down the tree and moves each visible flickable to its end. An invisible item ends the walk
// for its children too. With a content of 900 and a height of 600, contentY becomes 300; a content
// of 400 would give -200, which the maximum turns into 0.
static void scrollToEnd(QQuickItem *item)
{
    if (!item->isVisible())
        return;
    if (item->inherits("QQuickFlickable"))
        item->setProperty(
            "contentY", std::max(0.0, item->property("contentHeight").toDouble() - item->height()));
    for (QQuickItem *child : item->childItems())
        scrollToEnd(child);
}

// The row of the settings that tells of newer versions, after a check of this answer.
static void showUpdates(ShotStage &stage, const QByteArray &manifest, bool isSilent = false)
{
    WebAnswer &web = stage.keep(std::make_shared<WebAnswer>(manifest));
    if (isSilent)
        web.beSilent();
    // The address has to be in the process environment before the load that follows, and the load
    // before the page that starts the check.
    qputenv("KORVEL_UPDATE_CONFIG_URL", web.address().toLatin1());
    stage.program.environment.load(u":/korvel/.env"_s);
    stage.showHome(HomeSections::Settings);
    // The page needs a moment for its layout, else scrollToEnd would work with a content height
    // that is not final.
    stage.wait(100);
    scrollToEnd(stage.view.rootObject());
    stage.press(u"Check"_s);
    stage.wait(300);
}

// The outer brace stays open on purpose: callers append "}" or further fields and then the brace.
// Used alone, this is not valid JSON.
static const char newVersion[] = R"({
    "latest_version": "2.5.0", "release_notes": {"en": "Terminals keep their text after a lost link.
Exports of large results need half the time.

- <b>Markup</b> shows as it was typed"}, "urls": {"linux": "https://download.example.com/korvel"})";

static const ShotSource offered("update", [](ShotStage &stage) {
    showUpdates(stage, QByteArray(newVersion) + "}");
});
static const ShotSource forced("update-forced", [](ShotStage &stage) {
    showUpdates(stage, QByteArray(newVersion) + R"(, "force_update": true})");
});
static const ShotSource unreachable("update-without-address", [](ShotStage &stage) {
    showUpdates(stage, R"({"latest_version": "2.5.0"})");
});
static const ShotSource skipped("update-row-skipped", [](ShotStage &stage) {
    showUpdates(stage, QByteArray(newVersion) + "}");
    stage.press(u"Skip This Version"_s);
});
static const ShotSource later("update-row-available", [](ShotStage &stage) {
    showUpdates(stage, QByteArray(newVersion) + "}");
    stage.press(u"Later"_s);
});
static const ShotSource upToDate("update-row-latest",
                                 [](ShotStage &stage) { showUpdates(stage, "{}"); });
// A lone question mark is not JSON, so the answer arrives but can't be read, unlike the empty
// object above, which is valid and names no version.
static const ShotSource checkFailed("update-row-failed",
                                    [](ShotStage &stage) { showUpdates(stage, "?"); });
// The manifest is empty because the silent server doesn't get to send it; the check is still
// running when the picture is taken.
static const ShotSource checking("update-row-checking",
                                 [](ShotStage &stage) { showUpdates(stage, {}, true); });

// In a window of its own size.
static void showDataInUse(ShotStage &stage, const QString &otherComputer)
{
    // The view takes its size from the root item here. Initial properties only count for an item
    // that is created after them, so setSource comes last.
    stage.view.setResizeMode(QQuickView::SizeViewToRootObject);
    stage.view.setInitialProperties({{u"otherComputer"_s, otherComputer}});
    stage.view.setSource(moduleFile(u"Shell", u"DataInUse"));
}

static const ShotSource usedElsewhere("data-in-use-elsewhere", [](ShotStage &stage) {
    showDataInUse(stage, u"office-workstation"_s);
});
static const ShotSource usedSilently("data-in-use-silent",
                                     [](ShotStage &stage) { showDataInUse(stage, {}); });
