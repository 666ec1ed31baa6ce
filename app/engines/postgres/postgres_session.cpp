/*
 * Holds one libpq connection to a PostgreSQL server or a relative, and turns what comes back into
 * tables, counts, warnings and errors. A connect runs through dial and setUp on a link that the
 * session takes over only when it is ready. Statements go through send and readResults, which
 * reads until the library has no more results, as the link takes no other statement before; errors
 * wait in a Reading until then. The mutex guards just the cancel handle and the socket number, so
 * that stop and sever can act while another thread waits for the server.
 */
#include "engines/postgres/postgres_session.h"

#include "engines/authority_file.h"
#include "engines/engine_type.h"
#include "engines/number_text.h"
#include "engines/table_readings.h"
#include "sql/code_reader.h"
#include "sql/statement.h"

#include <libpq-fe.h>

#include <QRegularExpression>
#include <QScopedValueRollback>

#include <charconv>

#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

static constexpr char cancelledState[] = "57014";
static constexpr char syntaxErrorState[] = "42601";

// A file that cannot exist: it keeps the library from reading one in the user's home.
static constexpr char noFile[] = "/dev/null/none";

static constexpr std::chrono::seconds connectPatience{10}; // for each address of a name

// Stands before a statement that gets a LIMIT. Its size in bytes is taken off the position of an
// error, which the server counts in characters, so it must stay plain ASCII.
static const QByteArray limitHead = "SELECT * FROM (\n";

// Ties the number by which the server names a type to the way its text is read and to the name
// shown for it.
struct PostgresType
{
    Oid number;
    ValueKind kind;
    const char *name;
};

// The types that come with the server. All others are texts in the server's own form, and only the
// catalogue knows their names.
static constexpr PostgresType types[] = {
    {16, ValueKind::Bool, "boolean"},
    {17, ValueKind::Bytes, "bytea"},
    {18, ValueKind::Text, "\"char\""},
    {19, ValueKind::Text, "name"},
    {20, ValueKind::Int, "bigint"},
    {21, ValueKind::Int, "smallint"},
    {23, ValueKind::Int, "integer"},
    {25, ValueKind::Text, "text"},
    {26, ValueKind::Int, "oid"},
    {114, ValueKind::Text, "json"},
    {142, ValueKind::Text, "xml"},
    {600, ValueKind::Text, "point"},
    {700, ValueKind::Double, "real"},
    {701, ValueKind::Double, "double precision"},
    {790, ValueKind::Text, "money"},
    {829, ValueKind::Text, "macaddr"},
    {869, ValueKind::Text, "inet"},
    {650, ValueKind::Text, "cidr"},
    {1000, ValueKind::Text, "boolean[]"},
    {1007, ValueKind::Text, "integer[]"},
    {1009, ValueKind::Text, "text[]"},
    {1015, ValueKind::Text, "character varying[]"},
    {1016, ValueKind::Text, "bigint[]"},
    {1042, ValueKind::Text, "character"},
    {1043, ValueKind::Text, "character varying"},
    {1082, ValueKind::Date, "date"},
    {1083, ValueKind::Time, "time without time zone"},
    {1114, ValueKind::DateTime, "timestamp without time zone"},
    {1184, ValueKind::DateTime, "timestamp with time zone"},
    {1186, ValueKind::Text, "interval"},
    {1231, ValueKind::Text, "numeric[]"},
    {1266, ValueKind::Time, "time with time zone"},
    {1560, ValueKind::Text, "bit"},
    {1562, ValueKind::Text, "bit varying"},
    {1700, ValueKind::Decimal, "numeric"},
    {2950, ValueKind::Text, "uuid"},
    {3614, ValueKind::Text, "tsvector"},
    {3802, ValueKind::Text, "jsonb"},
};

// An unknown type becomes a text with an empty name, so that its columns can still be read.
static PostgresType typeOf(Oid number)
{
    const auto type = std::find_if(std::begin(types), std::end(types),
                                   [number](const PostgresType &t) { return t.number == number; });
    return type == std::end(types) ? PostgresType{number, ValueKind::Text, ""} : *type;
}

// False also when the server has not reported the parameter at all.
static bool hasParameter(const PGconn *link, const char *name, const char *value)
{
    const char *reported = PQparameterStatus(link, name);
    return reported && strcmp(reported, value) == 0;
}

