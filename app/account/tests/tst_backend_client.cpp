/*
 * Checks how BackendClient and AuthRequests deal with the test backend's rules and faults, and
 * with two small local servers that send or read slowly. Two signed-in users and one client
 * without tokens serve the whole run, so rows and request counts carry over from test to test;
 * tests pick their own ids, clear rows or compare with a count taken before. awaited() hands out
 * the result of a call that should succeed, while failureOf() turns the outcome into a short text
 * such as "refused 403", "unreachable" or "signed out".
 */
#include "authenticator.h"
#include "backend_fixture.h"

#include "platform/app_environment.h"
#include "testing/backend/log_watch.h"

#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryFile>

using namespace Qt::StringLiterals;

class TestBackendClient : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { logs.start(); }
    void cleanup() { backend.stopFailing(); }
    void cleanupTestCase() { QCOMPARE(logs.leakedSecret(), QString()); }

    void keepsUsersApart();
    void givesNothingForTheMailedCodeAlone();
    void leavesTicketsAsTheyWereAsked();
    void needsAUserForUsersRows();
    void mergesAndTellsWhatItChanged();
    void sendsOnceWhatMustNotArriveTwice_data();
    void sendsOnceWhatMustNotArriveTwice();
    void tellsARefusalFromNoAnswer_data();
    void tellsARefusalFromNoAnswer();
    void waitsForRowsThatKeepComing();
    void sendsAsLongAsItGoesOn_data();
    void sendsAsLongAsItGoesOn();
    void waitsForNoAnswerWithoutEnd_data();
    void waitsForNoAnswerWithoutEnd();
    void readsAllRowsOfAServiceThatGivesFew();
    void neverAnswersAShortList();
    void renewsATokenThatTheServiceRefuses();
    void refusesUnsafeAddresses_data();
    void refusesUnsafeAddresses();

private:
    // Without an id there is no condition at all, so an update or a removal would be meant for the
    // whole table.
    static TableRows deviceRows(const QString &id = {})
    {
        TableRows rows(u"active_devices"_s);
        if (!id.isEmpty())
            rows.equal(u"id"_s, id);
        return rows;
    }
    // Names no user, so the backend has to give the row to whoever sends it.
    static QJsonObject device(const QString &id, const QString &name = u"Laptop"_s)
    {
        return {{u"id"_s, id}, {u"device_name"_s, name}};
    }

    TestBackend &backend = TestBackend::instance();
    LogWatch logs;
    StandInPreferences preferences;
    UiHolders ui{preferences, nullptr, nullptr};
    // The clients below hold pointers to these tokens, so the tokens are declared first and
    // destroyed last.
    PasswordTokens annTokens{u"ann@example.com"_s, ui.translator};
    PasswordTokens bobTokens{u"bob@example.com"_s, ui.translator};
    BackendClient ann{testBackendSettings(), ui.translator, &annTokens};
    BackendClient bob{testBackendSettings(), ui.translator, &bobTokens};
    // Has no source of tokens: it can send requests for anybody, while one for a user has to fail.
    BackendClient nobody{testBackendSettings(), ui.translator, nullptr};
};

