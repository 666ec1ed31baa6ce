/*
 * Turns rows of an import into the text of one PL/SQL block, and finds the row behind an error of
 * that block. RowStatements writes the statement of a row; oracleRowBlock strings them together
 * and notes the line on which each begins, which refusedRow later searches. The statements count
 * written rows in the variable n, which the block leaves in CLIENT_INFO, where writtenRowsQuestion
 * reads it.
 */
#include "engines/oracle/oracle_rows.h"

#include "engines/insert_statement.h"
#include "sql/literals.h"
#include "sql/names.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{.engine = EngineId::Oracle};

// The server compiles each block anew, which takes longer than the rows from some size on.
static constexpr qint64 mostRows = 300;
// Tested before a row is added, so the last row may carry the text beyond it, and a single huge
// row still gets its block.
static constexpr qsizetype mostLength = 200'000;

// One row's statements, on as many lines as its texts have.
class RowStatements
{
public:
    // Keeps references to the target and the types, which must outlive the object. The quoted
    // names and the head of the INSERT are the same for each row and are built once.
    RowStatements(const InsertTarget &target, const QStringList &types)
        : m_target(target)
        , m_types(types)
        , m_table(qualifyName(dialect, target.schema, target.table))
    {
        for (const QString &column : target.columns)
            m_names.append(quoteIdentifier(dialect, column));
        m_insert = u"INSERT INTO %1 ("_s.arg(m_table) + m_names.join(", "_L1) + ") VALUES ("_L1;
    }

    QString of(const ResultTable &rows, qint64 row) const
    {
        QStringList values;
        for (int i = 0; i < m_names.size(); ++i) {
            values.append(sqlValueLiteral(dialect, rows.cell(row, i).toValue(), m_types.value(i)));
            // An empty literal means that the value has no written form; a null arrives as the
            // word NULL.
            if (!values.last().isEmpty())
                continue;
            EngineError error(EngineError::NotSupported,
                              u"The value cannot be written in a statement."_s);
            error.row = row;
            error.column = m_target.columns[i];
            throw EngineError(error);
        }
        // The count stands behind the INSERT, so a row that raises an error is not counted, even
        // when the error is then ignored.
        const QString insert = m_insert + values.join(", "_L1) + "); n := n + 1;"_L1;
        switch (m_target.mode) {
        case InsertMode::Append:
            return insert;
        case InsertMode::Ignore:
            return u"BEGIN "_s + insert + u" EXCEPTION WHEN DUP_VAL_ON_INDEX THEN NULL; END;"_s;
        case InsertMode::Update:
            break;
        }
        // Without the whole key no existing row can be singled out, so the row is simply inserted.
        // Otherwise updateOf leaves an IF open, and the INSERT stands in its ELSE.
        return hasWholeKey(m_target) ? updateOf(values) + insert + u" END IF;"_s : insert;
    }

private:
    QString updateOf(const QStringList &values) const
    {
        QStringList changes;
        QStringList conditions;
        for (int i = 0; i < m_names.size(); ++i) {
            const bool isKey = m_target.key.contains(m_target.columns[i]);
            // In SQL nothing equals NULL, so a null in the key has to be compared with IS NULL.
            const bool isNull = values[i] == "NULL"_L1;
            if (isKey) {
                conditions.append(m_names[i] + (isNull ? u" IS NULL"_s : u" = "_s + values[i]));
            } else {
                changes.append(m_names[i] + u" = "_s + values[i]);
            }
        }
        // Setting a column to itself changes nothing, but SQL%ROWCOUNT still tells whether the row
        // exists.
        if (changes.isEmpty()) // the key is all there is
            changes.append(m_names.first() + u" = "_s + m_names.first());
        return u"UPDATE %1 SET "_s.arg(m_table) + changes.join(", "_L1) + " WHERE "_L1
            + conditions.join(" AND "_L1) + u"; IF SQL%ROWCOUNT > 0 THEN n := n + 1; ELSE "_s;
    }

    const InsertTarget &m_target;
    const QStringList &m_types;
    const QString m_table;
    QStringList m_names;
    QString m_insert;
};

OracleRowBlock oracleRowBlock(const InsertTarget &target, const QStringList &types,
                              const ResultTable &rows, qint64 first)
{
    const RowStatements statements(target, types);
    OracleRowBlock block{.sql = u"DECLARE n NUMBER := 0;\nBEGIN\n"_s};
    int line = 3;
    const qint64 end = std::min(rows.rowCount(), first + mostRows);
    for (qint64 row = first; row < end && block.sql.size() < mostLength; ++row) {
        const QString statement = statements.of(rows, row);
        block.lines.append(line);
        line += int(statement.count(QLatin1Char('\n'))) + 1;
        block.sql += statement + QLatin1Char('\n');
        ++block.rows;
    }
    block.sql += u"DBMS_APPLICATION_INFO.SET_CLIENT_INFO(n);\nEND;"_s;
    return block;
}

qint64 OracleRowBlock::refusedRow(const QString &message) const
{
    // Behind an error of a statement, in front of one that was found before any of them ran. The
    // words are in the server's language; behind a name in quotes stands a line of that object.
    static const QRegularExpression place(u"ORA-06512: [^\"\\d\\n]*(\\d+)|"
                                          "ORA-06550: \\D*(\\d+)"_s);
    const QRegularExpressionMatch match = place.match(message);
    if (!match.hasMatch())
        return -1;
    const auto behind = std::upper_bound(lines.begin(), lines.end(),
                                         match.captured(match.lastCapturedIndex()).toInt());
    return behind - lines.begin() - 1;
}

QString OracleRowBlock::withoutLine(QString message)
{
    // Bound to the end of the message, and it admits no quotes, so lines that name a stored object
    // stay.
    static const QRegularExpression line(u"\\s*ORA-06512: [^\"\\d\\n]*\\d+[^\\d\\n]*\\s*$"_s);
    return message.remove(line);
}
