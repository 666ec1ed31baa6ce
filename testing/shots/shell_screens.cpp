#include "shot.h"

#include "ui/module_file.h"

static void showHome(ShotStage &stage, HomeSections::Index section)
{
    stage.program.homeSections.selectSection(section);
    stage.view.setSource(moduleFile(u"Shell", u"AppRoot"));
}

static const ShotSource home("home",
                             [](ShotStage &stage) { showHome(stage, HomeSections::Databases); });

static const ShotSource settings("settings",
                                 [](ShotStage &stage) { showHome(stage, HomeSections::Settings); });

static const ShotSource about("about", [](ShotStage &stage) {
    showHome(stage, HomeSections::Settings);
    stage.holders.dialogs.show(moduleFile(u"Shell", u"AboutDialog"));
    stage.holders.snackBar.show(QStringLiteral("Connection saved."), SnackBar::Success);
});

static const ShotSource licenses("licenses", [](ShotStage &stage) {
    showHome(stage, HomeSections::Settings);
    stage.showPage(moduleFile(u"Shell", u"LicensesPage"));
});
