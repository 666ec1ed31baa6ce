/*
 * Shows the app's shared controls, dialogs and SQL fields by themselves, without a connection or
 * an account. The pages are QML files made for the shots and loaded from the resources, with
 * properties for states such as an open search. The dialogs are asked through the real dialog
 * service and are left unanswered, so they are still open when the function returns.
 */
#include "shot.h"

#include "flow/flow.h"

using namespace Qt::StringLiterals;

// Builds the resource address, so "Lists" becomes qrc:/shots/Lists.qml.
static QUrl shotFile(const char *name)
{
    return QUrl(u"qrc:/shots/%1.qml"_s.arg(QLatin1String(name)));
}

// Waits for an answer and drops it. The question is taken by value because the coroutine is still
// suspended after the caller's own copy is gone.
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
    // The ampersand and the tags in the name show whether the dialog prints such text as it is or
    // takes it for markup.
    const DialogQuestion question{
        .title = u"Delete Connection"_s,
        .text = u"Are you sure you want to delete the connection \"R&D <b>1</b>\"?"_s,
        .actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                    {u"Delete"_s, true, DialogAction::Destructive}}};
    startFlow("Asking failed", askAway(&stage.holders.dialogs, question));
});

static const ShotSource longDialog("dialog-long", [](ShotStage &stage) {
    // Twenty copies of a long line and a wide button label test the dialog's limits in both
    // directions.
    const DialogQuestion question{
        .title = u"Could not connect"_s,
        .text = u"could not translate host name \"db1.internal\" to address: Name or "
                "service not known\n"_s.repeated(20),
        .actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                    {u"Change the settings of this connection"_s, 1},
                    {u"Try Again"_s, 2, DialogAction::Main}}};
    startFlow("Asking failed", askAway(&stage.holders.dialogs, question));
});

static const ShotSource sqlEditor("sql-editor",
                                  [](ShotStage &stage) { stage.showPage(shotFile("SqlEditor")); });

static const ShotSource findReplace("sql-find", [](ShotStage &stage) {
    stage.showPage(shotFile("SqlEditor"), {{u"find"_s, true}});
});

static const ShotSource sqlPreview("sql-preview", [](ShotStage &stage) {
    stage.showPage(shotFile("SqlPreview"));
});

static const ShotSource sqlPreviewRunning("sql-preview-running", [](ShotStage &stage) {
    stage.showPage(shotFile("SqlPreview"), {{u"busy"_s, true}});
});
