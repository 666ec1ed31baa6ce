#include "engines/mysql/mysql_session.h"

#include "engines/dialled_socket.h"
#include "engines/engine_type.h"
#include "engines/mysql/mysql_diagnostics.h"
#include "engines/mysql/mysql_link_guard.h"
#include "engines/number_text.h"
#include "engines/table_readings.h"
#include "sql/code_reader.h"
#include "sql/names.h"

#include <errmsg.h>
#include <mysql.h>
#include <mysqld_error.h>

#include <QCoreApplication>
#include <QFile>
#include <QRegularExpression>
#include <QThread>

#include <charconv>
#include <span>

#include <poll.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;

static constexpr unsigned connectSeconds = 10;
static constexpr unsigned binaryCharacterSet = 63;
static constexpr char characterSet[] = "utf8mb4";
static constexpr unsigned anyDecimals = 31; // a column of doubles without a fixed number of them

// A server drops a reader that pauses longer than this, and a reader of batches does pause. By its
// settings (init_connect, skip-character-set-client-handshake) it may take our texts for those of
// another character set, and leave each change to a COMMIT: those that nobody knows of were lost.
// In texts of its own it may leave out the quotes by which we find the names.
static constexpr char initialStatement[]
    = "SET net_write_timeout = CAST(GREATEST(@@net_write_timeout, 600) AS UNSIGNED), " // MySQL
      "autocommit = 1, "
      "sql_quote_show_create = 1 /*!50503 , " // older servers do not know utf8mb4
      "character_set_client = utf8mb4, character_set_results = utf8mb4, "
      "collation_connection = IF(@@character_set_connection = 'utf8mb4', @@collation_connection, "
      "'utf8mb4_general_ci') */"
      // The library asks for that one too. On MySQL tables have another, and the two do not
      // compare.
      "/*!80011 , collation_connection = IF(@@character_set_connection = 'utf8mb4' AND "
      "@@collation_connection <> 'utf8mb4_general_ci', @@collation_connection, "
      "@@default_collation_for_utf8mb4) */"
      // Each answer then tells where the session stands and in which modes it reads quotes.
      "/*M!100202 , session_track_schema = 1 */"
      "/*!50700 , session_track_schema = 1, session_track_system_variables = "
      "CONCAT(@@session_track_system_variables, ',sql_mode'), sql_mode = @@sql_mode */";

void MySqlSession::Close::operator()(st_mysql *link) const
{
    mysql_close(link);
}

MySqlSession::~MySqlSession() = default;

static EngineError errorOf(st_mysql *link, EngineError::Kind kind)
{
    EngineError error(kind, QString::fromUtf8(mysql_error(link)));
    error.number = int(mysql_errno(link));
    error.sqlState = QString::fromLatin1(mysql_sqlstate(link));
    return error;
}