static bool isUtf8(std::string_view text)
{
    return QUtf8StringView(text.data(), qsizetype(text.size())).isValidUtf8();
}

// Takes hexadecimal digits only and checks nothing. Setting the bit 0x20 makes capitals small: B
// becomes b, which gives 11.
static int hexDigit(char digit)
{
    return digit <= '9' ? digit - '0' : (digit | 0x20) - 'a' + 10;
}

static void addBytea(ResultTableBuilder &rows, int column, std::string_view text)
{
    if (text.starts_with("\\x")) {
        // Two digits make one byte, written straight into the space of the table: \x4b0a gives the
        // bytes 0x4b and 0x0a.
        text.remove_prefix(2);
        char *bytes = rows.addSpace(column, ValueKind::Bytes, text.size() / 2);
        for (size_t i = 0; i + 1 < text.size(); i += 2)
            *bytes++ = char(hexDigit(text[i]) << 4 | hexDigit(text[i + 1]));
        return;
    }
    // The session has set bytea_output to "escape".
    size_t size = 0;
    // Reads up to a zero byte and not by the size of text, so text must come from PQgetvalue,
    // which ends its values with one.
    const std::unique_ptr<unsigned char, decltype(&PQfreemem)> bytes(
        PQunescapeBytea(reinterpret_cast<const unsigned char *>(text.data()), &size), PQfreemem);
    rows.addBytes(column, ValueKind::Bytes, {reinterpret_cast<const char *>(bytes.get()), size});
}

static QString field(const PGresult *result, int code)
{
    return QString::fromUtf8(PQresultErrorField(result, code));
}

// The server counts characters from 1, a QString units of 16 bits from 0.
static qsizetype unitPosition(QStringView text, qint64 character)
{
    qsizetype position = 0;
    // A letter beyond 16 bits takes two units. In a text of a letter, an emoji and a letter,
    // character 3 is at position 3. Characters past the end give the size of the text, 0 and less
    // give 0.
    while (--character > 0 && position < text.size())
        position += text[position].isHighSurrogate() && position + 1 < text.size() ? 2 : 1;
    return std::min(position, text.size());
}

// The numeric address of a name, which is all that the library takes apart from the server's own
// name.
static QByteArray numericAddress(const QString &host)
{
    addrinfo hints{};
    // One kind of socket is enough; otherwise the same address could be listed once for each kind.
    // Only the first address found is used.
    hints.ai_socktype = SOCK_STREAM;
    addrinfo *found = nullptr;
    const int error = getaddrinfo(host.toUtf8().constData(), nullptr, &hints, &found);
    if (error != 0)
        throw EngineError(EngineError::ConnectFailed, QString::fromLocal8Bit(gai_strerror(error)));
    char address[NI_MAXHOST] = "";
    getnameinfo(found->ai_addr, found->ai_addrlen, address, sizeof address, nullptr, 0,
                NI_NUMERICHOST);
    freeaddrinfo(found);
    return address;
}

// COPY sends data to the client, or waits for it, in place of a result.
static bool copiesWithClient(const Dialect &dialect, QStringView sql)
{
    static const QLatin1String ways[][2] = {{"TO"_L1, "STDOUT"_L1}, {"FROM"_L1, "STDIN"_L1}};
    SqlLexer<char16_t> lexer(dialect, {sql.utf16(), size_t(sql.size())});
    SqlToken token;
    QStringView before;
    while (lexer.next(token)) {
        // Spaces and comments do not count, so TO and STDOUT are seen as neighbours with a comment
        // between them. A quoted file name keeps its quotes in the token and does not match.
        if (token.kind == TokenKind::Space || token.kind == TokenKind::Comment)
            continue;
        const QStringView word = sql.mid(token.start, token.length);
        for (const auto &[way, end] : ways) {
            if (before.compare(way, Qt::CaseInsensitive) == 0
                && word.compare(end, Qt::CaseInsensitive) == 0)
                return true;
        }
        before = word;
    }
    return false;
}

static EngineError copyNotSupported()
{
    return EngineError(EngineError::NotSupported,
                       u"COPY from or to the client is not supported here."_s);
}

