/*
 * Runs statements on a SQL Server through DB-Library and turns the answers into result tables. A
 * link is dialled and prepared by open; then runStatement hands each text to runOnce, which sends
 * it, waits, and reads through readResults, readRows and CellReader. What the library reports by
 * callback is gathered in m_said, which each send clears, and throwError makes an exception of it
 * at the end. The callbacks find their session through a Messages object, which has to be on the
 * stack during library calls. While a statement waits, stop and sever can be called from another
 * thread.
 */
#include "engines/sqlserver/sqlserver_session.h"

#include "engines/authority_file.h"
#include "engines/dialled_socket.h"
#include "engines/engine_type.h"
#include "engines/number_text.h"
#include "engines/sqlserver/freetds_config.h"
#include "engines/sqlserver/sqlserver_catalog.h"
#include "engines/sqlserver/sqlserver_cells.h"
#include "sql/code_reader.h"
#include "sql/names.h"
#include "sql/variant_select.h"

#include <sybfront.h>

#include <sybdb.h>

#include <poll.h>
#include <sys/socket.h>

using namespace Qt::StringLiterals;

// Bounds the probe and the library's log-in separately, so connecting can take up to twice as
// long.
static constexpr int connectSeconds = 15;
static constexpr qsizetype longestName = 128; // bytes of a name that the library takes or tells
static constexpr int unknownUse = 40508; // a cloud database that knows no USE

// Of types for which the header has no name.
static constexpr int uniqueType = 36;
static constexpr int variantType = 98;
static constexpr int userDefinedType = 240;
static constexpr int xmlType = 241;

// The handlers belong to the whole process. DB-Library calls them on the thread that called it, and
// each session has a thread of its own.
struct Messages
{
    // Makes the session the one that the handlers of this thread report to. The former one is put
    // back at the end, so such objects may be nested.
    explicit Messages(SqlServerSession &session)
        : m_before(std::exchange(current, &session))
    { }
    ~Messages() { current = m_before; }
    Q_DISABLE_COPY_MOVE(Messages)

    static int ofServer(DBPROCESS *, DBINT number, int, int severity, char *text, char *,
                        char *procedure, int line)
    {
        // Up to severity 10 a message is information and becomes a warning; above it, an error.
        constexpr int highestInformation = 10;
        if (current && severity <= highestInformation)
            tell(number, QString::fromUtf8(text));
        if (!current || severity <= highestInformation)
            return 0;
        if (std::optional<EngineError> &first = current->m_said.error) {
            // The first one tells the reason, and this one that a trigger has ended the batch.
            if (number == 3609 || number == 3616)
                first->number = number;
            // Only the first error's text is kept. A changed number also means that a duplicate
            // whose trigger ended the batch no longer counts as a mere duplicate for an import.
            return 0;
        }
        EngineError error(EngineError::Server, QString::fromUtf8(text));
        error.number = number;
        current->m_said.error = error;
        // Beside a procedure's name the lines count in the procedure.
        current->m_said.line = procedure && *procedure ? 0 : line;
        return 0;
    }

    // What PRINT writes, and what the server remarks on a statement that it carries out.
    static void tell(DBINT number, const QString &text)
    {
        // These two come with a log-in or a USE and tell the user nothing.
        constexpr DBINT newDatabase = 5701;
        constexpr DBINT newLanguage = 5703;
        const bool isKnown = number == newDatabase || number == newLanguage;
        // The sink is set only while runOnce has a statement of the user's under way, so remarks
        // on the session's own queries are dropped.
        if (current->m_sink && !isKnown && !text.trimmed().isEmpty())
            current->m_sink->addWarning(text.trimmed());
    }

    // The answer decides how the library goes on: INT_CANCEL makes the call fail, and INT_TIMEOUT
    // ends the statement but keeps the link.
    static int ofLibrary(DBPROCESS *, int, int number, int systemError, char *text,
                         char *systemText)
    {
        if (!current)
            return INT_CANCEL;
        // A pause that the session has ended: the attention is sent, and the rest read.
        if (number == SYBETIME && current->m_hearsStop) {
            current->m_isCancelled = true;
            return INT_TIMEOUT;
        }
        // Lets dial tell a log-in that timed out from one that was closed.
        current->m_said.isLate |= number == SYBETIME;
        // SYBESMSG merely says that the server has sent a message, which ofServer has already
        // taken. Of the others the first text is kept, as later ones tend to follow from it.
        if (number != SYBESMSG && current->m_said.library.isEmpty()) {
            current->m_said.library = QString::fromUtf8(text);
            if (systemError > 0 && systemText && number != SYBEFCON)
                current->m_said.library += u": "_s + QString::fromUtf8(systemText);
        }
        return INT_CANCEL; // INT_EXIT would end the program
    }

    // Asked once a second while the server pauses inside an answer.
    static int isStopped(void *)
    {
        // No longer true once m_isCancelled is set, so that the reading after a cancel is not
        // interrupted again.
        return current && current->m_hearsStop && !current->m_isCancelled && current->m_isStopped;
    }
    static int endPause(void *) { return INT_CANCEL; }

    // One for each thread, so that sessions on different threads do not get each other's messages.
    static inline thread_local SqlServerSession *current = nullptr;

private:
    SqlServerSession *const m_before;
};