MySqlSession::Link MySqlSession::dial(const ServerLogin &login, const QString &database)
{
    const DialAddress address = login.route ? login.route() : DialAddress{login.host, login.port};

    Link link(mysql_init(nullptr));
    if (!link)
        throw std::bad_alloc();
    // "localhost" would mean a Unix socket and ignore the port.
    const unsigned protocol = MYSQL_PROTOCOL_TCP;
    mysql_options(link.get(), MYSQL_OPT_PROTOCOL, &protocol);
    mysql_options(link.get(), MYSQL_OPT_CONNECT_TIMEOUT, &connectSeconds);
    mysql_options(link.get(), MYSQL_SET_CHARSET_NAME, characterSet);
    mysql_options(link.get(), MYSQL_INIT_COMMAND, initialStatement);
#ifdef Q_OS_MACOS
    // The ways to log in are libraries too. A bundle has its own, since other Macs have none.
    const QByteArray loginFolder
        = QFile::encodeName(QCoreApplication::applicationDirPath() + u"/../PlugIns/mariadb"_s);
    if (QFile::exists(QFile::decodeName(loginFolder)))
        mysql_options(link.get(), MYSQL_PLUGIN_DIR, loginFolder.constData());
#endif
    // Else a server could ask for any file of this machine.
    const unsigned localFiles = 0;
    mysql_options(link.get(), MYSQL_OPT_LOCAL_INFILE, &localFiles);
    // Connects on a stack of its own, on which the system looks up names too.
    const size_t connectStack = 1 << 20;
    mysql_options(link.get(), MYSQL_OPT_NONBLOCK, &connectStack);
    const size_t largestPacket = 1 << 30;
    mysql_options(link.get(), MYSQL_OPT_MAX_ALLOWED_PACKET, &largestPacket);

    MySqlLinkGuard guard(link.get(), login);

    const QByteArray databaseName = database.toUtf8();
    const QByteArray host = address.host.toUtf8();
    const QByteArray username = login.username.toUtf8();
    const QByteArray password = login.password.toUtf8();
    st_mysql *connected = nullptr;
    // With the found rows an UPDATE to the same value counts as what it is.
    int events = mysql_real_connect_start(
        &connected, link.get(), host.constData(), username.constData(), password.constData(),
        databaseName.isEmpty() ? nullptr : databaseName.constData(), address.port, nullptr,
        CLIENT_FOUND_ROWS | CLIENT_MULTI_RESULTS);
    while (events != 0) {
        int happened = waitFor(link.get(), events);
        if (happened != MYSQL_WAIT_TIMEOUT && !isWelcome(guard, int(mysql_get_socket(link.get()))))
            happened = MYSQL_WAIT_TIMEOUT;
        events = mysql_real_connect_cont(&connected, link.get(), happened);
    }
    // To the library a server that hangs up during the initial statement has let us in.
    const bool isConnected = connected && mysql_get_socket(link.get()) != MARIADB_INVALID_SOCKET;
    guard.check(isConnected);
    if (!isConnected)
        throw errorOf(link.get(), EngineError::ConnectFailed);
    return link;
}

// False once there is a reason not to go on.
bool MySqlSession::isWelcome(MySqlLinkGuard &guard, int socket)
{
    const QDeadlineTimer end(std::chrono::seconds{connectSeconds});
    // Without another end the library finds out by itself what is wrong.
    while (guard.greeting() == MySqlLinkGuard::Greeting::Unheard && peerOf(socket)) {
        if (end.hasExpired() || waitWhileConnecting(socket, POLLIN, end) != ConnectWait::Ready)
            return false;
        guard.listen(socket);
        if (guard.greeting() == MySqlLinkGuard::Greeting::Unheard)
            QThread::msleep(1); // a part of it has come
    }
    return guard.greeting() != MySqlLinkGuard::Greeting::Refused;
}

// Returns those of the events that the library is to hear of.
int MySqlSession::waitFor(st_mysql *link, int events)
{
    const auto socketEvents
        = short((events & MYSQL_WAIT_READ ? POLLIN : 0) | (events & MYSQL_WAIT_WRITE ? POLLOUT : 0)
                | (events & MYSQL_WAIT_EXCEPT ? POLLPRI : 0));
    const QDeadlineTimer end = events & MYSQL_WAIT_TIMEOUT
        ? QDeadlineTimer(qint64(mysql_get_timeout_value_ms(link)))
        : QDeadlineTimer(QDeadlineTimer::Forever);
    if (waitWhileConnecting(int(mysql_get_socket(link)), socketEvents, end) == ConnectWait::Ready)
        return events & ~MYSQL_WAIT_TIMEOUT;
    // To the library an interruption is a time-out too: it then tidies up and fails. It tells the
    // user the system's last error.
    errno = ETIMEDOUT;
    return MYSQL_WAIT_TIMEOUT;
}

void MySqlSession::open(const ServerLogin &login, const QString &database)
{
    Link link = dial(login, database);
    {
        const std::lock_guard lock(m_linkMutex);
        m_login = login;
        m_threadId = mysql_thread_id(link.get());
        m_socket = int(mysql_get_socket(link.get()));
    }
    m_link = std::move(link);
    m_selectLimit = 0;
    m_ownSelectLimit = "DEFAULT";
    m_mayOwnSelectLimit = false;
    m_longestStatement = 0;
    m_resultSet = characterSet;
    m_mayLoseLetters = false;
    m_hasAnsiQuotes = false;
    // Older servers and some proxies tell nothing, and others what their settings say.
    m_tellsChanges = hearVariables();
    m_mayHaveChanged = false;
    m_database = database;
    m_mayHoldTables = false;
    m_isManual = false;
    m_warnings = 0;
}