// What the results of one statement are read into.
struct PostgresSession::Reading
{
    ResultSink &sink;
    const std::function<QByteArrayView()> *data = nullptr; // for a COPY
    bool isRollback = false; // the statement itself asks for one
    // Set when the statement itself has no LIMIT: takeResult then cancels it at the first row that
    // the sink does not want.
    bool stopsAtLimit = false;
    bool tellsOrigin = false;
    // Null between tables; takeResult begins a table when it finds none. The table belongs to the
    // sink.
    ResultTableBuilder *rows = nullptr;
    QList<ValueKind> kinds;
    bool checksTexts = false;
    // The cancel was our own, so readResults takes the error that follows for the regular end.
    bool stopped = false;
    std::optional<EngineError> error;
};

void PostgresSession::Close::operator()(PGconn *link) const
{
    PQfinish(link);
}

void PostgresSession::Clear::operator()(PGresult *result) const
{
    PQclear(result);
}

PostgresSession::PostgresSession(const EngineRow &row)
    : m_row(row)
{ }

PostgresSession::~PostgresSession()
{
    PostgresSession::closeLink();
}

// The library indents what it adds in further lines.
static QString messageOf(const PGconn *link)
{
    return QString::fromUtf8(PQerrorMessage(link)).replace("\n\t"_L1, "\n"_L1).trimmed();
}

void PostgresSession::open(const ServerLogin &login, const QString &database)
{
    std::map<QByteArray, QByteArray> parameters{
        {"host", login.host.toUtf8()},
        {"port", QByteArray::number(login.port)},
        {"dbname", database.toUtf8()},
        {"user", login.username.toUtf8()},
        {"password", login.password.toUtf8()},
        {"passfile", noFile},
        {"sslcert", noFile},
        {"sslkey", noFile},
        {"sslrootcert", noFile},
        {"sslmode", login.security == LinkSecurity::Plain ? "disable" : "require"},
        {"gssencmode", "disable"},
        {"client_encoding", "UTF8"},
        {"fallback_application_name", "KORVEL"},
    };
    // Lives to the end of open and not just of the block below, since the library reads the file
    // during dial.
    std::optional<AuthorityFile> authorities;
    // Relies on the order of LinkSecurity. From here on the server's certificate must come from
    // one of these authorities and bear the name in "host".
    if (login.security >= LinkSecurity::KnownAuthority) {
        authorities.emplace(login);
        parameters["sslmode"] = "verify-full";
        parameters["sslrootcert"] = authorities->path();
    }
    // Only the address to dial changes. "host" keeps the server's own name, against which the
    // certificate is checked.
    if (login.route) {
        const DialAddress address = login.route();
        parameters["hostaddr"] = numericAddress(address.host);
        parameters["port"] = QByteArray::number(address.port);
    }
    QDeadlineTimer end;
    // Stays local until the first statements are through: if one of them throws, the session still
    // has its former link.
    Link link = dial(parameters, end);
    // Some relatives of the server know fewer digits and keep their own setting then.
    setUp(link.get(), "SET datestyle TO ISO", end);
    setUp(link.get(), "SET extra_float_digits TO 3", end);
    // A database without an encoding holds whatever bytes it was given, and sends them only so.
    if (hasParameter(link.get(), "server_encoding", "SQL_ASCII"))
        setUp(link.get(), "SET client_encoding TO 'SQL_ASCII'", end);
    m_encoding = PQparameterStatus(link.get(), "client_encoding");
    m_scriptEncoding = m_encoding;
    // writeRows clears this when the server refuses a COPY; a new link tries again.
    m_copiesRows = m_row.takesCopyData;
    m_login = login;
    takeLink(std::move(link));
}

static EngineError connectTimedOut(const PGconn *link)
{
    return EngineError(EngineError::ConnectFailed,
                       u"connection to server at \"%1\", port %2 failed: timeout expired"_s.arg(
                           QString::fromUtf8(PQhost(link)), QString::fromUtf8(PQport(link))));
}

