// The rows of an import: the part of MySqlSession that writes them.
#include "engines/cell_text.h"
#include "engines/insert_statement.h"
#include "engines/mysql/mysql_session.h"
#include "sql/literals.h"

#include <mysql.h>
#include <mysqld_error.h>

#include <deque>

using namespace Qt::StringLiterals;

// Rows on their way into one table.
class MySqlSession::RowInsert
{
public:
    // insertInto() hands out either kind through a pointer to this class, so both are deleted
    // through it.
    virtual ~RowInsert() = default;

    // Returns the number of rows that were written.
    virtual qint64 write(qint64 first, qint64 count) = 0;
};

// One prepared statement runs for many rows at once. Only MariaDB knows that.
class MySqlSession::BulkInsert : public RowInsert
{
public:
    BulkInsert(MySqlSession &session, const InsertTarget &target, const ResultTable &rows)
        : m_session(session)
        , m_statement(mysql_stmt_init(session.m_link.get()), mysql_stmt_close)
        , m_mode(modeOf(target))
        , m_columns(size_t(target.columns.size()))
    {
        // One mark for each column of the target. Column i of the target gets its values from
        // column i of the rows.
        const QStringList marks(target.columns.size(), u"?"_s);
        const QByteArray sql
            = insertStatement(session.dialect(), target, u"(%1)"_s.arg(marks.join(", "_L1)))
                  .toUtf8();
        check(mysql_stmt_prepare(m_statement.get(), sql.constData(), ulong(sql.size())));
        // All rows are laid out column by column here, once, and each call of write() sends a
        // stretch of them. The columns keep pointers into the cells, so the rows must outlive this
        // object.
        for (size_t i = 0; i < m_columns.size(); ++i)
            m_columns[i].take(rows, int(i));
    }

    qint64 write(qint64 first, qint64 count) override
    {
        // By this limit alone 4500 short rows go in three runs: 2000, 2000 and 500.
        constexpr qint64 mostRows = 2000; // the server takes longer for each row of a larger packet
        qint64 written = 0;
        for (const qint64 end = first + count; first < end;) {
            qint64 next = first;
            qint64 size = 0;
            // The first row goes in whatever its size, else a very long one would keep the loop
            // from moving on. Each further row is measured before it is added.
            do
                size += sizeOf(next++);
            while (next < end && next - first < mostRows && size + sizeOf(next) < everyServerTakes);
            // Only a single long row can reach the limit here. The session then asks the server
            // for its own limit and throws if the row is beyond that, before anything of this run
            // is sent.
            m_session.refuseTooLong(size);
            written += run(first, next - first);
            first = next;
        }
        return written;
    }

private:
    // On its way to the server, at most.
    qint64 sizeOf(qint64 row) const
    {
        constexpr qint64 mostAround = 10; // a mark and the length, or a whole number
        qint64 size = 0;
        // A column of numbers has no lengths and counts 10. A row with one number and a text of 5
        // bytes thus counts 10 + 15 = 25.
        for (const Column &column : m_columns)
            size += mostAround + (column.lengths.empty() ? 0 : qint64(column.lengths[size_t(row)]));
        return size;
    }

    qint64 run(qint64 first, qint64 count)
    {
        // Bound anew for each run, since the pointers begin at another row. They point into
        // m_columns, which must not change until the statement has run.
        std::vector<MYSQL_BIND> binds(m_columns.size());
        for (size_t i = 0; i < binds.size(); ++i) {
            Column &column = m_columns[i];
            binds[i] = {};
            binds[i].buffer_type = column.type;
            binds[i].u.indicator = column.indicators.data() + first;
            if (column.type == MYSQL_TYPE_LONGLONG) {
                binds[i].buffer = column.numbers.data() + first;
            } else {
                // For texts the buffer is an array of pointers with an array of lengths beside it,
                // while numbers lie in the buffer themselves.
                binds[i].buffer = column.texts.data() + first;
                binds[i].length = column.lengths.data() + first;
            }
        }
        const unsigned size = unsigned(count);
        check(mysql_stmt_attr_set(m_statement.get(), STMT_ATTR_ARRAY_SIZE, &size));
        check(mysql_stmt_bind_param(m_statement.get(), binds.data()));
        check(mysql_stmt_execute(m_statement.get()));
        const auto affected = qint64(mysql_stmt_affected_rows(m_statement.get()));
        if (m_mode == InsertMode::Ignore)
            m_session.refuseOtherWarnings();
        // Of three rows, one new and two updated, the server would count 1 + 2 + 2 = 5. The caller
        // is to hear of 3.
        return m_mode == InsertMode::Update ? count : affected; // an updated row counts twice
    }

