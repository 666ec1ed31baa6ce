/*
 * Shows the support centre signed out, signed in, with an open thread, a form and a failed load.
 * Texts and tickets are written straight into the test backend, and attachments go to the local S3
 * server. The functions signedOut and signedIn build the screens: they prepare the data, point the
 * program at the backend, open the page and then run an optional last step. That step, such as
 * openFirst or fillForm, relies on the page being loaded already.
 */
#include "known_account.h"

#include "testing/fixtures/standins.h"
#include "testing/servers/file_servers.h"

#include <QImage>

using namespace Qt::StringLiterals;

// The support centre, against a support service of its own.

static const QString email = u"ann.example@example.com"_s;

static void showSupport(ShotStage &stage)
{
    stage.showHome(HomeSections::Support);
    // The entries come from the service after the page has opened; the steps that follow read
    // them.
    stage.wait(600);
}

static void addRoadmap()
{
    // The table is emptied first, so that pictures taken one after another from the same backend
    // don't pile up the same entries. The NULL values cover entries without a description or a
    // target version.
    TestBackend::instance().query(
        u"DELETE FROM product_roadmap; INSERT INTO product_roadmap (title, description, type, "
        u"status,"
        " target_version) VALUES"
        " ('Search in all open tabs', 'One search field for all that you have open.',"
        "  'new_feature', 'in_progress', '1.1'),"
        " ('Shorter waits on slow links', 'Large results come in smaller pieces.', 'improvement',"
        "  'waiting_list', NULL),"
        " ('Lost focus after a dialog', NULL, 'bug_fix', 'completed', '1.0'),"
        " ('A manual that can be printed', NULL, 'documentation', 'on_hold', NULL)"_s);
}

static std::function<void(ShotStage &)> signedOut(std::function<void(ShotStage &)> use = {})
{
    return [use](ShotStage &stage) {
        addRoadmap();
        stage.program.account.setBackend(testBackendSettings());
        showSupport(stage);
        // An empty function is the default and means no further step. Calling it would throw,
        // hence the check.
        if (use)
            use(stage);
    };
}

static QString storeAddress()
{
    // The port is asked for when the picture is made, since it belongs to the running server.
    return u"http://127.0.0.1:%1/%2"_s.arg(S3Server::instance().port()).arg(S3Server::bucket());
}

static QString photo(ShotStage &stage)
{
    // Every call makes a folder of its own. The stage keeps it, because the form may read the file
    // after this function has returned.
    const QTemporaryDir &folder = stage.keep(std::make_shared<QTemporaryDir>());
    QImage picture(600, 400, QImage::Format_RGB32);
    for (int y = 0; y < picture.height(); ++y) {
        for (int x = 0; x < picture.width(); ++x)
            picture.setPixel(x, y, qRgb(x * 255 / 600, y * 255 / 400, 160));
    }
    const QString path = folder.filePath(u"Shot 1.png"_s);
    picture.save(path);
    return path;
}

static void addTickets(ShotStage &stage)
{
    const SupportAttachmentUploader &uploader = stage.program.support.uploader();
    // The upload comes first because its address goes into the second message. It needs the store
    // of the uploader to be set and, for the tickets, an account that is signed in.
    const QString picture = awaited(uploader.upload(photo(stage), u"Shot 1.png"_s, CancelToken()));
    // Both values go into one call of arg, which replaces them in a single pass. With two calls, a
    // percent sign and digit in the address could be taken for a placeholder. Of the three tickets
    // only the first is a bug, so the join gives it the three messages, at 20:00, 21:00 and 22:00.
    TestBackend::instance().query(
        u"INSERT INTO support_tickets (user_id, title, description, category, priority, status,"
        " created_at) VALUES"
        " ('%1', 'Tabs of the server in Berlin stay empty', 'Since this morning no result comes.',"
        "  'bug', 'high', 'open', '2026-12-24 18:30Z'),"
        " ('%1', 'Invoice for December', NULL, 'billing', 'medium', 'in_progress',"
        "  '2026-12-20 18:30Z'),"
        " ('%1', 'A darker theme', NULL, 'feature_request', 'low', 'resolved', '2026-12-02 "
        "18:30Z');"
        "INSERT INTO support_ticket_messages (ticket_id, message, is_admin, attachment_url, "
        "created_at)"
        " SELECT id, text, staff, address, '2026-12-24 19:00Z'::timestamptz + n * interval '1 hour'"
        " FROM support_tickets, (VALUES"
        "  (1, 'Which version does the server have? A picture of the tab would help us.', true, "
        "NULL),"
        "  (2, 'Here it is.', false, '%2'),"
        "  (3, 'Thank you. These settings should help:', true,"
        "   'https://store.example.com/supports/1/settings.txt')) m(n, text, staff, address)"
        " WHERE user_id = '%1' AND category = 'bug'"_s.arg(stage.program.account.userId(),
                                                           picture));
}