// Leaves in `end` what is left of the patience.
PostgresSession::Link PostgresSession::dial(const std::map<QByteArray, QByteArray> &parameters,
                                            QDeadlineTimer &end)
{
    // The arrays only point into parameters, which must outlive this call. A null ends each of
    // them.
    std::vector<const char *> names;
    std::vector<const char *> values;
    for (const auto &[name, value] : parameters) {
        names.push_back(name.constData());
        values.push_back(value.constData());
    }
    names.push_back(nullptr);
    values.push_back(nullptr);
    // The 0 makes the library take "dbname" as a mere name; otherwise one that looks like a
    // connection string would be read as further parameters.
    Link link(PQconnectStartParams(names.data(), values.data(), 0));
    auto wait = ConnectWait::Ready;
    auto step
        = PQstatus(link.get()) == CONNECTION_BAD ? PGRES_POLLING_FAILED : PGRES_POLLING_WRITING;
    end.setRemainingTime(connectPatience);
    while (step == PGRES_POLLING_READING || step == PGRES_POLLING_WRITING) {
        // Asked anew each time, as the library opens another socket when it goes on to the next
        // address.
        const int socket = PQsocket(link.get());
        wait = waitWhileConnecting(socket, step == PGRES_POLLING_READING ? POLLIN : POLLOUT, end);
        if (wait == ConnectWait::Interrupted)
            throw EngineError(EngineError::Cancelled);
        if (wait == ConnectWait::TimedOut) {
            // The library takes it for a refusal and goes on to the next address of the name.
            shutdown(socket, SHUT_RDWR);
            end.setRemainingTime(connectPatience);
        }
        step = PQconnectPoll(link.get());
    }
    if (step == PGRES_POLLING_OK)
        return link;
    // wait still holds the outcome of the last address. The library has only seen a closed socket
    // there, and its message would not speak of the time.
    if (wait == ConnectWait::TimedOut)
        throw connectTimedOut(link.get());
    throw EngineError(EngineError::ConnectFailed, messageOf(link.get()));
}

// One of the first statements. They belong to the connect: a pooler accepts the password and may
// then have no server for long. What the server refuses keeps its own setting.
void PostgresSession::setUp(PGconn *link, const char *statement, const QDeadlineTimer &end)
{
    const auto check = [link](int succeeded) {
        if (!succeeded)
            throw EngineError(EngineError::ConnectFailed, messageOf(link));
    };
    check(PQsendQuery(link, statement));
    Result result;
    do {
        // PQgetResult would wait without regard to the deadline, so it is called only when the
        // library has a result ready.
        while (PQisBusy(link)) {
            const ConnectWait wait = waitWhileConnecting(PQsocket(link), POLLIN, end);
            if (wait == ConnectWait::Interrupted)
                throw EngineError(EngineError::Cancelled);
            if (wait == ConnectWait::TimedOut)
                throw connectTimedOut(link);
            check(PQconsumeInput(link));
        }
        result.reset(PQgetResult(link));
    } while (result);
    // Only the link counts here. An error that the server gave to the statement itself is passed
    // over.
    check(PQstatus(link) == CONNECTION_OK);
}

void PostgresSession::takeLink(Link link)
{
    // Shared, so that a stop under way keeps the old handle until it is done. The deleter of a
    // shared_ptr is called for a null pointer too.
    std::shared_ptr<PGcancel> cancel(link ? PQgetCancel(link.get()) : nullptr, [](PGcancel *old) {
        if (old)
            PQfreeCancel(old);
    });
    {
        // Comes before the old link is closed by the assignment to m_link. In the other order,
        // sever could reach a socket number that already belongs to something else.
        const std::lock_guard lock(m_linkMutex);
        m_cancel = std::move(cancel);
        m_socket = link ? PQsocket(link.get()) : -1;
    }
    m_sawFarewell = false;
    m_link = std::move(link);
    if (!m_link)
        return;
    const auto receive = [](void *receiver, const PGresult *notice) {
        auto *const session = static_cast<PostgresSession *>(receiver);
        // The severity that is not translated, since the other one follows the language of the
        // server. A FATAL that arrives while no statement runs comes in as a notice, and
        // isLinkAlive asks for it later.
        const QByteArrayView severity = PQresultErrorField(notice, PG_DIAG_SEVERITY_NONLOCALIZED);
        session->m_sawFarewell |= severity == "FATAL" || severity == "PANIC";
        // m_sink is set only while readResults runs; warnings at other times are dropped.
        if (severity == "WARNING" && session->m_sink)
            session->m_sink->addWarning(field(notice, PG_DIAG_MESSAGE_PRIMARY));
    };
    // The library keeps this pointer, so the session must stay at its place in memory as long as
    // the link lives.
    PQsetNoticeReceiver(m_link.get(), receive, this);
}