    struct Column
    {
        enum_field_types type = MYSQL_TYPE_STRING;
        std::vector<char> indicators;
        std::vector<qint64> numbers;
        std::vector<const char *> texts;
        std::vector<ulong> lengths;
        // A deque, since it leaves its strings in place as it grows. In a vector they would move,
        // and a short string takes its letters along, so that the pointers in texts would go
        // astray.
        std::deque<std::string> written; // texts that no cell holds as they are

        void take(const ResultTable &rows, int column)
        {
            // Both ways to fill the column take its length from here, and afterwards mark only the
            // NULLs.
            indicators.assign(size_t(rows.rowCount()), STMT_INDICATOR_NONE);
            if (!takeNumbers(rows, column))
                takeTexts(rows, column);
        }

        // False as soon as there is another value, and where there is none: a NULL that is sent as
        // a number fits no geometry.
        bool takeNumbers(const ResultTable &rows, int column)
        {
            bool hasNumber = false;
            type = MYSQL_TYPE_LONGLONG;
            numbers.resize(indicators.size());
            for (size_t row = 0; row < numbers.size(); ++row) {
                const CellView cell = rows.cell(qint64(row), column);
                if (cell.isNull())
                    indicators[row] = STMT_INDICATOR_NULL;
                else if (cell.kind != ValueKind::Int)
                    return false;
                else
                    hasNumber = true;
                // For a NULL this value does not matter, as the indicator speaks for it.
                numbers[row] = cell.integer;
            }
            // A column of nothing but NULLs goes as texts, and so does one without rows.
            return hasNumber;
        }

        void takeTexts(const ResultTable &rows, int column)
        {
            type = MYSQL_TYPE_STRING;
            texts.resize(indicators.size());
            lengths.resize(texts.size());
            for (size_t row = 0; row < texts.size(); ++row) {
                const CellView cell = rows.cell(qint64(row), column);
                if (cell.isNull()) {
                    indicators[row] = STMT_INDICATOR_NULL;
                    continue;
                }
                // The type holds for the whole column: one cell of bytes makes all of it a BLOB,
                // also the texts before and after.
                if (cell.kind == ValueKind::Bytes)
                    type = MYSQL_TYPE_BLOB;
                const std::string_view text = textOf(cell);
                texts[row] = text.data();
                lengths[row] = ulong(text.size());
            }
        }

        std::string_view textOf(const CellView &cell)
        {
            if (cell.kind == ValueKind::Bytes)
                return cell.bytes;
            std::string space;
            const std::string_view text = cellText(cell, space);
            // The text lies either in the cell, which stays, or in the local string, which ends
            // with this method. Only the latter needs a copy that lasts.
            return text.data() == space.data() ? written.emplace_back(text) : text;
        }
    };

    void check(int failure) const
    {
        if (failure == 0)
            return;
        // The link's own error comes first, because lastError() tells a lost link and an
        // interruption from a refusal. tryRows() goes on with halves only after a refusal.
        if (mysql_errno(m_session.m_link.get()) != 0)
            throw m_session.lastError();
        EngineError error(EngineError::Server,
                          QString::fromUtf8(mysql_stmt_error(m_statement.get())));
        error.number = int(mysql_stmt_errno(m_statement.get()));
        throw EngineError(error);
    }

    MySqlSession &m_session;
    const std::unique_ptr<MYSQL_STMT, decltype(&mysql_stmt_close)> m_statement;
    const InsertMode m_mode;
    std::vector<Column> m_columns;
};

// Texts of many rows, for all other servers.
class MySqlSession::TextInsert : public RowInsert
{
public:
    TextInsert(MySqlSession &session, const InsertTarget &target, const ResultTable &rows)
        : m_session(session)
        , m_target(target)
        , m_rows(rows)
    { }