void TestBackendClient::keepsUsersApart()
{
    awaited(ann.insert(ActFor::User, deviceRows(), device(u"shared"_s, u"Ann's"_s)));
    // Bob may use the same id, and neither sees nor touches the row of the other.
    awaited(bob.insert(ActFor::User, deviceRows(), device(u"shared"_s, u"Bob's"_s)));
    // The request names no user, so it is the backend that has to hold back Ann's row with the
    // same id.
    const QJsonArray seen = awaited(bob.select(ActFor::User, deviceRows()));
    QCOMPARE(seen.size(), 1);
    QCOMPARE(seen[0][u"device_name"], u"Bob's"_s);

    // A condition that names Ann's rows is not refused for Bob: it matches nothing, and the lists
    // of changed rows come back empty. Writing her id into a row, as done next, is refused with
    // 403.
    TableRows annRows = deviceRows();
    annRows.equal(u"user_id"_s, annTokens.userId);
    const QJsonObject renamed{{u"device_name"_s, u"Stolen"_s}};
    QCOMPARE(awaited(bob.update(ActFor::User, annRows, renamed)).size(), 0);
    QCOMPARE(awaited(bob.remove(ActFor::User, annRows)).size(), 0);
    QJsonObject foreign = device(u"shared"_s, u"Stolen"_s);
    foreign.insert(u"user_id"_s, annTokens.userId);
    QCOMPARE(failureOf(bob.upsert(ActFor::User, deviceRows(), foreign)), "refused 403");
    // Bob's own row this time, which he may change but not hand to another user.
    const QJsonObject givenAway{{u"user_id"_s, annTokens.userId}};
    QCOMPARE(failureOf(bob.update(ActFor::User, deviceRows(u"shared"_s), givenAway)),
             "refused 403");

    // Without a sign-in the answer is 401, not the 403 that a signed-in user gets for rows that
    // are not theirs.
    for (const QString &table : {u"active_devices"_s, u"support_tickets"_s}) {
        QCOMPARE(failureOf(nobody.select(ActFor::Anybody, TableRows(table))), "refused 401");
        const QJsonObject row{{table == "active_devices"_L1 ? u"id"_s : u"title"_s, u"x"_s}};
        QCOMPARE(failureOf(nobody.insert(ActFor::Anybody, TableRows(table), row)), "refused 401");
    }
    // Read past the client's rights: both rows are still there, and neither has become "Stolen".
    QCOMPARE(
        backend.query(u"SELECT device_name FROM active_devices WHERE id = 'shared' ORDER BY 1"_s),
        "Ann's\nBob's\n");
}

void TestBackendClient::givesNothingForTheMailedCodeAlone()
{
    PasswordTokens tokens(u"careful@example.com"_s, ui.translator);
    BackendClient client(testBackendSettings(), ui.translator, &tokens);
    // Taken before the factor is added and used near the end, where such a token may do less than
    // a full one but more than a half one.
    const QString elsewhere = awaited(tokens.accessToken()); // a device from before the factor
    const QString key = backend.addFactor(tokens.userId);
    // Makes the client use a token issued after the factor was added and got by the password
    // alone.
    awaited(tokens.tokenAfter({}));

    const auto refused = u"refused 403"_s;
    // The tables come from the database itself, so a new one is tested without being listed here.
    // The first column by name serves as the key, which gives each table a column that it really
    // has.
    const QString tables
        = backend.query(u"SELECT table_name, min(column_name) FROM information_schema.columns"
                        " WHERE table_schema = 'public' GROUP BY 1"_s);
    // An empty list would let the loop below pass without testing anything; one known table shows
    // that the query found them.
    QVERIFY(tables.contains("vault_recovery_backups"));
    for (const QString &line : tables.split(u'\n', Qt::SkipEmptyParts)) {
        TableRows rows(line.section(u'\t', 0, 0));
        rows.key = line.section(u'\t', 1);
        // A real column with a null is enough, as the request is to be refused for its token and
        // not for its values.
        const QJsonObject row{{rows.key, QJsonValue()}};
        QCOMPARE(failureOf(client.select(ActFor::User, rows)), refused);
        QCOMPARE(failureOf(client.insert(ActFor::User, rows, row)), refused);
        QCOMPARE(failureOf(client.upsert(ActFor::User, rows, row)), refused);
        QCOMPARE(failureOf(client.update(ActFor::User, rows, row)), refused);
        QCOMPARE(failureOf(client.remove(ActFor::User, rows)), refused);
    }

    AuthRequests requests(client);
    const QJsonObject name{{"full_name", "Thief"}};
    // Signing in with the password still works and tells the factor's id, which is needed to enter
    // a code. The account itself must stay closed to such a session, as the next lines check.
    const QJsonObject user
        = awaited(requests.signInWithPassword(tokens.email, testAccountPassword())).description;
    const QString factor = user["factors"][0]["id"].toString();
    QCOMPARE(failureOf(requests.updateMetadata(name)), refused);
    QCOMPARE(failureOf(requests.requestNewEmail(u"thief@example.com"_s)), refused);
    QCOMPARE(failureOf(requests.enrollTotpFactor()), refused);
    QCOMPARE(failureOf(requests.unenrollFactor(factor)), refused);
    QCOMPARE(failureOf(requests.logOut(AuthRequests::OtherSessions)), refused);
    QCOMPARE(failureOf(requests.signOutDevices()), refused);

    // The half token is put aside for the guesses at the end. With the one that the right code
    // yields, reading rows and changing the name are allowed at once.
    const QString half = tokens.token;
    tokens.token = awaited(requests.verifyMfaCode({factor}, authenticatorCode(key))).accessToken;
    awaited(client.select(ActFor::User, deviceRows()));
    awaited(requests.updateMetadata(name));
    // There the user asks the support for help when the authenticator is lost.
    tokens.token = elsewhere;
    QCOMPARE(failureOf(requests.enrollTotpFactor()), refused);
    awaited(client.insert(ActFor::User, TableRows(u"support_tickets"_s), {{"title", "Lost"}}));
    tokens.token = half;
    // Ten wrong codes are each refused with 422. After them even the right one gets 429, so the
    // limit must be checked before the code is.
    for (int guess = 0; guess < 10; ++guess)
        QCOMPARE(failureOf(requests.verifyMfaCode({factor}, u"none"_s)), u"refused 422"_s);
    QCOMPARE(failureOf(requests.verifyMfaCode({factor}, authenticatorCode(key))), u"refused 429"_s);
    awaited(requests.logOut(AuthRequests::ThisSession));
}

