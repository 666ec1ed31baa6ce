/*
 * Builds the SQL for creating and changing schemas and databases, copying a table and setting SQL
 * Server's extended properties, and returns it as text without running it. The dialect chooses the
 * syntax, and names and texts mostly pass through quoteIdentifier, qualifyName and textLiteral. A
 * new Oracle user's statement carries a placeholder for the password, which withPassword fills in
 * and withoutPassword puts back. Copying a table goes through Duplicate, which gathers the
 * statements of one engine in the order they must run. Two checks at the end judge database names
 * and the length of names.
 */
#include "sql/schema_statements.h"

#include "sql/literals.h"
#include "sql/names.h"

#include <QRegularExpression>
#include <QStringBuilder>
#include <QStringList>

using namespace Qt::StringLiterals;

static const QString passwordPlaceholder = u"\"<password>\""_s;

QString withPassword(QString sql, const QString &password)
{
    // The quotes belong to what is replaced, so the password lands between quotes of its own.
    return password.isEmpty() ? sql : sql.replace(passwordPlaceholder, u'"' % password % u'"');
}

QString withoutPassword(QString sql, const QString &password)
{
    // An empty password would search for two adjacent quotes, which a doubled quote in an
    // identifier also has.
    return password.isEmpty() ? sql : sql.replace(u'"' % password % u'"', passwordPlaceholder);
}

// In the tablespace where the tables of new users go, which has another name in each database.
static QString unlimitedQuota(const Dialect &dialect, const QString &user)
{
    // The inner block keeps 'USERS' when the query fails. The tablespace is known only at run
    // time, so the literal put in for %1 ends behind an opening quote, and the block appends the
    // name and the closing quote. The "/" on its own line makes SQL*Plus run the block.
    return u"DECLARE\n"
           "  place VARCHAR2(128) := 'USERS';\n"
           "BEGIN\n"
           "  BEGIN\n"
           "    EXECUTE IMMEDIATE 'SELECT property_value FROM database_properties "
           "WHERE property_name = ''DEFAULT_PERMANENT_TABLESPACE''' INTO place;\n"
           "  EXCEPTION WHEN OTHERS THEN NULL; -- not every user may ask\n"
           "  END;\n"
           "  EXECUTE IMMEDIATE %1 || place || '\"';\n"
           "END;\n/"_s.arg(
               textLiteral(dialect, u"ALTER USER "_s % user % u" QUOTA UNLIMITED ON \""));
}

QString buildCreateSchemaSql(const Dialect &dialect, QStringView name)
{
    if (isOracleType(dialect)) {
        // Oracle folds unquoted names to upper case, so a user made as SHOP is found by an
        // unquoted shop.
        const QString user = quoteIdentifier(dialect, name.toString().toUpper());
        return u"CREATE USER "_s % user % u" IDENTIFIED BY " % passwordPlaceholder
            % u";\nGRANT CONNECT, RESOURCE, CREATE SESSION TO " % user % u";\n"
            % unlimitedQuota(dialect, user);
    }
    return u"CREATE SCHEMA "_s % quoteIdentifier(dialect, name) % u';';
}

static QString sqlServerOwnerSql(const Dialect &dialect, QStringView database, QStringView owner)
{
    return u"ALTER AUTHORIZATION ON DATABASE::"_s % quoteIdentifier(dialect, database) % u" TO "
        % quoteIdentifier(dialect, owner) % u';';
}

QString buildCreateDatabaseSql(const Dialect &dialect, QStringView name, QStringView owner)
{
    QString sql = u"CREATE DATABASE "_s % quoteIdentifier(dialect, name);
    // PostgreSQL names the owner within the statement, while SQL Server needs a second one behind
    // it. For other engines the owner is ignored.
    if (!owner.isEmpty() && isPostgresFamilyType(dialect))
        sql += u" OWNER "_s % quoteIdentifier(dialect, owner);
    sql += u';';
    if (!owner.isEmpty() && isSqlServerType(dialect))
        sql += u'\n' % sqlServerOwnerSql(dialect, name, owner);
    return sql;
}