// Sets up what the whole process shares. It has to run before the first dblogin, and call_once
// keeps two sessions opened together from doing it twice.
static void startLibrary()
{
    static std::once_flag once;
    std::call_once(once, [] {
        dbinit();
        dberrhandle(Messages::ofLibrary);
        dbmsghandle(Messages::ofServer);
        dbsetlogintime(connectSeconds);
        // The library wants a pointer to changeable characters, hence the copy.
        QByteArray path = FreeTdsConfig::path();
        dbsetifile(path.data());
    });
}

void SqlServerSession::Close::operator()(tds_dblib_dbprocess *link) const
{
    dbclose(link);
}

SqlServerSession::~SqlServerSession()
{
    // The link is closed here in the body, while the handlers still have a session; as a mere
    // member it would go after this object.
    const Messages messages(*this);
    m_link.reset();
}

// Names the login's own host and port, even where a route leads to a different address.
static EngineError connectError(const ServerLogin &login, const QString &database,
                                const QString &reason)
{
    return EngineError(EngineError::ConnectFailed,
                       u"Failed to connect to MS SQL Server at %1:%2/%3 — %4"_s.arg(
                           login.host, QString::number(login.port), database, reason));
}

// The library's own connect cannot be interrupted, so it only begins where somebody listens.
void SqlServerSession::probe(const DialAddress &address)
{
    // Called while the socket is connecting. An interrupt leaves as an EngineError, which open
    // passes on as it is, while false tells dialSocket that it was not ready in time.
    const auto wait = [this](int socket, short events, const QDeadlineTimer &end) {
        const ConnectWait result = waitWhileConnecting(socket, events, end);
        if (result == ConnectWait::Interrupted)
            throw EngineError(EngineError::Cancelled);
        return result == ConnectWait::Ready;
    };
    try {
        dialSocket(address, std::chrono::seconds(connectSeconds), wait);
    } catch (const DialError &) {
        throw std::runtime_error("TCP probe failed — cannot reach " + address.host.toStdString()
                                 + ":" + std::to_string(address.port)
                                 + " (check network / RDS security group allows this device IP)");
    }
}

// The PEM text of the login's own authorities, or nothing if it names none.
static QByteArray authoritiesOf(const ServerLogin &login)
{
    const bool hasOwn = !login.caCertPath.value_or(QString()).isEmpty()
        || !login.caCertText.value_or(QString()).isEmpty();
    if (!hasOwn)
        return {};
    // Has to live until the file is read, as it stands for the path.
    const AuthorityFile authorities(login);
    QFile file(QFile::decodeName(authorities.path()));
    const QByteArray pem = file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    // An unreadable file and a blank one end alike, instead of going on as if no authority had
    // been given.
    if (pem.trimmed().isEmpty())
        throw std::runtime_error("The CA certificate file is empty or cannot be read.");
    return pem;
}

static bool requiresEncryption(const ServerLogin &login)
{
    return login.security != LinkSecurity::Plain;
}

// Infers the likely reason from what was asked for, since the library gives none.
static std::string unexplainedFailure(const FreeTdsConfig::Server &server)
{
    if (qstrcmp(server.encryption, "require") != 0)
        return "The server closed the connection during the log-in.";
    if (server.authorities.isEmpty())
        return "No encrypted connection came about: the server does not offer one, or closed it.";
    return "No encrypted connection came about: the server does not offer one, or its certificate "
           "is not signed by the given authority"
        + (server.checksName ? " for \"" + server.host.toStdString() + "\"." : std::string("."));
}

// The library would log in without what it does not take, and without a user name by Kerberos.
static void checkNames(const ServerLogin &login, const QString &database)
{
    if (login.username.isEmpty())
        throw std::runtime_error("There is no user name.");
    for (const QString &text : {login.username, login.password, database}) {
        // Counted in bytes of UTF-8: 128 times "a" passes, while 65 times "ä" makes 130 and is
        // refused.
        if (text.toUtf8().size() > longestName) {
            throw std::runtime_error("User name, password and database may have 128 letters at "
                                     "most, of which ä counts as two and 日 as three.");
        }
    }
}

// Checks, probes and only then lets the library dial. The runtime errors thrown here are reasons,
// which open wraps with host and database.
SqlServerSession::Link SqlServerSession::dial(const ServerLogin &login, const QString &database)
{
    checkNames(login, database);
    // Behind a tunnel or proxy the route gives the address to dial; login.host remains the name of
    // the server.
    const DialAddress address = login.route ? login.route() : DialAddress{login.host, login.port};
    FreeTdsConfig::Server server{.host = login.host, .address = address};
    // With "request" the library still encrypts where the server offers it; with "require" it
    // gives up where it does not.
    server.encryption = requiresEncryption(login) ? "require" : "request";
    server.authorities = authoritiesOf(login);
    server.checksName = !login.route; // behind one the library knows only the dialled address
    FreeTdsConfig::check(server);
    probe(address); // others may wait for the section
    // Held until this method returns, so that the settings are there while dbopen reads them.
    const FreeTdsConfig::Section section(server);

    // Frees the login record on each way out, the exceptions included.
    const std::unique_ptr<LOGINREC, void (*)(LOGINREC *)> record(dblogin(), dbloginfree);
    if (!record)
        throw std::bad_alloc();
    const auto set = [&record](int field, const QString &text) {
        dbsetlname(record.get(), text.toUtf8().constData(), field);
    };
    set(DBSETUSER, login.username);
    set(DBSETPWD, login.password);
    set(DBSETAPP, u"KORVEL"_s);
    set(DBSETDBNAME, database);
    dbsetlversion(record.get(), DBVERSION_74);
    // What the handlers report from here on belongs to dbopen, and the tests below rely on that.
    m_said = {};
    Link link(dbopen(record.get(), login.host.toLower().toUtf8().constData()));
    // Looked at first, and even where a link came about: the server's own words say more than the
    // guesses below.
    if (m_said.error)
        throw std::runtime_error(m_said.error->message.toStdString());
    if (!link && m_said.isLate)
        throw std::runtime_error("The server did not answer the log-in in time.");
    if (!link) // the library tells no other reason
        throw std::runtime_error(unexplainedFailure(server));
    keepFromPrograms(dbiordesc(link.get()));
    // A gateway may send the client on to another address, which the library dials past the route.
    if (const auto peer = peerOf(dbiordesc(link.get()));
        login.route && (!peer || peer->port != address.port || peer->host != address.host)) {
        throw std::runtime_error("The server sends its clients on to another address, which "
                                 "cannot be reached through the tunnel or proxy.");
    }
    return link;
}

