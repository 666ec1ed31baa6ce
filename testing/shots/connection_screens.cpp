/*
 * Shows the connection form in its various states: new, with errors, with single sections open,
 * and during or after a connection test. showForm() opens the page and loads settings into its
 * ConnectionFormState, which the sources then change directly. showTest() goes on from there and
 * starts a real test against local ports or files. Changes to the form must follow showForm(),
 * since loading fills the fields anew.
 */
#include "shot.h"

#include "ui/module_file.h"

#include <QDir>
#include <QQuickItem>
#include <QTcpServer>
#include <QTemporaryFile>

using namespace Qt::StringLiterals;

// Opens the form beside a shared SSH client, and returns its fields.
static ConnectionFormState *showForm(ShotStage &stage, const ConnectionSettings &settings = {})
{
    // Added before the page opens; connection-form-tunnel later picks this client by its ID.
    stage.program.store.sshClients.addClient({{u"id"_s, u"bastion"_s},
                                              {u"name"_s, u"bastion"_s},
                                              {u"host"_s, u"bastion.internal"_s},
                                              {u"username"_s, u"ada"_s},
                                              {u"password"_s, u"secret"_s}});
    stage.showPage(moduleFile(u"Connections", u"ConnectionFormPage"));
    // The fields live inside the page, so they are found by type in the view's object tree. The
    // pointer belongs to the page and is good only while that is shown.
    auto *form = stage.view.contentItem()->findChild<ConnectionFormState *>();
    form->load(settings);
    return form;
}

static ConnectionSettings orders()
{
    ConnectionSettings settings;
    settings.name = u"Orders"_s;
    settings.host = u"db1.internal"_s;
    settings.database = u"orders"_s;
    settings.username = u"app"_s;
    settings.password = u"secret-key"_s;
    return settings;
}

static const ShotSource newForm("connection-form", [](ShotStage &stage) { showForm(stage); });

static const ShotSource wrongForm("connection-form-errors", [](ShotStage &stage) {
    ConnectionSettings settings = orders();
    settings.useSSH = true;
    ConnectionFormState *form = showForm(stage, settings);
    // Set after loading, as a user would type it. The port is text here, so "54321x" can stand in
    // the field, which the number in ConnectionSettings could not hold. SSH is on with no server
    // filled in, which gives its fields something to complain about too.
    form->setProperty("name", u""_s);
    form->setProperty("port", u"54321x"_s);
    form->validate();
});

static const ShotSource sslForm("connection-form-ssl", [](ShotStage &stage) {
    ConnectionSettings settings = orders();
    settings.host = u"orders.aivencloud.com"_s;
    settings.sslMode = u"verify-full"_s;
    settings.caCertPath = u"/home/ada/certificates/orders-ca.pem"_s;
    ConnectionFormState *form = showForm(stage, settings);
    form->setProperty("savesCaCert", true);
    // Folds the two upper sections so that the one for SSL gets the room.
    form->setProperty("identityExpanded", false);
    form->setProperty("serverExpanded", false);
});

static const ShotSource tunnelForm("connection-form-tunnel", [](ShotStage &stage) {
    ConnectionSettings settings = orders();
    settings.useSSH = true;
    ConnectionFormState *form = showForm(stage, settings);
    // Fills the SSH fields from the client that showForm() added.
    stage.program.connectionForm.applySshClientProfile(form, u"bastion"_s);
    form->route()->setUseJumpHost(true);
    form->setProperty("identityExpanded", false);
    form->setProperty("serverExpanded", false);
});

static const ShotSource fileForm("connection-form-sqlite", [](ShotStage &stage) {
    ConnectionFormState *form = showForm(stage);
    form->onEngineChanged(u"SQLite"_s);
    form->setFolder(u"/home/ada/Documents"_s);
    form->setCreatesFile(true);
});

static const ShotSource sqlServerForm("connection-form-mssql", [](ShotStage &stage) {
    showForm(stage)->onEngineChanged(u"MSSQL"_s);
});

static const ShotSource linked("connection-linked", [](ShotStage &stage) {
    showForm(stage, orders());
    stage.holders.dialogs.show(moduleFile(u"Connections", u"LinkedProfilesPrompt"));
});

static void showTest(ShotStage &stage, const ConnectionSettings &settings)
{
    ConnectionFormState *form = showForm(stage, settings);
    // The test runs on its own after this call; the pause decides what is seen. A second is enough
    // for a refused port or a local file, while a silent server is still being waited for.
    stage.program.connectionForm.startConnectionTest(form);
    stage.wait(1000);
}

static const ShotSource testFailed("connection-test", [](ShotStage &stage) {
    ConnectionSettings settings = orders();
    settings.host = u"127.0.0.1"_s;
    // Normally nothing listens on port 1, so the connection is refused at once, without a network.
    settings.port = 1;
    settings.id = u"1"_s; // else the form fills in the usual port
    showTest(stage, settings);
});

static const ShotSource sqlServerFailed("connection-test-mssql", [](ShotStage &stage) {
    ConnectionSettings settings = orders();
    settings.engine = EngineType::SqlServer;
    settings.host = u"127.0.0.1"_s;
    settings.port = 1;
    settings.id = u"1"_s;
    showTest(stage, settings);
});

static const ShotSource oracleFailed("connection-test-oracle", [](ShotStage &stage) {
    ConnectionSettings settings = orders();
    settings.engine = EngineType::Oracle;
    settings.host = u"127.0.0.1"_s;
    settings.port = 1;
    settings.id = u"1"_s;
    showTest(stage, settings);
});

static const ShotSource testRunning("connection-test-running", [](ShotStage &stage) {
    // The stage keeps the server alive after this function returns. As a local variable it would
    // close its port, and the test would fail instead of going on.
    auto &silent = stage.keep(std::make_shared<QTcpServer>());
    // Without a port given, the system picks a free one, read below by serverPort(). Connections
    // are taken, but no SSH greeting ever comes, so the test hangs in its first step.
    silent.listen(QHostAddress::LocalHost);
    ConnectionSettings settings = orders();
    settings.useSSH = true;
    settings.route.server.host = u"127.0.0.1"_s;
    settings.route.server.port = silent.serverPort();
    settings.route.server.username = u"ada"_s;
    settings.route.server.password = u"secret"_s;
    showTest(stage, settings);
});

static const ShotSource testPassed("connection-test-passed", [](ShotStage &stage) {
    // Kept by the stage, because a QTemporaryFile deletes its file when destroyed.
    auto &file
        = stage.keep(std::make_shared<QTemporaryFile>(QDir::tempPath() + u"/notes-XXXXXX.db"_s));
    // Makes the file and settles its name: the XXXXXX are replaced only now, so fileName() is read
    // afterwards. Its zero bytes are a valid empty SQLite database.
    file.open();
    ConnectionSettings settings;
    settings.id = u"1"_s;
    settings.name = u"Field notes"_s;
    settings.engine = EngineType::Sqlite;
    settings.host = file.fileName();
    settings.database = file.fileName();
    showTest(stage, settings);
});

static const ShotSource engines("connection-form-engines", [](ShotStage &stage) {
    showForm(stage, orders());
    stage.wait(200);
    // Goes to the window, which passes it to the item with the focus.
    QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
    QCoreApplication::sendEvent(&stage.view, &down);
});

static const ShotSource leftForm("connection-form-discard", [](ShotStage &stage) {
    // The name now differs from what was loaded, so going back has something to discard.
    showForm(stage)->setProperty("name", u"Orders"_s);
    stage.press(u"Back"_s);
});