void MySqlSession::closeLink()
{
    {
        const std::lock_guard lock(m_linkMutex);
        m_socket = -1;
    }
    m_link.reset();
}

void MySqlSession::useDatabase(const QString &name)
{
    execute(u"USE "_s + quoteIdentifier(dialect(), name));
}

// START TRANSACTION gives locked tables free. Without autocommit the next change opens one, too.
void MySqlSession::beginTransaction(const QString &statement)
{
    if (!m_mayHoldTables) {
        execute(statement);
    } else if (serverStatus() & SERVER_STATUS_AUTOCOMMIT) {
        execute(u"SET autocommit = 0"_s);
        m_isManual = true;
    }
}

unsigned MySqlSession::serverStatus() const
{
    unsigned status = 0;
    mariadb_get_infov(m_link.get(), MARIADB_CONNECTION_SERVER_STATUS, &status);
    return status;
}

bool MySqlSession::isInTransaction() const
{
    return serverStatus() & (SERVER_STATUS_IN_TRANS | SERVER_STATUS_IN_TRANS_READONLY);
}

// The transaction is over, or the change that was to open it has changed nothing.
void MySqlSession::endManualMode(const Statement &statement)
{
    if (m_isManual && !statement.isReadBack && !isInTransaction())
        m_isManual = mysql_query(m_link.get(), "SET autocommit = 1") != 0;
}

bool MySqlSession::isLinkAlive()
{
    // The library closes the socket itself when a statement finds the link broken.
    const auto handle = mysql_get_socket(m_link.get());
    // An idle server has nothing to say but farewell.
    pollfd socket{.fd = int(handle), .events = POLLIN};
    return handle != MARIADB_INVALID_SOCKET && poll(&socket, 1, 0) == 0;
}

Dialect MySqlSession::dialect() const
{
    return state().dialect(EngineId::MySql);
}

SessionState MySqlSession::readState() const
{
    const char *database = nullptr;
    const unsigned status = serverStatus();
    mariadb_get_infov(m_link.get(), MARIADB_CONNECTION_SCHEMA, &database);
    SessionState state;
    state.database = m_tellsChanges ? QString::fromUtf8(database) : m_database;
    state.transaction = isInTransaction() ? TransactionState::Open : TransactionState::None;
    state.backslashEscapes = !(status & SERVER_STATUS_NO_BACKSLASH_ESCAPES);
    state.ansiQuotes = m_hasAnsiQuotes || status & SERVER_STATUS_ANSI_QUOTES; // MariaDB's
    state.serverVersion = QString::fromUtf8(mysql_get_server_info(m_link.get()));
    state.number = qint64(mysql_thread_id(m_link.get()));
    state.warnings = m_warnings;
    return state;
}

void MySqlSession::stop()
{
    ServerLogin login;
    unsigned long threadId = 0;
    std::optional<DialAddress> server;
    {
        const std::lock_guard lock(m_linkMutex);
        login = m_login;
        threadId = m_threadId;
        server = peerOf(m_socket);
    }
    if (!server)
        return;
    // A name may stand for several servers, and there the number is that of somebody else.
    login.route = [server] { return *server; };
    try {
        MySqlSession other;
        other.connectTo(login, {});
        other.execute(u"KILL QUERY %1"_s.arg(threadId));
    } catch (const std::exception &) {
        // The statement then ends by itself, or with its link.
    }
}

void MySqlSession::sever()
{
    const std::lock_guard lock(m_linkMutex);
    if (m_socket >= 0)
        shutdown(m_socket, SHUT_RDWR);
}

// What the client library reports by itself leaves the conversation in an unknown state.
static bool isClientError(unsigned number)
{
    return IS_MYSQL_ERROR(number) || IS_MARIADB_ERROR(number);
}

EngineError MySqlSession::lastError() const
{
    const unsigned number = mysql_errno(m_link.get());
    if (!isClientError(number)) {
        return errorOf(m_link.get(),
                       number == ER_QUERY_INTERRUPTED ? EngineError::Cancelled
                                                      : EngineError::Server);
    }
    EngineError error = errorOf(m_link.get(), EngineError::LinkLost);
    error.detail = std::exchange(error.message,
                                 u"Connection lost. The statement may have been carried out."_s);
    error.mayHaveRun = true;
    return error;
}

