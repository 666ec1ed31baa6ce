#include "shot.h"

#include "shell/about.h"
#include "shell/home_sections.h"
#include "testing/standins.h"
#include "ui/module_file.h"

struct ShellStage
{
    StandInPackageInformation package;
    HomeSections sections{nullptr};
    About about{&package, nullptr};
};

static void showHome(ShotStage &stage, HomeSections::Index section)
{
    auto &shell = stage.keep(std::make_shared<ShellStage>());
    setEngineObject(stage.view.engine(), &shell.sections);
    setEngineObject(stage.view.engine(), &shell.about);
    shell.sections.selectSection(section);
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