void PostgresSession::closeLink()
{
    takeLink({});
}

void PostgresSession::useDatabase(const QString &name)
{
    connectTo(ServerLogin(m_login), name); // a copy: the new link replaces what it reads
}

// Asks only what the library remembers of the server's reports and sends nothing, so it also works
// while results are still coming in, as skipResults needs it.
SessionState PostgresSession::readState() const
{
    SessionState state;
    state.database = QString::fromUtf8(PQdb(m_link.get()));
    switch (PQtransactionStatus(m_link.get())) {
    case PQTRANS_INTRANS:
    case PQTRANS_ACTIVE:
        state.transaction = TransactionState::Open;
        break;
    case PQTRANS_INERROR:
        state.transaction = TransactionState::Failed;
        break;
    default:
        break;
    }
    // A server that does not report the setting counts as one that reads backslashes as escapes.
    state.backslashEscapes = !hasParameter(m_link.get(), "standard_conforming_strings", "on");
    state.serverVersion = QString::fromUtf8(PQparameterStatus(m_link.get(), "server_version"));
    state.number = PQbackendPID(m_link.get());
    return state;
}

bool PostgresSession::isLinkAlive()
{
    // A server that ends the session says farewell first; only what comes after it is the end.
    pollfd link{PQsocket(m_link.get()), POLLIN, 0};
    // With a patience of 0, poll only looks and does not wait.
    while (poll(&link, 1, 0) > 0) {
        if (!PQconsumeInput(m_link.get()))
            return false;
        // PQnotifies also makes the library read through what has arrived, and only that brings a
        // farewell to the notice receiver. The notifications themselves are thrown away.
        while (PGnotify *notification = PQnotifies(m_link.get()))
            PQfreemem(notification);
    }
    return !m_sawFarewell && PQstatus(m_link.get()) == CONNECTION_OK;
}

void PostgresSession::stop()
{
    std::shared_ptr<PGcancel> cancel;
    {
        const std::lock_guard lock(m_linkMutex);
        cancel = m_cancel;
    }
    // The lock is free again by now: PQcancel opens a connection of its own, which may take long,
    // and takeLink would have to wait for it. It only asks the server; the statement ends through
    // its own results.
    char error[256];
    if (cancel)
        PQcancel(cancel.get(), error, sizeof error);
}

void PostgresSession::sever()
{
    // Held during the shutdown, so that takeLink cannot close the socket meanwhile. The socket is
    // not closed here because the library still owns it; a thread that waits for it wakes up and
    // finds the link lost.
    const std::lock_guard lock(m_linkMutex);
    if (m_socket >= 0)
        shutdown(m_socket, SHUT_RDWR);
}

EngineError PostgresSession::lostLink(const QString &reason) const
{
    EngineError error(EngineError::LinkLost,
                      u"Connection lost. The statement may have been carried out."_s);
    error.detail = reason;
    error.mayHaveRun = true;
    return error;
}

// "COPY orders, line 5, column price: "abc"", in the language of the server.
static void readCopyContext(const QString &context, EngineError &error)
{
    // The words for "line" and "column" may be any, as they are translated. The example gives row
    // 4, counted from 0, and the column price; without a column only the row is set. A context can
    // have several lines, hence the multiline option.
    static const QRegularExpression place(
        u"^COPY .+?, [^\\s,]+ (\\d+)(?:, [^\\s,]+ (.+?)(?=: |$))?"_s,
        QRegularExpression::MultilineOption);
    const QRegularExpressionMatch match = place.match(context);
    if (!match.hasMatch())
        return;
    error.row = match.captured(1).toLongLong() - 1;
    if (error.column.isEmpty())
        error.column = match.captured(2);
}