// A server that is sent more than it takes ends the session, and the open transaction with it.
void MySqlSession::refuseTooLong(qint64 size)
{
    if (size < everyServerTakes)
        return;
    if (m_longestStatement == 0)
        m_longestStatement = ask("SELECT @@max_allowed_packet").toLongLong();
    if (size < m_longestStatement)
        return;
    throw EngineError(EngineError::Server,
                      u"The statement has %1 bytes. This server takes %2 at most "
                      "(max_allowed_packet)."_s.arg(size)
                          .arg(m_longestStatement));
}

void MySqlSession::send(QByteArrayView sql)
{
    refuseTooLong(sql.size());
    if (mysql_real_query(m_link.get(), sql.data(), ulong(sql.size())) != 0)
        throw lastError();
}

// The server quotes the text from the mistake on, or its beginning when it is long, and counts the
// lines of the statement, not those of the user's script.
static qsizetype syntaxErrorPosition(QStringView sql, const QString &message)
{
    static const QRegularExpression quote(u"near '(.*?)(?:\\.\\.\\.)?' at line (\\d+)$"_s,
                                          QRegularExpression::DotMatchesEverythingOption);
    const QRegularExpressionMatch match = quote.match(message);
    if (!match.hasMatch())
        return -1;
    const QStringView rest = match.capturedView(1);
    if (sql.endsWith(rest))
        return sql.size() - rest.size();
    qsizetype lineStart = 0;
    for (int line = match.capturedView(2).toInt(); line > 1; --line)
        lineStart = sql.indexOf(u'\n', lineStart) + 1;
    return sql.indexOf(rest, lineStart);
}

static bool isAscii(QStringView text)
{
    return std::ranges::all_of(text, [](QChar letter) { return letter.unicode() < 128; });
}

static bool beginsWithOneOf(const Dialect &dialect, const EngineSession::Statement &statement,
                            std::initializer_list<std::string_view> keywords)
{
    const auto begins = [&](auto code) { return code.next() && isOneOf(code.keyword(), keywords); };
    return statement.bytes.isNull() ? begins(CodeReader<char16_t>(dialect, unitsOf(statement.text)))
                                    : begins(CodeReader<char>(dialect, unitsOf(statement.bytes)));
}

void MySqlSession::runStatement(const Statement &statement, ResultSink &sink)
{
    // A file is sent as the server's own client does: in the character set that it has chosen.
    const bool isOurs = statement.bytes.isNull();
    try {
        limitSelects(statement, sink);
        if (isOurs && !isAscii(statement.text))
            keepLetters();
        send(isOurs ? statement.text.toUtf8() : statement.bytes);
        readResults(statement, sink);
        m_warnings = int(mysql_warning_count(m_link.get()));
        if (beginsWithOneOf(dialect(), statement, {"UNLOCK"}))
            m_mayHoldTables = false;
        else if (beginsWithOneOf(dialect(), statement, {"LOCK", "FLUSH"}))
            m_mayHoldTables |= statement.text.contains("LOCK"_L1, Qt::CaseInsensitive);
        learnChanges(statement);
        endManualMode(statement);
    } catch (EngineError &error) {
        if (error.kind != EngineError::LinkLost) {
            refreshStatus();
            endManualMode(statement);
        }
        if (error.number == ER_PARSE_ERROR && isOurs)
            error.position = syntaxErrorPosition(statement.text, error.message);
        if (isOurs && m_isForeign)
            speakUtf8();
        throw;
    }
    if (isOurs && m_isForeign)
        speakUtf8();
}

