/*
 * Reads the columns of one table when a form opens, then builds statements and warnings for that
 * form from them. load runs once and signals loadedChanged however it ends, unless it is cut off
 * or another kind of error escapes. The methods after it are plain reads of what it stored, and
 * return empty texts while the session is missing.
 */
#include "schema/table_statements.h"

#include "engines/database_adapter.h"
#include "flow/flow.h"
#include "sql/names.h"
#include "sql/schema_statements.h"

using namespace Qt::StringLiterals;

void TableStatements::componentComplete()
{
    // QML calls this once the properties are set, so the session and the names of the table are
    // known by now.
    startFlow("Reading the columns of a form failed", load());
}

QCoro::Task<void> TableStatements::load()
{
    // The adapter can go away during the wait for the columns. The guarded pointer is then null,
    // which is why it is tested again afterwards.
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    if (!adapter) {
        m_errorText = u"Not connected"_s;
        Q_EMIT loadedChanged();
        co_return;
    }
    try {
        m_columns = co_await whileAlive(this, adapter->listColumns(m_database, m_schema, m_table));
        if (adapter && isSqliteType(adapter->dialect())) {
            // SQLite keeps the text of a table and of its indexes and triggers here. Indexes it
            // made by itself have no text and are left out.
            const QString read = u"SELECT type, name, sql FROM sqlite_master "
                                 "WHERE tbl_name = %1 AND sql IS NOT NULL ORDER BY name"_s.arg(
                                     textLiteral(adapter->dialect(), m_table));
            const auto texts = co_await whileAlive(this, adapter->queryIn(QString(), read));
            for (qint64 row = 0; row < texts->rowCount(); ++row) {
                // The table's own text is kept for the copy; of everything else only the name is
                // needed for the warning.
                if (texts->cell(row, 0).toText() == "table"_L1)
                    m_storedText = texts->cell(row, 2).toText();
                else
                    m_besideTable.append(texts->cell(row, 1).toText());
            }
        }
        // Reached only when all reads worked. After a failure in the second one the columns are
        // there, but duplicate still returns nothing.
        m_isLoaded = true;
    } catch (const EngineError &error) {
        m_errorText = u"Failed to load columns: "_s + error.message;
    }
    Q_EMIT loadedChanged();
}

QString TableStatements::copyProblem() const
{
    if (!m_session || !isOracleType(m_session->dialect()))
        return {};
    // Names the first such column only, as one is enough to rule out the copy.
    for (const ColumnSummary &column : m_columns) {
        if (column.fullType == "LONG"_L1 || column.fullType == "LONG RAW"_L1) {
            return u"The server copies no columns of the type %1, such as %2."_s.arg(
                column.fullType, column.name);
        }
    }
    return {};
}

QString TableStatements::missingInCopy() const
{
    if (!m_session || !m_isLoaded)
        return {};
    const Dialect dialect = m_session->dialect();
    // What a copy loses depends on the dialect: here the names of indexes and triggers, next a
    // fixed sentence, and for the rest the columns with foreign keys.
    if (isSqliteType(dialect)) {
        return m_besideTable.isEmpty()
            ? QString()
            : u"The copy does not get: %1."_s.arg(m_besideTable.join(", "_L1));
    }
    if (isSqlServerType(dialect) || isOracleType(dialect))
        return u"Of these, the copy gets the primary key alone."_s;
    QStringList columns;
    for (const ColumnSummary &column : m_columns) {
        if (column.isForeignKey)
            columns.append(column.name);
    }
    return columns.isEmpty()
        ? QString()
        : u"The copy does not get the foreign keys of: %1."_s.arg(columns.join(", "_L1));
}

bool TableStatements::hasColumn(const QString &name) const
{
    // Upper and lower case count as different.
    return std::ranges::any_of(
        m_columns, [&name](const ColumnSummary &column) { return column.name == name; });
}

QString TableStatements::select(const QString &limit, bool distinct, const QString &column) const
{
    if (!m_session)
        return {};
    const Dialect dialect = m_session->dialect();
    bool isNumber = false;
    const qint64 typed = limit.trimmed().toLongLong(&isNumber);
    const QString columns = column.isEmpty() ? u"*"_s : quoteIdentifier(dialect, column);
    // " 50 " gives 50, while an empty field or "abc" gives 100. Zero and negative numbers are
    // passed on as typed.
    return buildLimitedSelect(dialect, columns, isNumber ? typed : 100,
                              qualifyName(dialect, m_schema, m_table), distinct)
        + QLatin1Char(';');
}

static CopiedColumn::Kind kindOf(const ColumnSummary &column)
{
    // Tested first, so a generated column is never taken for a plain or numbered one.
    if (column.isGenerated)
        return CopiedColumn::Generated;
    if (!column.isAutomatic)
        return CopiedColumn::Plain;
    const QString number = column.defaultValue.value_or(QString());
    // An automatic column with the default nextval('orders_id_seq') is Serial, and one without a
    // default is Numbered.
    if (number.startsWith("nextval("_L1))
        return CopiedColumn::Serial;
    // What another expression numbers goes on by itself.
    return number.isEmpty() ? CopiedColumn::Numbered : CopiedColumn::Plain;
}

QString TableStatements::duplicate(const QString &newName, bool withRows, bool withIndexes) const
{
    // Without the loaded columns the copy would be built from an empty list.
    if (!m_isLoaded || !m_session)
        return {};
    TableCopy copy{.schema = m_schema,
                   .table = m_table,
                   .newName = newName.trimmed(),
                   .columns = {},
                   .withRows = withRows,
                   .withIndexes = withIndexes,
                   .likeOnly = m_session->profile().engine.row().skipsReplicationRole,
                   .storedText = m_storedText};
    for (const ColumnSummary &column : m_columns)
        copy.columns.append({column.name, kindOf(column), column.isPrimaryKey});
    return buildDuplicateTableSql(m_session->serviceDialect(), copy);
}