EngineError PostgresSession::errorOf(const PGresult *result) const
{
    EngineError error(EngineError::Server, field(result, PG_DIAG_MESSAGE_PRIMARY));
    // Errors that the library makes itself have no fields, only the whole message.
    if (error.message.isEmpty())
        error.message = QString::fromUtf8(PQresultErrorMessage(result)).trimmed();
    error.detail = field(result, PG_DIAG_MESSAGE_DETAIL);
    error.hint = field(result, PG_DIAG_MESSAGE_HINT);
    error.sqlState = field(result, PG_DIAG_SQLSTATE);
    error.column = field(result, PG_DIAG_COLUMN_NAME);
    readCopyContext(field(result, PG_DIAG_CONTEXT), error);
    // Still in the server's characters, counted from 1. Callers with the text at hand turn it into
    // a place in that text.
    const QString position = field(result, PG_DIAG_STATEMENT_POSITION);
    if (!position.isEmpty())
        error.position = position.toLongLong();
    // The kind decides what follows: writeRows rolls back for Server only, and readResults looks
    // for Cancelled after its own stop.
    if (error.sqlState == QLatin1String(cancelledState))
        error.kind = EngineError::Cancelled;
    return error;
}

void PostgresSession::send(const QByteArray &sql)
{
    // With parameters, even none, the server takes one statement only: what was cut too late is an
    // error and not a second statement.
    if (!PQsendQueryParams(m_link.get(), sql.constData(), 0, nullptr, nullptr, nullptr, nullptr, 0))
        throw lostLink(messageOf(m_link.get()));
    // Must follow the send at once, before any result is read. Otherwise the library would gather
    // all rows in memory before handing out the first.
    PQsetSingleRowMode(m_link.get());
}

// Our texts are in one encoding. A statement may have set another one, in which the next would be
// stored as garbage.
void PostgresSession::setEncoding(const QByteArray &wanted)
{
    const char *encoding = PQparameterStatus(m_link.get(), "client_encoding");
    if (!encoding || encoding == wanted)
        return;
    const QByteArray change = "SET client_encoding TO '" + wanted + '\'';
    PQclear(PQexec(m_link.get(), change.constData()));
}

// As the server's own client sends a script: in the encoding that the script itself has chosen.
void PostgresSession::runBytes(const Statement &statement, ResultSink &sink)
{
    setEncoding(m_scriptEncoding);
    // When this returns false, nothing of the statement has stayed in the database, and it runs
    // below as it stands.
    if (runInParts(statement.bytes, sink))
        return;
    CodeReader<char> code(state().dialect(EngineId::Postgres), unitsOf(statement.bytes));
    code.next();
    Reading reading{.sink = sink, .data = &statement.data};
    reading.isRollback = isOneOf(code.keyword(), {"ROLLBACK", "ABORT"});
    send(statement.bytes.toByteArray());
    readResults(reading);
    // The statement may have been a SET client_encoding, and the next piece of the script is then
    // written in that encoding.
    if (const char *encoding = PQparameterStatus(m_link.get(), "client_encoding"))
        m_scriptEncoding = encoding;
    if (!reading.error)
        return;
    reading.error->position = -1;
    throw EngineError(*reading.error);
}

void PostgresSession::sendData(Reading &reading)
{
    const char *refusal = nullptr;
    try {
        for (QByteArrayView piece = (*reading.data)(); !piece.isEmpty();
             piece = (*reading.data)()) {
            // The result tells why the server takes no more.
            if (PQputCopyData(m_link.get(), piece.data(), int(piece.size())) != 1)
                break;
        }
    } catch (const EngineError &error) {
        // Kept as the error of the statement. The refusal makes the server fail the COPY instead
        // of storing half of the data, and takeResult does not replace an error that is already
        // there.
        reading.error = error;
        refusal = "the data ended early";
    }
    PQputCopyEnd(m_link.get(), refusal);
}