// An error carries no status: after a deadlock, which rolled everything back, the last one still
// says that a transaction is open. Only a statement that keeps the warnings may ask again, and only
// now, since it resets ROW_COUNT() and FOUND_ROWS().
void MySqlSession::refreshStatus()
{
    // A request to stop the failed statement may hit this one instead.
    for (int attempt = 0; attempt < 3; ++attempt) {
        if (mysql_query(m_link.get(), "SHOW WARNINGS") != 0)
            continue;
        const std::unique_ptr<MYSQL_RES, void (*)(MYSQL_RES *)> result(
            mysql_store_result(m_link.get()), mysql_free_result);
        // Nor does an error tell that a procedure had chosen another character set for results.
        const auto *set = result
            ? mariadb_get_charset_by_nr(mysql_fetch_field(result.get())->charsetnr)
            : nullptr;
        const QByteArray name = set ? set->csname : characterSet;
        m_isForeign = !name.startsWith("utf8") && name != m_resultSet;
        return;
    }
}

// Another database, character set or mode of quotes.
void MySqlSession::learnChanges(const Statement &statement)
{
    const bool maySilence = statement.text.contains("session_track"_L1, Qt::CaseInsensitive);
    if (m_tellsChanges && !maySilence) {
        hearVariables();
        return;
    }
    m_isForeign = false;
    m_mayHaveChanged |= maySilence
        || !beginsWithOneOf(dialect(), statement,
                            {"SELECT", "WITH", "SHOW", "EXPLAIN", "DESCRIBE", "INSERT", "UPDATE",
                             "DELETE", "REPLACE"});
    if (std::exchange(m_tellsChanges, false))
        m_database = state().database;
    if (m_mayHaveChanged && !statement.isReadBack)
        askForChanges();
}

void MySqlSession::askForChanges()
{
    // Digits are the same in every character set, but for zeros between them.
    static constexpr char question[]
        = "SELECT IFNULL(HEX(DATABASE()), ''), HEX(@@character_set_client), "
          "IFNULL(HEX(@@character_set_results), ''), HEX(@@sql_mode) LIMIT 1";
    // A request to stop the statement before may hit this one instead.
    for (int attempt = 1; mysql_query(m_link.get(), question) != 0; ++attempt) {
        if (attempt == 3)
            throw lastError();
    }
    const std::unique_ptr<MYSQL_RES, void (*)(MYSQL_RES *)> result(mysql_store_result(m_link.get()),
                                                                   mysql_free_result);
    const MYSQL_ROW row = result ? mysql_fetch_row(result.get()) : nullptr;
    if (!row)
        throw lastError();
    const unsigned long *const lengths = mysql_fetch_lengths(result.get());
    const auto cell = [&](int column) {
        return QByteArray::fromHex(QByteArray(row[column], qsizetype(lengths[column])));
    };
    m_database = QString::fromUtf8(cell(0));
    noteVariable("character_set_client", cell(1));
    noteVariable("character_set_results", cell(2));
    noteVariable("sql_mode", cell(3));
    m_mayHaveChanged = false;
}

void MySqlSession::noteVariable(const QByteArray &name, const QByteArray &value)
{
    if (name == "sql_mode")
        m_hasAnsiQuotes = value.contains("ANSI_QUOTES");
    if (name == "character_set_results")
        m_resultSet = value;
    m_isForeign |= (name == "character_set_client" || name == "character_set_results")
        && value != characterSet;
}

// False when the server has told nothing of its character set.
bool MySqlSession::hearVariables()
{
    // Names and values take turns.
    const char *text = nullptr;
    size_t length = 0;
    QByteArray name;
    bool hasHeardOfLetters = false;
    m_isForeign = false;
    for (int end = mysql_session_track_get_first(m_link.get(), SESSION_TRACK_SYSTEM_VARIABLES,
                                                 &text, &length);
         end == 0; end = mysql_session_track_get_next(m_link.get(), SESSION_TRACK_SYSTEM_VARIABLES,
                                                      &text, &length)) {
        const QByteArray word(text, qsizetype(length));
        if (name.isEmpty()) {
            name = word;
            continue;
        }
        noteVariable(name, word);
        hasHeardOfLetters |= name == "character_set_client";
        name.clear();
    }
    return hasHeardOfLetters;
}

// Our texts are in UTF-8, and so is what we read. A statement may have set another character set,
// in which the next would be stored as garbage. The one of the connection stays, for a COLLATE.
void MySqlSession::speakUtf8()
{
    send("SET character_set_client = utf8mb4, character_set_results = utf8mb4");
    m_isForeign = false;
    m_resultSet = characterSet;
    m_mayLoseLetters = true;
}

