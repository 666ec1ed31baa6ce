// The rows of an import: the part of SqlServerSession that writes them.
#include "engines/cell_text.h"
#include "engines/insert_statement.h"
#include "engines/sqlserver/sqlserver_catalog.h"
#include "engines/sqlserver/sqlserver_session.h"
#include "sql/literals.h"
#include "sql/names.h"
#include "sql/row_changes.h"
#include "sql/typed_values.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{EngineId::SqlServer};

// SQL Server reports a clash in a unique index and one in a key or unique constraint under
// different numbers. Both count as a duplicate, which is what lets Ignore pass over a row.
static bool isDuplicate(const EngineError &error)
{
    constexpr int index = 2601;
    constexpr int constraint = 2627;
    return error.number == index || error.number == constraint;
}

// Rows on their way into one table, within the open transaction.
class SqlServerSession::RowInsert
{
public:
    // An update has to find its row by the key, so where hasWholeKey says no the rows are inserted
    // as with Append. Target and rows are held by reference and must outlive this object.
    RowInsert(SqlServerSession &session, const InsertTarget &target, const ResultTable &rows)
        : m_session(session)
        , m_target(target)
        , m_rows(rows)
        , m_table(qualifyName(dialect, target.schema, target.table))
        , m_mode(target.mode == InsertMode::Update && !hasWholeKey(target) ? InsertMode::Append
                                                                           : modeOf(target))
    {
        readTypes();
    }

    qint64 write()
    {
        // It holds for one table of a session.
        if (m_fillsIdentity)
            send(u"SET IDENTITY_INSERT %1 ON"_s.arg(m_table));
        // Stays zero if writeAll throws, as the count is only returned on success.
        qint64 count = 0;
        try {
            count = writeAll();
        } catch (const EngineError &) {
            // The setting outlasts the statement and would bar the next table from it, so it is
            // switched off on the way out of a failure too.
            endIdentity();
            throw;
        }
        endIdentity();
        return count;
    }

private:
    // The results go into a sink of its own and are dropped; a failure comes back as an
    // EngineError from runStatement.
    void send(const QString &sql)
    {
        ResultSink sink;
        m_session.runStatement({.text = sql}, sink);
    }

    void endIdentity()
    {
        if (!m_fillsIdentity || !m_session.isOpen())
            return;
        // A failure here is swallowed, since write may be passing on the error that really ended
        // the import.
        try {
            send(u"SET IDENTITY_INSERT %1 OFF"_s.arg(m_table));
        } catch (const EngineError &) {
            // The link is gone, and the setting with it.
        }
    }

    // Learns each target column's type and whether one of them is the identity. It has to run
    // before write, which decides by m_fillsIdentity.
    void readTypes()
    {
        ResultSink sink;
        // All four texts go in by one call of arg, so a table name that itself holds %3 is not
        // filled in a second time.
        const QString select
            = u"SELECT c.name, %3, c.max_length, c.precision, c.scale, c.is_identity "
              "FROM sys.columns c JOIN sys.objects o ON o.object_id = c.object_id "
              "JOIN sys.schemas s ON s.schema_id = o.schema_id %4"
              "WHERE s.name = %1 AND o.name = %2"_s.arg(
                  textLiteral(dialect, m_target.schema), textLiteral(dialect, m_target.table),
                  sqlServerTypeFields, sqlServerTypeJoins("c"_L1));
        // Places in the row: the name at 0, the type's fields from 1, the flag of an own type at 2
        // and the identity at 7. That holds as long as sqlServerTypeFields gives three fields,
        // followed by length, precision and scale.
        enum { Name, Type, IsOwnType, IsIdentity = Type + 6 };
        m_session.runStatement({.text = select}, sink);
        const auto columns = sink.results().isEmpty() ? nullptr : sink.results().last().table;
        // One entry for each target column, so that m_types[i] can be read even where the
        // catalogue told nothing.
        m_types = QStringList(m_target.columns.size(), QString());
        for (qint64 number = 0; columns && number < columns->rowCount(); ++number) {
            const CatalogueRow row(*columns, number);
            const qsizetype place = m_target.columns.indexOf(row.text(Name));
            if (place < 0)
                continue;
            // No value can be cast to a type of the user's own.
            if (!row.is(IsOwnType))
                m_types[place] = sqlServerTypeIn(row, Type).full;
            // The server refuses given numbers for an identity column unless IDENTITY_INSERT is
            // on, and it refuses to update one at all. So the name is kept for updateOf.
            if (row.is(IsIdentity)) {
                m_fillsIdentity = true;
                m_identity = m_target.columns[place];
            }
        }
    }