void PostgresSession::runStatement(const Statement &statement, ResultSink &sink)
{
    if (!statement.bytes.isNull()) {
        runBytes(statement, sink);
        return;
    }
    const Dialect dialect = state().dialect(EngineId::Postgres);
    const StatementInfo info = statementInfo(dialect, statement.text);
    const QString &verb = info.verb;
    if (verb == "COPY"_L1 && copiesWithClient(dialect, statement.text))
        throw copyNotSupported();
    restoreEncoding();
    Reading reading{.sink = sink};
    // The server tells the table of a column but not which reading of it, so a table that is read
    // twice would leave the origin unclear.
    reading.tellsOrigin = info.role == StatementRole::PlainRead
        && !TableReadings(dialect, statement.text).hasRepeats();
    reading.isRollback = verb == "ROLLBACK"_L1 || verb == "ABORT"_L1;

    QByteArray sql = statement.text.toUtf8();
    const qint64 limit = statement.plainRead ? sink.limits().rows : 0;
    // Where a limit around an ordered SELECT may return other rows than the first, it stops the
    // statement instead.
    const bool wrapped = limit > 0 && m_row.keepsSubqueryOrder;
    // A limit of 500 becomes LIMIT 501, one row past it. The line break before the bracket ends a
    // comment in the statement's last line. Without the wrapping, the statement is cancelled at
    // the limit, but only outside a transaction, which the cancel would make fail.
    if (wrapped)
        sql = limitHead + sql + "\n) AS korvel_rows LIMIT " + QByteArray::number(limit + 1);
    else if (limit > 0)
        reading.stopsAtLimit = state().transaction == TransactionState::None;

    send(sql);
    readResults(reading);
    if (!reading.error)
        return;

    EngineError error = *reading.error;
    if (wrapped && error.sqlState == QLatin1String(syntaxErrorState)) {
        // The server complains about text around the statement that the user has never seen.
        if (const auto plain = syntaxErrorOf(statement.text))
            throw *plain;
    }
    if (error.position > 0) {
        // Character 23 of the wrapped text is character 7 of the user's, because limitHead has 16
        // characters.
        const qint64 character = error.position - (wrapped ? limitHead.size() : 0);
        error.position = unitPosition(statement.text, character);
    }
    throw error;
}

// Lets the server read the statement without running it.
std::optional<EngineError> PostgresSession::syntaxErrorOf(QStringView statement)
{
    // Replaces the unnamed statement of the link. Errors of another kind give nothing back, and
    // runStatement then reports the first one. The position needs no correction, as nothing stands
    // around the statement.
    const Result result(PQprepare(m_link.get(), "", statement.toUtf8().constData(), 0, nullptr));
    EngineError error = errorOf(result.get());
    if (error.sqlState != QLatin1String(syntaxErrorState))
        return {};
    if (error.position > 0)
        error.position = unitPosition(statement, error.position);
    return error;
}

void PostgresSession::beginTable(Reading &reading, const PGresult *result) const
{
    // Asked for each table, since an earlier statement may have changed the encoding.
    reading.checksTexts = !hasParameter(m_link.get(), "client_encoding", "UTF8");
    reading.kinds.clear();
    QList<ResultColumn> columns;
    for (int i = 0; i < PQnfields(result); ++i) {
        const PostgresType type = typeOf(PQftype(result, i));
        ResultColumn column;
        column.name = QString::fromUtf8(PQfname(result, i));
        column.typeName = QString::fromLatin1(type.name);
        column.kind = type.kind;
        if (reading.tellsOrigin) {
            column.origin.tableNumber = PQftable(result, i);
            column.origin.columnNumber = PQftablecol(result, i);
        }
        columns.append(column);
        reading.kinds.append(type.kind);
    }
    reading.rows = &reading.sink.beginTable(std::move(columns));
}

void PostgresSession::addRow(const Reading &reading, const PGresult *result)
{
    ResultTableBuilder &rows = *reading.rows;
    const int columns = int(reading.kinds.size());
    const ValueKind *const kinds = reading.kinds.constData();
    for (int i = 0; i < columns; ++i) {
        if (PQgetisnull(result, 0, i)) {
            rows.addNull(i);
            continue;
        }
        // In single-row mode a result holds one row, hence the 0. The view points into the result
        // and ends with it.
        const std::string_view text(PQgetvalue(result, 0, i), size_t(PQgetlength(result, 0, i)));
        switch (kinds[i]) {
        case ValueKind::Bool:
            rows.addBool(i, text == "t");
            break;
        case ValueKind::Int: {
            qint64 number = 0;
            std::from_chars(text.data(), text.data() + text.size(), number);
            rows.addInt(i, number);
            break;
        }
        case ValueKind::Double:
            rows.addDouble(i, doubleOf(text));
            break;
        case ValueKind::Bytes:
            addBytea(rows, i, text);
            break;
        case ValueKind::Text:
            // A text that is no valid UTF-8 is kept as bytes, so that nothing of it is lost.
            rows.addBytes(
                i, reading.checksTexts && !isUtf8(text) ? ValueKind::Bytes : ValueKind::Text, text);
            break;
        default:
            // Dates, times and decimals stay in the server's own text, so a numeric keeps all its
            // digits.
            rows.addBytes(i, kinds[i], text);
        }
    }
    rows.endRow();
}