void TestBackendClient::leavesTicketsAsTheyWereAsked()
{
    const TableRows tickets(u"support_tickets"_s);
    const TableRows messages(u"support_ticket_messages"_s);
    // The answer to the insert carries the id that the backend gave the ticket; the reply and the
    // condition below need it.
    const QJsonObject asked = awaited(ann.insert(ActFor::User, tickets, {{"title", "Help"}}));
    TableRows ticket = tickets;
    ticket.equal(u"id"_s, asked["id"].toString());
    const QJsonObject reply{{"ticket_id", asked["id"]},
                            {"sender_id", annTokens.userId},
                            {"message", "Please"},
                            {"is_admin", false}};
    awaited(ann.insert(ActFor::User, messages, reply));

    // A date far ahead shows whether users can set the time of a ticket or a message themselves.
    // They must not, neither when adding nor when changing.
    const QString later = u"2099-01-01"_s;
    const auto refused = u"refused 403"_s;
    QCOMPARE(failureOf(ann.insert(ActFor::User, tickets, {{"title", "x"}, {"created_at", later}})),
             refused);
    QJsonObject lateReply = reply;
    lateReply["created_at"] = later;
    QCOMPARE(failureOf(ann.insert(ActFor::User, messages, lateReply)), refused);
    QCOMPARE(failureOf(ann.update(ActFor::User, ticket, {{"created_at", later}})), refused);
    QCOMPARE(failureOf(ann.update(ActFor::User, ticket, {{"title", "Other"}})), refused);
    QCOMPARE(failureOf(ann.remove(ActFor::User, ticket)), refused);
    // The status is what the owner may still change, so a user can close the ticket but not
    // rewrite it.
    QCOMPARE(awaited(ann.update(ActFor::User, ticket, {{"status", "resolved"}})).size(), 1);
}

void TestBackendClient::needsAUserForUsersRows()
{
    // The backend counts requests over the whole run, so the number from before is kept. It must
    // not grow: the client has to notice the missing user without asking the service.
    const qsizetype before = backend.requests().size();
    QCOMPARE(failureOf(nobody.select(ActFor::User, deviceRows())), "signed out");
    QCOMPARE(backend.requests().size(), before);
}

void TestBackendClient::mergesAndTellsWhatItChanged()
{
    // These characters have a meaning in addresses or in lists of conditions, and one is not
    // ASCII. If one were not escaped, the calls below would miss the row.
    const QString odd = u"a+b &=%,\"ü"_s;
    awaited(ann.insert(ActFor::User, deviceRows(), device(odd)));
    TableRows onlyName = deviceRows();
    onlyName.columns = u"device_name,is_login"_s;
    // Carries no name, yet "Laptop" comes back: the upsert merges into the row and does not
    // replace it. The answer holds just the two columns asked for.
    const QJsonObject ended{{u"id"_s, odd}, {u"is_login"_s, false}};
    QCOMPARE(awaited(ann.upsert(ActFor::User, onlyName, ended)),
             (QJsonObject{{u"device_name"_s, u"Laptop"_s}, {u"is_login"_s, false}}));
    // Unlike upsert, this must not merge: an id that is already there is a conflict.
    QCOMPARE(failureOf(ann.insertRepeatably(ActFor::User, deviceRows(), device(odd))),
             "refused 409");
    const QJsonObject live{{u"is_login"_s, true}};
    // The size of the answer tells how many rows were changed. The second removal finds nothing
    // left and gives 0, not a failure.
    QCOMPARE(awaited(ann.update(ActFor::User, deviceRows(odd), live)).size(), 1);
    QCOMPARE(awaited(ann.remove(ActFor::User, deviceRows(odd))).size(), 1);
    QCOMPARE(awaited(ann.remove(ActFor::User, deviceRows(odd))).size(), 0);
}