static std::function<void(ShotStage &)> signedIn(std::function<void(ShotStage &)> use = {})
{
    return [use](ShotStage &stage) {
        addRoadmap();
        stage.program.account.setBackend(testBackendSettings());
        // Must be set before addTickets, which uploads the picture through it.
        stage.program.support.uploader().setStore(SupportStore{
            QUrl(storeAddress()),
            {S3Server::accessKey().toUtf8(), S3Server::secretKey().toUtf8(), "us-east-1"}});
        // The user id exists only after the sign-in, and addTickets writes it into the rows. The
        // page opens after that, so its first load has the tickets.
        signInKnown(stage, email);
        addTickets(stage);
        showSupport(stage);
        stage.program.support.selectFilter(u"tickets_all"_s);
        if (use)
            use(stage);
    };
}

static void openFirst(ShotStage &stage)
{
    // Needs at least one entry. This is a roadmap item when signed out; when signed in it has to
    // be the ticket about Berlin, whose title and picture other screens press.
    stage.program.support.openEntry(
        stage.program.support.entries().first().toMap()[u"id"_s].toString());
    stage.wait(1000);
}

static void fillForm(ShotStage &stage)
{
    SupportCenterState &support = stage.program.support;
    support.openNewTicketForm();
    support.newTicket()->setProperty("title", u"The window closes by itself"_s);
    support.newTicket()->setProperty("description", u"Whenever I open a second tab."_s);
    auto *dialogs = static_cast<StandInFileDialogs *>(stage.program.services.find<FileDialogs>());
    dialogs->answer.paths = {photo(stage)};
    support.newTicket()->attachment()->pick();
    stage.wait(400);
}

// No backend is set here, so the page shows what it has without a support service.
static const ShotSource off("support-none", showSupport);
static const ShotSource roadmap("support-roadmap", signedOut());
static const ShotSource item("support-roadmap-item", signedOut(openFirst));
static const ShotSource out("support-signed-out", signedOut([](ShotStage &stage) {
                                stage.program.support.selectFilter(u"tickets_all"_s);
                            }));
static const ShotSource tickets("support-tickets", signedIn());
static const ShotSource thread("support-thread", signedIn(openFirst));
static const ShotSource details("support-thread-details", signedIn([](ShotStage &stage) {
                                    openFirst(stage);
                                    stage.press(u"Tabs of the server in Berlin stay empty"_s);
                                }));
static const ShotSource picture("support-picture", signedIn([](ShotStage &stage) {
                                    openFirst(stage);
                                    // The file was written as "Shot 1.png"; in the thread its name
                                    // has an underscore in place of the space.
                                    stage.press(u"Shot_1.png"_s);
                                    stage.wait(300);
                                }));
static const ShotSource failed("support-failed", signedOut([](ShotStage &stage) {
                                   // The failure is set before the sign-in, so that the first
                                   // request for tickets already meets it. The roadmap has loaded
                                   // by then and is not affected.
                                   TestBackend::instance().fail(u"/rest/support_tickets"_s,
                                                                TestBackend::Html);
                                   signInKnown(stage, email);
                                   stage.program.support.selectFilter(u"tickets_all"_s);
                                   stage.wait(400);
                               }));
static const ShotSource form("support-form", signedIn(fillForm));
static const ShotSource submitted("support-submitted", signedIn([](ShotStage &stage) {
                                      fillForm(stage);
                                      stage.program.support.newTicket()->submit();
                                      // Gives the request time to finish, so that the picture has
                                      // the result and not the form while it sends.
                                      stage.wait(800);
                                  }));
