/*
 * Reads SQL token by token through a CodeReader, to join INSERTs and to find tables, values and
 * rows in them. For joining, each statement goes in order to plainInsert(), which cuts an INSERT
 * of literals into head and rows; add() collects those with equal heads into a run, and flush()
 * writes the run as one text. The results keep the order of the input and cover each statement
 * once. The functions that look into a single statement share no state and read it from its start.
 */
#include "sql/inserts.h"

#include "sql/code_reader.h"
#include "sql/names.h"

// Limits what is joined, not a single statement: an INSERT that alone lists 1,500 rows still
// passes, as a run of its own.
static constexpr qsizetype mostRows = 1000;

using ByteReader = CodeReader<char>;

// An INSERT of literal rows and nothing else, cut into what may be joined.
struct PlainInsert
{
    // Both parts are views into the statement, which must outlive them. Heads are compared byte
    // for byte, so a different letter case or blank alone keeps two INSERTs apart.
    QByteArrayView head; // INSERT INTO table (columns)
    QByteArrayView rows; // (1, 'a'), (2, 'b')
    qsizetype rowCount = 0;
};

static bool isName(const ByteReader &code)
{
    return code.kind() == TokenKind::Word || code.kind() == TokenKind::QuotedName;
}

// Reads "table (columns) VALUES" and tells where the columns end; -1 for anything else.
static qsizetype readTarget(ByteReader &code)
{
    // The reader stands on INTO here and on VALUES after success. Each part of a dotted name moves
    // the end: db.t ends behind t, db.t (a, b) behind the bracket.
    qsizetype end = -1;
    do {
        if (!code.next() || !isName(code))
            return -1;
        end = code.end();
        if (!code.next())
            return -1;
    } while (code.isMark('.'));
    if (code.isMark('(')) {
        do {
            if (!code.next() || !isName(code) || !code.next())
                return -1;
        } while (code.isMark(','));
        end = code.end();
        if (!code.isMark(')') || !code.next())
            return -1;
    }
    return code.keyword() == "VALUES" ? end : -1;
}

// One literal; the reader goes on to the token behind it.
static bool skipLiteral(ByteReader &code)
{
    // Starts on the literal's first token. A sign counts only in front of a number: -5 and -.5
    // pass, -'5' does not.
    if (code.isMark('-') || code.isMark('+')) {
        if (!code.next() || (code.kind() != TokenKind::Number && !code.isMark('.')))
            return false;
    }
    const bool isFraction = code.isMark('.');
    if (isFraction && !(code.next() && code.kind() == TokenKind::Number))
        return false;
    // The character set of MySQL stands before the text: _binary 'a'.
    const bool hasCharset = code.kind() == TokenKind::Word && code.text().front() == '_';
    if (hasCharset && !(code.next() && code.kind() == TokenKind::Text))
        return false;
    // Any other word fails, so a row with NOW() or DEFAULT keeps its INSERT from being joined.
    const bool isLiteral = code.kind() == TokenKind::Text || code.kind() == TokenKind::Number
        || isOneOf(code.keyword(), {"NULL", "TRUE", "FALSE"});
    if (!isLiteral || !code.next())
        return false;
    if (!code.isMark(':'))
        return true;
    // The type of PostgreSQL stands behind it: '\x00'::bytea.
    return code.next() && code.isMark(':') && code.next() && code.kind() == TokenKind::Word
        && code.next();
}

static std::optional<PlainInsert> plainInsert(const Dialect &dialect, QByteArrayView statement)
{
    ByteReader code(dialect, unitsOf(statement));
    if (!code.next() || code.keyword() != "INSERT")
        return {};
    const qsizetype start = code.start();
    if (!code.next() || code.keyword() != "INTO")
        return {};
    const qsizetype headEnd = readTarget(code);
    if (headEnd < 0)
        return {};

    PlainInsert insert{statement.sliced(start, headEnd - start)};
    qsizetype rowsStart = -1;
    qsizetype rowsEnd = 0;
    do {
        if (!code.next() || !code.isMark('('))
            return {};
        if (rowsStart < 0)
            rowsStart = code.start();
        do {
            if (!code.next() || !skipLiteral(code))
                return {};
        } while (code.isMark(','));
        if (!code.isMark(')'))
            return {};
        rowsEnd = code.end();
        ++insert.rowCount;
    } while (code.next() && code.isMark(','));
    // At the end of the text the reader still has the last bracket as its token. A clause behind
    // the rows, such as ON CONFLICT or RETURNING, has moved its end on and would be lost in a
    // joined text.
    if (code.end() != rowsEnd || code.hasExecutableComment())
        return {};
    insert.rows = statement.sliced(rowsStart, rowsEnd - rowsStart);
    return insert;
}