QString buildModifyDatabaseSql(const Dialect &dialect, QStringView database, QStringView newName,
                               QStringView owner)
{
    QStringList statements;
    // An empty new name means that the name stays. The comparison is case-sensitive, so shop to
    // Shop counts as a renaming.
    const bool renames = !newName.isEmpty() && newName != database;
    const QString alter = u"ALTER DATABASE "_s;
    if (isSqlServerType(dialect)) {
        if (renames) {
            statements << alter % quoteIdentifier(dialect, database) % u" MODIFY NAME = "
                    % quoteIdentifier(dialect, newName) % u';';
        }
        // The renaming above has run by then, so the owner's statement must use the new name: from
        // shop to store, it addresses store.
        if (!owner.isEmpty())
            statements << sqlServerOwnerSql(dialect, renames ? newName : database, owner);
    } else if (isPostgresFamilyType(dialect)) {
        if (renames) {
            statements << alter % quoteIdentifier(dialect, database) % u" RENAME TO "
                    % quoteIdentifier(dialect, newName) % u';';
        }
        if (!owner.isEmpty()) {
            statements << alter % quoteIdentifier(dialect, renames ? newName : database)
                    % u" OWNER TO " % quoteIdentifier(dialect, owner) % u';';
        }
    }
    // Also the answer for engines that neither branch handles, so the result is never empty.
    return statements.isEmpty() ? u"-- No changes"_s : statements.join(u'\n');
}

// "customers_copy_id_seq", as the server would call it, within its 63 bytes.
static QString sequenceName(const QString &table, const QString &column)
{
    const QString ending = u'_' % column.left(20) % u"_seq"_s;
    QString start = table;
    // The limit counts UTF-8 bytes, not characters. A table name of 60 ASCII letters with the
    // column id has the ending "_id_seq" of 7 bytes, so 4 letters go and 56 + 7 = 63 remain.
    while (!start.isEmpty() && (start + ending).toUtf8().size() > 63)
        start.chop(1);
    return start + ending;
}

