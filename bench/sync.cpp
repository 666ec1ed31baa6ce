/*
 * Measures a first upload and a first download of 1,000 profiles between two test devices, each
 * against a bare client that sends the same requests or fetches the same rows. In each round
 * device a uploads, the bodies it posted are read back from the backend's record, and BareClient
 * posts them again into the emptied table. Device b then downloads what that replay has put there,
 * so the steps cannot change places. A second sync of b shows how many requests are made when
 * nothing is new. StandStill watches the event loop during each sync of a device.
 */
#include "figure.h"
#include "measuring.h"
#include "stand_still.h"

#include "testing/fixtures/sync_device.h"

#include <QJsonDocument>
#include <QNetworkAccessManager>
#include <QNetworkReply>

using namespace Qt::StringLiterals;

static constexpr int profileCount = 1000;
static constexpr int rounds = 3;

static void saveProfiles(SyncDevice &device)
{
    // Gives each profile some weight: over 1,000 profiles the notes alone come to 2 MB.
    const QString filling(2000, u'x');
    device.store.store.transaction([&] {
        for (int number = 0; number < profileCount; ++number)
            device.store.repositories.connections.insertConnection(
                {{"name", u"Profile %1"_s.arg(number)},
                 {"type", "postgresql"},
                 {"host", u"%1.example.com"_s.arg(number)},
                 {"note", filling}});
    });
}

// The peer: the requests alone, six at a time.
class BareClient
{
public:
    // The account must be signed in, since its session is dereferenced here. The token is copied
    // once, so a later renewal would not reach this client.
    explicit BareClient(const AuthSessionController &account)
        : m_token("Bearer " + account.session()->accessToken.toUtf8())
    { }

    // Each finished reply starts the next request, which keeps six under way while bodies remain.
    // Of ten bodies, six go out at once and the other four one by one as replies arrive. The list
    // must hold at least one body, since only a finished reply ends the loop.
    void post(const QList<QByteArray> &bodies)
    {
        QEventLoop loop;
        qsizetype next = 0;
        // Counted apart from next, because the last body is handed out while up to five other
        // requests are still under way.
        qsizetype done = 0;
        // A std::function, so that the lambda can call itself by name. The captured locals outlive
        // the replies because the loop below runs until the last one has finished.
        const std::function<void()> sendNext = [&] {
            if (next == bodies.size())
                return;
            QNetworkReply *reply = m_network.sendCustomRequest(
                request(u"connections?select=updated_at"_s), "POST", bodies[next++]);
            QObject::connect(reply, &QNetworkReply::finished, &loop, [&, reply] {
                if (reply->error() != QNetworkReply::NoError)
                    throw std::runtime_error("the peer's upload failed");
                reply->readAll();
                reply->deleteLater();
                sendNext();
                if (++done == bodies.size())
                    loop.quit();
            });
        };
        // With fewer than six bodies the surplus calls find nothing left and return.
        for (int lane = 0; lane < 6; ++lane)
            sendNext();
        loop.exec();
    }

    QByteArray get(const QString &path)
    {
        QEventLoop loop;
        QNetworkReply *reply = m_network.get(request(path));
        QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
        loop.exec();
        // The reply may still be read below: deleteLater() waits until control is back in an event
        // loop.
        reply->deleteLater();
        return reply->readAll();
    }

private:
    // The path may carry its own query, so the address is joined as text and only then parsed as a
    // URL.
    QNetworkRequest request(const QString &path) const
    {
        const BackendSettings settings = testBackendSettings();
        QNetworkRequest request(
            QUrl(settings.address.toString() + settings.tablesPath + u'/' + path));
        request.setRawHeader("apikey", settings.key.toUtf8());
        request.setRawHeader("Authorization", m_token);
        request.setRawHeader("Prefer", "return=representation");
        request.setHeader(QNetworkRequest::ContentTypeHeader, u"application/json"_s);
        return request;
    }

    QNetworkAccessManager m_network;
    const QByteArray m_token;
};