// In the connection's own character set letters that it lacks would become "?".
void MySqlSession::keepLetters()
{
    if (!m_mayLoseLetters)
        return;
    send(QByteArray("SET NAMES ") + characterSet);
    m_mayLoseLetters = false;
}

// The first cell of the answer, also where the user lets no SELECT return rows.
QByteArray MySqlSession::ask(QByteArrayView question)
{
    send(question.toByteArray() + " LIMIT 1");
    const std::unique_ptr<MYSQL_RES, void (*)(MYSQL_RES *)> result(mysql_store_result(m_link.get()),
                                                                   mysql_free_result);
    const MYSQL_ROW row = result ? mysql_fetch_row(result.get()) : nullptr;
    if (!row)
        throw lastError();
    return row[0];
}

void MySqlSession::limitSelects(const Statement &statement, const ResultSink &sink)
{
    const qint64 rows = sink.limits().rows;
    const bool namesLimit = statement.text.contains("sql_select_limit"_L1, Qt::CaseInsensitive);
    m_mayOwnSelectLimit |= namesLimit;
    const qint64 limit = statement.plainRead && rows > 0 && !namesLimit ? rows + 1 : 0;
    if (limit == m_selectLimit)
        return;
    // A SET would wipe what such a statement asks for. Its few rows may keep the limit of before;
    // without one, the surplus is read and dropped.
    const Diagnostics diagnostics = diagnosticsReadBy(dialect(), statement.text);
    if (diagnostics == (m_selectLimit == 0 ? Diagnostics::Selected : Diagnostics::Listed))
        return;
    if (m_selectLimit == 0 && m_mayOwnSelectLimit) {
        m_ownSelectLimit = ask("SELECT @@sql_select_limit");
        if (m_ownSelectLimit.toULongLong() <= quint64(limit))
            return;
    }
    send("SET sql_select_limit = " + (limit ? QByteArray::number(limit) : m_ownSelectLimit));
    m_selectLimit = limit;
}

// How the cells of one column are written, decided once for a result.
enum class CellForm { Int, Bits, Double, Plain };

static ValueKind kindOf(const MYSQL_FIELD &field)
{
    switch (field.type) {
    case MYSQL_TYPE_NULL:
        return ValueKind::Null;
    case MYSQL_TYPE_TINY:
    case MYSQL_TYPE_SHORT:
    case MYSQL_TYPE_INT24:
    case MYSQL_TYPE_LONG:
    case MYSQL_TYPE_LONGLONG:
    case MYSQL_TYPE_YEAR:
    case MYSQL_TYPE_BIT:
        return ValueKind::Int;
    case MYSQL_TYPE_FLOAT:
    case MYSQL_TYPE_DOUBLE:
        return ValueKind::Double;
    case MYSQL_TYPE_DECIMAL:
    case MYSQL_TYPE_NEWDECIMAL:
        return ValueKind::Decimal;
    case MYSQL_TYPE_DATE:
    case MYSQL_TYPE_NEWDATE:
        return ValueKind::Date;
    case MYSQL_TYPE_TIME:
    case MYSQL_TYPE_TIME2:
        return ValueKind::Time;
    case MYSQL_TYPE_DATETIME:
    case MYSQL_TYPE_DATETIME2:
    case MYSQL_TYPE_TIMESTAMP:
    case MYSQL_TYPE_TIMESTAMP2:
        return ValueKind::DateTime;
    case MYSQL_TYPE_JSON: // in the character set of bytes, although it is text
        return ValueKind::Text;
    default:
        return field.charsetnr == binaryCharacterSet ? ValueKind::Bytes : ValueKind::Text;
    }
}

static CellForm formOf(const MYSQL_FIELD &field)
{
    if (field.type == MYSQL_TYPE_BIT)
        return CellForm::Bits;
    switch (kindOf(field)) {
    case ValueKind::Int:
        return CellForm::Int;
    case ValueKind::Double:
        return CellForm::Double;
    default:
        return CellForm::Plain;
    }
}