// Without TEXTSIZE long texts are cut, and without ANSI_NULL_DFLT_ON a new column is NOT NULL
// where nobody says so. A server can be set to open transactions that nobody here would end.
static constexpr char16_t options[]
    = u"SET TEXTSIZE 2147483647; SET ANSI_NULLS ON; SET QUOTED_IDENTIFIER ON; "
      "SET ANSI_PADDING ON; SET ANSI_WARNINGS ON; SET CONCAT_NULL_YIELDS_NULL ON; "
      "SET ARITHABORT ON; SET NUMERIC_ROUNDABORT OFF; SET ANSI_NULL_DFLT_ON ON; "
      "SET IMPLICIT_TRANSACTIONS OFF; "
      "SELECT CAST(SERVERPROPERTY('ProductVersion') AS nvarchar(128))";

// The column counts from 1. The length comes from the library, since the bytes have no zero at
// their end, and NULL gives a null QString.
static QString textOfCell(DBPROCESS *link, int column)
{
    const auto *bytes = reinterpret_cast<const char *>(dbdata(link, column));
    return bytes ? QString::fromUtf8(bytes, dbdatlen(link, column)) : QString();
}

// Takes the link as an argument because m_link is not set until all of this has worked.
void SqlServerSession::prepare(tds_dblib_dbprocess *link)
{
    QString version;
    send(link, options);
    dbsqlok(link);
    // Each result has to be read to its end before the next statement can be sent. Only the SELECT
    // at the end of the options has a row, the version.
    while (dbresults(link) == SUCCEED) {
        while (dbnextrow(link) == REG_ROW)
            version = textOfCell(link, 1);
    }
    // Asking for the state clears m_said, so an error from the options has to be noticed before.
    const auto state = m_said.error ? std::nullopt : askState(link);
    if (!state) {
        throw std::runtime_error(m_said.error ? m_said.error->message.toStdString()
                                     : m_said.library.isEmpty()
                                     ? "The server does not tell whether a transaction is open."
                                     : m_said.library.toStdString());
    }
    m_now.serverVersion = version;
    m_now.number = dbspid(link);
    // Kept from the start, since mayEndEarly decides by it before the first statement has run.
    m_now.transaction = state->first > 0 ? TransactionState::Open : TransactionState::None;
    m_isImplicit = state->second != 0;
    m_owesState = false;
}

void SqlServerSession::open(const ServerLogin &login, const QString &database)
{
    startLibrary();
    const Messages messages(*this);
    // A timeout during the log-in must count as lateness and not as a stop of the user's.
    m_hearsStop = false;
    try {
        Link link = dial(login, database);
        // From now on the library asks isStopped during pauses, which is how a stop gets through
        // once an answer has begun.
        dbsetinterrupt(link.get(), Messages::isStopped, Messages::endPause);
        prepare(link.get());
        {
            // The socket's number is read by sever under the same lock.
            const std::lock_guard lock(m_socketMutex);
            m_socket = dbiordesc(link.get());
        }
        // If dial or prepare throws, the local link closes itself and m_link stays as it was.
        m_link = std::move(link);
        // Kept for useDatabase, which may have to connect anew.
        m_login = login;
        refreshDatabase();
    } catch (const EngineError &) {
        // A cancel keeps its kind instead of turning into a failed connection.
        throw;
    } catch (const std::runtime_error &error) {
        throw connectError(login, database, QString::fromUtf8(error.what()));
    }
}

void SqlServerSession::closeLink()
{
    const Messages messages(*this);
    {
        // The number is withdrawn before the socket is closed. Otherwise sever could shut down a
        // descriptor that the system has meanwhile given to something else.
        const std::lock_guard lock(m_socketMutex);
        m_socket = -1;
    }
    m_link.reset();
}

void SqlServerSession::useDatabase(const QString &name)
{
    try {
        execute(u"USE "_s + quoteIdentifier({EngineId::SqlServer}, name));
    } catch (const EngineError &error) {
        // Where USE is unknown, the database can only be chosen at the log-in, so a new connection
        // is made with the saved login. Other errors, such as a missing database, go to the
        // caller.
        if (error.number != unknownUse)
            throw;
        connectTo(m_login, name);
    }
}

