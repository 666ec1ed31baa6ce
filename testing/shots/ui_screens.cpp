#include "shot.h"

#include "flow/flow.h"

static QUrl shotFile(const char *name)
{
    return QUrl(QStringLiteral("qrc:/shots/%1.qml").arg(QLatin1String(name)));
}

static QCoro::Task<void> askAway(DialogService *dialogs, DialogQuestion question)
{
    co_await dialogs->ask(question);
}

static const ShotSource controls("controls",
                                 [](ShotStage &stage) { stage.showPage(shotFile("Controls")); });

static const ShotSource lists("lists", [](ShotStage &stage) { stage.showPage(shotFile("Lists")); });

static const ShotSource badges("badges",
                               [](ShotStage &stage) { stage.showPage(shotFile("Badges")); });

static const ShotSource popups("popups",
                               [](ShotStage &stage) { stage.showPage(shotFile("Popups")); });

static const ShotSource deleteDialog("dialog-delete", [](ShotStage &stage) {
    stage.showPage(shotFile("Controls"));
    const DialogQuestion question{
        .title = QStringLiteral("Delete Connection"),
        .text = QStringLiteral("Are you sure you want to delete the connection \"R&D <b>1</b>\"?"),
        .actions = {{QStringLiteral("Cancel"), {}, DialogAction::Dismiss},
                    {QStringLiteral("Delete"), true, DialogAction::Destructive}}};
    startFlow("Asking failed", askAway(&stage.holders.dialogs, question));
});

static const ShotSource longDialog("dialog-long", [](ShotStage &stage) {
    const DialogQuestion question{
        .title = QStringLiteral("Could not connect"),
        .text = QStringLiteral("could not translate host name \"db1.internal\" to address: Name or "
                               "service not known\n")
                    .repeated(20),
        .actions = {{QStringLiteral("Cancel"), {}, DialogAction::Dismiss},
                    {QStringLiteral("Change the settings of this connection"), 1},
                    {QStringLiteral("Try Again"), 2, DialogAction::Main}}};
    startFlow("Asking failed", askAway(&stage.holders.dialogs, question));
});

static const ShotSource sqlEditor("sql-editor",
                                  [](ShotStage &stage) { stage.showPage(shotFile("SqlEditor")); });

static const ShotSource findReplace("sql-find", [](ShotStage &stage) {
    stage.showPage(shotFile("SqlEditor"), {{QStringLiteral("find"), true}});
});

static const ShotSource sqlPreview("sql-preview", [](ShotStage &stage) {
    stage.showPage(shotFile("SqlPreview"));
});

static const ShotSource sqlPreviewRunning("sql-preview-running", [](ShotStage &stage) {
    stage.showPage(shotFile("SqlPreview"), {{QStringLiteral("busy"), true}});
});