// What a first download cannot do without: the times, the rows, and their way into a file.
static void downloadBare(BareClient &client, const QString &folder)
{
    for (const SyncKind *kind : SyncKind::all())
        client.get(kind->cloudTable + u"?select=id,updated_at"_s);
    const QJsonArray rows = QJsonDocument::fromJson(client.get(u"connections?select=*"_s)).array();
    if (rows.size() != profileCount)
        throw std::runtime_error("the peer did not get every row");
    // Leaves an empty file, which SQLite takes as a new database.
    QFile(folder + u"/bare.db"_s).open(QFile::WriteOnly);
    SqliteDatabase database(folder + u"/bare.db"_s);
    database.execute("CREATE TABLE connections (id TEXT PRIMARY KEY, name TEXT, type TEXT,"
                     " encrypted_details TEXT, updated_at TEXT)");
    for (qsizetype place = 0; place < rows.size(); ++place) {
        // Commits every 100 rows: place 0 only begins, places 100 to 900 commit and begin again,
        // and the commit after the loop ends the last batch. That makes ten commits for 1,000
        // rows.
        if (place % 100 == 0)
            database.execute(place == 0 ? "BEGIN" : "COMMIT; BEGIN");
        const QJsonObject row = rows[place].toObject();
        database.run("INSERT INTO connections VALUES (?, ?, ?, ?, ?)", row["id"].toString(),
                     row["name"].toString(), row["type"].toString(),
                     row["encrypted_details"].toString(), row["updated_at"].toString());
    }
    database.execute("COMMIT");
}

static QList<Figure> measure()
{
    TestBackend &backend = TestBackend::instance();
    QList<double> uploads, bareUploads, downloads, bareDownloads;
    double standStill = 0;
    qsizetype idleRequests = 0;
    for (int round = 0; round < rounds; ++round) {
        // A new account in each round, so that the syncs of both devices are first ones again.
        const QString email = u"bench%1@example.com"_s.arg(round);
        backend.addAccount(email, testAccountPassword());
        DeviceData dataA, dataB;
        SyncDevice a(dataA), b(dataB);
        a.signIn(email);
        b.signIn(email);
        saveProfiles(a);
        const auto timed = [&standStill](SyncDevice &device) {
            // Has to be made on this thread, whose event loop it watches, and is read while it
            // still runs. The maximum covers all rounds and also the idle sync.
            StandStill still;
            const double time = millisecondsOf([&device] { awaited(device.sync.syncNow()); });
            standStill = std::max(standStill, still.milliseconds());
            return time;
        };
        // The record still holds the requests of earlier rounds. If it had 40 entries before the
        // upload and 55 after it, places 40 to 54 belong to this one.
        const qsizetype before = backend.requests(u"/rest/connections"_s).size();
        uploads.append(timed(a));
        QList<QByteArray> bodies;
        const QJsonArray requests = backend.requests(u"/rest/connections"_s);
        for (qsizetype place = before; place < requests.size(); ++place) {
            if (requests[place]["method"].toString() == "POST"_L1)
                bodies.append(requests[place]["body"].toString().toUtf8());
        }
        BareClient bare(a.account);
        // Without this the replay would meet the rows of the upload just measured instead of
        // inserting new ones.
        backend.query(u"DELETE FROM connections"_s);
        bareUploads.append(millisecondsOf([&] { bare.post(bodies); }));
        // PostgreSQL takes longer to read new rows for the first time, whoever asks for them.
        bare.get(u"connections?select=*"_s);
        downloads.append(timed(b));
        if (b.content().size() != profileCount)
            throw std::runtime_error("not every profile has arrived");
        bareDownloads.append(millisecondsOf([&] { downloadBare(bare, dataA.folder.path()); }));
        // Taken after b has everything, so the difference is what a sync costs with no changes on
        // either side. The figure keeps the count of the last round.
        const qsizetype quiet = backend.requests().size();
        timed(b);
        idleRequests = backend.requests().size() - quiet;
    }
    return {{"First upload of 1,000 profiles, of their requests alone",
             median(uploads) / median(bareUploads), "x", 1.5},
            {"First download of 1,000 profiles, of bare requests and a bare file",
             median(downloads) / median(bareDownloads), "x", 1.5},
            {"First upload of 1,000 profiles", median(uploads), "ms"},
            {"First download of 1,000 profiles", median(downloads), "ms"},
            {"Requests of a sync with nothing to do", double(idleRequests), "", 8},
            {"Longest stand-still of the UI thread while syncing", standStill, "ms", 16}};
}

static const FigureSource source("sync", measure);
