/*
 * Runs statements and imports in one Oracle session. A statement passes from runStatement through
 * runInterruptible and runText to readAnswer, which sends requests with ask and fetches until the
 * rows end. Cursors that are done with gather in m_readCursors and are closed in front of the next
 * request. After statements that may have begun or ended a transaction, a question to the server
 * renews m_transaction. The transport is replaced under a mutex, which stop and sever take as
 * well.
 */
#include "engines/oracle/oracle_session.h"

#include "engines/dialled_socket.h"
#include "engines/engine_type.h"
#include "engines/oracle/auth_flow.h"
#include "engines/oracle/oracle_answer.h"
#include "engines/oracle/oracle_error.h"
#include "engines/oracle/oracle_requests.h"
#include "engines/oracle/oracle_rows.h"
#include "engines/oracle/oracle_transport.h"
#include "sql/code_reader.h"
#include "sql/connect_descriptor.h"
#include "sql/literals.h"
#include "sql/sqlplus.h"
#include "sql/statement.h"

#include <csignal>

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{.engine = EngineId::Oracle};

// The server's "no data found", which ends a fetch in the ordinary way.
static constexpr int noMoreRows = 1403;
static constexpr int interruptedCall = 1013;

// The session is gone, although its socket may still be open.
static constexpr int goneSession[] = {28, 1012, 2396, 2399, 3113, 3114, 3135};

// Each fetch costs a journey to the server, each row memory there.
static constexpr quint32 secondRows = 500;
static constexpr quint32 mostRows = 10'000;
// Fetches aim at about this many bytes each, whatever the size of the rows.
static constexpr qint64 fetchBytes = 1 << 20;

OracleSession::OracleSession() = default;

// Virtual calls in a destructor do not reach derived classes; the qualified name says so openly.
OracleSession::~OracleSession()
{
    OracleSession::closeLink();
}

// Where the session goes: what a descriptor tells counts before the fields of the profile.
static ConnectDescriptor targetOf(const ServerLogin &login, const QString &database)
{
    // Whatever is not a descriptor counts as the name of a service.
    const auto descriptor = ConnectDescriptor::fromText(database);
    ConnectDescriptor target
        = descriptor.value_or(ConnectDescriptor{.service = database.trimmed()});
    if (!descriptor && target.service.isEmpty())
        target.service = u"orcl"_s;
    // Only a descriptor can get here with both empty, since a plain name has been given its
    // default above.
    if (target.service.isEmpty() && target.sid.isEmpty()) {
        throw oracleError(EngineError::ConnectFailed, OracleCode::BadDescriptor,
                          u"The connect descriptor names neither SERVICE_NAME nor SID"_s);
    }
    if (target.host.isEmpty())
        target.host = login.host;
    if (target.port.isEmpty() && login.port != 0)
        target.port = QString::number(login.port);
    // Text that is no number becomes 0 and is refused too, so the later conversion to 16 bits
    // loses nothing.
    if (const int port = target.portOrUsual().toInt(); port < 1 || port > 65535) {
        throw oracleError(
            EngineError::ConnectFailed, OracleCode::BadDescriptor,
            u"The port must be between 1 and 65535, got %1"_s.arg(target.portOrUsual()));
    }
    // Either the descriptor or the profile can turn TLS on, and neither can turn it off for the
    // other.
    target.usesTls |= login.security != LinkSecurity::Plain;
    return target;
}

std::unique_ptr<OracleTransport> OracleSession::dial(const DialAddress &address)
{
    // Serves both the dialling and the transport made from it, so that a cancelled login ends in
    // either phase. An interruption leaves as an exception, while any other result than Ready
    // returns false.
    const auto wait = [this](int socket, short events, const QDeadlineTimer &end) {
        const ConnectWait result = waitWhileConnecting(socket, events, end);
        if (result == ConnectWait::Interrupted)
            throw EngineError(EngineError::Cancelled);
        return result == ConnectWait::Ready;
    };
    return std::make_unique<OracleTransport>(dialOracle(address, wait), wait);
}