// Collects INSERTs for as long as they fit together.
class InsertJoiner
{
public:
    InsertJoiner(const Dialect &dialect, const QList<QByteArrayView> &statements,
                 qsizetype mostBytes)
        : m_dialect(dialect)
        , m_statements(statements)
        , m_mostBytes(mostBytes)
    { }

    QList<MergedStatement> joined();

private:
    void add(qsizetype index, const PlainInsert &insert);
    void flush(qsizetype end);
    void pass(qsizetype index, qsizetype rows)
    {
        m_result << MergedStatement{m_statements[index].toByteArray(), index, 1, rows};
    }

    Dialect m_dialect;
    // A reference: the caller's list has to live until joined() returns.
    const QList<QByteArrayView> &m_statements;
    const qsizetype m_mostBytes;
    QList<MergedStatement> m_result;
    // Direct neighbours in m_statements, so that flush() can work out their places from the end
    // alone.
    QList<PlainInsert> m_run;
    qsizetype m_rows = 0;
    qsizetype m_bytes = 0;
};

QList<MergedStatement> InsertJoiner::joined()
{
    const bool takesRowLists = !isSqlServerType(m_dialect) && !isOracleType(m_dialect);
    for (qsizetype i = 0; i < m_statements.size(); ++i) {
        const auto insert = takesRowLists ? plainInsert(m_dialect, m_statements[i]) : std::nullopt;
        if (insert) {
            add(i, *insert);
        } else {
            // The run goes out first, or this statement would overtake it.
            flush(i);
            pass(i, 0);
        }
    }
    flush(m_statements.size());
    return m_result;
}

void InsertJoiner::add(qsizetype index, const PlainInsert &insert)
{
    // With 990 rows collected, an INSERT of 10 rows still fits and one of 11 starts a new run. One
    // that exceeds a limit by itself is added all the same, to an empty run.
    const bool fits = !m_run.isEmpty() && m_run.first().head == insert.head
        && m_rows + insert.rowCount <= mostRows && m_bytes + insert.rows.size() <= m_mostBytes;
    if (!fits)
        flush(index);
    m_run << insert;
    m_rows += insert.rowCount;
    m_bytes += insert.rows.size() + 2;
}

void InsertJoiner::flush(qsizetype end)
{
    // LAST_INSERT_ID() names the first row of a list, and the rows that refer to the last INSERT
    // mean that one.
    const bool keepsLast = isMySqlType(m_dialect) && !m_run.isEmpty();
    const qsizetype lastRows = keepsLast ? m_run.takeLast().rowCount : 0;
    // `end` is the index behind the run. For MySQL with statements 3, 4 and 5 and end 6, number 5
    // has been taken off, so first is 6 - 2 - 1 = 3: 3 and 4 are joined, and 5 runs alone after
    // them.
    const qsizetype first = end - m_run.size() - (keepsLast ? 1 : 0);
    if (m_run.size() == 1) {
        pass(first, m_run.first().rowCount);
    } else if (!m_run.isEmpty()) {
        QByteArray sql;
        sql.reserve(m_run.first().head.size() + 8 + m_bytes);
        sql.append(m_run.first().head).append(" VALUES\n");
        for (const PlainInsert &insert : m_run)
            sql.append(insert.rows).append(",\n");
        sql.chop(2);
        m_result << MergedStatement{sql, first, m_run.size(), m_rows - lastRows};
    }
    if (keepsLast)
        pass(end - 1, lastRows);
    m_run.clear();
    m_rows = m_bytes = 0;
}

QList<MergedStatement> mergeInsertStatements(const Dialect &dialect,
                                             const QList<QByteArrayView> &statements,
                                             qsizetype mostBytes)
{
    return InsertJoiner(dialect, statements, mostBytes).joined();
}