    // Tries large statements first. If the server refuses one, everything goes back to the
    // savepoint and the rows are sent singly, so that the error can name its row.
    qint64 writeAll()
    {
        send(u"SAVE TRANSACTION korvel_rows"_s);
        try {
            return m_mode == InsertMode::Update ? updateMany() : insertMany();
        } catch (const EngineError &error) {
            // Once the transaction is gone, further rows would be committed one by one outside it.
            // A lost link or a cancel is no reason to try again either.
            if (error.kind != EngineError::Server || isTransactionGone())
                throw;
            takeBack();
        }
        // One by one: this tells the row that is refused.
        qint64 count = 0;
        // Starts over at row 0, since the savepoint has undone what the first pass wrote.
        for (qint64 row = 0; row < m_rows.rowCount(); ++row) {
            try {
                send(m_mode == InsertMode::Update ? updateOf(row) : insertOf(valuesOf(row)));
                ++count;
            } catch (EngineError &error) {
                if (m_mode == InsertMode::Ignore && isDuplicate(error) && !isTransactionGone())
                    continue;
                // The error is caught by a plain reference, so the bare throw below passes on this
                // same object with its row and column.
                error.row = row;
                error.column = refusedColumn(error.message);
                // Leaves the open transaction as it was before the import, without ending it.
                if (error.kind == EngineError::Server && !isTransactionGone())
                    takeBack();
                throw;
            }
        }
        return count;
    }

    // A trigger or a severe error takes the whole transaction back, and all rows with it.
    bool isTransactionGone() const
    {
        return m_session.readState().transaction == TransactionState::None;
    }

    // On some servers the savepoint ends with its rollback.
    void takeBack() { send(u"ROLLBACK TRANSACTION korvel_rows; SAVE TRANSACTION korvel_rows"_s); }

    // Up to what one statement may hold, and a server reads at once.
    qint64 insertMany()
    {
        // SQL Server takes at most 1000 rows in one VALUES list: 2500 short rows go out as 1000,
        // 1000 and 500. The length is tested before a row is added, so a statement can exceed it
        // by one row, and a single huge row is still sent.
        constexpr qint64 mostRows = 1000;
        constexpr qsizetype mostLength = 1 << 20;
        qint64 count = 0;
        for (qint64 row = 0; row < m_rows.rowCount();) {
            const qint64 first = row;
            QString values;
            for (; row < m_rows.rowCount() && row - first < mostRows && values.size() < mostLength;
                 ++row)
                values += (row > first ? u",\n"_s : QString()) + valuesOf(row);
            try {
                send(insertOf(values));
                count += row - first;
            } catch (const EngineError &error) {
                // The server has undone this statement alone.
                if (m_mode != InsertMode::Ignore || !isDuplicate(error) || isTransactionGone())
                    throw;
                // One duplicate has refused the whole statement, so the same rows, from first up
                // to but without row, are tried singly.
                count += insertNew(first, row);
            }
        }
        return count;
    }

    // Passes over the rows that are there.
    qint64 insertNew(qint64 first, qint64 end)
    {
        qint64 count = 0;
        for (qint64 row = first; row < end; ++row) {
            try {
                send(insertOf(valuesOf(row)));
                ++count;
            } catch (const EngineError &error) {
                // Any other error goes up to writeAll, which takes back all rows and looks for the
                // culprit.
                if (!isDuplicate(error) || isTransactionGone())
                    throw;
            }
        }
        return count;
    }

    // Joins the statements of many rows into one batch. If one fails, earlier ones of the batch
    // may have taken effect, which is why writeAll goes back to the savepoint.
    qint64 updateMany()
    {
        constexpr qint64 mostRows = 300;
        constexpr qsizetype mostLength = 1 << 20;
        for (qint64 row = 0; row < m_rows.rowCount();) {
            QString batch;
            for (const qint64 first = row;
                 row < m_rows.rowCount() && row - first < mostRows && batch.size() < mostLength;
                 ++row)
                batch += updateOf(row) + u";\n"_s;
            send(batch);
        }
        // Each row was either updated or inserted, so all of them count.
        return m_rows.rowCount();
    }

    QString insertOf(const QString &values) const
    {
        InsertTarget target = m_target;
        // Duplicates are dealt with in this class, by error number or by updateOf, so the
        // statement itself is a plain insert.
        target.mode = InsertMode::Append;
        return insertStatement(dialect, target, values);
    }

