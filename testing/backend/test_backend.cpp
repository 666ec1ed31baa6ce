/*
 * Starts the service as a child process, reads from its standard output where it listens, and
 * steers it with small POST requests under /control/. The constructor must have read both opening
 * lines before anything else works: control() takes host and port from m_url, and query() takes
 * m_database. The methods for accounts, sessions and faults build a JSON body, pass it to
 * control() and pick a value out of the answer. query(), backUp() and restore() go round the
 * service and reach its database through psql.
 */
#include "test_backend.h"

#include "testing/servers/server_sandbox.h"

#include <QJsonDocument>
#include <QRegularExpression>
#include <QTcpSocket>

using namespace Qt::StringLiterals;

TestBackend &TestBackend::instance()
{
    return ServerSandbox::shared<TestBackend>([] { return new TestBackend; });
}

TestBackend::TestBackend()
{
    // Errors of the child go straight to the test's own error output, which leaves standard output
    // to the lines parsed below.
    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    m_process.start(QStringLiteral(KORVEL_BACKEND_PROGRAM), QStringList());
    // A read may bring just part of a line, so this waits until a whole one is there. The two
    // minutes count anew for each wait.
    const auto nextLine = [this] {
        while (!m_process.canReadLine()) {
            if (!m_process.waitForReadyRead(120'000))
                throw std::runtime_error("The account service does not start");
        }
        return QString::fromUtf8(m_process.readLine()).trimmed().split(QLatin1Char(' '));
    };
    // The line starts with two NAME=value words. section() from field 1 keeps all behind the first
    // "=", so a value such as "ab==" stays whole.
    m_environment = nextLine().mid(0, 2);
    m_url = QUrl(m_environment[0].section(QLatin1Char('='), 1));
    m_key = m_environment[1].section(QLatin1Char('='), 1);
    m_database = nextLine().value(1);
    // Nobody reads the codes that it prints.
    m_process.closeReadChannel(QProcess::StandardOutput);
}

TestBackend::~TestBackend()
{
    // End of input is what tells the service to stop. Waiting gives it time to finish before the
    // destructor of QProcess kills it.
    m_process.closeWriteChannel();
    m_process.waitForFinished();
}

// Sends one request on a new connection and blocks until the whole answer is in, without needing
// an event loop.
QJsonObject TestBackend::control(const QString &what, const QJsonObject &body)
{
    const QByteArray text = QJsonDocument(body).toJson(QJsonDocument::Compact);
    QTcpSocket socket;
    socket.connectToHost(m_url.host(), quint16(m_url.port()));
    // The socket buffers this while it is still connecting; waitForReadyRead() below completes the
    // connection and sends it.
    socket.write("POST /control/" + what.toLatin1()
                 + " HTTP/1.1\r\nHost: 127.0.0.1\r\nContent-Length: "
                 + QByteArray::number(text.size()) + "\r\n\r\n" + text);
    QByteArray answer;
    for (;;) {
        const qsizetype head = answer.indexOf("\r\n\r\n");
        const qsizetype length = answer.indexOf("Content-Length: ");
        // The number is read only once the blank line has come, so it cannot be cut off in the
        // middle. With the blank line at 60 and a length of 25, the answer is complete at 60 + 4 +
        // 25 = 89 bytes, whether or not the connection closes.
        if (head >= 0 && length >= 0) {
            const qsizetype from = length + qsizetype(strlen("Content-Length: "));
            const int size = answer.mid(from, answer.indexOf('\r', from) - from).toInt();
            if (answer.size() >= head + 4 + size)
                return QJsonDocument::fromJson(answer.mid(head + 4)).object();
        }
        if (!socket.waitForReadyRead(30'000))
            qFatal("The account service does not obey: %s", qPrintable(what));
        answer += socket.readAll();
    }
}

static QJsonObject forUser(const QString &email)
{
    return {{u"email"_s, email}};
}

QStringList TestBackend::codes(const QString &email)
{
    QStringList codes;
    for (const QJsonValue &code : control(u"codes"_s, forUser(email)).value(u"codes"_s).toArray())
        codes.append(code.toString());
    return codes;
}

QString TestBackend::addAccount(const QString &email, const QString &password)
{
    QJsonObject account = forUser(email);
    account.insert(u"password"_s, password);
    return control(u"account"_s, account).value(u"id"_s).toString();
}

QString TestBackend::addFactor(const QString &userId)
{
    return control(u"factor"_s, {{u"user"_s, userId}}).value(u"secret"_s).toString();
}

int TestBackend::countSessions(const QString &email)
{
    return control(u"sessions"_s, forUser(email)).value(u"count"_s).toInt();
}

void TestBackend::endSessions(const QString &email)
{
    control(u"end-sessions"_s, forUser(email));
}

void TestBackend::expireTokens()
{
    control(u"expire-tokens"_s);
}

void TestBackend::setMostRows(int rows)
{
    control(u"most-rows"_s, {{u"rows"_s, rows}});
}

QString TestBackend::findSecret(const QString &text)
{
    const QJsonObject answer = control(u"secrets"_s);
    for (const QJsonValue &value : answer.value(u"secrets"_s).toArray()) {
        const QString secret = value.toString();
        // Six digits may also be part of a longer number.
        const QRegularExpression word(
            u"(?<![\\w.])%1(?!\\w)"_s.arg(QRegularExpression::escape(secret)));
        // The pattern finds 123456 in "code 123456." but not in "9123456" or "0.123456". An empty
        // secret would leave only the two conditions around it, which match almost anywhere, so it
        // is passed over.
        if (!secret.isEmpty() && text.contains(word))
            return secret;
    }
    return {};
}

QJsonArray TestBackend::requests(const QString &path)
{
    QJsonArray found;
    for (const QJsonValue &request : control(u"requests"_s).value(u"requests"_s).toArray()) {
        // Paths must be equal, not just begin alike; an empty one selects every request.
        if (path.isEmpty() || request[u"path"_s].toString() == path)
            found.append(request);
    }
    return found;
}

void TestBackend::fail(const QString &path, Fault fault, int number, int times)
{
    // Indexed by Fault, so the order must be that of the enum: Status is 5 and gives "status".
    static const char *const names[]
        = {"silent", "held", "cut-before", "cut-after", "html", "status", "delay", "none"};
    control(u"fault"_s,
            {{u"path"_s, path},
             {u"kind"_s, QString::fromLatin1(names[fault])},
             {u"number"_s, number},
             {u"times"_s, times}});
}

void TestBackend::release()
{
    control(u"release"_s);
}

void TestBackend::stopFailing()
{
    control(u"no-faults"_s);
}

QString TestBackend::query(const QString &sql)
{
    QProcess client;
    // -X keeps a personal psqlrc from changing the output, and -qAt leaves bare rows without
    // headings or row counts.
    client.start(u"psql"_s,
                 {m_database, u"-XqAt"_s, u"-F\t"_s, u"-vON_ERROR_STOP=1"_s, u"-c"_s, sql});
    if (!client.waitForFinished(60'000) || client.exitCode() != 0)
        throw std::runtime_error("psql: " + client.readAllStandardError().toStdString());
    return QString::fromUtf8(client.readAllStandardOutput());
}

static QString forSyncedTables(const QString &userId, const QString &statements)
{
    return u"DO $$ DECLARE name text; BEGIN"
           " FOR name IN SELECT relname FROM pg_class WHERE relnamespace = 'public'::regnamespace"
           " AND relname IN ('folders', 'connections', 'ssh_clients', 'storage_hosts', 'ssh_keys',"
           " 'saved_queries', 'vault_recovery_backups') LOOP %1 END LOOP; END $$"_s.arg(statements)
               .replace(u"USER"_s, u'\'' + userId + u'\'');
}

void TestBackend::backUp(const QString &userId)
{
    // The older copy of this user's rows is deleted first, so a second call replaces it, and other
    // users' copies stay. $1 is bound to the user id by USING.
    query(u"CREATE SCHEMA IF NOT EXISTS backup; "_s
          + forSyncedTables(
              userId,
              u"EXECUTE format('CREATE TABLE IF NOT EXISTS backup.%1$I (LIKE public.%1$I)', name);"
              " EXECUTE format('DELETE FROM backup.%I WHERE user_id = $1', name) USING USER::uuid;"
              " EXECUTE format('INSERT INTO backup.%1$I SELECT * FROM public.%1$I WHERE user_id = "
              "$1',"
              " name) USING USER::uuid;"_s));
}

void TestBackend::restore(const QString &userId)
{
    // Needs an earlier backUp(), which makes the tables read here. The replica role also switches
    // off foreign key checks, so the order of the tables does not matter, and it ends with this
    // psql session.
    query(u"SET session_replication_role = replica; "_s // no trigger writes another time
          + forSyncedTables(
              userId,
              u"EXECUTE format('DELETE FROM public.%I WHERE user_id = $1', name) USING USER::uuid;"
              " EXECUTE format('INSERT INTO public.%1$I SELECT * FROM backup.%1$I"
              " WHERE user_id = $1', name) USING USER::uuid;"_s));
}