void TestBackendClient::sendsOnceWhatMustNotArriveTwice_data()
{
    QTest::addColumn<int>("fault");
    // The client sees a lost connection in both cases and cannot tell whether the work was done,
    // so it must not repeat the request in either.
    QTest::newRow("hangs up at once") << int(TestBackend::CutBeforeTheWork);
    QTest::newRow("hangs up after the work") << int(TestBackend::CutAfterTheWork);
}

void TestBackendClient::sendsOnceWhatMustNotArriveTwice()
{
    QFETCH(int, fault);
    // Returns the failure with the number of arrivals behind it: "unreachable1" is one request
    // that failed, and a repeat would read "unreachable2".
    const auto arrivals = [&](const QString &path, const std::function<QString()> &send) {
        send(); // so that there is a connection to use again
        const qsizetype before = backend.requests(path).size();
        // Five faults where one request is expected, so that a repeat would fail as well and be
        // counted instead of succeeding unseen.
        backend.fail(path, TestBackend::Fault(fault), 0, 5);
        const QString failure = send();
        backend.stopFailing();
        return failure + QString::number(backend.requests(path).size() - before);
    };
    // Makes the call without running it, because arrivals() has to send it twice.
    const auto sendAuth = [&](const QString &path, ActFor who) {
        return [this, path, who] {
            return failureOf(ann.auth({"POST", path, {{u"token"_s, u"123456"_s}}, who}));
        };
    };
    QCOMPARE(arrivals(u"/auth/verify"_s, sendAuth(u"/verify"_s, ActFor::Anybody)), "unreachable1");
    QCOMPARE(arrivals(u"/auth/factors"_s, sendAuth(u"/factors"_s, ActFor::User)), "unreachable1");
    // The backend files requests by path alone, so the part behind the question mark is sent but
    // not looked for.
    QCOMPARE(
        arrivals(u"/auth/token"_s, sendAuth(u"/token?grant_type=refresh_token"_s, ActFor::Anybody)),
        "unreachable1");
    // A ticket is sent without an id, so a second arrival would make a second ticket and meet no
    // conflict.
    QCOMPARE(arrivals(u"/rest/support_tickets"_s,
                      [this] {
                          return failureOf(ann.insert(ActFor::User, TableRows(u"support_tickets"_s),
                                                      {{u"title"_s, u"Help"_s}}));
                      }),
             "unreachable1");
}

void TestBackendClient::tellsARefusalFromNoAnswer_data()
{
    // The number is the HTTP status and matters just for the rows with Status; the others pass 0.
    QTest::addColumn<int>("fault");
    QTest::addColumn<int>("number");
    QTest::addColumn<QString>("failure");
    // Something did answer, but not the service: a web page has to count as no answer at all.
    QTest::newRow("a hotel's page") << int(TestBackend::Html) << 0 << u"unreachable"_s;
    QTest::newRow("silence") << int(TestBackend::Silent) << 0 << u"unreachable"_s;
    QTest::newRow("refused") << int(TestBackend::Status) << 403 << u"refused 403"_s;
    QTest::newRow("overloaded") << int(TestBackend::Status) << 503 << u"refused 503"_s;
    // A redirect is not followed, since it would take the request to another place; it counts as
    // no answer.
    QTest::newRow("leads elsewhere") << int(TestBackend::Status) << 302 << u"unreachable"_s;
}