    QString updateOf(qint64 row) const
    {
        QStringList changes;
        QStringList conditions;
        for (int i = 0; i < int(m_target.columns.size()); ++i) {
            const QString &column = m_target.columns[i];
            const QString name = quoteIdentifier(dialect, column);
            if (m_target.key.contains(column)) {
                conditions.append(
                    keyCondition(dialect, {column, m_types[i]}, m_rows.cell(row, i).toValue()));
            } else if (column != m_identity) {
                changes.append(name + u" = "_s + literalOf(row, i));
            }
        }
        if (changes.isEmpty()) { // the key and a number that stays are all there is
            // Setting a key column to itself changes nothing, yet an existing row is counted,
            // which holds back the INSERT behind it.
            const QString key = quoteIdentifier(dialect, m_target.key.first());
            changes.append(key + u" = "_s + key);
        }
        // @@ROWCOUNT tells of the statement just before it, so nothing may come between the UPDATE
        // and the IF. With key id 7 that is absent, the UPDATE counts 0 and the row is inserted.
        return u"UPDATE %1 SET %2 WHERE %3; IF @@ROWCOUNT = 0 %4"_s.arg(
            m_table, changes.join(", "_L1), conditions.join(" AND "_L1), insertOf(valuesOf(row)));
    }

    QString valuesOf(qint64 row) const
    {
        QStringList values;
        for (int i = 0; i < int(m_target.columns.size()); ++i)
            values.append(literalOf(row, i));
        return QLatin1Char('(') + values.join(", "_L1) + QLatin1Char(')');
    }

    // The rows of one statement share their types: a number among texts would turn all of them into
    // numbers, and a text among numbers has to be one.
    QString literalOf(qint64 row, int column) const
    {
        const QString &type = m_types[column];
        SqlValue value = m_rows.cell(row, column).toValue();
        const ColumnTypeClass group = classifyColumnType(dialect, type);
        const bool isPlain = value.kind != ValueKind::Null && value.kind != ValueKind::Bytes;
        // A number 5 for a text column becomes the text 5. Bytes and nulls are left as they are.
        if (group == ColumnTypeClass::Text && isPlain && value.kind != ValueKind::Text) {
            value = {.kind = ValueKind::Text, .bytes = cellText(m_rows.cell(row, column)).toUtf8()};
        } else if (group == ColumnTypeClass::Numeric && value.kind == ValueKind::Text) {
            value.kind = ValueKind::Decimal; // whose literal is a text where it is no number
            // The text " 12 " becomes the decimal 12, and a blank one an empty value.
            value.bytes = value.bytes.trimmed();
            if (value.bytes.isEmpty())
                value = {};
        } else if (group == ColumnTypeClass::Boolean && value.kind == ValueKind::Text) {
            // " TRUE " and "1" become true. Any other word stays a text and is left to
            // sqlValueLiteral.
            const QByteArray word = value.bytes.trimmed().toLower();
            if (word == "true" || word == "1")
                value = {.kind = ValueKind::Bool, .integer = 1};
            else if (word == "false" || word == "0")
                value = {.kind = ValueKind::Bool, .integer = 0};
        }
        const QString literal = sqlValueLiteral(dialect, value, type);
        if (!literal.isEmpty())
            return literal;
        // Thrown before anything of this statement is sent, and with its row, so no search row by
        // row is needed.
        EngineError error(
            EngineError::NotSupported,
            u"%1 holds a value that this server cannot store."_s.arg(m_target.columns[column]));
        error.row = row;
        error.column = m_target.columns[column];
        throw EngineError(error);
    }

    // "Cannot insert the value NULL into column 'price', table ..."
    QString refusedColumn(const QString &message) const
    {
        // Matches the English wording; any other message leaves the column empty.
        for (const QString &column : m_target.columns) {
            if (message.contains(u"column '%1'"_s.arg(column)))
                return column;
        }
        return {};
    }

    SqlServerSession &m_session;
    const InsertTarget &m_target;
    const ResultTable &m_rows;
    const QString m_table;
    const InsertMode m_mode;
    QStringList m_types; // of the target's columns; empty: unknown
    QString m_identity;
    bool m_fillsIdentity = false;
};

// Needs an open transaction, as the savepoint does. Returns the rows written, without those that
// Ignore passed over.
qint64 SqlServerSession::writeRows(const InsertTarget &target, const ResultTable &rows)
{
    return RowInsert(*this, target, rows).write();
}