static QString textTypeName(const MYSQL_FIELD &field)
{
    const bool isBinary = field.charsetnr == binaryCharacterSet;
    if (field.flags & ENUM_FLAG)
        return u"enum"_s;
    if (field.flags & SET_FLAG)
        return u"set"_s;
    switch (field.type) {
    case MYSQL_TYPE_STRING:
        return isBinary ? u"binary"_s : u"char"_s;
    case MYSQL_TYPE_TINY_BLOB:
    case MYSQL_TYPE_BLOB:
    case MYSQL_TYPE_MEDIUM_BLOB:
    case MYSQL_TYPE_LONG_BLOB: {
        // The length tells the four sizes apart; for texts it counts four bytes a character.
        const ulong length = isBinary ? field.length : field.length / 4;
        const QString size = length <= 0xff ? u"tiny"_s
            : length <= 0xffff              ? QString()
            : length <= 0xffffff            ? u"medium"_s
                                            : u"long"_s;
        return size + (isBinary ? u"blob"_s : u"text"_s);
    }
    default:
        return isBinary ? u"varbinary"_s : u"varchar"_s;
    }
}

static QString typeNameOf(const MYSQL_FIELD &field)
{
    // MariaDB names the types that the protocol has no number for: uuid, inet6, json, point.
    for (const auto attribute :
         {MARIADB_FIELD_ATTR_FORMAT_NAME, MARIADB_FIELD_ATTR_DATA_TYPE_NAME}) {
        MARIADB_CONST_STRING name{};
        if (mariadb_field_attr(&name, &field, attribute) == 0 && name.length > 0)
            return QString::fromUtf8(name.str, qsizetype(name.length));
    }
    static const QHash<int, QString> names{
        {MYSQL_TYPE_TINY, u"tinyint"_s},
        {MYSQL_TYPE_SHORT, u"smallint"_s},
        {MYSQL_TYPE_INT24, u"mediumint"_s},
        {MYSQL_TYPE_LONG, u"int"_s},
        {MYSQL_TYPE_LONGLONG, u"bigint"_s},
        {MYSQL_TYPE_YEAR, u"year"_s},
        {MYSQL_TYPE_BIT, u"bit"_s},
        {MYSQL_TYPE_FLOAT, u"float"_s},
        {MYSQL_TYPE_DOUBLE, u"double"_s},
        {MYSQL_TYPE_DECIMAL, u"decimal"_s},
        {MYSQL_TYPE_NEWDECIMAL, u"decimal"_s},
        {MYSQL_TYPE_DATE, u"date"_s},
        {MYSQL_TYPE_NEWDATE, u"date"_s},
        {MYSQL_TYPE_TIME, u"time"_s},
        {MYSQL_TYPE_DATETIME, u"datetime"_s},
        {MYSQL_TYPE_TIMESTAMP, u"timestamp"_s},
        {MYSQL_TYPE_JSON, u"json"_s},
        {MYSQL_TYPE_GEOMETRY, u"geometry"_s},
        {MYSQL_TYPE_NULL, QString()},
    };
    const auto known = names.constFind(field.type);
    if (known == names.cend())
        return textTypeName(field);
    const bool showsSign = (field.flags & UNSIGNED_FLAG) && field.type != MYSQL_TYPE_YEAR
        && field.type != MYSQL_TYPE_BIT && kindOf(field) != ValueKind::DateTime;
    return showsSign ? *known + u" unsigned"_s : *known;
}

static QList<ResultColumn> columnsOf(const Dialect &dialect, QStringView sql, MYSQL_RES *result)
{
    const TableReadings readings(dialect, sql);
    QList<ResultColumn> columns;
    const std::span fields(mysql_fetch_fields(result), mysql_num_fields(result));
    for (const MYSQL_FIELD &field : fields) {
        ResultColumn column{.name = QString::fromUtf8(field.name, field.name_length),
                            .typeName = typeNameOf(field),
                            .kind = kindOf(field)};
        const QString table = QString::fromUtf8(field.org_table);
        if (field.db_length > 0 && field.org_name_length > 0
            && readings.isReadOnceAs(table, QString::fromUtf8(field.table))) {
            column.origin.database = QString::fromUtf8(field.db);
            column.origin.table = table;
            column.origin.column = QString::fromUtf8(field.org_name);
        }
        columns.append(column);
    }
    return columns;
}