void PostgresSession::readResults(Reading &reading)
{
    // Lets the notice receiver find the sink, and takes it away again even when something throws.
    const QScopedValueRollback sink(m_sink, &reading.sink);
    PGconn *const link = m_link.get();
    try {
        while (const Result result{PQgetResult(link)})
            takeResult(reading, result.get());
    } catch (...) { // above all: no memory for more rows
        reading.sink.dropTable();
        skipResults();
        throw;
    }
    if (PQstatus(link) != CONNECTION_OK) {
        // An error that came just before the end often holds the server's reason, so it becomes
        // the detail.
        reading.error = lostLink(reading.error ? reading.error->message : messageOf(link));
    } else if (reading.stopped && reading.error && reading.error->kind == EngineError::Cancelled) {
        // After our own stop the closing PGRES_TUPLES_OK does not come, so the table is ended
        // here.
        reading.error.reset();
        reading.sink.endTable();
    }
}

// What is left behind would be taken for the result of the next statement. A stop fails an open
// transaction, which is worth the wait.
void PostgresSession::skipResults()
{
    if (state().transaction == TransactionState::None)
        stop();
    Result result;
    do {
        result.reset(PQgetResult(m_link.get()));
    } while (result);
}

void PostgresSession::takeResult(Reading &reading, PGresult *result)
{
    switch (PQresultStatus(result)) {
    case PGRES_SINGLE_TUPLE:
        // The first row opens the table, as there is no result of its own for the columns.
        if (!reading.rows)
            beginTable(reading, result);
        if (reading.sink.wantsRow()) {
            addRow(reading, result);
        } else if (reading.stopsAtLimit && !reading.stopped) {
            // Asks for the stop once. Rows that are already on their way still pass through here
            // and are left out.
            reading.stopped = true;
            stop();
        }
        break;
    case PGRES_TUPLES_OK:
        // Without rows this is the first result to arrive, and the table then has columns but no
        // rows.
        if (!reading.rows)
            beginTable(reading, result);
        reading.sink.endTable();
        reading.rows = nullptr;
        break;
    case PGRES_COMMAND_OK: {
        if (reading.error)
            break; // the end of a COPY
        const QByteArray count = PQcmdTuples(result);
        // -1 stands for a command without a count, such as CREATE TABLE; an UPDATE of three rows
        // gives 3.
        reading.sink.addCount(count.isEmpty() ? -1 : count.toLongLong());
        // A COMMIT in a failed transaction succeeds with the word ROLLBACK. Unless the statement
        // asked for that, it is told as an error.
        if (!reading.isRollback && strcmp(PQcmdStatus(result), "ROLLBACK") == 0) {
            reading.error
                = EngineError(EngineError::RolledBack,
                              u"The server rolled back the transaction because a statement "
                              "in it had failed."_s);
        }
        break;
    }
    case PGRES_COPY_IN:
        if (reading.data && *reading.data) {
            sendData(reading);
            break;
        }
        reading.error = copyNotSupported();
        // The COPY has to be ended even when it is refused, or PQgetResult would report the same
        // state again and again.
        PQputCopyEnd(m_link.get(), "not supported");
        break;
    case PGRES_COPY_OUT: {
        reading.error = copyNotSupported();
        char *line = nullptr;
        // Reads all lines and drops them, since the link stays in the COPY until its end.
        while (PQgetCopyData(m_link.get(), &line, 0) > 0)
            PQfreemem(line);
        break;
    }
    case PGRES_EMPTY_QUERY:
        break;
    default:
        // The first error is kept, as later ones mostly follow from it.
        if (!reading.error)
            reading.error = errorOf(result);
    }
}

// C linkage keeps the plain name makeSession in the library's exports. The session belongs to the
// caller.
extern "C" Q_DECL_EXPORT EngineSession *makeSession(const EngineRow &row)
{
    return new PostgresSession(row);
}
