/*
 * Shows the list of SSH clients, the form for one client, the test of its route and the terminal
 * itself. The shots save made-up clients in the store and then open pages by the saved id. Three
 * kinds of peer decide how far a connection gets: a local port that accepts and stays silent keeps
 * it pending, port 1 is expected to refuse it, and a real test server lets it log in. The
 * terminal's picture needs no remote shell, since its text is fed straight into the session.
 */
#include "shot.h"

#include "testing/servers/ssh_servers.h"
#include "ui/module_file.h"

#include <QTcpServer>

using namespace Qt::StringLiterals;

// A server that takes connections and never says a word.
static quint16 silentPort(ShotStage &stage)
{
    // The stage keeps the server alive after this function returns; a local object would close the
    // port at once. As listen gets no port number, the system picks a free one, which is read back
    // below.
    QTcpServer &server = stage.keep(std::make_shared<QTcpServer>());
    server.listen(QHostAddress::LocalHost);
    return server.serverPort();
}

// A client that logs in by password. Callers change the route afterwards where they need a key, a
// jump host or another user.
static SshClientSave client(const char *name, const char *host, quint16 port = 22)
{
    SshClientSave save;
    save.name = QString::fromUtf8(name);
    save.route.server.host = QString::fromLatin1(host);
    save.route.server.port = port;
    save.route.server.username = u"deploy"_s;
    save.route.server.password = u"secret"_s;
    return save;
}

static const ShotSource clients("ssh-terminals", [](ShotStage &stage) {
    StoreHolders &store = stage.program.store;
    // Saving assigns the id, and the folder and the tunnel below refer to clients by that id.
    const auto add
        = [&store](const SshClientSave &save) { return store.sshClients.saveClient(save).id; };
    const QString folder = store.folders.addFolder(u"Production"_s, u"ssh"_s).id;
    SshClientSave bastion = client("Bastion", "bastion.example.com");
    bastion.route.server.authMethod = u"privateKey"_s;
    bastion.createSftpProfile = true;
    const QString bastionId = add(bastion);
    store.folders.moveProfile(u"ssh"_s, bastionId, folder);
    add(client("Web 1", "10.2.0.11", 2222));
    // The long name and the IPv6 address test how a card copes with text that does not fit.
    add(client("A server with a name that is too long for its card",
               "2001:db8:85a3::8a2e:370:7334"));
    SshClientSave databaseHost = client("Orders DB host", "db1.internal");
    databaseHost.createSftpProfile = true;
    const QString tunnel = add(databaseHost);
    ConnectionSettings connection;
    connection.name = u"Orders"_s;
    connection.useSSH = true;
    // Ties a database connection to this client, so the list also has a client that is used as a
    // tunnel.
    connection.linkedSshClientId = tunnel;
    store.connections.saveConnection({connection});
    stage.showHome(HomeSections::SshTerminals);
    // The folder can be pressed only once the page is on screen. Bastion is the client that was
    // moved into it.
    stage.press(u"Production"_s);
});

static const ShotSource noClients("ssh-terminals-empty", [](ShotStage &stage) {
    stage.showHome(HomeSections::SshTerminals);
});

// Saves the client first, because the page loads it by id. The form state is then looked up among
// the children of the window's content, which is why the page gets a moment to be created. The
// result is null if none is found, and it still belongs to the page.
static SshClientFormState *showForm(ShotStage &stage, const SshClientSave &save)
{
    const QString id = stage.program.store.sshClients.saveClient(save).id;
    stage.showPage(moduleFile(u"Ssh", u"SshClientFormPage"), {{u"clientId"_s, id}});
    stage.wait(50);
    return stage.view.contentItem()->findChild<SshClientFormState *>();
}

static const ShotSource form("ssh-client-form", [](ShotStage &stage) {
    SshClientSave save = client("Web 1", "10.2.0.11");
    save.route.useJumpHost = save.route.useProxy = true;
    // Copied before the server changes to a key file, so the jump host keeps the password login
    // and the form shows both kinds.
    save.route.jump = save.route.server;
    save.route.jump.host = u"bastion.example.com"_s;
    save.route.server.authMethod = u"privateKey"_s;
    save.route.server.privateKeySource = u"file"_s;
    save.route.server.privateKeyPath = u"/home/ada/.ssh/id_ed25519"_s;
    showForm(stage, save)->validate();
});

// Starts a route test in which the jump host and the server have the same local address and port.
// The port decides the picture: a silent one leaves the test waiting at the first hop, a closed
// one makes it fail.
static void test(ShotStage &stage, quint16 port)
{
    SshClientSave save = client("Web 1", "127.0.0.1", port);
    save.route.useJumpHost = true;
    save.route.jump = save.route.server;
    stage.program.sshClientForm.testNetworkRoute(showForm(stage, save));
}
static const ShotSource running("ssh-route-test",
                                [](ShotStage &stage) { test(stage, silentPort(stage)); });
static const ShotSource failed("ssh-route-test-failed", [](ShotStage &stage) { test(stage, 1); });

// Opens a terminal and returns the session of the first entry in the list, so it expects that no
// other session was opened before it.
static TerminalSession &openTerminal(ShotStage &stage, quint16 port)
{
    WorkspaceSessionsNotifier &sessions = stage.program.sessions.sessions;
    const QString id
        = stage.program.store.sshClients.saveClient(client("Web 1", "127.0.0.1", port)).id;
    stage.program.sshTerminalsPage.openTerminal(id);
    stage.wait(200);
    return *sessions.sessions().constFirst().terminal;
}

