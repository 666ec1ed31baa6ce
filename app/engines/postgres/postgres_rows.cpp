// The rows of an import: the part of PostgresSession that writes them.
#include "engines/cell_text.h"
#include "engines/engine_type.h"
#include "engines/insert_statement.h"
#include "engines/literal_rows.h"
#include "engines/postgres/postgres_session.h"

#include <libpq-fe.h>

#include <QRegularExpression>

#include <poll.h>

using namespace Qt::StringLiterals;

static constexpr char notSupportedState[] = "0A000"; // row security refuses a COPY
static constexpr size_t copyBytes = 64 << 10;
static constexpr qsizetype partBytes = 16 << 10; // of the rows in one INSERT
static constexpr Dialect dialect{EngineId::Postgres};

// As the server reads a value: with "\x" before the digits of bytes.
static std::string_view serverText(const CellView &cell, std::string &space)
{
    // The backslash goes in after the view is taken, so cellText must have put the digits of bytes
    // into space, with one character before the x. The returned view may point into space.
    const std::string_view text = cellText(cell, space);
    if (cell.kind == ValueKind::Bytes)
        space[0] = '\\';
    return text;
}

// Looks at all letters, since the compiler then takes many at once.
static bool hasCopyMark(std::string_view text)
{
    quint8 has = 0;
    for (const char letter : text)
        has |= quint8((letter == '\\') | (letter == '\n') | (letter == '\r') | (letter == '\t'));
    return has != 0;
}

// Text without marks is added in one go. Otherwise each mark becomes a backslash and a letter, and
// a backslash is doubled: a text that reads \N arrives as \\N and is not taken for a null.
static void appendCopyText(std::string &line, std::string_view text)
{
    if (!hasCopyMark(text)) {
        line += text;
        return;
    }
    for (;;) {
        const size_t mark = text.find_first_of("\\\n\r\t");
        line += text.substr(0, mark);
        if (mark == text.npos)
            return;
        line += '\\';
        switch (text[mark]) {
        case '\n':
            line += 'n';
            break;
        case '\r':
            line += 'r';
            break;
        case '\t':
            line += 't';
            break;
        default:
            line += '\\';
        }
        text.remove_prefix(mark + 1);
    }
}

// Inside an open transaction a savepoint keeps the earlier work when rows are refused, and allows
// a second try with INSERT where the server takes no COPY. Outside one, the error goes straight to
// the caller.
qint64 PostgresSession::writeRows(const InsertTarget &target, const ResultTable &rows)
{
    restoreEncoding();
    const TransactionWords &words = m_row.transaction;
    const bool hasSavepoint
        = words.savepoint && PQtransactionStatus(m_link.get()) == PQTRANS_INTRANS;
    const bool copies = m_copiesRows && modeOf(target) == InsertMode::Append;
    if (hasSavepoint)
        command(words.savepoint);
    try {
        const qint64 count = copies ? copyRows(target, rows) : insertEachRow(target, rows);
        if (hasSavepoint)
            command(words.release);
        return count;
    } catch (const EngineError &error) {
        if (error.kind != EngineError::Server || !hasSavepoint)
            throw;
        command(words.rollbackToSavepoint);
        // Only a COPY that was refused as such is worth a second try, not one with a bad row. In
        // the second round copies is false, so it cannot come past here again.
        if (!copies || error.row >= 0 || error.sqlState != QLatin1String(notSupportedState))
            throw;
    }
    // Stays off until open sets it again. It must be cleared before the call below, which would
    // otherwise send the same COPY.
    m_copiesRows = false;
    return writeRows(target, rows);
}

void PostgresSession::command(const char *sql)
{
    const Result result(PQexec(m_link.get(), sql));
    // The link is checked first: a lost one would otherwise look like a refusal by the server, and
    // writeRows would try to roll back.
    if (PQstatus(m_link.get()) != CONNECTION_OK)
        throw lostLink(QString::fromUtf8(PQerrorMessage(m_link.get())).trimmed());
    if (PQresultStatus(result.get()) != PGRES_COMMAND_OK)
        throw errorOf(result.get());
}