bool SqlServerSession::isLinkAlive()
{
    // An idle server has nothing to say but farewell.
    pollfd socket{.fd = dbiordesc(m_link.get()), .events = POLLIN};
    // Looks without waiting. Anything to read, or an error on the socket, counts as the end, so
    // this must not be asked while an answer is outstanding.
    return !dbdead(m_link.get()) && ::poll(&socket, 1, 0) == 0;
}

void SqlServerSession::stop()
{
    // The flag comes before the wake, so that whoever is woken finds it set.
    m_isStopped = true;
    m_wake.wake();
}

void SqlServerSession::sever()
{
    const std::lock_guard lock(m_socketMutex);
    // Ends the traffic but does not close the socket, which still belongs to the library. A read
    // that hangs in it returns, and the link is then found dead.
    if (m_socket >= 0)
        shutdown(m_socket, SHUT_RDWR);
}

// False when nothing was sent, so that no answer will come.
bool SqlServerSession::send(tds_dblib_dbprocess *link, QStringView sql)
{
    // Forgets the messages of the statement before. Whoever still needs them has to copy them
    // first, as runOnce does.
    m_said = {};
    // Returns without waiting for the server. If it succeeds, dbsqlok has to follow before any
    // results are read, or a cancel.
    return dbcmd(link, sql.toUtf8().constData()) == SUCCEED && dbsqlsend(link) == SUCCEED;
}

// False when the statement was stopped before.
bool SqlServerSession::waitForAnswer()
{
    // Watches the server's socket and the wake descriptor together, so that a stop is noticed at
    // once and not only when the answer comes.
    pollfd ends[2]{{.fd = dbiordesc(m_link.get()), .events = POLLIN},
                   {.fd = m_wake.descriptor(), .events = POLLIN}};
    while (!dbdead(m_link.get())) {
        if (m_isStopped)
            return false;
        // There is no time limit. If only the wake descriptor is ready, the loop goes round and
        // tests the flag.
        if (::poll(ends, 2, -1) > 0 && ends[0].revents != 0)
            return true;
    }
    // A dead link counts as an answer: the caller goes on and finds the loss itself.
    return true;
}

void SqlServerSession::cancel()
{
    m_isCancelled = true;
    // Afterwards the link is free for the next statement.
    dbcancel(m_link.get()); // and reads what was on its way
}

// Whether the transaction can be another one after the statement.
static bool mayEndTransaction(QStringView sql)
{
    // Errs towards yes, which costs one more query, while a wrong no would leave a stale state. A
    // text that opens with any other word, such as BEGIN or a procedure's name, counts as yes
    // without a closer look.
    CodeReader<char16_t> code({EngineId::SqlServer}, unitsOf(sql));
    if (!code.next()
        || !isOneOf(code.keyword(),
                    {"SELECT", "WITH", "INSERT", "UPDATE", "DELETE", "MERGE", "SET", "USE"}))
        return true;
    bool isBehindTransaction = false;
    while (code.next()) {
        const std::string_view word = code.keyword();
        // Tests the word behind TRANSACTION: SET TRANSACTION ISOLATION LEVEL is harmless, but in
        // "SELECT 1; BEGIN TRANSACTION t" the t gives it away.
        if (std::exchange(isBehindTransaction, word == "TRANSACTION") && word != "ISOLATION")
            return true;
        if (isOneOf(word,
                    {"EXEC", "EXECUTE", "TRAN", "COMMIT", "ROLLBACK", "SAVE",
                     "IMPLICIT_TRANSACTIONS", "ANSI_DEFAULTS"}))
            return true;
    }
    // True if TRANSACTION was the very last word, with nothing behind it for the loop to test.
    return isBehindTransaction;
}

// Asks the server for the name and type of each column that the text would give, one row for each
// column.
SqlServerSession::Cast SqlServerSession::describe(QStringView select)
{
    Cast cast;
    send(m_link.get(), u"SELECT name, system_type_name FROM "_s + describedStatement(select));
    if (!waitForAnswer()) {
        // The stop flag stays set, so the wait for the statement itself in runOnce ends at once as
        // well.
        cancel();
        return cast;
    }
    dbsqlok(m_link.get());
    while (dbresults(m_link.get()) == SUCCEED) {
        while (dbnextrow(m_link.get()) == REG_ROW) {
            cast.names.append(textOfCell(m_link.get(), 1));
            cast.areVariants.append(textOfCell(m_link.get(), 2) == "sql_variant"_L1);
        }
    }
    if (m_said.error) { // which may have ended the transaction
        m_owesState = true;
        // Calls the library directly, since cancel would mark the user's statement as cancelled.
        // It is still sent as written and reports its own error.
        dbcancel(m_link.get());
    }
    return cast;
}

// A sql_variant arrives without its type, and the library ends the link at some of them.
SqlServerSession::Cast SqlServerSession::castOf(const Statement &statement, QStringView text)
{
    // The major version from which the server can describe a statement: "10.50.1600.1" gives 10
    // and is not asked, "15.0.2000.5" gives 15 and is.
    constexpr int describes = 11;
    // A cheap test that spares the extra query: SELECT 1 has neither a bracket nor a FROM.
    const bool canHaveVariants
        = text.contains(u'(') || text.contains("FROM"_L1, Qt::CaseInsensitive);
    // What the last statement has left would be gone.
    const bool asksBack = text.contains("@@"_L1);
    // An empty Cast means that the text is sent as it was written.
    if (!statement.plainRead || !canHaveVariants || asksBack
        || m_now.serverVersion.section(u'.', 0, 0).toInt() < describes)
        return {};
    Cast cast = describe(text);
    if (!cast.areVariants.contains(true))
        return {};
    // The names and the variant flags of the first description are kept, since the rewritten text
    // no longer shows them to readResults.
    cast.sql = selectVariantsAsTexts(text, cast.areVariants);
    if (cast.sql.isEmpty())
        return {};
    // The rewritten text is used only if the server confirms as many columns as before and no
    // variant among them.
    const Cast told = describe(cast.sql);
    const bool isSame = told.names.size() == cast.names.size() && !told.areVariants.contains(true);
    return isSame ? cast : Cast();
}