std::optional<FilledTable> filledTable(const Dialect &dialect, QByteArrayView statement)
{
    ByteReader code(dialect, unitsOf(statement));
    if (!code.next() || !isOneOf(code.keyword(), {"INSERT", "REPLACE", "COPY"}))
        return {};
    const bool isCopy = code.keyword() == "COPY";
    bool replaces = false;
    // INSERT OR REPLACE INTO, INSERT LOW_PRIORITY IGNORE INTO
    do {
        // The first round sees the opening word itself, so a plain REPLACE INTO counts as well.
        replaces |= code.keyword() == "REPLACE";
        if (!code.next())
            return {};
    } while (isOneOf(code.keyword(),
                     {"OR", "REPLACE", "IGNORE", "ROLLBACK", "ABORT", "FAIL", "LOW_PRIORITY",
                      "DELAYED", "HIGH_PRIORITY", "INTO"}));

    FilledTable table{.start = code.start(), .replaces = replaces};
    while (isName(code)) {
        table.length = code.end() - table.start;
        if (!code.next() || !code.isMark('.'))
            break;
        if (!code.next())
            return {};
    }
    if (table.length == 0)
        return {};
    if (code.isMark('(')) {
        while (!code.isMark(')')) {
            if (!code.next())
                return {};
        }
        code.next();
    }
    table.hasValues = !isCopy && code.keyword() == "VALUES";
    return !isCopy || code.keyword() == "FROM" ? std::optional(table) : std::nullopt;
}

qsizetype placeOfValue(const Dialect &dialect, QByteArrayView insert, const QString &column,
                       qsizetype place)
{
    ByteReader code(dialect, unitsOf(insert));
    bool hasList = false;
    for (qsizetype at = 0; code.next() && code.keyword() != "VALUES";) {
        // The commas ahead of a name give its place: in t (a, b, c) the column B is 1. Names count
        // only after the bracket, or a table called like the column would match.
        hasList |= code.isMark('(');
        at += code.isMark(',');
        if (hasList && isName(code)
            && unquotedName(toString(code.text())).compare(column, Qt::CaseInsensitive) == 0)
            return at;
    }
    if (hasList)
        return -1;
    // Rows may be shorter than their table.
    int depth = 0;
    // Without a column list the first row is measured. Commas in nested brackets have a greater
    // depth and do not count. Place 2 in (1, 'a') is not reached before the bracket closes, which
    // gives -1.
    for (qsizetype at = 0; code.next();) {
        depth += int(code.isMark('(')) - int(code.isMark(')'));
        at += depth == 1 && code.isMark(',');
        if (at == place)
            return place;
        if (depth == 0)
            break;
    }
    return -1;
}

bool leavesNumber(const Dialect &dialect, QByteArrayView insert, qsizetype place)
{
    ByteReader code(dialect, unitsOf(insert));
    while (code.next() && code.keyword() != "VALUES") { }
    for (qsizetype at = 0; code.next();) {
        // Each row starts the count over, and one fitting row is enough. For place 1, (5, 0) gives
        // true and (0, 5) false.
        if (code.isMark('('))
            at = 0;
        at += code.isMark(',');
        if (at == place
            && (code.keyword() == "NULL" || isOneOf(code.text(), {"0", "'0'", "''", "\"\""})))
            return true;
    }
    return false;
}

template <class Unit>
static qsizetype rowCount(const Dialect &dialect, std::basic_string_view<Unit> statement)
{
    CodeReader<Unit> code(dialect, statement);
    qsizetype rows = 0;
    int depth = 0;
    bool inRows = false;
    while (code.next()) {
        if (code.isMark('(')) {
            rows += inRows && depth == 0;
            ++depth;
        } else if (code.isMark(')')) {
            --depth;
        } else if (depth == 0 && code.kind() == TokenKind::Word && code.keyword() != "ROW") {
            // A word outside brackets begins or ends the list: in VALUES (1), (2) ON CONFLICT (a)
            // DO NOTHING, the ON stops the count at 2. ROW changes nothing, because it stands in
            // front of each row in VALUES ROW(1), ROW(2).
            inRows = code.keyword() == "VALUES";
        }
    }
    return std::max(rows, qsizetype(1));
}

qsizetype countInsertRows(const Dialect &dialect, QStringView statement)
{
    return rowCount(dialect, unitsOf(statement));
}

qsizetype countInsertRows(const Dialect &dialect, QByteArrayView statement)
{
    return rowCount(dialect, unitsOf(statement));
}
