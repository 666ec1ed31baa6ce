/*
 * Shows the SSH pages with made-up keys, routes and known hosts. The helpers first fill the stores
 * of the program and then open the page, so that forms and lists find their records. The route
 * pictures fill a RouteForm and validate it at once; the host key pictures start a real
 * verification and leave its question open. The fingerprints below are shared by the questions and
 * the stored records.
 */
#include "shot.h"

#include "ssh/profiles/route_form.h"
#include "ui/module_file.h"

#include <QQuickItem>

using namespace Qt::StringLiterals;

static void addKeys(ShotStage &stage)
{
    for (const char *key :
         {"deploy|ED25519", "Production GCP Server of the European region|OpenSSH", "legacy|RSA",
          "R&D <b>|ECDSA", "Orders CA|CA Certificate"}) {
        // "deploy|ED25519" becomes the name "deploy" and the type "ED25519". An entry without the
        // bar would have no second part to read. The name serves as id too, which lets a route
        // refer to a key by it.
        const QStringList parts = QString::fromLatin1(key).split(u'|');
        stage.program.store.sshKeys.addKey({{u"name"_s, parts[0]},
                                            {u"key_type"_s, parts[1]},
                                            {u"id"_s, parts[0]},
                                            {u"private_key"_s, u"k"_s}});
    }
}

// Needs at least one letter a: askAboutKey derives a different stored fingerprint from it by
// replacing a with b.
static const char md5[] = "3f:a1:09:5c:77:d2:4e:10:98:bb:6a:f0:21:c4:8d:e6";
static const char sha256[] = "SHA256:Jt5q0yG8mU1bq7WkzC1bXvB2nR4sT6uV8wX0yZ2aB4c";
static const char otherSha256[] = "SHA256:m3N5pQ7rS9tU1vW3xY5zA7bC9dE1fG3hI5jK7lM9nO1";

static const ShotSource newKey("ssh-key-form", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Ssh", u"SshKeyForm"));
});

static void showRoute(ShotStage &stage, const RouteSettings &route)
{
    addKeys(stage);
    stage.showPage(QUrl(u"qrc:/shots/Routes.qml"_s));
    // The search starts at the content item of the window and goes through its QObject children.
    // Routes.qml must hold a RouteForm, since the result is used without a check.
    auto *form = stage.view.rootObject()->window()->contentItem()->findChild<RouteForm *>();
    form->setSettings(route, true);
    // Validation comes after the settings, so that its messages are about these values.
    form->validateConnectionRoute();
}

static const ShotSource password("ssh-route", [](ShotStage &stage) {
    RouteSettings route;
    route.server.host = u"db1.internal"_s;
    // No server can be reached at port 0, which gives the validation something to judge.
    route.server.port = 0;
    route.server.username = u"app"_s;
    route.server.password = u"secret"_s;
    showRoute(stage, route);
});

static const ShotSource keys("ssh-route-keys", [](ShotStage &stage) {
    RouteSettings route;
    route.server.authMethod = route.jump.authMethod = u"privateKey"_s;
    // This is the id of the first key from addKeys. The jump host takes its key from a file path
    // instead, so one picture has both kinds of source.
    route.server.privateKeyId = u"deploy"_s;
    route.useJumpHost = route.useProxy = true;
    route.jump.privateKeySource = u"file"_s;
    route.jump.privateKeyPath = u"/home/ada/.ssh/id_ed25519"_s;
    showRoute(stage, route);
});

static void askAboutKey(ShotStage &stage, HostKeyQuestion question)
{
    stage.showPage(moduleFile(u"Ssh", u"SshKeyForm"));
    // Replaces whatever key the caller passed; only the changed flag of the question is taken from
    // outside.
    question.key = {u"bastion.example.com"_s, 2222, u"ssh-ed25519"_s, QString::fromLatin1(md5),
                    QString::fromLatin1(sha256)};
    // The stored record has the same host and port but other fingerprints: "3f:a1:" turns into
    // "3f:b1:". It must be in the repository before verify compares the keys.
    if (question.changed) {
        KnownHostRecord stored;
        stored.host = question.key.host;
        stored.port = question.key.port;
        stored.fingerprint = QString::fromLatin1(md5).replace(u'a', u'b');
        stored.fingerprintSha256 = QString::fromLatin1(otherSha256);
        stage.program.store.repositories.knownHosts.insert(stored);
    }
    // The task is kept and not awaited. Waiting here would block on an answer that nobody gives
    // while the picture is taken.
    auto answer = std::make_shared<QCoro::Task<HostKeyVerdict>>(
        stage.program.ssh.hostKeys.verify(question.key, CancelToken()));
    stage.keep(answer);
}

static const ShotSource newHost("ssh-host-new", [](ShotStage &stage) { askAboutKey(stage, {}); });
static const ShotSource changedHost("ssh-host-changed", [](ShotStage &stage) {
    askAboutKey(stage, {.key = {}, .changed = true});
});

static const ShotSource savedKeys("ssh-keys", [](ShotStage &stage) {
    addKeys(stage);
    stage.showHome(HomeSections::SshKeys);
});

static const ShotSource noKeys("ssh-keys-empty",
                               [](ShotStage &stage) { stage.showHome(HomeSections::SshKeys); });

// The port keeps the default of the record. The picture of the details relies on it when it
// presses the name that ends in ":22".
static KnownHostRecord trustedHost(const char *host, const char *sha256)
{
    KnownHostRecord record;
    record.host = QString::fromLatin1(host);
    record.keyType = u"ssh-ed25519"_s;
    record.fingerprint = QString::fromLatin1(md5);
    record.fingerprintSha256 = QString::fromLatin1(sha256);
    return record;
}

static const ShotSource trustedHosts("ssh-known-hosts", [](ShotStage &stage) {
    for (const char *host : {"bastion.example.com", "2001:db8::5", "db1.internal"})
        stage.program.store.repositories.knownHosts.insert(trustedHost(host, sha256));
    // An empty SHA-256 leaves this record with the MD5 fingerprint alone.
    stage.program.store.repositories.knownHosts.insert(trustedHost("old.internal", ""));
    stage.showHome(HomeSections::KnownHosts);
});

static const ShotSource hostDetails("ssh-known-host", [](ShotStage &stage) {
    stage.program.store.repositories.knownHosts.insert(trustedHost("bastion.example.com", sha256));
    // The refresh follows the insert, so that the row exists when it is pressed.
    stage.program.ssh.trustedHosts.refresh();
    stage.showHome(HomeSections::KnownHosts);
    stage.press(u"bastion.example.com:22"_s);
});