void TestBackendClient::tellsARefusalFromNoAnswer()
{
    QFETCH(int, fault);
    QFETCH(int, number);
    backend.fail(u"/auth/otp"_s, TestBackend::Fault(fault), number);
    BackendClient::AuthRequest request{"POST", u"/otp"_s};
    // Keeps the silent row short, which ends when the patience does.
    request.patience = std::chrono::seconds(1);
    QTEST(failureOf(ann.auth(request)), "failure");
}

// Answers a request with blanks, a few at a time, and the end of an empty list behind them.
struct SlowServer
{
    // Sends the head and the opening bracket at once, then a piece every 200 ms and the closing
    // bracket one tick after the last. Blanks within brackets are valid JSON, so the whole is an
    // empty list.
    explicit SlowServer(int pieces)
    {
        server.listen(QHostAddress::LocalHost);
        QObject::connect(&server, &QTcpServer::newConnection, &server, [this, pieces] {
            QTcpSocket *line = server.nextPendingConnection();
            line->write("HTTP/1.1 200 OK\r\nContent-Range: */0\r\nContent-Length: "
                        + QByteArray::number(pieces * pieceSize + 2) + "\r\n\r\n[");
            // A child of the connection, so the timer goes when the socket does and does not write
            // to a dead one.
            auto *pace = new QTimer(line);
            QObject::connect(pace, &QTimer::timeout, line,
                             [line, pace, pieces, sent = 0]() mutable {
                                 line->write(++sent <= pieces ? QByteArray(pieceSize, ' ') : "]");
                                 if (sent > pieces)
                                     pace->stop();
                             });
            pace->start(200);
        });
    }
    BackendSettings settings() const
    {
        BackendSettings settings = testBackendSettings();
        settings.address = QUrl(u"http://127.0.0.1:%1"_s.arg(server.serverPort()));
        return settings;
    }

    static constexpr int pieceSize = 100;
    QTcpServer server;
};

void TestBackendClient::waitsForRowsThatKeepComing()
{
    // 20 pieces and the closing bracket take 21 ticks of 200 ms, about 4.2 seconds. That is more
    // than the patience of 3, so this passes only if each piece that arrives starts the wait anew.
    const SlowServer slow(20);
    BackendClient client(slow.settings(), ui.translator, nullptr);
    client.setPatience(std::chrono::seconds(3));
    QCOMPARE(awaited(client.select(ActFor::Anybody, deviceRows())).size(), 0);
}

// Takes a request a piece at a time, and answers once it has that many bytes.
struct SlowReader
{
    // Reads at most one piece every 200 ms and writes the answer once the given number of bytes is
    // in. It goes on reading after that, so the client can finish sending.
    SlowReader(qsizetype bytes, const QByteArray &answer)
    {
        server.listen(QHostAddress::LocalHost);
        QObject::connect(&server, &QTcpServer::newConnection, &server, [this, bytes, answer] {
            QTcpSocket *line = server.nextPendingConnection();
            // Both buffers are kept small, Qt's and the system's. Otherwise they could swallow
            // much of the upload, and the client would hardly notice the slow reader.
            line->setReadBufferSize(pieceSize);
            line->setSocketOption(QAbstractSocket::ReceiveBufferSizeSocketOption, pieceSize);
            auto *pace = new QTimer(line);
            QObject::connect(pace, &QTimer::timeout, line,
                             [line, bytes, answer, taken = qsizetype(0)]() mutable {
                                 // True until the mark is passed, so the answer is written on that
                                 // one tick and not again on later ones.
                                 const bool wasWaiting = taken < bytes;
                                 taken += line->read(pieceSize).size();
                                 if (wasWaiting && taken >= bytes)
                                     line->write(answer);
                             });
            pace->start(200);
        });
    }

    // At five ticks a second this is 5 MB a second, so the 20 MB of the test take about 4 seconds,
    // longer than its patience of 3.
    static constexpr int pieceSize = 1'000'000;
    QTcpServer server;
};