static QString withName(const QString &storedText, const QString &newName)
{
    // The name may stand in any of SQLite's quoting styles, where a doubled quote does not end it.
    // An unquoted one ends at a space, a parenthesis or the slash of a comment.
    static const QRegularExpression beginning(
        uR"(^CREATE TABLE\s+("(?:[^"]|"")*"|`(?:[^`]|``)*`|'(?:[^']|'')*'|\[[^\]]*\]|[^\s(/]+))"_s);
    const QRegularExpressionMatch match = beginning.match(storedText);
    // Only the name is exchanged: "CREATE TABLE [old one](id INTEGER)" becomes "CREATE TABLE
    // fresh(id INTEGER)". The new name goes in as it is, so it must be quoted already. A null
    // string tells the caller that the text was not understood.
    return match.hasMatch() ? u"CREATE TABLE "_s % newName % storedText.mid(match.capturedEnd())
                            : QString();
}

namespace {

// Builds the statements of one copy, engine by engine.
class Duplicate
{
public:
    Duplicate(const Dialect &dialect, const TableCopy &copy)
        : m_dialect(dialect)
        , m_copy(copy)
        , m_source(qualifyName(dialect, copy.schema, copy.table))
        , m_target(qualifyName(dialect, copy.schema, copy.newName))
    { }

    // Meant to be called once per object, since the statements are appended to m_statements.
    QString text()
    {
        if (isSqliteType(m_dialect))
            onSqlite();
        else if (isMySqlType(m_dialect))
            onMySql();
        else if (isSqlServerType(m_dialect))
            onSqlServer();
        else if (isOracleType(m_dialect))
            onOracle();
        else
            onPostgres();
        return m_statements.join(u'\n');
    }

private:
    void onSqlite()
    {
        const QString own = m_copy.withIndexes ? withName(m_copy.storedText, m_target) : QString();
        // The stored definition keeps generated columns computed, while the table made by
        // addEmptyTable has plain ones that need their values written. This must be settled before
        // columns() is first called.
        m_generatedStay = !own.isEmpty();
        if (own.isEmpty())
            addEmptyTable();
        else
            m_statements << own % u';';
        if (m_copy.withRows)
            addRows({});
    }

    void onMySql()
    {
        // LIKE takes over generated columns as such, but a table made from a SELECT gets ordinary
        // ones.
        m_generatedStay = m_copy.withIndexes;
        if (m_copy.withIndexes)
            m_statements << u"CREATE TABLE "_s % m_target % u" LIKE " % m_source % u';';
        else
            addEmptyTable();
        if (!m_copy.withRows)
            return;
        // Else a row with the number 0 would get a new one.
        const bool isNumbered = m_copy.withIndexes && has(CopiedColumn::Numbered);
        if (isNumbered) {
            // The old mode is saved first and the new one appended to it, so the other modes stay
            // in force while the rows are copied. Both SET statements and the INSERT must run in
            // the same session.
            m_statements << u"SET @old_mode = @@SESSION.sql_mode, "
                            "SESSION sql_mode = CONCAT(@@SESSION.sql_mode, "
                            "',NO_AUTO_VALUE_ON_ZERO');"_s;
        }
        addRows({});
        if (isNumbered)
            m_statements << u"SET SESSION sql_mode = @old_mode;"_s;
    }

    void onSqlServer()
    {
        // SELECT INTO creates the table and fills it in one step; the false condition leaves just
        // the columns. It brings no primary key, so addKey follows.
        m_statements << u"SELECT * INTO "_s % m_target % u" FROM " % m_source
                % (m_copy.withRows ? u";"_s : u" WHERE 1=0;"_s);
        addKey();
    }

    void onOracle()
    {
        // CREATE TABLE AS SELECT stores generated columns as plain ones, so columns() has to list
        // them too.
        m_generatedStay = false;
        // "*" leaves out invisible columns.
        const QString listed = m_copy.columns.isEmpty() ? u"*"_s : columns();
        m_statements << u"CREATE TABLE "_s % m_target % u" AS SELECT " % listed % u" FROM "
                % m_source % (m_copy.withRows ? u";"_s : u" WHERE 1=0;"_s);
        addKey();
    }

    // The only one of its constraints that these copies get.
    void addKey()
    {
        QStringList key;
        for (const CopiedColumn &column : m_copy.columns) {
            if (column.isKey)
                key << quoteIdentifier(m_dialect, column.name);
        }
        if (m_copy.withIndexes && !key.isEmpty()) {
            m_statements << u"ALTER TABLE "_s % m_target % u" ADD PRIMARY KEY (" % key.join(u", "_s)
                    % u");";
        }
    }

    void onPostgres()
    {
        // Without INCLUDING ALL the copy has no defaults, identity or generated expressions, so
        // the steps for sequences and numbering below are left out.
        const bool isWhole = m_copy.withIndexes && !m_copy.likeOnly;
        m_generatedStay = isWhole;
        m_statements << u"CREATE TABLE "_s % m_target % u" (LIKE " % m_source
                % (isWhole ? u" INCLUDING ALL);"_s : u");"_s);
        if (isWhole)
            addSequences();
        if (!m_copy.withRows)
            return;
        const bool isNumbered = isWhole && has(CopiedColumn::Numbered);
        // PostgreSQL refuses explicit values for a column GENERATED ALWAYS AS IDENTITY unless this
        // option is given.
        addRows(isNumbered ? u" OVERRIDING SYSTEM VALUE"_s : QString());
        // Must come after the rows, whose highest number it reads.
        if (isWhole)
            countOn();
    }

    // As long as the copy shares a sequence, the original cannot be dropped.
    void addSequences()
    {
        for (const CopiedColumn &column : m_copy.columns) {
            if (column.kind != CopiedColumn::Serial)
                continue;
            const QString name = quoteIdentifier(m_dialect, column.name);
            const QString sequence
                = qualifyName(m_dialect, m_copy.schema, sequenceName(m_copy.newName, column.name));
            m_statements << u"CREATE SEQUENCE "_s % sequence % u" OWNED BY " % m_target % u'.'
                    % name % u';';
            // INCLUDING ALL copied the default that draws from the original's sequence; this one
            // replaces it.
            m_statements << u"ALTER TABLE "_s % m_target % u" ALTER COLUMN " % name
                    % u" SET DEFAULT nextval(" % textLiteral(m_dialect, sequence) % u");";
        }
    }

    // Else the next row would get the number 1 again.
    void countOn()
    {
        for (const CopiedColumn &column : m_copy.columns) {
            if (column.kind != CopiedColumn::Serial && column.kind != CopiedColumn::Numbered)
                continue;
            const QString name = quoteIdentifier(m_dialect, column.name);
            // With a highest number of 41, setval gets 41 and true, so 42 comes next. With -5 it
            // gets 1 and false, so 1 comes next. In an empty table max is null, and setval then
            // leaves the sequence alone. The function takes the table as a quoted identifier but
            // the column as its bare name.
            m_statements << u"SELECT setval(pg_get_serial_sequence("_s
                    % textLiteral(m_dialect, m_target) % u", " % textLiteral(m_dialect, column.name)
                    % u"), greatest(max(" % name % u"), 1), max(" % name % u") > 0) FROM "
                    % m_target % u';';
        }
    }

    void addEmptyTable()
    {
        m_statements << u"CREATE TABLE "_s % m_target % u" AS SELECT " % columns() % u" FROM "
                % m_source % u" WHERE 1 = 0;";
    }

    void addRows(const QString &option)
    {
        // The same list stands on both sides, so values are matched by name and not by the tables'
        // column order.
        m_statements << u"INSERT INTO "_s % m_target % u" (" % columns() % u')' % option
                % u" SELECT " % columns() % u" FROM " % m_source % u';';
    }

    bool has(CopiedColumn::Kind kind) const
    {
        return std::ranges::any_of(
            m_copy.columns, [kind](const CopiedColumn &column) { return column.kind == kind; });
    }

    // What the server computes in the copy too cannot be written.
    QString columns() const
    {
        QStringList names;
        for (const CopiedColumn &column : m_copy.columns) {
            // Of id, price and a generated total, the list is "id, price" if total stays computed
            // in the copy, and all three if it became a plain column.
            if (column.kind != CopiedColumn::Generated || !m_generatedStay)
                names << quoteIdentifier(m_dialect, column.name);
        }
        return names.join(u", "_s);
    }

    const Dialect m_dialect;
    // Only a reference, so the TableCopy must outlive this object.
    const TableCopy &m_copy;
    const QString m_source;
    const QString m_target;
    bool m_generatedStay = true;
    QStringList m_statements;
};

} // namespace

QString buildDuplicateTableSql(const Dialect &dialect, const TableCopy &copy)
{
    return Duplicate(dialect, copy).text();
}

QString buildPropertySql(const QString &way, const SqlServerProperty &property)
{
    const Dialect dialect{EngineId::SqlServer};
    // Dropping takes no value, and the empty string here leaves out @value below.
    QString value = way == u"drop" ? QString() : textLiteral(dialect, property.value);
    QString sql;
    if (value.startsWith(u'(')) { // a call takes no expression, which some texts have to be
        sql = u"DECLARE @text nvarchar(4000) = "_s % value % u";\n";
        value = u"@text"_s;
    }
    sql += u"EXEC sp_"_s % way % u"extendedproperty @name = " % textLiteral(dialect, property.name);
    if (!value.isEmpty())
        sql += u", @value = "_s % value;
    // The levels lead from the schema to the object and, if a column is named, on to that column.
    // Without one the property belongs to the object itself.
    sql += u", @level0type = N'SCHEMA', @level0name = "_s % textLiteral(dialect, property.schema)
        % u", @level1type = N'" % property.type % u"', @level1name = "
        % textLiteral(dialect, property.object);
    if (!property.column.isEmpty())
        sql += u", @level2type = N'COLUMN', @level2name = "_s
            % textLiteral(dialect, property.column);
    return sql;
}

bool isProtectedSystemDatabase(const Dialect &dialect, const QString &name)
{
    // Case and surrounding spaces do not matter: " Master " is found as master.
    const auto isOneOf = [known = name.trimmed().toLower()](const QStringList &names) {
        return names.contains(known);
    };
    if (isSqlServerType(dialect))
        return isOneOf({u"master"_s, u"model"_s, u"msdb"_s, u"tempdb"_s});
    if (isMySqlType(dialect)) {
        return isOneOf({u"mysql"_s, u"information_schema"_s, u"performance_schema"_s, u"sys"_s});
    }
    if (isCockroachType(dialect))
        return isOneOf({u"defaultdb"_s, u"postgres"_s, u"system"_s});
    // YugabyteDB adds a name of its own and then falls through to PostgreSQL's, whereas
    // CockroachDB has returned with its own list before.
    if (isYugabyteType(dialect) && isOneOf({u"yugabyte"_s}))
        return true;
    return isOneOf({u"postgres"_s, u"template0"_s, u"template1"_s});
}

bool isNameTooLong(const Dialect &dialect, const QString &name)
{
    // Each engine counts differently: UTF-8 bytes, UTF-16 units or whole characters. Forty times
    // "é" makes 80 bytes, too long for PostgreSQL, but only 40 units for SQL Server. Engines not
    // named here have no limit checked.
    if (isPostgresFamilyType(dialect))
        return name.toUtf8().size() > 63;
    if (isSqlServerType(dialect))
        return name.size() > 128;
    return isMySqlType(dialect) && name.toUcs4().size() > 64;
}