// Whether the server has refused, as a whole, what it may do a moment later: it still counts a
// session that has just left the database, such as our own other one.
static bool isStillInUse(const EngineError &error, QStringView text)
{
    constexpr int drop = 3702;
    constexpr int alter = 5030;
    if (error.number != drop && error.number != alter)
        return false;
    // The text has to begin with DROP DATABASE or ALTER DATABASE.
    CodeReader<char16_t> code({EngineId::SqlServer}, unitsOf(text));
    const bool isOfDatabase = code.next() && isOneOf(code.keyword(), {"DROP", "ALTER"})
        && code.next() && code.keyword() == "DATABASE";
    // "DROP DATABASE a; DROP DATABASE b" is not repeated, since the first may be done and would
    // fail the second time.
    while (code.next()) { // another statement may have been carried out
        if (isOneOf(code.keyword(),
                    {"DROP", "ALTER", "CREATE", "INSERT", "UPDATE", "DELETE", "MERGE", "EXEC",
                     "EXECUTE", "USE"}))
            return false;
    }
    return isOfDatabase;
}

void SqlServerSession::runStatement(const Statement &statement, ResultSink &sink)
{
    // Bytes win over the text where both are given. This string has to outlive the loop, because
    // text is only a view of it.
    const QString ofFile = QString::fromUtf8(statement.bytes);
    const QStringView text = ofFile.isEmpty() ? statement.text : ofFile;
    // The limit is tested after an attempt, so the statement runs at least once.
    const QDeadlineTimer patience(std::chrono::seconds(2));
    for (;;) {
        try {
            return runOnce(statement, text, sink);
        } catch (const EngineError &error) {
            if (patience.hasExpired() || !isStillInUse(error, text))
                throw;
        }
        constexpr int pause = 100; // milliseconds
        // A pause of a tenth of a second that a stop cuts short. The descriptor is not cleared
        // here but at the start of the next runOnce.
        pollfd wake{.fd = m_wake.descriptor(), .events = POLLIN};
        if (::poll(&wake, 1, pause) > 0)
            throw EngineError(EngineError::Cancelled, u"The statement was cancelled."_s);
    }
}

void SqlServerSession::runOnce(const Statement &statement, QStringView text, ResultSink &sink)
{
    const Messages messages(*this);
    // A stop that was meant for an earlier statement must not end this one.
    m_wake.clear();
    m_isStopped = false;
    m_isCancelled = false;
    m_hearsStop = true;
    // Added to what is still owed from statements before, whose state may not have been read yet.
    m_owesState |= m_isImplicit || mayEndTransaction(text);
    // Runs before the sink is set, so that remarks on the describing queries do not reach the
    // user.
    m_cast = castOf(statement, text);
    m_sink = &sink;
    std::exception_ptr failure; // of whoever takes the rows
    const bool isSent = send(m_link.get(), m_cast.sql.isEmpty() ? text : m_cast.sql);
    // A cancel drops what is on its way, and with it the word that a change is done. Where there
    // may be one, the library asks within a second whether to go on waiting.
    if (!isSent || (!waitForAnswer() && statement.plainRead)) {
        cancel();
    } else {
        dbsqlok(m_link.get());
        try {
            readResults(statement, sink);
        } catch (...) {
            // Kept instead of thrown at once: the rest of the answer has to be off the link first.
            failure = std::current_exception();
            dropRest(statement);
        }
    }
    // The queries for state and database below belong to the session, and a late stop must not
    // break them off.
    m_hearsStop = false;
    m_sink = nullptr;

    if (!dbdead(m_link.get())) {
        // Those queries clear m_said through send, so it is copied here and put back for
        // throwError.
        const Said said = m_said;
        // Then no other statement of the script comes to read anything back.
        const bool hasFailed = m_isCancelled || said.error || failure;
        m_owesState |= hasFailed;
        // Within a script the query is put off, and m_owesState remembers the debt. After a
        // failure it cannot wait.
        if (m_owesState && (hasFailed || !statement.isReadBack))
            refreshState();
        refreshDatabase();
        m_said = said;
        // An exception from the sink goes before whatever the server said.
        if (failure)
            std::rethrow_exception(failure);
    }
    throwError(text);
}

static qsizetype startOfLine(QStringView sql, int line)
{
    qsizetype start = 0;
    for (; line > 1 && start >= 0; --line)
        start = sql.indexOf(u'\n', start) + 1;
    while (start < sql.size() && sql[start].isSpace())
        ++start;
    return start;
}