void TestBackendClient::sendsAsLongAsItGoesOn_data()
{
    QTest::addColumn<int>("readBytes");
    QTest::addColumn<QByteArray>("answer");
    QTest::addColumn<QString>("failure");
    // The body is a web page, but the status alone has to make this a refusal; a body that is no
    // JSON must not turn it into "unreachable".
    const QByteArray tooLarge
        = "HTTP/1.1 413 Content Too Large\r\nContent-Length: 13\r\n\r\n<html></html>";
    QTest::newRow("taken") << 20'000'000
                           << QByteArray("HTTP/1.1 201 Created\r\nContent-Length: 4\r\n\r\n[{}]")
                           << QString();
    QTest::newRow("too large") << 20'000'000 << tooLarge << u"refused 413"_s;
    // Here the first read already passes the mark, so the refusal comes while most of the body is
    // still to be sent. The client must report it and not a broken connection.
    QTest::newRow("too large by its head") << 1000 << tooLarge << u"refused 413"_s;
}

void TestBackendClient::sendsAsLongAsItGoesOn()
{
    QFETCH(int, readBytes);
    QFETCH(QByteArray, answer);
    const SlowReader slow(readBytes, answer);
    BackendSettings settings = testBackendSettings();
    settings.address = QUrl(u"http://127.0.0.1:%1"_s.arg(slow.server.serverPort()));
    BackendClient client(settings, ui.translator, nullptr);
    // Shorter than the upload takes, so what has been sent must count as progress just as received
    // data does.
    client.setPatience(std::chrono::seconds(3));
    const QJsonObject row{{u"device_name"_s, QString(20'000'000, u'x')}};
    QTEST(failureOf(client.insertRepeatably(ActFor::Anybody, deviceRows(), row)), "failure");
}

void TestBackendClient::waitsForNoAnswerWithoutEnd_data()
{
    QTest::addColumn<int>("seconds");
    QTest::addColumn<int>("bytes");
    // In one second about five pieces arrive, far fewer bytes than the second number allows, so
    // time is what runs out. In the row below 600 seconds are far off, but five pieces and the
    // bracket make 501 bytes, one more than 500.
    QTest::newRow("slow") << 1 << 1'000'000;
    QTest::newRow("large") << 600 << 500;
}