// ZEROFILL, and the YEAR 0000.
static bool hasLeadingZeros(std::string_view digits)
{
    return digits.size() > 1 && digits[0] == '0' && digits[1] != '.';
}

static void addWholeNumber(ResultTableBuilder &rows, int column, std::string_view digits)
{
    qint64 number = 0;
    const char *const end = digits.data() + digits.size();
    const auto [rest, error] = std::from_chars(digits.data(), end, number);
    const bool fits = error == std::errc() && rest == end; // else it is unsigned and beyond
    if (fits && !hasLeadingZeros(digits)) [[likely]]
        rows.addInt(column, number);
    else
        rows.addBytes(column, ValueKind::Decimal, digits);
}

static void addBits(ResultTableBuilder &rows, int column, std::string_view bytes)
{
    quint64 number = 0;
    for (const char byte : bytes)
        number = number << 8 | uchar(byte);
    if (number <= quint64(std::numeric_limits<qint64>::max()))
        rows.addInt(column, qint64(number));
    else
        rows.addBytes(column, ValueKind::Decimal, std::to_string(number));
}

static void addDouble(ResultTableBuilder &rows, int column, std::string_view digits)
{
    if (hasLeadingZeros(digits)) {
        rows.addBytes(column, ValueKind::Decimal, digits);
        return;
    }
    rows.addDouble(column, doubleOf(digits));
}

void MySqlSession::readRows(MYSQL_RES *result, ResultTableBuilder &rows, ResultSink &sink)
{
    struct Column
    {
        CellForm form;
        ValueKind kind;
    };
    std::vector<Column> columns;
    const std::span fields(mysql_fetch_fields(result), mysql_num_fields(result));
    for (const MYSQL_FIELD &field : fields) {
        // DOUBLE(9, 2) shows its two decimals, whatever they are.
        const bool hasFixedDecimals
            = kindOf(field) == ValueKind::Double && field.decimals < anyDecimals;
        columns.push_back(hasFixedDecimals ? Column{CellForm::Plain, ValueKind::Decimal}
                                           : Column{formOf(field), kindOf(field)});
    }

    while (const MYSQL_ROW cells = mysql_fetch_row(result)) {
        if (!sink.wantsRow())
            continue;
        const unsigned long *const lengths = mysql_fetch_lengths(result);
        for (int i = 0; i < int(columns.size()); ++i) {
            if (!cells[i]) {
                rows.addNull(i);
                continue;
            }
            const std::string_view cell(cells[i], lengths[i]);
            switch (columns[i].form) {
            case CellForm::Int:
                addWholeNumber(rows, i, cell);
                break;
            case CellForm::Bits:
                addBits(rows, i, cell);
                break;
            case CellForm::Double:
                addDouble(rows, i, cell);
                break;
            case CellForm::Plain:
                rows.addBytes(i, columns[i].kind, cell);
                break;
            }
        }
        rows.endRow();
    }
    // The end of the rows and an error among them look alike.
    if (mysql_errno(m_link.get()) != 0)
        throw lastError();
}

void MySqlSession::readResults(const Statement &statement, ResultSink &sink)
{
    // Whatever ends the reading: results left behind would be taken for those of the next
    // statement.
    struct Rest
    {
        st_mysql *link;
        ~Rest()
        {
            while (mysql_next_result(link) == 0)
                mysql_free_result(mysql_use_result(link));
        }
    };
    const Rest rest{m_link.get()};

    int next = 0;
    do {
        const std::unique_ptr<MYSQL_RES, void (*)(MYSQL_RES *)> result(
            mysql_use_result(m_link.get()), mysql_free_result);
        if (result) {
            ResultTableBuilder &rows
                = sink.beginTable(columnsOf(dialect(), statement.text, result.get()));
            readRows(result.get(), rows, sink);
            sink.endTable();
        } else if (mysql_field_count(m_link.get()) != 0) {
            throw lastError();
        } else {
            sink.addCount(qint64(mysql_affected_rows(m_link.get())));
        }
        next = mysql_next_result(m_link.get());
    } while (next == 0);
    if (next > 0)
        throw lastError();
}

extern "C" Q_DECL_EXPORT EngineSession *makeSession(const EngineRow &)
{
    return new MySqlSession;
}