// The order is that of importance: a lost link, a stop, the server's error, the library's text.
// Returns if there was none of them.
void SqlServerSession::throwError(QStringView sql)
{
    if (dbdead(m_link.get())) {
        EngineError error(EngineError::LinkLost,
                          u"Connection lost. The statement may have been carried out."_s);
        error.detail = m_said.error ? m_said.error->message : m_said.library;
        // Nobody can tell whether the server finished before the link broke, so the caller must
        // not simply repeat the statement.
        error.mayHaveRun = true;
        throw error;
    }
    // A cancel without a stop, as at the row limit, is no error.
    if (m_isCancelled && m_isStopped)
        throw EngineError(EngineError::Cancelled, u"The statement was cancelled."_s);
    if (m_said.error) {
        EngineError error = *m_said.error;
        if (m_said.line > 0)
            error.position = startOfLine(sql, m_said.line);
        throw error;
    }
    if (!m_said.library.isEmpty())
        throw EngineError(EngineError::Server, m_said.library);
}

// Gives the depth of open transactions and whether the server opens them by itself, which is bit 2
// of @@OPTIONS. Nothing comes back if no fitting row arrived.
std::optional<std::pair<qint64, qint64>> SqlServerSession::askState(tds_dblib_dbprocess *link)
{
    send(link, u"SELECT @@TRANCOUNT, @@OPTIONS & 2");
    dbsqlok(link);
    std::optional<std::pair<qint64, qint64>> state;
    while (dbresults(link) == SUCCEED) {
        while (dbnextrow(link) == REG_ROW) {
            // SHOWPLAN and its like answer with something else.
            if (dbnumcols(link) != 2 || dbcoltype(link, 1) != SYBINT4
                || dbcoltype(link, 2) != SYBINT4 || !dbdata(link, 1) || !dbdata(link, 2))
                continue;
            DBINT numbers[2];
            // The library's bytes are copied, since they need not be aligned for a DBINT.
            memcpy(&numbers[0], dbdata(link, 1), sizeof(DBINT));
            memcpy(&numbers[1], dbdata(link, 2), sizeof(DBINT));
            state = {numbers[0], numbers[1]};
        }
    }
    return state;
}

void SqlServerSession::refreshState()
{
    // Without an answer the last known state stays.
    if (const auto state = askState(m_link.get())) {
        m_now.transaction = state->first > 0 ? TransactionState::Open : TransactionState::None;
        m_isImplicit = state->second != 0;
    }
    m_owesState = false;
}

void SqlServerSession::refreshDatabase()
{
    const char *const name = dbname(m_link.get());
    // A name of 128 bytes or more may have been cut by the library, so the server is asked for the
    // whole one. A null name gives an empty string.
    if (!name || strlen(name) < size_t(longestName)) {
        m_now.database = QString::fromUtf8(name);
        return;
    }
    send(m_link.get(), u"SELECT DB_NAME()");
    dbsqlok(m_link.get());
    while (dbresults(m_link.get()) == SUCCEED) {
        while (dbnextrow(m_link.get()) == REG_ROW)
            m_now.database = textOfCell(m_link.get(), 1);
    }
}

// Decides the kind once for the column's header and its cells. What is not listed, such as
// uniqueidentifier, xml and sql_variant, counts as text.
static ValueKind kindOf(int type)
{
    switch (type) {
    case SYBBIT:
    case SYBBITN:
        return ValueKind::Bool;
    case SYBINT1:
    case SYBINT2:
    case SYBINT4:
    case SYBINT8:
        return ValueKind::Int;
    case SYBREAL:
    case SYBFLT8:
        return ValueKind::Double;
    case SYBMONEY:
    case SYBMONEY4:
    case SYBNUMERIC:
    case SYBDECIMAL:
        return ValueKind::Decimal;
    case SYBMSDATE:
        return ValueKind::Date;
    case SYBMSTIME:
        return ValueKind::Time;
    case SYBDATETIME:
    case SYBDATETIME4:
    case SYBMSDATETIME2:
    case SYBMSDATETIMEOFFSET:
        return ValueKind::DateTime;
    case SYBBINARY:
    case SYBVARBINARY:
    case SYBIMAGE:
    case userDefinedType:
        return ValueKind::Bytes;
    default:
        return ValueKind::Text;
    }
}

static QString typeNameOf(DBPROCESS *link, int column)
{
    constexpr int rowVersion = 80; // by the type of the user's, since its own is binary(8)
    if (dbcolutype(link, column) == rowVersion)
        return u"timestamp"_s;
    const int type = dbcoltype(link, column);
    // One of a length that it does not have: asked for its name, the library ends the program.
    static constexpr int unsized[] = {SYBINTN, SYBFLTN, SYBMONEYN, SYBDATETIMN, SYBBITN};
    // An empty name means an unknown type.
    if (std::ranges::find(unsized, type) != std::end(unsized))
        return {};
    DBCOL2 info{};
    // The library tells by this size which version of the structure it may fill.
    info.SizeOfStruct = sizeof info;
    // It knows no name for these two.
    if (dbtablecolinfo(link, column, reinterpret_cast<DBCOL *>(&info)) != SUCCEED)
        return info.ServerType == xmlType ? u"xml"_s : QString();
    const QString name = QString::fromLatin1(info.ServerTypeDeclaration).toLower();
    const bool hasDigits
        = type == SYBMSTIME || type == SYBMSDATETIME2 || type == SYBMSDATETIMEOFFSET;
    const DBTYPEINFO *const digits = hasDigits ? dbcoltypeinfo(link, column) : nullptr;
    constexpr int usualDigits = 7;
    // Seven digits are the default and are left out: datetime2 with scale 7 stays "datetime2",
    // with scale 3 it is "datetime2(3)".
    return digits && digits->scale != usualDigits ? u"%1(%2)"_s.arg(name).arg(digits->scale) : name;
}

