/*
 * Fills a table that numbers a column by itself and sets its counter behind the numbers brought
 * in. fillCountedTable runs the caller's fill in a transaction; if Oracle refuses the numbers, it
 * loosens the column's definition, fills again and puts the definition back. TableCounters works
 * on the columns it is given: move sets PostgreSQL's sequences inside the transaction, define
 * alters Oracle's columns behind it. ExportedTable makes the lines for Oracle, and must have read
 * the numbering first.
 */
#include "import_export/table_counters.h"

#include "import_export/borrowed_session.h"
#include "import_export/table_rows.h"
#include "sql/names.h"

using namespace Qt::StringLiterals;

TransferEnd fillCountedTable(const EngineRow &row, EngineSession &session,
                             const EngineCatalog &catalog, const TableName &table,
                             TransferNotes &notes, const std::function<TransferEnd()> &fill,
                             bool canRollBack)
{
    // Empty as long as no definition is to be changed: the code behind the transaction then has
    // nothing to put back.
    QStringList wayBack;
    const auto run = [&session](const QStringList &lines) {
        for (const QString &line : lines)
            session.execute(line.chopped(1)); // its ";"
    };
    // May call fill twice, so fill must be able to start again from its first row.
    const auto fillAsAllowed = [&] {
        try {
            return fill();
        } catch (const EngineError &error) {
            // A block tells it behind an error of its own.
            if (!isOracleType(row.dialect()) || !error.message.contains("ORA-32795"_L1))
                throw;
        }
        // An ALTER TABLE commits in Oracle: rows of the first try would stay, and the second would
        // bring them again.
        session.execute(QString::fromLatin1(row.transaction.rollback));
        const ScriptWords words = scriptWords(row, session.state());
        ExportedTable counted{.table = table,
                              .columns = catalog.columns(session, {table}).value(0)};
        counted.readNumbering(words, session, catalog);
        notes.log(u"The table takes the numbers of the file during this import."_s);
        wayBack = counted.takeNumbers(words, false);
        run(counted.takeNumbers(words, true));
        return fill();
    };
    TransferEnd end = inOneTransaction(row, session, fillAsAllowed, canRollBack);
    if (wayBack.isEmpty())
        return end;
    try {
        session.goOnToCleanUp();
        if (end.kind != TransferEnd::Success) // a definition would keep the rows
            session.execute(QString::fromLatin1(row.transaction.rollback));
        run(wayBack);
    } catch (const EngineError &error) {
        const QString rest = u"The table still takes numbers of others. Run this: %1"_s.arg(
            wayBack.join(QLatin1Char(' ')));
        notes.log(error.message + QLatin1Char('\n') + rest);
        end.text += (end.text.isEmpty() ? QString() : u"\n"_s) + rest;
        // The rows are in, but the column is still defined otherwise. An end that was no success
        // keeps its kind.
        if (end.kind == TransferEnd::Success)
            end.kind = TransferEnd::Incomplete;
    }
    return end;
}

void TableCounters::move(EngineSession &session, TransferNotes &notes) const
{
    if (!isWholePostgres(row))
        return;
    for (const ColumnSummary &column : columns) {
        if (!column.isAutomatic)
            continue;
        try {
            // Without a savepoint, one refused statement would make PostgreSQL refuse the rest of
            // the transaction, and the rows would be lost with it.
            inSavepoint(row, session, [&] { moveOne(session, column.name); });
        } catch (const EngineError &error) {
            if (error.kind != EngineError::Server)
                throw;
            notes.log(u"The counter of column %1 stays where it was: %2"_s.arg(column.name,
                                                                               error.message));
        }
    }
}

void TableCounters::moveOne(EngineSession &session, const QString &column) const
{
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    const QString name = qualifyName(dialect, table.schema, table.name);
    const QString sequence = session
                                 .query(u"SELECT pg_get_serial_sequence(%1, %2)"_s.arg(
                                     textLiteral(dialect, name), textLiteral(dialect, column)))
                                 ->cell(0, 0)
                                 .toText();
    if (sequence.isEmpty())
        return;
    // Moves the counter forwards only. With last_value 12 already given out and 40 as the highest
    // number, 40 > 12 sets it to 40, and the next row gets 41. A new sequence stands at 1 with
    // is_called false and counts as 0, so that a row numbered 1 moves it too. In an empty table
    // max is NULL and nothing is set. The sequence's name comes back quoted where it needs quotes,
    // so it can follow FROM as it is.
    session.query(u"SELECT setval(%1, m.most) FROM (SELECT max(%2) AS most FROM %3) "
                  "m WHERE m.most > (SELECT CASE WHEN is_called THEN last_value "
                  "ELSE last_value - 1 END FROM %4)"_s.arg(textLiteral(dialect, sequence),
                                                           quoteIdentifier(dialect, column), name,
                                                           sequence));
}

void TableCounters::define(EngineSession &session, const EngineCatalog &catalog,
                           TransferNotes &notes) const
{
    if (!isOracleType(row.dialect()) || std::ranges::none_of(columns, &ColumnSummary::isAutomatic))
        return;
    ExportedTable counted{.table = table, .columns = columns};
    const ScriptWords words = scriptWords(row, session.state());
    // Only the closing lines are run: their START WITH LIMIT VALUE makes Oracle look up the
    // highest number in the column. The rows are in by now, so an error becomes a note.
    try {
        counted.readNumbering(words, session, catalog);
        for (const QString &line : counted.takeNumbers(words, false))
            session.execute(line.chopped(1)); // its ";"
    } catch (const EngineError &error) {
        notes.log(u"The counter of this table stays where it was: %1"_s.arg(error.message));
    }
}
