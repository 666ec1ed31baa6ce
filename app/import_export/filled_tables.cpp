#include "import_export/filled_tables.h"

#include "import_export/script_words.h"
#include "sql/inserts.h"

using namespace Qt::StringLiterals;

bool FilledTables::canRollBack(const QString &written)
{
    const auto known = m_canRollBack.constFind(written);
    if (known != m_canRollBack.cend())
        return *known;
    bool can = false;
    try {
        const QString look = u"SELECT * FROM %1 WHERE 1 = 0"_s.arg(written);
        const auto source = m_import.rules->sourceTable(m_session, *m_session.query(look), look);
        can = source && source->isTable && source->canRollBack;
    } catch (const EngineError &error) {
        if (error.kind != EngineError::Server)
            throw; // the INSERT itself will tell the rest
    }
    m_canRollBack.insert(written, can);
    return can;
}

// Whether the server gives the rows something by itself, such as a number by which later ones may
// name them. In a list it may leave numbers out, one that is refused uses them up, and PostgreSQL's
// triggers see all of a list at once.
bool FilledTables::addsTo(const QByteArray &inserts, const ScriptObjects &objects)
{
    if (!isMySqlType(dialect()) && !isPostgresFamilyType(dialect()))
        return false;
    const QList<NamedObject> tables = effectOf(dialect(), inserts).objects;
    if (tables.isEmpty() || m_session.state().transaction == TransactionState::Failed)
        return true;
    const QString key = objects.keyOf(tables.first());
    if (!m_additions.contains(key)) {
        const TableName table{objects.schemaOf(tables.first()), tables.first().name};
        QList<ColumnSummary> columns = m_import.catalog->columns(m_session, {table}).value(0);
        columns.removeIf([](const ColumnSummary &column) { return column.isHidden; });
        m_additions.insert(key, {columns, hasTriggers(table)});
    }
    const Additions &additions = m_additions[key];
    const auto adds = [&](const ColumnSummary &column) {
        const bool isCalled = column.defaultValue && column.defaultValue->contains(u'(');
        if (column.isGenerated || (!column.isAutomatic && !isCalled))
            return false;
        const qsizetype place = placeOfValue(dialect(), inserts, column.name,
                                             &column - additions.columns.constData());
        return place < 0
            || (column.isAutomatic && isMySqlType(dialect())
                && leavesNumber(dialect(), inserts, place));
    };
    return additions.hasTriggers || std::ranges::any_of(additions.columns, adds);
}

// Or rules.
bool FilledTables::hasTriggers(const TableName &table)
{
    if (!isWholePostgres(m_import.row))
        return false;
    const auto found = m_session.query(
        u"SELECT 1 FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n "
        "ON n.oid = c.relnamespace WHERE n.nspname = %1 AND c.relname = %2 AND (c.relhasrules "
        "OR EXISTS (SELECT 1 FROM pg_catalog.pg_trigger WHERE tgrelid = c.oid "
        "AND NOT tgisinternal))"_s.arg(textLiteral(dialect(), table.schema),
                                       textLiteral(dialect(), table.name)));
    return found->rowCount() > 0;
}

bool FilledTables::takesLists(const QByteArray &inserts, const ScriptObjects &objects)
{
    // A table that cannot roll back would keep the rows before a bad one, and get them twice.
    const FilledTable table = filledTable(dialect(), inserts).value_or(FilledTable());
    const QString written = QString::fromUtf8(inserts.mid(table.start, table.length));
    return (!isMySqlType(dialect()) || canRollBack(written)) && !addsTo(inserts, objects);
}

void FilledTables::forget()
{
    m_canRollBack.clear();
    m_additions.clear();
}