static const ShotSource terminal("terminal", [](ShotStage &stage) {
    // A silent peer sends no output of its own that could mix with the text below.
    TerminalSession &session = openTerminal(stage, silentPort(stage));
    // Starts by moving the cursor to the top left and clearing the screen, which removes whatever
    // the session has printed about connecting.
    std::string text
        = "\033[H\033[2J\033[1;32mdeploy@web1\033[0m:\033[1;34m~\033[0m$ ./colours\r\n";
    // Draws the palette as two-column blocks. Lines end after colour 15 and then after 87, 159 and
    // 231, which gives one row of 16, three rows of 72 and a last row with the 24 greys. A full
    // row takes 144 columns.
    for (int color = 0; color < 256; ++color) {
        text += "\033[48;5;" + std::to_string(color) + "m  \033[0m";
        if (color == 15 || (color > 15 && (color - 15) % 72 == 0))
            text += "\r\n";
    }
    text += "\r\n";
    // A gradient in 24-bit colour, 128 cells wide: red rises from 0 to 254 while green falls from
    // 128 to 1 and blue from 255 to 1.
    for (int i = 0; i < 128; ++i) {
        text += "\033[48;2;" + std::to_string(i * 2) + ';' + std::to_string(128 - i) + ';'
            + std::to_string(255 - i * 2) + "m ";
    }
    // The 16 basic foreground colours and the text styles, then a box with wide characters,
    // combining accents and emoji. Its right edges line up only if the terminal counts the columns
    // of each character correctly.
    text += "\033[0m\r\n\033[30m0 \033[31m1 \033[32m2 \033[33m3 \033[34m4 \033[35m5 \033[36m6 "
            "\033[37m7 \033[90m8 \033[91m9 \033[92m10 \033[93m11 \033[94m12 \033[95m13 \033[96m14 "
            "\033[97m15\033[0m  \033[1mbold\033[0m \033[2mdim\033[0m \033[3mitalic\033[0m "
            "\033[4munderlined\033[0m \033[9mstruck out\033[0m \033[7minverse\033[0m\r\n"
            "┌──────────┬──────────┐  ╔══════╗  ┏━━━━━━┓  ▁▂▃▄▅▆▇█  ░▒▓█  ⠋⠙⠹⠸⠼⠴\r\n"
            "│ 漢字     │ ひらがな │  ║ дом  ║  ┃ αβγδ ┃  ▏▎▍▌▋▊▉█  ◆■●▲  →←↑↓ ✓✗\r\n"
            "├──────────┼──────────┤  ╚══════╝  ┗━━━━━━┛\r\n"
            "│ e\u0301 a\u0308 n\u0303 o\u0302  │ 😀🚀👍   │\r\n"
            "└──────────┴──────────┘\r\n\033[1;32mdeploy@web1\033[0m:\033[1;34m~\033[0m$ ls -l "
            "--color=always /var/log | grep request";
    static const std::atomic_bool isCut = false;
    session.terminal().feed(text, isCut);
    stage.wait(100);
    // The last two words before the cursor are selected.
    const QQuickItem *const view = stage.view.activeFocusItem();
    // The rectangle is in the item's own coordinates, but the events go to the window, so it is
    // mapped to the scene.
    const QRectF cursor = view->mapRectToScene(view->property("cursorRectangle").toRectF());
    const QPointF end(cursor.left(), cursor.center().y());
    // The text ends in "grep request", which is 12 characters, so the drag starts 12 cells to the
    // left of the cursor.
    const QPointF begin = end - QPointF(12 * cursor.width(), 0);
    // Sends one mouse event to the window. The left button counts as held during the press and the
    // move but no longer at the release, as Qt reports it for a real mouse.
    const auto mouse = [&stage](QEvent::Type type, QPointF place, Qt::MouseButton button) {
        QMouseEvent event(type, place, stage.view.mapToGlobal(place), button,
                          type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton,
                          Qt::NoModifier);
        QCoreApplication::sendEvent(&stage.view, &event);
    };
    mouse(QEvent::MouseButtonPress, begin, Qt::LeftButton);
    mouse(QEvent::MouseMove, end, Qt::NoButton);
    mouse(QEvent::MouseButtonRelease, end, Qt::LeftButton);
});

static const ShotSource refused("terminal-failed",
                                [](ShotStage &stage) { openTerminal(stage, 1); });

static const ShotSource lost("terminal-lost", [](ShotStage &stage) {
    SshServers &servers = SshServers::instance();
    // The test server accepts just its own user and password, so the made-up login is replaced
    // below.
    SshClientSave save = client("Web 1", "127.0.0.1", servers.port(SshServers::Password));
    save.route.server.username = SshServers::user();
    save.route.server.password = SshServers::password();
    stage.program.sshTerminalsPage.openTerminal(stage.program.store.sshClients.saveClient(save).id);
    stage.wait(1000);
    // The server's host key is unknown to this store, so the question about it has to be answered
    // before the login goes on.
    stage.press(u"Trust & Connect"_s);
    stage.wait(1500);
    // There is no line break at the end, so the command stays at the prompt and is not run.
    stage.type(u"ls -l /etc/ssh"_s);
    stage.wait(300);
    // The server ends the session while the terminal is open; the wait lets the app notice.
    servers.endSessions(SshServers::Password);
    stage.wait(1000);
});
