/*
 * Sets PostgreSQL's search_path so that names without a schema in a script mean the chosen schema.
 * lead() or leadFill() goes before a statement and follow() after it. The path is either the
 * schema alone or the schema with others behind it, and m_isAlone remembers which, being empty
 * when that is unknown.
 */
#include "import_export/schema_path.h"

#include "sql/literals.h"

#include "sql/names.h"

using namespace Qt::StringLiterals;

// Members are initialized in the order of their declaration, so m_quoted must be declared before
// m_path.
SchemaPath::SchemaPath(const Dialect &dialect, const QString &schema)
    : m_dialect(dialect)
    , m_schema(schema)
    , m_quoted(quoteIdentifier(dialect, schema))
    , m_path(m_quoted + u", public"_s)
{ }

bool SchemaPath::hasRelation(EngineSession &session, const QString &name) const
{
    const auto found
        = session.query(u"SELECT 1 FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n "
                        "ON n.oid = c.relnamespace WHERE c.relname = %2 "
                        "AND (n.nspname = %1 OR (n.nspname LIKE 'pg#_temp#_%' ESCAPE '#' "
                        "AND pg_catalog.pg_table_is_visible(c.oid)))"_s.arg(
                            textLiteral(m_dialect, m_schema), textLiteral(m_dialect, name)));
    return found->rowCount() > 0;
}

// True where a name could otherwise be found in a later schema of the path. If orders exists only
// in public, an ALTER TABLE orders gets the schema alone and is refused instead of changing
// public.orders.
bool SchemaPath::needsSchemaAlone(EngineSession &session, const StatementEffect &effect) const
{
    if (effect.kind == StatementEffect::Drops)
        return true;
    const bool isVague
        = effect.kind == StatementEffect::Changes || effect.kind == StatementEffect::Extends;
    if (isVague && effect.objects.isEmpty())
        return true;
    QList<NamedObject> old = effect.others;
    if (effect.kind != StatementEffect::Makes)
        old += effect.objects;
    return std::ranges::any_of(old, [&](const NamedObject &object) {
        // A new table may name itself, as in a foreign key to its own rows, and cannot be found
        // yet.
        const bool isItself = effect.kind == StatementEffect::Makes && !effect.objects.isEmpty()
            && effect.objects.first().name == object.name;
        if (isItself || !object.schema.isEmpty() || object.isSchema())
            return false;
        const bool isRelation = object.type == "TABLE" || object.type == "INDEX";
        return !isRelation || !hasRelation(session, object.name);
    });
}

void SchemaPath::lead(EngineSession &session, const StatementEffect &effect)
{
    m_filled.clear();
    if (session.state().transaction == TransactionState::Failed)
        return; // nothing runs there
    const bool isAlone = needsSchemaAlone(session, effect);
    // An empty m_isAlone equals neither value, so the path is then set anew.
    if (m_isAlone == isAlone)
        return;
    // Without the schema, what is made would lie in the next one.
    session.execute(
        u"SELECT set_config('search_path', CASE WHEN EXISTS (SELECT 1 "
        "FROM pg_catalog.pg_namespace WHERE nspname = %1) THEN %2 ELSE %3 END, false)"_s.arg(
            textLiteral(m_dialect, m_schema), textLiteral(m_dialect, isAlone ? m_quoted : m_path),
            textLiteral(m_dialect, m_quoted)));
    m_isAlone = isAlone;
}

void SchemaPath::leadFill(EngineSession &session, const QString &written, QByteArrayView statement)
{
    if (m_filled.contains(written))
        return;
    // lead() clears m_filled, so the names are kept aside. They come back only with the wide path,
    // and the next INSERT into the same table then skips the parsing and the lookup.
    const QSet<QString> filled = m_filled;
    lead(session, effectOf(m_dialect, statement));
    if (m_isAlone == false) {
        m_filled = filled;
        m_filled.insert(written);
    }
}

void SchemaPath::follow(EngineSession &session, const StatementEffect &effect,
                        QByteArrayView statement)
{
    if (!effect.objects.isEmpty() && !effect.objects.first().isSchema())
        return;
    // A schema may have come or gone, or the statement may have set the path itself, so nothing
    // known before holds.
    m_isAlone.reset();
    m_filled.clear();
    const bool isOwnPath = statement.toByteArray().toLower().contains("search_path")
        && session.state().transaction != TransactionState::Failed;
    if (!isOwnPath)
        return;
    const QString path
        = session.query(u"SELECT current_setting('search_path')"_s)->cell(0, 0).toText();
    // A path that the script sets is taken over only if it begins with this schema. Otherwise
    // m_path stays, and the next lead() puts it back.
    const QString first = path.section(u',', 0, 0).trimmed();
    if (first == m_quoted || first == m_schema)
        m_path = path;
}