namespace {
// How the cells of one column are read, decided once for a result.
struct CellReader
{
    CellReader(DBPROCESS *link, int column)
        : type(dbcoltype(link, column))
        , kind(kindOf(type))
        , hasLength(kind == ValueKind::Text || kind == ValueKind::Bytes)
    {
        if (const DBTYPEINFO *const info = dbcoltypeinfo(link, column)) {
            scale = info->scale;
            // As many bytes as 10 to the power of the precision takes.
            magnitudeBytes = int((info->precision * 3.3219280948873626 + 7.999999) / 8);
        }
    }

    void addBytes(ResultTableBuilder &rows, int column, std::string_view bytes) const
    {
        rows.addBytes(column, kind, bytes);
    }

    // Expects data that is not null. The length is 0 unless hasLength is set, so types of a fixed
    // size must not rely on it.
    void read(ResultTableBuilder &rows, int column, const BYTE *data, DBINT length) const;
    void readCalendar(ResultTableBuilder &rows, int column, const BYTE *data) const;

    int type;
    ValueKind kind;
    bool hasLength; // of its own, which costs a call for each cell
    int scale = 0;
    int magnitudeBytes = 0;
};
} // namespace

// Copies the bytes, since a cell's address need not be aligned for the number.
template <typename Number> static Number numberAt(const BYTE *data)
{
    Number number;
    memcpy(&number, data, sizeof number);
    return number;
}

// Brings three layouts of the library, those of datetime, of smalldatetime and of the newer types,
// into one CalendarValue.
void CellReader::readCalendar(ResultTableBuilder &rows, int column, const BYTE *data) const
{
    CalendarValue value{.hasDate = true, .hasTime = true};
    if (type == SYBDATETIME) {
        const auto moment = numberAt<DBDATETIME>(data);
        value.days = moment.dtdays;
        value.ticks = ticksOfDatetime(moment.dttime);
        value.digits = 3;
    } else if (type == SYBDATETIME4) {
        const auto moment = numberAt<DBDATETIME4>(data);
        value.days = moment.days;
        // A tick is 100 nanoseconds, so a minute has 600,000,000: 01:30 is 90 minutes or
        // 54,000,000,000 ticks. That exceeds 32 bits, hence the conversion before multiplying.
        value.ticks = qint64(moment.minutes) * 600'000'000;
    } else {
        const auto moment = numberAt<DBDATETIMEALL>(data);
        // A date has no time and a time no date, though the structure has fields for both.
        value.hasDate = type != SYBMSTIME;
        value.hasTime = type != SYBMSDATE;
        value.hasOffset = type == SYBMSDATETIMEOFFSET;
        value.days = moment.date;
        value.ticks = qint64(moment.time);
        value.offset = moment.offset;
        value.digits = std::min(scale, 7);
    }
    char space[cellSpace];
    addBytes(rows, column, calendarText(value, space));
}

// A number or a time can look like a text of as many letters.
static bool isSurelyText(std::string_view bytes)
{
    // Seven bytes "abcdefg" pass as text, while "abcd" has the size of an int and is shown as
    // bytes.
    static constexpr size_t otherSizes[] = {1, 2, 3, 4, 5, 8, 10, 16};
    return std::ranges::find(otherSizes, bytes.size()) == std::end(otherSizes)
        && QByteArrayView(bytes.data(), qsizetype(bytes.size())).isValidUtf8()
        && std::none_of(bytes.begin(), bytes.end(),
                        [](char letter) { return quint8(letter) < ' ' || letter == 127; });
}

void CellReader::read(ResultTableBuilder &rows, int column, const BYTE *data, DBINT length) const
{
    const std::string_view bytes(reinterpret_cast<const char *>(data), size_t(length));
    char space[cellSpace];
    switch (type) {
    case SYBINT4:
        return rows.addInt(column, numberAt<DBINT>(data));
    case SYBINT8:
        return rows.addInt(column, numberAt<DBBIGINT>(data));
    case SYBINT2:
        return rows.addInt(column, numberAt<DBSMALLINT>(data));
    case SYBINT1:
        // A tinyint has no sign and runs from 0 to 255, just like the byte.
        return rows.addInt(column, *data);
    case SYBBIT:
    case SYBBITN:
        return rows.addBool(column, *data != 0);
    case SYBREAL:
        return rows.addDouble(column, widened(numberAt<DBREAL>(data)));
    case SYBFLT8:
        return rows.addDouble(column, numberAt<DBFLT8>(data));
    case SYBMONEY: {
        const auto money = numberAt<DBMONEY>(data);
        // Two halves of 32 bits make one number of ten-thousandths, with the sign in the upper
        // one: high 1 and low 0 give 4294967296, which is 429496.7296.
        return addBytes(rows, column, moneyText(qint64(money.mnyhigh) << 32 | money.mnylow, space));
    }
    case SYBMONEY4:
        return addBytes(rows, column, moneyText(numberAt<DBINT>(data), space));
    case SYBNUMERIC:
    case SYBDECIMAL: {
        const auto *const number = reinterpret_cast<const DBNUMERIC *>(data);
        // The first byte of the array is the sign and the magnitude follows it.
        const std::span magnitude(number->array + 1, size_t(magnitudeBytes));
        // What decimalText has no room for is handed on as raw bytes, so that the value is not
        // cut.
        if (magnitudeBytes > mostMagnitude || number->scale > mostDigits)
            return rows.addBytes(
                column, ValueKind::Bytes,
                {reinterpret_cast<const char *>(magnitude.data()), magnitude.size()});
        return addBytes(rows, column,
                        decimalText(number->array[0] != 0, magnitude, number->scale, space));
    }
    case SYBMSDATE:
    case SYBMSTIME:
    case SYBDATETIME:
    case SYBDATETIME4:
    case SYBMSDATETIME2:
    case SYBMSDATETIMEOFFSET:
        return readCalendar(rows, column, data);
    case uniqueType:
        // uuidText reads a full identifier, so any other length is kept as bytes.
        if (length != uuidSize)
            return rows.addBytes(column, ValueKind::Bytes, bytes);
        return addBytes(rows, column, uuidText(data, space));
    case variantType: // which nobody could cast
        return rows.addBytes(column, isSurelyText(bytes) ? ValueKind::Text : ValueKind::Bytes,
                             bytes);
    default:
        return addBytes(rows, column, bytes);
    }
}

