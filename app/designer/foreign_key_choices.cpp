/*
 * Reads the tables of a schema and then the columns of one of them, and turns both into entries
 * for a choice. componentComplete() starts loadTables(), which settles on a table and goes on to
 * loadColumns(); setTable() later enters at loadColumns() directly. Both reads work on the same
 * members and report through changed(). An engine error ends up as text in m_errorText, not as an
 * exception for the caller.
 */
#include "designer/foreign_key_choices.h"

#include "engines/database_adapter.h"
#include "flow/flow.h"
#include "sql/column_definition.h"

using namespace Qt::StringLiterals;

void ForeignKeyChoices::componentComplete()
{
    m_isComplete = true;
    startFlow("Reading tables for a foreign key failed", loadTables());
}

static QVariantMap entry(const QString &text, const QString &value)
{
    return {{u"text"_s, text}, {u"value"_s, value}};
}

QVariantList ForeignKeyChoices::tables() const
{
    QVariantList entries;
    for (const QString &table : m_tables)
        entries.append(entry(table, table));
    return entries;
}

QVariantList ForeignKeyChoices::columns() const
{
    QVariantList entries;
    for (const ColumnSummary &column : m_columns)
        entries.append(
            entry(column.name + u" ("_s + column.dataType + QLatin1Char(')'), column.name));
    return entries;
}

QVariantList ForeignKeyChoices::actions() const
{
    QVariantList entries;
    for (const QString &action : onDeleteActions(m_session ? m_session->dialect() : Dialect()))
        entries.append(entry(action, action));
    return entries;
}

// A new table may have none of its own: then it goes where the statement puts it.
QString ForeignKeyChoices::schemaToRead() const
{
    // The last line uses m_session without a test, so callers make sure of an adapter first:
    // having one means there is a session.
    if (!m_schema.isEmpty())
        return m_schema;
    return hasSchemas(m_session->dialect()) ? u"public"_s : m_database;
}

// What a key leads to stays its choice, also where it is not listed: SQLite answers a name as the
// REFERENCES clause writes it, and a role may not see the table.
template <typename Entry, typename NameOf>
static void keepChoice(QList<Entry> &entries, const QString &name, NameOf nameOf)
{
    // An exact match is looked for first, so a list with both "a" and "A" stays as it is. With
    // "Users" listed and "users" chosen, the entry is rewritten to "users". With no match at all,
    // a new entry with only its name set goes to the front.
    const auto find = [&](Qt::CaseSensitivity sensitivity) {
        return std::ranges::find_if(
            entries, [&](Entry &entry) { return nameOf(entry).compare(name, sensitivity) == 0; });
    };
    if (name.isEmpty() || find(Qt::CaseSensitive) != entries.end())
        return;
    auto entry = find(Qt::CaseInsensitive);
    if (entry == entries.end())
        entry = entries.insert(entries.begin(), Entry());
    nameOf(*entry) = name;
}

QCoro::Task<void> ForeignKeyChoices::loadTables()
{
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    try {
        if (!adapter)
            throw notConnectedError();
        m_tables = co_await whileAlive(this, adapter->listTables(m_database, schemaToRead()));
        if (m_tables.isEmpty())
            m_errorText = u"No tables found in this schema to reference."_s;
        else if (m_table.isEmpty())
            m_table = m_tables.first();
        else
            keepChoice(m_tables, m_table, [](QString &table) -> QString & { return table; });
    } catch (const EngineError &error) {
        m_errorText = error.message;
    }
    // loadColumns() will not run without tables, so loading has to end here. A failed read comes
    // this way too and keeps its own message.
    if (m_tables.isEmpty()) {
        m_isLoading = false;
        Q_EMIT changed();
        co_return;
    }
    Q_EMIT changed();
    co_await whileAlive(this, loadColumns());
}

QCoro::Task<void> ForeignKeyChoices::loadColumns()
{
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    // The choice can change during the wait, so the name that was asked for is kept to compare
    // with afterwards.
    const QString table = m_table;
    m_isLoading = true;
    m_errorText.clear();
    QList<ColumnSummary> columns;
    // Kept apart from m_errorText until the answer proves current, so that a late failure for an
    // earlier table does not show up under the present one.
    QString errorText;
    try {
        if (!adapter)
            throw notConnectedError();
        columns
            = co_await whileAlive(this, adapter->listColumns(m_database, schemaToRead(), table));
    } catch (const EngineError &error) {
        errorText = error.message;
    }
    // m_isLoading is left alone here, as the read for the newer table ends it.
    if (table != m_table)
        co_return; // another one was chosen meanwhile
    m_columns = columns;
    m_errorText = errorText;
    m_isLoading = false;
    // After a failed read the list is empty, and a chosen column becomes its single entry.
    keepChoice(m_columns, m_column, [](ColumnSummary &column) -> QString & { return column.name; });
    if (m_column.isEmpty() && !m_columns.isEmpty())
        m_column = m_columns.first().name;
    Q_EMIT changed();
}

void ForeignKeyChoices::setTable(const QString &table)
{
    if (m_table == table)
        return;
    m_table = table;
    // While QML still sets the properties, session or schema may not be there yet; the name is
    // only stored and loadTables() picks it up.
    if (!m_isComplete)
        return;
    // The column belonged to the table before. Left in place, keepChoice() would add it to the
    // columns of the new one.
    m_column.clear();
    m_columns.clear();
    Q_EMIT changed();
    startFlow("Reading columns for a foreign key failed", loadColumns());
}

void ForeignKeyChoices::setColumn(const QString &column)
{
    if (m_column == column)
        return;
    m_column = column;
    Q_EMIT changed();
}