qint64 PostgresSession::copyRows(const InsertTarget &target, const ResultTable &rows)
{
    // The head of an INSERT has what a COPY names, too.
    QString sql = insertStatement(dialect, target, {});
    // Relies on the exact words of insertStatement: INSERT INTO t (a, b) VALUES becomes COPY t (a,
    // b). Only Append comes here, so there is no clause for conflicts to carry over.
    sql.replace(0, int(strlen("INSERT INTO")), u"COPY"_s);
    sql.chop(int(strlen(" VALUES ")));
    const QByteArray statement = sql.toUtf8() + " FROM STDIN";

    std::string lines;
    std::string space;
    qint64 row = 0;
    const int columns = int(target.columns.size());
    // sendData calls this until it gives nothing. Each call goes on at row and stops after the
    // whole row that brings the piece to 64 KiB. The view points into lines and holds only until
    // the next call.
    const auto data = [&]() -> QByteArrayView {
        lines.clear();
        for (; row < rows.rowCount() && lines.size() < copyBytes; ++row) {
            for (int i = 0; i < columns; ++i) {
                if (i > 0)
                    lines += '\t';
                const CellView cell = rows.cell(row, i);
                if (cell.isNull())
                    lines += "\\N";
                else
                    appendCopyText(lines, serverText(cell, space));
            }
            lines += '\n';
        }
        return {lines.data(), qsizetype(lines.size())};
    };
    ResultSink sink;
    runBytes({.text = {}, .bytes = statement, .data = data}, sink);
    return sink.results().isEmpty() ? 0 : sink.results().last().count;
}

// A value that does not fit its column is told by the number of its parameter.
static QString refusedColumn(const PGresult *result, const QStringList &columns)
{
    // A context that names $3 gives the third column. Without a match the number is 0, the index
    // -1, and value() returns an empty name.
    static const QRegularExpression parameter(u"\\$(\\d+)"_s);
    const QString context = QString::fromUtf8(PQresultErrorField(result, PG_DIAG_CONTEXT));
    return columns.value(parameter.match(context).captured(1).toInt() - 1);
}

// A parameter ends there: the rest of the text would be lost without a word.
static void refuseZeroBytes(const InsertTarget &target, const ResultTable &rows)
{
    for (qint64 row = 0; row < rows.rowCount(); ++row) {
        for (int i = 0; i < int(target.columns.size()); ++i) {
            const CellView cell = rows.cell(row, i);
            if (cell.kind != ValueKind::Text || cell.bytes.find('\0') == cell.bytes.npos)
                continue;
            EngineError error(EngineError::Server,
                              u"The text holds a 0 byte, which no text may do here."_s);
            error.row = row;
            error.column = target.columns.at(i);
            throw EngineError(error);
        }
    }
}

// Leaves an unnamed statement on the link, which insertEachRow then runs for each row; preparing
// another one without a name would replace it. Three columns give ($1, $2, $3), and the server
// works out the types itself.
void PostgresSession::prepareInsert(const InsertTarget &target)
{
    QStringList places;
    for (qsizetype i = 1; i <= target.columns.size(); ++i)
        places.append(u"$%1"_s.arg(i));
    const QString values = u"(%1)"_s.arg(places.join(", "_L1));
    InsertTarget plain = target;
    if (!m_row.takesCopyData) // Redshift has no clause for conflicts either
        plain.mode = InsertMode::Append;
    QString statement = insertStatement(dialect, plain, values);
    // Else the numbers of the file are refused where the server always gives its own. A COPY needs
    // no such word.
    constexpr int withIdentities = 100'000;
    const bool isCockroach = QLatin1String(m_row.engineType) == "cockroachdb"_L1;
    if (PQserverVersion(m_link.get()) >= withIdentities && !isCockroach) {
        // The bracket that closes the list of columns is replaced: (a, b) VALUES ($1, $2) becomes
        // (a, b) OVERRIDING SYSTEM VALUE VALUES ($1, $2).
        statement.replace(statement.indexOf(") VALUES ($1"_L1), 1, ") OVERRIDING SYSTEM VALUE"_L1);
    }
    const QByteArray sql = statement.toUtf8();
    if (const Result prepared{PQprepare(m_link.get(), "", sql.constData(), 0, nullptr)};
        PQresultStatus(prepared.get()) != PGRES_COMMAND_OK)
        throw errorOf(prepared.get());
}