    qint64 write(qint64 first, qint64 count) override
    {
        // A UTF-16 unit becomes at most three bytes of UTF-8, so a quarter of the limit in letters
        // is at most three quarters of it in bytes. The rest is for the head of the statement and
        // the last row.
        constexpr qsizetype mostLength = everyServerTakes / 4; // in letters
        constexpr qint64 mostRows = 1000;
        qint64 written = 0;
        const qint64 end = first + count;
        while (first < end) {
            QString rows;
            qint64 row = first;
            // The length is looked at before a row is added, so one row always goes in and the
            // last may pass the mark. send() refuses what is too long for the server. Two rows
            // look like "(1, 'a'),\n(2, 'b')".
            for (; row < end && row - first < mostRows && rows.size() < mostLength; ++row)
                rows += QLatin1String(row > first ? ",\n(" : "(") + textOf(row) + QLatin1Char(')');
            m_session.send(insertStatement(m_session.dialect(), m_target, rows).toUtf8());
            // To be read before the warnings are asked for, since SHOW WARNINGS is a statement too
            // and replaces this number.
            const auto affected = qint64(mysql_affected_rows(m_session.m_link.get()));
            if (modeOf(m_target) == InsertMode::Ignore)
                m_session.refuseOtherWarnings();
            written += modeOf(m_target) == InsertMode::Update ? row - first : affected;
            first = row;
        }
        return written;
    }

private:
    QString textOf(qint64 row) const
    {
        QStringList values;
        for (int i = 0; i < m_target.columns.size(); ++i)
            values.append(sqlValueLiteral(m_session.dialect(), m_rows.cell(row, i).toValue()));
        return values.join(", "_L1);
    }

    MySqlSession &m_session;
    const InsertTarget &m_target;
    const ResultTable &m_rows;
};

// The column that the server's words name: "Incorrect integer value: 'a' for column
// `s`.`t`.`price`"
static QString refusedColumn(const QString &message, const QStringList &columns)
{
    // Fits "Column" as well as "column", and without either the whole message is searched.
    // Beginning at the last one skips the refused value: in the example above a column named a is
    // not taken for the culprit.
    const qsizetype from = std::max(qsizetype(0), message.lastIndexOf("olumn"_L1));
    for (const QString &column : columns) {
        for (const QChar quote : {QLatin1Char('\''), QLatin1Char('`')}) {
            // With a quote on both sides, id is not found within `paid`.
            if (message.indexOf(quote + column + quote, from) >= 0)
                return column;
        }
    }
    return {};
}

// An INSERT IGNORE also cuts and guesses values where another one would fail.
void MySqlSession::refuseOtherWarnings()
{
    // Read first, since the next statement replaces it.
    const qint64 count = mysql_warning_count(m_link.get());
    if (count == 0)
        return;
    send("SHOW WARNINGS");
    const std::unique_ptr<MYSQL_RES, void (*)(MYSQL_RES *)> warnings(
        mysql_store_result(m_link.get()), mysql_free_result);
    qint64 passed = 0;
    // The first cell is the level and the second the number. Notes and duplicate keys are what an
    // INSERT IGNORE is meant to pass over.
    while (const MYSQL_ROW row = warnings ? mysql_fetch_row(warnings.get()) : nullptr)
        passed += qstrcmp(row[0], "Note") == 0 || atoi(row[1]) == ER_DUP_ENTRY;
    // With five warnings, four of them for duplicates, 4 < 5 refuses the rows. Warnings that were
    // counted but not listed refuse them too. The error has no words: tryRows() catches it, and
    // the plain insert of writeAlone() brings the server's own.
    if (passed < count)
        throw EngineError(EngineError::Server);
}

std::unique_ptr<MySqlSession::RowInsert> MySqlSession::insertInto(const InsertTarget &target,
                                                                  const ResultTable &rows)
{
    ulong capabilities = 0;
    mariadb_get_infov(m_link.get(), MARIADB_CONNECTION_EXTENDED_SERVER_CAPABILITIES, &capabilities);
    // The library returns the extended capabilities as a number of their own, while the constant
    // counts them from bit 32 on. If the call fails, the zero from above leads to texts.
    if (capabilities & (MARIADB_CLIENT_STMT_BULK_OPERATIONS >> 32))
        return std::make_unique<BulkInsert>(*this, target, rows);
    return std::make_unique<TextInsert>(*this, target, rows);
}

// All rows of a batch or none, and the name of the one that is refused. That is found by halves: a
// distant server would take minutes for one row after another.
class MySqlSession::BatchInsert
{
public:
    BatchInsert(MySqlSession &session, const InsertTarget &target, const ResultTable &rows)
        : m_session(session)
        , m_target(target)
        , m_rows(rows)
        , m_mode(modeOf(target))
        , m_insert(session.insertInto(target, rows))
    { }

    qint64 write()
    {
        if (m_mode == InsertMode::Ignore)
            m_session.send("SET max_error_count = 65535"); // all warnings of a statement are read
        // Needs an open transaction, as a savepoint does not outlast a statement that commits by
        // itself. What the transaction did before this batch stays when the batch is taken back.
        m_session.send("SAVEPOINT korvel_rows");
        try {
            const std::optional<qint64> all = tryRows(0, m_rows.rowCount(), "korvel_rows");
            // tryRows() has taken everything back by now, so the halves begin with none of the
            // rows written.
            const qint64 written = all ? *all : writeHalves(0, m_rows.rowCount());
            m_session.send("RELEASE SAVEPOINT korvel_rows");
            return written;
        } catch (const EngineError &error) {
            // After a deadlock the savepoint is gone and this fails, which is ignored: the caller
            // is to get the first error.
            if (error.kind == EngineError::Server)
                takeBack("korvel_rows");
            throw;
        }
    }