void TestBackendClient::waitsForNoAnswerWithoutEnd()
{
    QFETCH(int, seconds);
    QFETCH(int, bytes);
    // Qt prints this warning when a closed device is read, which would mean that the client still
    // reads from a reply it has given up.
    QTest::failOnWarning(QRegularExpression(u"device not open"_s));
    // 10'000 pieces at 200 ms each take over half an hour, so without a limit the test would not
    // end in any useful time.
    const SlowServer slow(10'000);
    BackendClient client(slow.settings(), ui.translator, nullptr);
    // Patience alone does not help here, as it starts anew with each piece; these limits hold for
    // the answer as a whole.
    client.setLimits({std::chrono::seconds(seconds), bytes});
    QCOMPARE(failureOf(client.select(ActFor::Anybody, deviceRows())), "unreachable");
}

void TestBackendClient::readsAllRowsOfAServiceThatGivesFew()
{
    for (int number = 0; number < 7; ++number)
        awaited(bob.insertRepeatably(ActFor::User, deviceRows(),
                                     device(u"few %1"_s.arg(number), u"Few"_s)));
    // The shared name keeps out rows that Bob has from other tests.
    TableRows few = deviceRows();
    few.equal(u"device_name"_s, u"Few"_s).order = u"last_active.desc.nullslast"_s;
    // Seven rows at three a page come as 3, 3 and 1. The client has to put them together, and the
    // row at index 6 shows that the last page is in.
    backend.setMostRows(3);
    const QJsonArray all = awaited(bob.select(ActFor::User, few));
    // The limit is smaller than a page and must still hold.
    few.limit = 2;
    const QJsonArray two = awaited(bob.select(ActFor::User, few));
    few.limit = 0;
    // Joins the condition on the name, so nothing matches. An empty first page has to end the
    // reading.
    few.equal(u"id"_s, u"none"_s);
    const QJsonArray none = awaited(bob.select(ActFor::User, few));
    // Put back before the checks, because a failed one leaves the function at once and later tests
    // would get short pages.
    backend.setMostRows(1000);
    QCOMPARE(all.size(), 7);
    QCOMPARE(all[6][u"id"], u"few 6"_s);
    QCOMPARE(two.size(), 2);
    QCOMPARE(none.size(), 0);
}

void TestBackendClient::neverAnswersAShortList()
{
    // A row comes or goes behind each page, so that the pages do not fit together.
    const auto fill = [this](const QString &first, int count) {
        backend.query(u"DELETE FROM active_devices WHERE user_id = '%1'"_s.arg(bobTokens.userId));
        backend.query(u"INSERT INTO active_devices (user_id, id) SELECT '%1', '%2' || n "
                      "FROM generate_series(1, %3) n"_s.arg(bobTokens.userId, first)
                          .arg(count));
    };
    fill(u"a"_s, 7);
    backend.setMostRows(3);
    // The next two answers wait for release(), which gives the test time to change the rows
    // between the pages.
    backend.fail(u"/rest/active_devices"_s, TestBackend::Held, 0, 2);
    QString outcome;
    // Takes its variables as parameters and captures nothing, because captures belong to the
    // lambda object and not to the coroutine that is suspended. Both references must outlive the
    // reading.
    const auto follow = [](BackendClient &client, QString &outcome) -> QCoro::Task<void> {
        const TableRows rows = deviceRows();
        const QJsonArray all = co_await client.select(ActFor::User, rows);
        outcome = QString::number(all.size());
    };
    const auto sent = [this] { return backend.requests(u"/rest/active_devices"_s).size(); };
    const qsizetype before = sent();
    auto reading = follow(bob, outcome);
    QTRY_COMPARE(sent(), before + 1);
    fill(u"b"_s, 7); // as many rows as before, and all others
    backend.release();
    QTRY_COMPARE(sent(), before + 2);
    backend.release();
    QTRY_COMPARE(outcome, "7");
    // Both sets have seven rows, so the outcome alone would not show a new start. One pass takes
    // three requests; two from the broken pass and three from a new one make at least five.
    QVERIFY(sent() > before + 4); // it began anew

    backend.setMostRows(1); // pages that never get on
    // The client has to give up at some point, and must then report a failure instead of passing
    // on the rows it has so far.
    QCOMPARE(failureOf(bob.select(ActFor::User, deviceRows())), "unreachable");
    backend.setMostRows(1000);
}

void TestBackendClient::renewsATokenThatTheServiceRefuses()
{
    // Makes sure that a token is in use, so that there is one to expire.
    awaited(ann.select(ActFor::User, deviceRows()));
    const int before = annTokens.signIns;
    backend.expireTokens();
    awaited(ann.select(ActFor::User, deviceRows()));
    // The caller sees no failure: the client must have got one new token and sent the request
    // again. More than one sign-in would mean that it renews without need.
    QCOMPARE(annTokens.signIns, before + 1);
}

void TestBackendClient::refusesUnsafeAddresses_data()
{
    QTest::addColumn<QString>("lines");
    QTest::addColumn<bool>("isUsable");
    QTest::newRow("https") << u"BACKEND_URL=https://example.com/a\nBACKEND_KEY=k"_s << true;
    // Plain http is accepted for this machine, where nothing crosses a network; the same scheme
    // with another host is refused in the next row.
    QTest::newRow("this machine") << u"BACKEND_URL=http://127.0.0.1:80\nBACKEND_KEY=k"_s << true;
    QTest::newRow("http") << u"BACKEND_URL=http://example.com\nBACKEND_KEY=k"_s << false;
    // A name and password within the address make it unusable even with https.
    QTest::newRow("user name") << u"BACKEND_URL=https://a:b@example.com\nBACKEND_KEY=k"_s << false;
    QTest::newRow("file") << u"BACKEND_URL=file:///tmp\nBACKEND_KEY=k"_s << false;
    QTest::newRow("no key") << u"BACKEND_URL=https://example.com"_s << false;
    QTest::newRow("nothing") << u"OTHER=1"_s << false;
}

void TestBackendClient::refusesUnsafeAddresses()
{
    QFETCH(QString, lines);
    QTemporaryFile file;
    QVERIFY(file.open());
    file.write(lines.toUtf8());
    // Closing writes out what is still buffered, so that load() finds the lines. The file itself
    // stays until the object goes.
    file.close();
    AppEnvironment environment;
    environment.load(file.fileName());
    QTEST(BackendSettings::from(environment).has_value(), "isUsable");
}

// No window is needed here, so a core application is enough: it brings the event loop for the
// network and needs no display.
QTEST_GUILESS_MAIN(TestBackendClient)
#include "tst_backend_client.moc"