// TLS writes to its socket without a way to ask for no signal.
static void blockBrokenPipes()
{
    // By default SIGPIPE ends the whole process. The mask holds for the calling thread, and a
    // write to a closed socket then fails with an error instead.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void OracleSession::open(const ServerLogin &login, const QString &database)
{
    blockBrokenPipes();
    const ConnectDescriptor target = targetOf(login, database);
    // A route replaces only the address that is dialled; TLS and the service request below still
    // get the host and the text of the target.
    const DialAddress address = login.route
        ? login.route()
        : DialAddress{target.host, quint16(target.portOrUsual().toUInt())};
    std::unique_ptr<OracleTransport> transport = dial(address);
    OracleAgreement agreement;
    try {
        // The order is fixed: encryption first, then the service, then the login, which thus
        // travels encrypted where TLS is used.
        if (target.usesTls)
            transport->startTls(login, target.host);
        transport->openService(target.text().toUtf8());
        agreement = AuthFlow(*transport).run(login.username, login.password);
        transport->endLogin();
    } catch (EngineError &error) {
        if (error.kind == EngineError::LinkLost) {
            error.kind = EngineError::ConnectFailed; // nothing was there yet
            error.mayHaveRun = false;
        }
        throw;
    }
    // Members change only after the login has succeeded, so a failed attempt leaves the previous
    // link and its state as they were.
    m_login = login;
    m_database = database.trimmed().isEmpty() ? target.service : database;
    m_agreement = std::make_unique<OracleAgreement>(std::move(agreement));
    takeLink(std::move(transport));
}

// Puts a new link, or none, in place of the old one. The old transport ends up in the parameter
// and is destroyed after the lock is released, so closing it does not hold up stop or sever.
void OracleSession::takeLink(std::unique_ptr<OracleTransport> transport)
{
    {
        const std::lock_guard lock(m_linkMutex);
        m_transport.swap(transport);
    }
    // Cursors and transaction belonged to the old link and mean nothing to the new one.
    m_readCursors.clear();
    m_transaction = TransactionState::None;
}

void OracleSession::closeLink()
{
    takeLink({});
}

void OracleSession::useDatabase(const QString &name)
{
    connectTo(ServerLogin(m_login), name); // a copy: the new link replaces what it reads
}

bool OracleSession::isLinkAlive()
{
    // Needs an open link, unlike stop and sever, which check for one.
    return m_transport->isAlive();
}

SessionState OracleSession::readState() const
{
    return {.database = m_database,
            .transaction = m_transaction,
            .serverVersion = m_agreement ? m_agreement->serverVersion : QString()};
}

void OracleSession::stop()
{
    // The lock keeps the transport from being replaced and destroyed while another thread
    // interrupts it.
    const std::lock_guard lock(m_linkMutex);
    if (m_transport)
        m_transport->interrupt();
}

void OracleSession::sever()
{
    const std::lock_guard lock(m_linkMutex);
    if (m_transport)
        m_transport->sever();
}

// Cursors that are done with are closed in front of the request.
template <typename Write> TtcAnswer OracleSession::ask(Write write, OracleAnswerReader &reader)
{
    // Closing and request share one buffer and one answer. The closing stands first and therefore
    // draws its call number first; the exchange empties the list, so that no cursor is closed
    // twice.
    TtcWriteBuffer out;
    if (!m_readCursors.isEmpty())
        writeCloseCursors(out, m_agreement->nextCall(), std::exchange(m_readCursors, {}));
    write(out, m_agreement->nextCall());
    m_transport->send(out.takeBytes(), m_agreement->dataFlags);
    TtcReadBuffer in(*m_transport);
    return reader.read(in);
}

static EngineError cancelled()
{
    return EngineError(EngineError::Cancelled, u"The statement was cancelled."_s);
}

// `begin` writes the first request, and whatever comes after it is read as well.
template <typename Write>
void OracleSession::readAnswer(const Text &text, ResultSink &sink, OracleAnswerReader &reader,
                               quint32 &cursor, Write begin)
{
    const auto askAgain = [&](auto write) {
        if (m_transport->isInterrupted()) // the server does nothing at the moment
            throw cancelled();
        TtcAnswer answer = ask(write, reader);
        // Later requests carry no text, so a position in their answers would point nowhere in the
        // statement.
        answer.errorPosition = -1;
        return answer;
    };
    try {
        TtcAnswer answer = ask(begin, reader);
        // Handed to the caller at once, so that the cursor is closed even if something below
        // throws.
        cursor = answer.cursor;
        const bool hasMore = reader.hasTable() && cursor != 0;
        // Columns that need defining are defined before any fetch. An answer with an error number,
        // the end of the rows included, needs no further request.
        if (const QList<TtcColumn> forms = reader.takeForms();
            hasMore && !forms.isEmpty() && answer.errorCode == 0) {
            answer = askAgain([&](TtcWriteBuffer &out, const TtcCall &call) {
                writeDefine(out, call, cursor, forms);
            });
        }
        // Only a plain read may end early once the sink drops rows; other statements are fetched
        // to their end.
        const bool stopsAtLimit = text.isPlainRead && sink.limits().keepRows;
        quint32 rows = secondRows;
        while (hasMore && answer.errorCode == 0 && !(stopsAtLimit && reader.droppedRows())) {
            const qint64 before = reader.rowCount();
            answer = askAgain([&](TtcWriteBuffer &out, const TtcCall &call) {
                writeFetch(out, call, cursor, rows);
            });
            // Without this check such an answer would keep the loop asking forever.
            if (answer.errorCode == 0 && reader.rowCount() == before)
                throw brokenAnswer(u"The server sent neither more rows nor their end"_s);
            // The average size of the rows so far, at least 1, so that neither division meets a
            // zero. Rows of 4,096 bytes give fetches of 256, rows of 100 bytes reach the limit of
            // 10,000, and rows above 1 MiB come one by one.
            const qint64 rowSize
                = std::max(qint64(1), reader.rowBytes() / std::max(qint64(1), reader.rowCount()));
            rows = quint32(std::clamp(fetchBytes / rowSize, qint64(1), qint64(mostRows)));
        }
        // For a table this number is the end; from a block without one it is a real error, such as
        // a SELECT INTO that found nothing.
        const bool isEnd = reader.hasTable() && answer.errorCode == noMoreRows;
        if (answer.errorCode != 0 && !isEnd)
            throw errorOf(text, answer);
        if (reader.hasTable())
            sink.endTable();
        else if (!reader.hasReturned())
            sink.addCount(text.countsRows ? answer.rowCount : -1);
    } catch (...) {
        // A table that was begun but not finished must not stay among the results.
        if (reader.hasTable())
            sink.dropTable();
        throw;
    }
}

static TtcStatement kindOf(const QString &sql)
{
    CodeReader<char16_t> code(dialect, unitsOf(sql));
    // Skips opening brackets, so that "(SELECT 1 FROM dual) UNION ..." is still taken for a query.
    while (code.next() && code.isMark('(')) { }
    const std::string_view verb = code.keyword();
    if (verb == "SELECT" || verb == "WITH")
        return TtcStatement::Query;
    const bool isBlock = verb == "BEGIN" || verb == "DECLARE" || verb == "CALL";
    return isBlock ? TtcStatement::Block : TtcStatement::Other;
}

// Sends one text and reads all its results: first those of the statement itself, then each cursor
// that it returned, with a reader of its own.
void OracleSession::runText(const Text &text, ResultSink &sink, bool canBeInterrupted)
{
    OracleAnswerReader reader(m_agreement->fieldVersion, m_transport->marksEnds(), sink);
    std::vector<TtcTable> returned;
    quint32 cursor = 0;
    // All at once: rows that a block returns belong to the block's own cursor.
    const auto close = qScopeGuard([&] {
        // Runs on failure as well. It refers to the reader, the list and the cursor, which must
        // therefore be declared before it.
        m_readCursors += reader.takeUnread();
        for (const TtcTable &table : returned)
            m_readCursors.append(table.cursor);
        if (cursor != 0)
            m_readCursors.append(cursor);
    });
    m_transport->beginCall(canBeInterrupted);
    const QByteArray sql = text.sql.toUtf8();
    const TtcStatement kind = kindOf(text.sql);
    readAnswer(text, sink, reader, cursor, [&](TtcWriteBuffer &out, const TtcCall &call) {
        writeExecute(out, call, sql, kind);
    });
    returned = reader.takeReturned();
    for (const TtcTable &table : returned) {
        OracleAnswerReader rows(m_agreement->fieldVersion, m_transport->marksEnds(), sink, table);
        // readAnswer overwrites the cursor it is given, so it gets a copy; the guard above closes
        // the one in the table.
        quint32 same = table.cursor;
        readAnswer(text, sink, rows, same, [&](TtcWriteBuffer &out, const TtcCall &call) {
            writeFirstFetch(out, call, table.cursor);
        });
        m_readCursors += rows.takeUnread();
    }
}

EngineError OracleSession::errorOf(const Text &text, const TtcAnswer &answer) const
{
    const bool isGone = std::find(std::begin(goneSession), std::end(goneSession), answer.errorCode)
        != std::end(goneSession);
    EngineError error
        = serverError(isGone                                    ? EngineError::LinkLost
                          : answer.errorCode == interruptedCall ? EngineError::Cancelled
                                                                : EngineError::Server,
                      answer);
    // Decodes the bytes in front of the error and counts the UTF-16 units. In "SELECT 'é', x" the
    // x stands behind 13 bytes but at position 12, since é takes two bytes.
    if (answer.errorPosition > 0) { // 0 comes with errors that have no place, too
        // The server counts the bytes that it was sent.
        error.position = QString::fromUtf8(text.sql.toUtf8().left(answer.errorPosition)).size();
    }
    return error;
}

// These verbs report a count of rows, and they can begin a transaction but not end one.
static bool isPlainChange(const StatementInfo &info)
{
    static const QStringList verbs{u"INSERT"_s, u"UPDATE"_s, u"DELETE"_s, u"MERGE"_s};
    return verbs.contains(info.verb);
}

static bool isRead(const StatementInfo &info)
{
    return info.role == StatementRole::PlainRead || info.role == StatementRole::OtherRead;
}

static bool setsTransaction(const QString &sql)
{
    CodeReader<char16_t> code(dialect, unitsOf(sql));
    return code.next() && code.keyword() == "SET" && code.next() && code.keyword() == "TRANSACTION";
}

// A request to stop that came too late would end the next call of the server: a question of ours
// takes it.
void OracleSession::runInterruptible(const Text &text, ResultSink &sink)
{
    std::exception_ptr failure;
    bool wasInterrupted = false;
    try {
        runText(text, sink, true);
    } catch (const EngineError &error) {
        // With the link gone there is nobody left to ask, so the error leaves at once.
        if (error.kind == EngineError::LinkLost)
            throw;
        // This error shows that the server has taken the request to stop, so no question is needed
        // to absorb it.
        wasInterrupted = error.number == interruptedCall;
        failure = std::current_exception();
    }
    if (m_transport->hasOpenInterruption() && !wasInterrupted)
        askInPassing(u"SELECT 1 FROM dual"_s);
    // The user's own error goes on only now, after the question has cleared the way for the next
    // call.
    if (failure)
        std::rethrow_exception(failure);
}

void OracleSession::runStatement(const Statement &statement, ResultSink &sink)
{
    const QString sql
        = statement.bytes.isNull() ? statement.text.toString() : QString::fromUtf8(statement.bytes);
    const StatementInfo info = statementInfo(dialect, sql);
    const Text text{.sql = withoutExecute(sql),
                    .isPlainRead = statement.plainRead,
                    .countsRows = isPlainChange(info)};
    // Without a transaction, whatever may write could begin one. In an open one, plain changes and
    // reads leave it open, so an INSERT costs no question while a COMMIT or a block does.
    const bool mayChange = m_transaction == TransactionState::None
        ? mayWrite(info) || info.verb == "EXPLAIN"_L1 // the plan goes into a table
        : !isPlainChange(info) && !isRead(info);
    try {
        runInterruptible(text, sink);
    } catch (EngineError &error) {
        // The position counts in the text that was sent, which differs from the user's once
        // withoutExecute has changed it.
        if (text.sql != sql)
            error.position = -1;
        // A failed statement can still have moved the transaction: Oracle commits before it runs
        // DDL, even if that then fails.
        if (error.kind != EngineError::LinkLost && mayChange)
            m_transaction = askForTransaction();
        throw;
    }
    if (info.verb == "SET"_L1 && setsTransaction(sql))
        m_transaction = TransactionState::Open; // it has no id before it writes
    else if (mayChange)
        m_transaction = askForTransaction();
}

// A text means another date to each column type, and nobody else knows the types.
QStringList OracleSession::typesOf(const InsertTarget &target)
{
    const auto rows = askInPassing(
        u"SELECT column_name, data_type FROM all_tab_cols "
        "WHERE owner = %1 AND table_name = %2"_s.arg(textLiteral(dialect, target.schema),
                                                     textLiteral(dialect, target.table)));
    QHash<QString, QString> types;
    // A refused question gives no table, and the types then stay empty.
    for (qint64 row = 0; rows && row < rows->rowCount(); ++row)
        types.insert(rows->cell(row, 0).toText(), rows->cell(row, 1).toText());
    QStringList ordered;
    // Puts the types in the order of the target's columns, because RowStatements looks them up by
    // index. An unknown column gets an empty type.
    for (const QString &column : target.columns)
        ordered.append(types.value(column));
    return ordered;
}

qint64 OracleSession::writeRows(const InsertTarget &target, const ResultTable &rows)
{
    const QStringList types = typesOf(target);
    const auto run = [this](const QString &sql) {
        ResultSink sink;
        runInterruptible({.sql = sql}, sink);
    };
    // On failure only the import is undone, and earlier work in the same transaction stays.
    run(u"SAVEPOINT korvel_import"_s);
    qint64 count = 0;
    qint64 first = 0;
    OracleRowBlock block;
    try {
        for (; first < rows.rowCount(); first += block.rows) {
            block = oracleRowBlock(target, types, rows, first);
            run(block.sql);
            const auto written = askInPassing(QString::fromLatin1(writtenRowsQuestion));
            // Asked after each block, because the next one overwrites the number. Where duplicates
            // are ignored, 300 rows with 20 duplicates count as 280. Without an answer the block's
            // rows are all counted.
            count += written && written->rowCount() > 0 ? written->cell(0, 0).toText().toLongLong()
                                                        : block.rows;
        }
    } catch (EngineError &error) {
        if (error.kind == EngineError::LinkLost)
            throw;
        // Errors from building the block already know their row. For those of the server the row
        // within the block is added to the block's start: row 4 of a block from 300 is 304. If no
        // row is found, the first of the block is named.
        if (error.row < 0 && error.kind == EngineError::Server)
            error.row = first + std::max(qint64(0), block.refusedRow(error.message));
        error.message = OracleRowBlock::withoutLine(error.message);
        askInPassing(u"ROLLBACK TO SAVEPOINT korvel_import"_s);
        m_transaction = askForTransaction();
        throw;
    }
    m_transaction = TransactionState::Open;
    return count;
}

// Where the question is refused, the user is better offered a commit than none.
TransactionState OracleSession::askForTransaction()
{
    const auto id = askInPassing(u"SELECT DBMS_TRANSACTION.LOCAL_TRANSACTION_ID FROM dual"_s);
    // Only one row with a null id proves that there is no transaction.
    const bool isNone = id && id->rowCount() == 1 && id->cell(0, 0).isNull();
    return isNone ? TransactionState::None : TransactionState::Open;
}

// A question of our own behind the user's statement, which nobody can interrupt. None when the
// server refuses it.
std::shared_ptr<const ResultTable> OracleSession::askInPassing(const QString &question)
{
    ResultSink sink;
    try {
        // Runs without interruption, and its sink is separate, so the user's results stay
        // untouched.
        runText({.sql = question}, sink, false);
    } catch (const EngineError &error) {
        if (error.kind == EngineError::LinkLost)
            throw;
        // Other errors are dropped here, so that a refused question does not replace the outcome
        // of the user's statement.
        return {};
    }
    return sink.results().isEmpty() ? nullptr : sink.results().first().table;
}

// C linkage keeps the name unmangled, so that it can be looked up in a loaded library. The caller
// owns the session.
extern "C" Q_DECL_EXPORT EngineSession *makeSession(const EngineRow &)
{
    return new OracleSession;
}