    // Nothing is taken back.
    qint64 writeOneByOne()
    {
        // For targets that cannot roll back. When row 3 is refused, rows 0 to 2 stay written.
        qint64 written = 0;
        for (qint64 row = 0; row < m_rows.rowCount(); ++row)
            written += writeAlone(row);
        return written;
    }

private:
    bool takeBack(const QByteArray &savepoint)
    {
        const QByteArray statement = "ROLLBACK TO SAVEPOINT " + savepoint;
        // Not by send(), which would throw an error of its own in place of the one being handled.
        return mysql_query(m_session.m_link.get(), statement.constData()) == 0;
    }

    // None when one of them was refused: then all of them are taken back.
    std::optional<qint64> tryRows(qint64 first, qint64 count, const char *savepoint)
    {
        try {
            return m_insert->write(first, count);
        } catch (const EngineError &error) {
            // No row is to blame for a lock, and each half would wait for it again. After a
            // deadlock there is no transaction left.
            if (error.kind != EngineError::Server || error.number == ER_LOCK_WAIT_TIMEOUT
                || !takeBack(savepoint))
                throw;
            // The rows may have gone in several statements, of which the first ones succeeded. The
            // savepoint covers those too.
            return std::nullopt;
        }
    }

    // Expects at least one row, and that these were refused together and taken back. Of 8 rows
    // with a bad row 5, rows 0 to 3 pass and 4 to 7 fail, then 4 and 5 fail, 4 passes, and
    // writeAlone() throws for 5. Rows 6 and 7 are not tried any more.
    qint64 writeHalves(qint64 first, qint64 count)
    {
        if (count == 1)
            return writeAlone(first);
        qint64 written = 0;
        const qint64 half = count / 2;
        for (const auto &[from, size] : {std::pair(first, half), {first + half, count - half}}) {
            // The same name serves at every depth, since a new savepoint replaces the old one of
            // that name. The outer one is no longer needed: its rows have passed or are already
            // taken back.
            m_session.send("SAVEPOINT korvel_half");
            const std::optional<qint64> all = tryRows(from, size, "korvel_half");
            written += all ? *all : writeHalves(from, size);
        }
        return written;
    }

    qint64 writeAlone(qint64 row)
    {
        try {
            if (m_mode == InsertMode::Update) {
                try {
                    return m_insert->write(row, 1);
                } catch (const EngineError &error) {
                    // Any other error goes to the outer handler below, which adds the row and the
                    // column. This one leads on to the plain insert.
                    if (error.number != ER_SUBQUERY_NO_1_ROW)
                        throw;
                }
            }
            return plainInsert().write(row, 1); // which tells what another row has, and all faults
        } catch (EngineError &error) {
            // The row that is there already is what Ignore passes over, so this counts as none
            // written and the import goes on.
            if (error.number == ER_DUP_ENTRY && m_mode == InsertMode::Ignore)
                return 0;
            // Caught by reference, so that the bare throw passes on the error with these
            // additions. The row counts from the start of the batch, and the column stays empty
            // when the message names none.
            error.row = row;
            error.column = refusedColumn(error.message, m_target.columns);
            throw;
        }
    }

    RowInsert &plainInsert()
    {
        // Made when first needed and then kept, since making it may prepare a statement and lay
        // out all rows again.
        if (!m_plainInsert) {
            m_plainTarget = m_target;
            m_plainTarget.mode = InsertMode::Append;
            m_plainInsert = m_session.insertInto(m_plainTarget, m_rows);
        }
        return *m_plainInsert;
    }

    MySqlSession &m_session;
    const InsertTarget &m_target;
    const ResultTable &m_rows;
    const InsertMode m_mode;
    const std::unique_ptr<RowInsert> m_insert;
    // A TextInsert keeps only a reference to its target, so this one has to live here, and before
    // m_plainInsert, to be destroyed after it.
    InsertTarget m_plainTarget;
    std::unique_ptr<RowInsert> m_plainInsert;
};

qint64 MySqlSession::writeRows(const InsertTarget &target, const ResultTable &rows)
{
    // Before the batch is made, because that may already send the names of the table and its
    // columns.
    keepLetters();
    BatchInsert batch(*this, target, rows);
    return target.canRollBack ? batch.write() : batch.writeOneByOne();
}