// The server works on the first rows while the last ones are still sent.
qint64 PostgresSession::insertEachRow(const InsertTarget &target, const ResultTable &rows)
{
    refuseZeroBytes(target, rows);
    // Must come before pipeline mode, in which the library refuses calls that wait for their own
    // result.
    prepareInsert(target);
    PGconn *const link = m_link.get();
    const int columns = int(target.columns.size());
    // Each column needs a string of its own, as the next cell overwrites space. The library copies
    // the parameters when it sends, so the next row can use the same strings.
    std::vector<std::string> texts(static_cast<size_t>(columns));
    std::vector<const char *> parameters(texts.size());
    std::string space;
    const auto send = [&](qint64 row) {
        for (int i = 0; i < columns; ++i) {
            const CellView cell = rows.cell(row, i);
            texts[i] = cell.isNull() ? std::string_view() : serverText(cell, space);
            parameters[i] = cell.isNull() ? nullptr : texts[i].c_str();
        }
        return PQsendQueryPrepared(link, "", columns, parameters.data(), nullptr, nullptr, 0);
    };
    const auto check = [&](bool succeeded) {
        if (!succeeded)
            throw lostLink(QString::fromUtf8(PQerrorMessage(link)).trimmed());
    };

    // Otherwise a send could block while the server waits for its answers to be read, and neither
    // side would go on.
    PQsetnonblocking(link, 1);
    check(PQenterPipelineMode(link));
    // After 250 answers, up to 1250 rows may have been sent. No flush is asked of the server
    // before the sync, so answers come as its buffer fills; a much smaller number could leave both
    // sides waiting.
    constexpr qint64 mostAhead = 1000;
    qint64 sent = 0;
    qint64 answered = 0;
    qint64 written = 0;
    bool isSynced = false;
    bool isOver = false;
    std::optional<EngineError> error;
    while (!isOver) {
        for (; !error && sent < rows.rowCount() && sent < answered + mostAhead; ++sent)
            check(send(sent));
        // One sync for all rows, after the last row or the first error. Outside a transaction the
        // server treats everything before it as one, so a refused row undoes the others too.
        if (!isSynced && (error || sent == rows.rowCount())) {
            check(PQpipelineSync(link));
            isSynced = true;
        }
        const int unsent = PQflush(link);
        check(unsent >= 0);
        pollfd socket{PQsocket(link), short(unsent > 0 ? POLLIN | POLLOUT : POLLIN), 0};
        poll(&socket, 1, -1);
        if (socket.revents & ~POLLOUT)
            check(PQconsumeInput(link));
        // With no answer outstanding, PQgetResult would give null at once and this loop would
        // spin. After the sync, its own result is still to come.
        while (!isOver && (answered < sent || isSynced) && !PQisBusy(link)) {
            const Result result{PQgetResult(link)};
            switch (result ? PQresultStatus(result.get()) : PGRES_EMPTY_QUERY) {
            case PGRES_EMPTY_QUERY: // the end of one statement's results
                break;
            case PGRES_PIPELINE_SYNC:
                isOver = true;
                break;
            case PGRES_COMMAND_OK:
                written += QByteArray(PQcmdTuples(result.get())).toLongLong();
                ++answered;
                break;
            case PGRES_PIPELINE_ABORTED:
                ++answered;
                break;
            default:
                if (!error) {
                    error = errorOf(result.get());
                    // Answers come in the order of the rows, and aborted rows count as answered
                    // too. After seven answers the refused row is number 7, counted from 0.
                    error->row = answered;
                    if (error->column.isEmpty())
                        error->column = refusedColumn(result.get(), target.columns);
                }
                ++answered;
            }
        }
    }
    PQexitPipelineMode(link);
    PQsetnonblocking(link, 0);
    if (error)
        throw EngineError(*error);
    return written;
}