// In a transaction, a cancel may roll back.
bool SqlServerSession::mayEndEarly(const Statement &statement) const
{
    // Judged by the state before this statement, as m_now is refreshed after it.
    return statement.plainRead && !m_isImplicit && m_now.transaction == TransactionState::None;
}

// What nobody takes any more would be the answer to the next statement.
void SqlServerSession::dropRest(const Statement &statement)
{
    // A plain read outside a transaction can simply be cancelled. Anything else is read to its
    // end, so that changes still to come are carried out.
    if (mayEndEarly(statement))
        return cancel();
    // First the rows left in the current result, then the further results. A stop ends either.
    while (!m_isStopped && dbnextrow(m_link.get()) == REG_ROW) { }
    if (m_isStopped)
        return cancel();
    // Keeps no rows, so a long rest does not fill the memory.
    ResultSink nobody(ResultSink::Limits{.keepRows = false});
    readResults(statement, nobody);
}

// False when the statement was ended before its last row.
bool SqlServerSession::readRows(ResultTableBuilder &rows, const Statement &statement,
                                ResultSink &sink)
{
    DBPROCESS *const link = m_link.get();
    std::vector<CellReader> cells;
    for (int column = 1; column <= dbnumcols(link); ++column)
        cells.emplace_back(link, column);
    // Decided before the loop, because a sink that keeps no rows wants the statement to run to its
    // end.
    const bool endsAtLimit = sink.limits().keepRows && mayEndEarly(statement);
    while (dbnextrow(link) == REG_ROW) {
        if (m_isStopped)
            return false;
        if (!sink.wantsRow()) {
            if (endsAtLimit)
                return false;
            // The row is passed over but still fetched, or the link would stay occupied.
            continue;
        }
        for (int i = 0; i < int(cells.size()); ++i) {
            // The library numbers columns from 1 and the builder from 0. A null pointer stands for
            // NULL.
            if (const BYTE *const data = dbdata(link, i + 1))
                cells[size_t(i)].read(rows, i, data,
                                      cells[size_t(i)].hasLength ? dbdatlen(link, i + 1) : 0);
            else
                rows.addNull(i);
        }
        rows.endRow();
    }
    return !m_isCancelled; // by the end of a pause
}

void SqlServerSession::readResults(const Statement &statement, ResultSink &sink)
{
    DBPROCESS *const link = m_link.get();
    // One turn for each statement's result. FAIL does not end the loop, since a batch may go on
    // after an error.
    for (RETCODE code = dbresults(link); code != NO_MORE_RESULTS; code = dbresults(link)) {
        if (dbdead(link))
            return;
        if (code != SUCCEED && (m_isCancelled || !m_said.library.isEmpty()))
            return cancel(); // the library would never come to an end
        if (code != SUCCEED)
            continue; // a failed statement; others may follow
        if (dbnumcols(link) == 0) {
            // Some statements, such as SET, have no count, and a made-up one must not be shown.
            if (dbiscount(link))
                sink.addCount(dbcount(link));
            continue;
        }
        QList<ResultColumn> columns;
        for (int column = 1; column <= dbnumcols(link); ++column) {
            columns.append({.name = QString::fromUtf8(dbcolname(link, column)),
                            .typeName = typeNameOf(link, column),
                            .kind = kindOf(dbcoltype(link, column))});
            // With an empty Cast this holds for each column, and the names and types of the answer
            // stay.
            if (column > m_cast.names.size())
                continue;
            columns.last().name = m_cast.names[column - 1];
            if (m_cast.areVariants[column - 1])
                columns.last().typeName = u"sql_variant"_s;
        }
        ResultTableBuilder &rows = sink.beginTable(std::move(columns));
        // An error of an earlier statement in the batch must not cost this table, so only one that
        // arises while its rows are read counts.
        const bool hadError = m_said.error.has_value();
        const bool isWhole = readRows(rows, statement, sink);
        const bool failed = !hadError && (m_said.error || !m_said.library.isEmpty());
        // A table that ends at the row limit is kept, though readRows returns false for it too.
        if (dbdead(link) || m_isStopped || failed) // it is not complete
            sink.dropTable();
        else
            sink.endTable();
        if (!isWhole)
            return cancel();
    }
}

// The plain C name lets the function be found by name in a loaded library. The caller owns the
// session it returns.
extern "C" Q_DECL_EXPORT EngineSession *makeSession(const EngineRow &)
{
    return new SqlServerSession;
}