// An INSERT of many literal rows as several, all of them or none: the server reads and plans a list
// as a whole, and has to find memory for it each time. False when the statement has yet to run as
// it stands: it is none of these, or a part was refused. Only the statement itself knows what that
// means for the others.
bool PostgresSession::runInParts(QByteArrayView sql, ResultSink &sink)
{
    // Servers that spread their rows over machines take a few long lists better.
    const bool isAlone = m_row.dialect().engine == EngineId::Postgres && m_row.takesCopyData;
    const bool hasFailed = PQtransactionStatus(m_link.get()) == PQTRANS_INERROR;
    // LiteralRows gets the plain dialect from above, which knows nothing of the session's
    // settings; where backslashes are escapes, it could take the end of a string for something
    // else. In a failed transaction the server would refuse each part.
    if (!isAlone || sql.size() < 2 * partBytes || hasFailed || readState().backslashEscapes)
        return false;
    QList<QByteArrayView> parts;
    LiteralRows rows(dialect, sql);
    LiteralRows::Found found = rows.next();
    for (; found == LiteralRows::Row; found = rows.next()) {
        // Rows join a part until it has 16 KiB or more: of rows with 6 KiB, three make a part and
        // the fourth starts the next. A part is one stretch of sql, with the commas between its
        // rows.
        const QByteArrayView row = rows.text();
        if (parts.isEmpty() || parts.last().size() >= partBytes)
            parts.append(row);
        else
            parts.last() = {parts.last().begin(), row.end()};
    }
    if (found != LiteralRows::End)
        return false;

    PGconn *const link = m_link.get();
    const TransactionWords &words = m_row.transaction;
    const bool isInside = PQtransactionStatus(link) == PQTRANS_INTRANS;
    const auto check = [&](bool succeeded) {
        if (!succeeded)
            throw lostLink(QString::fromUtf8(PQerrorMessage(link)).trimmed());
    };
    const auto sendPart = [&](const char *text) {
        check(PQsendQueryParams(link, text, 0, nullptr, nullptr, nullptr, nullptr, 0));
    };
    check(PQenterPipelineMode(link));
    // Inside the user's transaction only a savepoint will do, since a commit here would end that
    // transaction.
    sendPart(isInside ? words.savepoint : words.begin);
    for (const QByteArrayView part : std::as_const(parts))
        sendPart((rows.head().toByteArray() + ' ' + part.toByteArray()).constData());
    sendPart(isInside ? words.release : words.commit);
    check(PQpipelineSync(link));

    qint64 count = 0;
    std::optional<EngineError> error;
    for (bool isOver = false; !isOver;) {
        const Result result{PQgetResult(link)};
        // Only the result of the sync ends this loop, and a lost link never brings it.
        check(PQstatus(link) == CONNECTION_OK);
        switch (result ? PQresultStatus(result.get()) : PGRES_EMPTY_QUERY) {
        case PGRES_EMPTY_QUERY: // the end of one statement's results
        case PGRES_PIPELINE_ABORTED:
            break;
        case PGRES_PIPELINE_SYNC:
            isOver = true;
            break;
        case PGRES_COMMAND_OK:
            count += QByteArray(PQcmdTuples(result.get())).toLongLong();
            break;
        default:
            error = errorOf(result.get());
        }
    }
    PQexitPipelineMode(link);
    if (!error) {
        sink.addCount(count);
        return true;
    }
    // A refused list is undone, so that the caller can run the statement whole. If it was
    // cancelled inside the user's transaction, that stays failed. After a refused commit the
    // transaction is already over, and there is nothing to roll back.
    const bool isRefused = error->kind == EngineError::Server;
    if (PQtransactionStatus(link) == PQTRANS_INERROR && (isRefused || !isInside))
        command(isInside ? words.rollbackToSavepoint : words.rollback);
    if (!isRefused)
        throw EngineError(*error);
    return false;
}
