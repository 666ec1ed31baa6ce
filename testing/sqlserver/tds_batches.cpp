/*
 * Answers T-SQL batches from SQLite, so that a client of SQL Server gets its results, errors and
 * session changes as a token stream. A batch is first rewritten into SQLite's dialect as text. It
 * is then eaten statement by statement: run() offers what is left to runOwnWord(), which plays the
 * statements SQLite lacks, and otherwise to runSqlite(), and goes on with the text they hand back.
 * Outcomes go into m_tokens through finish() and fail(), which also keep the values behind
 * @@ROWCOUNT and @@ERROR. The sys views are real tables in an attached memory database, filled
 * anew before a batch that mentions them. A change of database replaces the whole SQLite
 * connection, so useDatabase() has to register tables, functions and collations again.
 */
#include "tds_batches.h"

#include <QElapsedTimer>
#include <QRegularExpression>
#include <QThread>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

// Tables with the columns that SQL Server's documentation gives them, as far as anybody asks.
static const char catalogueTables[] = R"(
CREATE TABLE sys.databases (name sysname, database_id int, state int,
    snapshot_isolation_state tinyint);
CREATE TABLE sys.schemas (name sysname, schema_id int, principal_id int);
CREATE TABLE sys.objects (name sysname, object_id int, schema_id int, parent_object_id int,
    type char(2) COLLATE RTRIM, is_ms_shipped bit);
CREATE TABLE sys.tables (name sysname, object_id int, schema_id int, temporal_type tinyint,
    is_memory_optimized bit, is_external bit, is_filetable bit);
CREATE TABLE sys.types (name sysname, system_type_id tinyint, user_type_id int, schema_id int,
    max_length smallint, precision tinyint, scale tinyint, is_nullable bit, is_user_defined bit,
    is_assembly_type bit, is_table_type bit);
CREATE TABLE sys.columns (object_id int, name sysname, column_id int, system_type_id tinyint,
    user_type_id int, max_length smallint, precision tinyint, scale tinyint,
    collation_name sysname, is_nullable bit, is_rowguidcol bit, is_identity bit, is_computed bit,
    is_sparse bit, default_object_id int, generated_always_type tinyint);
CREATE TABLE sys.identity_columns (object_id int, column_id int, seed_value sql_variant,
    increment_value sql_variant, last_value sql_variant);
CREATE TABLE sys.computed_columns (object_id int, column_id int, definition nvarchar(4000),
    is_persisted bit);
CREATE TABLE sys.default_constraints (name sysname, object_id int, parent_object_id int,
    parent_column_id int, definition nvarchar(4000), is_system_named bit);
CREATE TABLE sys.check_constraints (name sysname, object_id int, parent_object_id int,
    definition nvarchar(4000), is_disabled bit, is_not_trusted bit, is_system_named bit);
CREATE TABLE sys.key_constraints (name sysname, object_id int, parent_object_id int,
    type char(2) COLLATE RTRIM, unique_index_id int, is_system_named bit);
CREATE TABLE sys.indexes (object_id int, name sysname, index_id int, type tinyint, is_unique bit,
    data_space_id int, ignore_dup_key bit, is_primary_key bit, is_unique_constraint bit,
    fill_factor tinyint, is_disabled bit, has_filter bit, filter_definition nvarchar(4000));
CREATE TABLE sys.index_columns (object_id int, index_id int, index_column_id int, column_id int,
    key_ordinal tinyint, is_descending_key bit, is_included_column bit);
CREATE TABLE sys.data_spaces (name sysname, data_space_id int, type char(2) COLLATE RTRIM);
CREATE TABLE sys.foreign_keys (name sysname, object_id int, schema_id int, parent_object_id int,
    referenced_object_id int, delete_referential_action tinyint,
    update_referential_action tinyint, is_disabled bit, is_not_trusted bit, is_system_named bit);
CREATE TABLE sys.foreign_key_columns (constraint_object_id int, constraint_column_id int,
    parent_object_id int, parent_column_id int, referenced_object_id int,
    referenced_column_id int);
CREATE TABLE sys.sql_modules (object_id int, definition nvarchar(max), uses_ansi_nulls bit,
    uses_quoted_identifier bit);
CREATE TABLE sys.triggers (name sysname, object_id int, parent_class tinyint, parent_id int,
    is_disabled bit);
CREATE TABLE sys.sequences (name sysname, object_id int, schema_id int, start_value sql_variant,
    increment sql_variant, minimum_value sql_variant, maximum_value sql_variant, is_cycling bit,
    is_cached bit, cache_size int, system_type_id tinyint, user_type_id int, precision tinyint,
    scale tinyint, last_used_value sql_variant);
CREATE TABLE sys.partitions (object_id int, index_id int, rows bigint);
CREATE TABLE sys.extended_properties (class tinyint, major_id int, minor_id int, name sysname,
    value sql_variant);
CREATE TABLE sys.synonyms (name sysname, object_id int, schema_id int,
    base_object_name nvarchar(1035));
CREATE TABLE sys.sql_expression_dependencies (referencing_id int, referenced_id int);
CREATE TABLE sys.sql_dependencies (class tinyint, object_id int, referenced_major_id int);
CREATE TABLE sys.table_types (name sysname, schema_id int, type_table_object_id int,
    user_type_id int);
CREATE TABLE sys.dm_exec_sessions (session_id smallint, database_id smallint);
CREATE TABLE sys.dm_exec_requests (command nvarchar(32));
CREATE TABLE sys.described (column_ordinal int, is_hidden bit, name sysname,
    source_database sysname, source_schema sysname, source_table sysname, source_column sysname,
    system_type_name nvarchar(256));
)";

// %1 is a schema as a text, %2 its number and %3 its name.
static const char catalogueOfSchema[] = R"(
INSERT INTO sys.schemas VALUES (%1, %2, 1);
INSERT INTO sys.objects SELECT name, %2 * 1000000 + rowid * 1000, %2, 0,
    CASE type WHEN 'table' THEN 'U ' ELSE 'V ' END, 0 FROM %3.sqlite_schema
    WHERE type IN ('table', 'view') AND name NOT LIKE 'sqlite_%';
INSERT INTO sys.objects SELECT t.name, %2 * 1000000 + t.rowid * 1000, %2, o.object_id, 'TR', 0
    FROM %3.sqlite_schema t JOIN sys.objects o ON o.schema_id = %2 AND o.name = t.tbl_name
    WHERE t.type = 'trigger';
INSERT INTO sys.triggers SELECT name, object_id, 1, parent_object_id, 0 FROM sys.objects
    WHERE schema_id = %2 AND type = 'TR';
INSERT INTO sys.sql_modules SELECT o.object_id, m.sql, 1, 1 FROM %3.sqlite_schema m
    JOIN sys.objects o ON o.schema_id = %2 AND o.name = m.name WHERE m.type IN ('view', 'trigger');
INSERT INTO sys.tables SELECT name, object_id, schema_id, 0, 0, 0, 0 FROM sys.objects
    WHERE schema_id = %2 AND type = 'U';
INSERT INTO sys.columns SELECT o.object_id, c.name, c.cid + 1, type_part(c.type, 'id'),
    type_part(c.type, 'id'), type_part(c.type, 'length'), type_part(c.type, 'precision'),
    type_part(c.type, 'scale'), NULL, NOT (c."notnull" OR c.pk), 0, c.type = 'INTEGER',
    c.hidden IN (2, 3), 0,
    CASE WHEN c.dflt_value IS NULL THEN 0 ELSE o.object_id + 300 + c.cid END, 0
    FROM sys.objects o, pragma_table_xinfo(o.name, %1) c
    WHERE o.schema_id = %2 AND o.type IN ('U', 'V');
INSERT INTO sys.default_constraints SELECT 'DF_' || c.name, o.object_id + 300 + c.cid, o.object_id,
    c.cid + 1, '(' || c.dflt_value || ')', 1 FROM sys.objects o, pragma_table_xinfo(o.name, %1) c
    WHERE o.schema_id = %2 AND o.type = 'U' AND c.dflt_value IS NOT NULL;
INSERT INTO sys.indexes SELECT o.object_id, 'PK_' || o.name, 1, 1, 1, 1, 0, 1, 0, 0, 0, 0, NULL
    FROM sys.objects o WHERE o.schema_id = %2 AND o.type = 'U'
    AND EXISTS (SELECT 1 FROM pragma_table_xinfo(o.name, %1) c WHERE c.pk > 0);
INSERT INTO sys.index_columns SELECT o.object_id, 1, c.pk, c.cid + 1, c.pk, 0, 0
    FROM sys.objects o, pragma_table_xinfo(o.name, %1) c
    WHERE o.schema_id = %2 AND o.type = 'U' AND c.pk > 0;
INSERT INTO sys.key_constraints SELECT name, object_id + 1, object_id, 'PK', 1, 1 FROM sys.indexes
    WHERE is_primary_key AND object_id / 1000000 = %2;
INSERT INTO sys.indexes SELECT o.object_id, CASE i.origin WHEN 'u' THEN 'UQ_' || o.name || i.seq
    ELSE i.name END, 2 + i.seq, 2, i."unique", 1, 0, 0, i.origin = 'u', 0, 0, i.partial, NULL
    FROM sys.objects o, pragma_index_list(o.name, %1) i
    WHERE o.schema_id = %2 AND o.type = 'U' AND i.origin <> 'pk';
INSERT INTO sys.key_constraints SELECT name, object_id + 10 + index_id, object_id, 'UQ', index_id, 1
    FROM sys.indexes WHERE is_unique_constraint AND object_id / 1000000 = %2;
INSERT INTO sys.index_columns SELECT o.object_id, 2 + i.seq, c.seqno + 1, c.cid + 1, c.seqno + 1,
    c."desc", 0 FROM sys.objects o, pragma_index_list(o.name, %1) i, pragma_index_xinfo(i.name, %1) c
    WHERE o.schema_id = %2 AND o.type = 'U' AND i.origin <> 'pk' AND c.key;
INSERT INTO sys.foreign_keys SELECT DISTINCT 'FK_' || o.name || k.id, o.object_id + 100 + k.id, %2,
    o.object_id, r.object_id,
    CASE k.on_delete WHEN 'CASCADE' THEN 1 WHEN 'SET NULL' THEN 2 WHEN 'SET DEFAULT' THEN 3 ELSE 0 END,
    CASE k.on_update WHEN 'CASCADE' THEN 1 WHEN 'SET NULL' THEN 2 WHEN 'SET DEFAULT' THEN 3 ELSE 0 END,
    0, 0, 1 FROM sys.objects o, pragma_foreign_key_list(o.name, %1) k
    JOIN sys.objects r ON r.schema_id = %2 AND r.name = k."table" COLLATE NOCASE
    WHERE o.schema_id = %2 AND o.type = 'U';
INSERT INTO sys.foreign_key_columns SELECT o.object_id + 100 + k.id, k.seq + 1, o.object_id,
    f.column_id, r.object_id, t.column_id FROM sys.objects o, pragma_foreign_key_list(o.name, %1) k
    JOIN sys.objects r ON r.schema_id = %2 AND r.name = k."table" COLLATE NOCASE
    JOIN sys.columns f ON f.object_id = o.object_id AND f.name = k."from" COLLATE NOCASE
    LEFT JOIN sys.columns t ON t.object_id = r.object_id AND t.name = k."to" COLLATE NOCASE
    WHERE o.schema_id = %2 AND o.type = 'U';
)";

namespace {
// One built-in type of SQL Server with the numbers that sys.types and sys.columns report for it.
// The length is in bytes, with -1 for a type without a limit.
struct SystemType
{
    const char *name;
    int id;
    int length;
    int precision = 0;
    int scale = 0;
};
} // namespace

// Serves fillCatalogue() for the rows of sys.types and typePart() for looking up declared types.
// The ids come back as bare numbers in typePart(), so a change here has to be made there too.
static constexpr SystemType systemTypes[] = {
    {"image", 34, 16},
    {"text", 35, 16},
    {"uniqueidentifier", 36, 16},
    {"date", 40, 3, 10},
    {"time", 41, 5, 16, 7},
    {"datetime2", 42, 8, 27, 7},
    {"datetimeoffset", 43, 10, 34, 7},
    {"tinyint", 48, 1, 3},
    {"smallint", 52, 2, 5},
    {"int", 56, 4, 10},
    {"smalldatetime", 58, 4, 16},
    {"real", 59, 4, 24},
    {"money", 60, 8, 19, 4},
    {"datetime", 61, 8, 23, 3},
    {"float", 62, 8, 53},
    {"sql_variant", 98, 8016},
    {"ntext", 99, 16},
    {"bit", 104, 1, 1},
    {"decimal", 106, 17, 38, 38},
    {"numeric", 108, 17, 38, 38},
    {"smallmoney", 122, 4, 10, 4},
    {"bigint", 127, 8, 19},
    {"varbinary", 165, 8000},
    {"varchar", 167, 8000},
    {"binary", 173, 8000},
    {"char", 175, 8000},
    {"timestamp", 189, 8},
    {"nvarchar", 231, 8000},
    {"nchar", 239, 8000},
    {"xml", 241, -1},
};

// Takes a declared type apart for the catalogue, which reaches it from SQL as type_part(). For
// "decimal(10,2)" the id is 106, the precision 10 and the scale 2. A part other than "id",
// "length" or "precision" is answered with the scale.
static int typePart(const QString &declared, const QString &part)
{
    // A word, then up to two numbers in parentheses. "(max)" needs no case of its own, since
    // translated() has made it (2147483647) before SQLite stored the declaration.
    static const QRegularExpression form(
        u"^\\s*(\\w+)\\s*(?:\\(\\s*(\\d+)\\s*(?:,\\s*(\\d+))?\\s*\\))?"_s);
    const QRegularExpressionMatch match = form.match(declared);
    QString name = match.captured(1).toLower();
    // Identity columns are declared INTEGER by translated(), and SQL Server has no such entry in
    // its list of types.
    if (name == "integer"_L1)
        name = u"int"_s;
    if (name == "rowversion"_L1)
        name = u"timestamp"_s;
    // The fallback for a type that the table lacks, and for a column declared without any type,
    // where the name is empty.
    SystemType type{"nvarchar", 231, 8000};
    for (const SystemType &one : systemTypes) {
        if (name == QLatin1String(one.name))
            type = one;
    }
    if (part == "id"_L1)
        return type.id;
    const bool hasSize = match.hasCaptured(2);
    const int size = match.captured(2).toInt();
    if (part == "length"_L1) {
        const bool isSized = type.id == 165 || type.id == 167 || type.id == 173 || type.id == 175
            || type.id == 231 || type.id == 239;
        if (!isSized)
            return type.length;
        // The catalogue counts bytes: nvarchar(50) gives 50 * 2 = 100, varchar(50) gives 50, and a
        // bare nvarchar counts as one character and gives 2. A size above 8000, as "(max)" has
        // after its translation, becomes -1, which is how SQL Server marks max.
        return size > 8000 ? -1 : (hasSize ? size : 1) * (type.id == 231 || type.id == 239 ? 2 : 1);
    }
    // Decimals take both numbers from the declaration. Without them the precision is 18 and the
    // scale 0, because toInt() of a group that did not match is 0.
    const bool isDecimal = type.id == 106 || type.id == 108;
    if (part == "precision"_L1)
        return isDecimal ? (hasSize ? size : 18) : type.precision;
    if (isDecimal)
        return match.captured(3).toInt();
    // For time, datetime2 and datetimeoffset (41 to 43) the number in parentheses is the scale:
    // datetime2(3) has scale 3, a bare datetime2 has 7. Their precision stays that of the table.
    const bool hasDigits = type.id >= 41 && type.id <= 43;
    return hasDigits && hasSize ? size : type.scale;
}

// Makes a text into a SQL literal by doubling its quotes, so O'Neil becomes 'O''Neil'. SQL put
// together here from names or messages has to pass them through this or sqliteName().
static QString textLiteral(const QString &text)
{
    return QLatin1Char('\'') + QString(text).replace(QLatin1Char('\''), "''"_L1)
        + QLatin1Char('\'');
}

// The same for identifiers: a"b becomes "a""b".
static QString sqliteName(const QString &name)
{
    return QLatin1Char('"') + QString(name).replace(QLatin1Char('"'), "\"\""_L1) + QLatin1Char('"');
}

// The name in brackets, quotes or neither.
static QString plainName(QString name)
{
    name = name.trimmed();
    // Brackets have no case here because callers pass text that translated() has been through,
    // where [a] is already "a".
    if (name.startsWith(QLatin1Char('"')))
        return name.mid(1, name.size() - 2).replace("\"\""_L1, "\""_L1);
    return name;
}

// Splits a dotted name and leaves the quotes on its parts, so a caller can put a part back into
// SQL as it is or strip it with plainName(). An empty text gives an empty list.
static QStringList partsOfName(const QString &name)
{
    // The quoted form is tried first, so that a dot within quotes does not split: dbo."a.b" has
    // the two parts dbo and "a.b".
    static const QRegularExpression part(u"\"(?:[^\"]|\"\")*\"|[^.]+"_s);
    QStringList parts;
    auto matches = part.globalMatch(name);
    while (matches.hasNext())
        parts.append(matches.next().captured());
    return parts;
}

// Patterns for SQL ignore case, and their dot also takes line breaks, since a statement may run
// over several lines.
static QRegularExpression words(const char *pattern)
{
    return QRegularExpression(QString::fromLatin1(pattern),
                              QRegularExpression::CaseInsensitiveOption
                                  | QRegularExpression::DotMatchesEverythingOption);
}

// Line breaks stay, so that errors have their lines.
static QString translated(const QString &sql)
{
    // The order counts. "(max)" becomes a number before the CONVERT rules, whose type pattern
    // takes digits only, and OFFSET with FETCH goes before OFFSET alone, which would otherwise
    // take its first half and leave FETCH behind. Identity columns become exactly INTEGER, for
    // SQLite numbers rows by itself only in an INTEGER PRIMARY KEY. Type names in CONVERT and
    // TRY_CAST become string arguments, because SQLite sees these as ordinary functions. The rule
    // that ends in IS NULL catches a TRY_CAST whose value is a quoted name and so lies in another
    // piece.
    static const std::pair<QRegularExpression, QString> rules[] = {
        {words("\\b0x([0-9a-f]*)\\b"), u"X'\\1'"_s},
        {words("@@(\\w+)"), u"global_\\1()"_s},
        {words("\\(\\s*max\\s*\\)"), u"(2147483647)"_s},
        {words("\\b(NON)?CLUSTERED\\b"), QString()},
        {words("\\b(?:big|small|tiny)?int\\s+(NOT\\s+NULL\\s+)?IDENTITY\\s*(\\([^)]*\\))?"),
         u"INTEGER \\1"_s},
        {words("\\bCONVERT\\s*\\(\\s*(\\w+\\s*(?:\\([\\d, ]+\\))?)\\s*,"), u"CONVERT('\\1',"_s},
        {words("\\bTRY_CAST\\s*\\(([\\w.]+) AS (\\w+\\s*(?:\\([\\d, ]+\\))?)\\)"),
         u"TRY_CAST(\\1, '\\2')"_s},
        {words("\\s+AS\\s+(\\w+\\s*(?:\\([\\d, ]+\\))?)\\s*\\)\\s+IS\\s+NULL\\b"),
         u", '\\1') IS NULL"_s},
        {words("\\bWITH\\s*\\(\\s*(?:NOLOCK|HOLDLOCK|UPDLOCK)\\s*\\)"), QString()},
        {words("\\bOFFSET\\s+(\\d+)\\s+ROWS\\s+FETCH\\s+NEXT\\s+(\\d+)\\s+ROWS\\s+ONLY"),
         u"LIMIT \\2 OFFSET \\1"_s},
        {words("\\bOFFSET\\s+(\\d+)\\s+ROWS\\b"), u"LIMIT -1 OFFSET \\1"_s},
    };
    // Rules apply to one piece of code at a time, so string literals keep their text even where it
    // looks like SQL. It also means that a rule cannot match across a literal or a quoted name.
    return replacePieces(sql, [](QString &result, const QString &piece, bool isCode) {
        if (isCode) {
            QString code = piece;
            for (const auto &[words, replacement] : rules)
                code.replace(words, replacement);
            result += code;
            return;
        }
        // A bracketed name is unescaped and quoted again in SQLite's way: [a]]b] becomes "a]b".
        if (piece.startsWith(QLatin1Char('['))) {
            result += sqliteName(piece.mid(1, piece.size() - 2).replace("]]"_L1, "]"_L1));
            return;
        }
        // The N of N'text' has already gone into the result with the piece of code before the
        // literal, so it is taken off again there. The lookbehind spares words that merely end in
        // n, such as IN.
        static const QRegularExpression prefix(u"(?<!\\w)[Nn]$"_s);
        if (piece.startsWith(QLatin1Char('\'')) && prefix.match(result).hasMatch())
            result.chop(1);
        result += piece;
    });
}

// Behind the statement that the text begins with, and its ";".
static qsizetype endOfStatement(const QString &text)
{
    // Walks through the pieces just to find the first ";" that is code. In "SELECT ';'; SELECT 2"
    // the one in the literal is passed over and the result is 11. Without any ";" the statement
    // reaches to the end of the text.
    qsizetype end = -1;
    qsizetype place = 0;
    replacePieces(text, [&](QString &, const QString &piece, bool isCode) {
        const qsizetype found = isCode ? piece.indexOf(QLatin1Char(';')) : -1;
        if (end < 0 && found >= 0)
            end = place + found + 1;
        // Counts the characters of the pieces passed so far, which turns a place within a piece
        // into a place within the text.
        place += piece.size();
    });
    return end < 0 ? text.size() : end;
}

// catalogueRows supplies more SQL for the sys tables. It is called each time the catalogue is
// filled, so what it returns may change between batches.
TdsBatches::TdsBatches(SqliteDatabases &databases, const QString &database,
                       std::function<QString()> catalogueRows)
    : m_databases(databases)
    , m_catalogueRows(std::move(catalogueRows))
{
    // Has to happen here, because it creates m_answers, which the other methods use without a
    // check.
    useDatabase(database);
}

// Kept here as well as passed on, because useDatabase() gives the function to each new connection
// and pause() asks it directly.
void TdsBatches::setInterrupted(std::function<bool()> isInterrupted)
{
    m_isInterrupted = std::move(isInterrupted);
    m_answers->setInterrupted(m_isInterrupted);
}

// The witness sees the answers of statements that runSqlite() ran without an error. Catalogue
// queries, conditions and other internal statements do not reach it.
void TdsBatches::setWitness(std::function<void(const SqliteAnswers::Answer &)> witness)
{
    m_witness = std::move(witness);
}

// Opens a new SqliteAnswers for the database and equips it from nothing. An unknown name leaves
// m_database as it was, so goTo() checks first that the database exists.
void TdsBatches::useDatabase(const QString &name)
{
    // Names match without regard to case, but m_database takes the known spelling, which later
    // goes to the client and into DB_NAME().
    for (const QString &known : m_databases.names()) {
        if (known.compare(name, Qt::CaseInsensitive) == 0)
            m_database = known;
    }
    m_presence = m_databases.enter(m_database);
    m_answers = std::make_unique<SqliteAnswers>(m_databases, m_database);
    m_answers->setInterrupted(m_isInterrupted);
    // Attached under the name sys, so SQLite reads "sys.tables" as a table in that schema and
    // queries need no rewriting.
    m_answers->attachMemory(u"sys"_s);
    // The declarations pass through translated() because they contain nvarchar(max). The piece
    // after the last ";" is blank and creates nothing.
    for (const QString &table : QString::fromLatin1(catalogueTables).split(QLatin1Char(';')))
        m_answers->run(translated(table));
    // translated() turns @@ROWCOUNT into global_ROWCOUNT(), so each global here is a function. The
    // lambda keeps the pointer, which is fine for string literals as they live as long as the
    // program.
    for (const char *name : {"ROWCOUNT", "ERROR", "TRANCOUNT", "OPTIONS", "SPID", "VERSION"}) {
        const QByteArray function = QByteArray("global_") + name;
        m_answers->addFunction(function.constData(), [this, name](const QVariantList &) {
            return global(QString::fromLatin1(name));
        });
    }
    const auto add = [this](const char *name, SqliteAnswers::Function function) {
        m_answers->addFunction(name, std::move(function));
    };
    // Makes typePart() callable from the SQL of catalogueOfSchema.
    add("type_part", [](const QVariantList &arguments) {
        return qlonglong(typePart(arguments[0].toString(), arguments[1].toString()));
    });
    add("SERVERPROPERTY", [](const QVariantList &) { return u"16.0.1000.6"_s; });
    add("DATABASEPROPERTYEX", [](const QVariantList &) { return u"Latin1_General_CI_AS"_s; });
    add("SQL_VARIANT_PROPERTY", [](const QVariantList &) { return u"int"_s; });
    add("SCHEMA_NAME", [](const QVariantList &) { return u"dbo"_s; });
    add("DB_NAME", [this](const QVariantList &) { return m_database; });
    // The place in the list of names plus one, which is also how fillCatalogue() numbers
    // sys.databases; the two must stay in step. An unknown name gives NULL.
    add("DB_ID", [this](const QVariantList &arguments) {
        const QString name = arguments.isEmpty() ? m_database : arguments[0].toString();
        const qsizetype place = m_databases.names().indexOf(name, 0);
        return place < 0 ? QVariant() : QVariant(qlonglong(place + 1));
    });
    add("SCHEMA_ID", [this](const QVariantList &arguments) {
        const qsizetype place = m_databases.schemas(m_database).indexOf(arguments[0].toString());
        return place < 0 ? QVariant() : QVariant(qlonglong(place + 1));
    });
    // Answers 1 for an object that exists and NULL otherwise, not the number in sys.objects, so it
    // serves tests for existence. The name arrives as a string literal, which translated() left
    // alone, and so its brackets are turned into quotes here.
    add("OBJECT_ID", [this](const QVariantList &arguments) {
        const QStringList parts = partsOfName(translated(arguments[0].toString()));
        const QString schema = parts.size() > 1 ? plainName(parts[0]) : u"dbo"_s;
        if (!m_databases.schemas(m_database).contains(schema))
            return QVariant();
        return evaluate(u"SELECT 1 FROM %1.sqlite_schema WHERE name = %2 COLLATE NOCASE"_s.arg(
            sqliteName(schema), textLiteral(plainName(parts.last()))));
    });
    // Counts bytes for binary values and UTF-16 units of the text form for all others.
    add("DATALENGTH", [](const QVariantList &arguments) {
        const QVariant &value = arguments[0];
        if (value.isNull())
            return QVariant();
        return QVariant(qlonglong(value.typeId() == QMetaType::QByteArray
                                      ? value.toByteArray().size()
                                      : value.toString().size()));
    });
    add("ISNULL", [](const QVariantList &arguments) {
        return arguments[0].isNull() ? arguments[1] : arguments[0];
    });
    // The conversion behind CONVERT and TRY_CAST. A char type cuts to its length, so "varchar(3)"
    // makes hello into hel, and without a length the text stays whole. An int type gives NULL for
    // what is no whole number. Values for other types pass through unchanged.
    const auto converted = [](const QString &type, const QVariant &value) {
        bool isNumber = true;
        if (type.contains("char"_L1, Qt::CaseInsensitive) && !value.isNull()) {
            const int length = type.section(u'(', 1).section(u')', 0, 0).toInt();
            return QVariant(length > 0 ? value.toString().left(length) : value.toString());
        }
        if (!type.contains("int"_L1, Qt::CaseInsensitive))
            return value;
        const qlonglong number = value.toLongLong(&isNumber);
        return value.isNull() || !isNumber ? QVariant() : QVariant(number);
    };
    // Databases of an old compatibility level know no TRY_CONVERT, and so nobody may ask for it.
    add("CONVERT", [converted](const QVariantList &arguments) {
        return converted(arguments[0].toString(), arguments[1]);
    });
    // The value comes first here and the type second, the reverse of CONVERT, just as the rules in
    // translated() write the arguments.
    add("TRY_CAST", [converted](const QVariantList &arguments) {
        return converted(arguments[1].toString(), arguments[0]);
    });
    for (const char *name : {"GETDATE", "SYSDATETIME"}) {
        add(name, [](const QVariantList &) {
            return QDateTime::currentDateTime().toString(u"yyyy-MM-dd hh:mm:ss.zzz"_s);
        });
    }
    for (const char *name : {"Latin1_General_BIN2", "Latin1_General_100_BIN2"})
        m_answers->addCollation(name);
}

// Read while a statement runs. As finish() and fail() store their values afterwards, a statement
// sees the count and error of the one before it.
QVariant TdsBatches::global(const QString &name) const
{
    if (name == "ROWCOUNT"_L1)
        return m_rowCount;
    if (name == "ERROR"_L1)
        return qlonglong(m_lastError);
    if (name == "TRANCOUNT"_L1)
        return qlonglong(m_depth);
    // Neither 2 nor 16384 is part of the base number, so adding works like setting a bit: with
    // IMPLICIT_TRANSACTIONS and XACT_ABORT both on the result is 5496 + 2 + 16384 = 21882.
    if (name == "OPTIONS"_L1)
        return qlonglong(5496 + (m_isImplicit ? 2 : 0) + (m_abortsAtErrors ? 16384 : 0));
    if (name == "SPID"_L1)
        return qlonglong(51);
    return u"Stand-in 16.0"_s;
}

// Runs a whole SELECT and gives the first value of its first row. No rows give an invalid
// QVariant, and so does an error, which has then already been reported through fail() and may have
// ended the batch. Callers that use toBool() read both as false.
QVariant TdsBatches::evaluate(const QString &expression)
{
    const SqliteAnswers::Answer answer = m_answers->run(expression);
    if (answer.error != 0) {
        fail(answer);
        return {};
    }
    return answer.rows.isEmpty() ? QVariant() : answer.rows[0][0];
}

void TdsBatches::fillCatalogue()
{
    QString script;
    // Takes the names from the declarations themselves, so a table added there is also emptied
    // here.
    static const QRegularExpression table(u"TABLE (sys\\.\\w+)"_s);
    auto tables = table.globalMatch(QString::fromLatin1(catalogueTables));
    while (tables.hasNext()) {
        const QString name = tables.next().captured(1);
        // describe() has filled this table shortly before in the same run(), and emptying it would
        // lose those rows.
        if (name != "sys.described"_L1)
            script += u"DELETE FROM %1;"_s.arg(name);
    }
    int number = 0;
    for (const QString &name : m_databases.names())
        script += u"INSERT INTO sys.databases VALUES (%1, %2, 0, 0);"_s.arg(textLiteral(name))
                      .arg(++number);
    // The system and the user number of a built-in type are the same, hence %2 twice, and the 4 is
    // the schema sys.
    for (const SystemType &type : systemTypes) {
        script += u"INSERT INTO sys.types VALUES ('%1', %2, %2, 4, %3, %4, %5, 1, 0, 0, "
                  "0);"_s.arg(QLatin1String(type.name))
                      .arg(type.id)
                      .arg(type.length)
                      .arg(type.precision)
                      .arg(type.scale);
    }
    number = 0;
    for (const QString &schema : m_databases.schemas(m_database)) {
        // Gives 1 to the first schema, then 5, 6 and so on.
        number = number == 0 ? 1 : std::max(number, 4) + 1; // sys has number 4
        // Object numbers are schema * 1000000 + rowid * 1000, which leaves room for what belongs
        // to a table. In schema 1 the object with rowid 3 is 1003000, its primary key 1003001, the
        // unique constraint of index 2 is 1003012, its first foreign key 1003100 and the default
        // of its third column 1003302. Dividing by 1000000 gives the schema back, which holds
        // while rowids stay below 1000.
        script += QString::fromLatin1(catalogueOfSchema)
                      .replace("%1"_L1, textLiteral(schema))
                      .replace("%2"_L1, QString::number(number))
                      .replace("%3"_L1, sqliteName(schema));
    }
    // The caller's rows come last, so their SQL can build on the generated ones. They may be
    // written in T-SQL, as they are translated too.
    script += u"INSERT INTO sys.schemas VALUES ('sys', 4, 1), ('guest', 91, 1), "
              "('INFORMATION_SCHEMA', 92, 1), ('db_owner', 93, 1);"_s
        + translated(m_catalogueRows());
    // Each call runs one statement and reports in length how much text it used. A failure here is
    // a mistake in the catalogue and not in the client's SQL, so it is thrown and not sent as an
    // error token.
    while (!script.trimmed().isEmpty()) {
        const SqliteAnswers::Answer answer = m_answers->run(script);
        if (answer.error != 0)
            throw std::runtime_error("the stand-in's catalogue: " + answer.message.toStdString());
        script = script.mid(answer.length);
    }
}

// The one function with rows that anybody asks for: which table column is behind a result column.
QString TdsBatches::describe(const QString &batch)
{
    // Fits a call with a literal query, NULL and 1 as arguments. It is matched against the batch
    // as the client sent it, before any translation.
    static const QRegularExpression call
        = words("sys\\.dm_exec_describe_first_result_set\\(\\s*N?'((?:[^']|'')*)'\\s*,"
                "\\s*NULL\\s*,\\s*1\\s*\\)");
    const QRegularExpressionMatch match = call.match(batch);
    if (!match.hasMatch())
        return batch;
    // The query was inside a literal, so its doubled quotes are made single before it is
    // translated on its own.
    const QString inner = match.captured(1).replace("''"_L1, "'"_L1);
    // fillCatalogue() leaves this table alone, so the rows of an earlier call have to go here.
    m_answers->run(u"DELETE FROM sys.described"_s);
    int number = 0;
    for (const SqliteAnswers::Column &column : m_answers->describe(translated(inner)).columns) {
        // A result column that is an expression has no table behind it, and then its source
        // columns are all NULL.
        const auto orNull = [&column](const QString &text) {
            return column.table.isEmpty() ? u"NULL"_s : textLiteral(text);
        };
        // One arg() call with all the texts fills the places at once, so a "%1" within a column
        // name is not taken for a place.
        m_answers->run(u"INSERT INTO sys.described VALUES (%1, 0, %2, %3, %4, %5, %6, %7)"_s.arg(
            QString::number(++number), textLiteral(column.name), orNull(m_database),
            orNull(column.schema), orNull(column.table), orNull(column.origin),
            textLiteral(column.type.toLower())));
    }
    // The call becomes a plain table name, and the rest of the client's query then filters and
    // sorts the rows by itself.
    return QString(batch).replace(match.capturedStart(), match.capturedLength(),
                                  u"sys.described"_s);
}

// Runs one batch and returns its tokens. What belongs to the batch is reset at the start; the
// transaction depth, the SET options, the row count and the last error belong to the session and
// last from one batch to the next.
TdsTokens TdsBatches::run(const QString &batch)
{
    m_tokens = {};
    m_firstError.clear();
    m_ends = false;
    m_line = 1;
    QString text = translated(describe(batch));
    // The catalogue is filled once, before the first statement, so it shows the state at the start
    // of the batch. A table created further down is not in sys.tables until the next batch that
    // mentions sys.
    if (batch.contains("sys."_L1, Qt::CaseInsensitive))
        fillCatalogue();
    // White space, stray semicolons and comments in front of a statement. They are removed because
    // the patterns for statements are anchored at the first word.
    static const QRegularExpression nothing = words("^(?:\\s|;|--[^\\n]*(?:\\n|$)|/\\*.*?\\*/)+");
    for (;;) {
        const QRegularExpressionMatch match = nothing.match(text);
        // m_line is the line on which the next statement starts. Breaks that are skipped have to
        // be counted as well, or errors would name a line too early.
        m_line += int(match.captured().count(QLatin1Char('\n')));
        text.remove(0, match.capturedLength());
        if (text.isEmpty() || m_ends)
            break;
        const qsizetype before = text.size();
        // An empty optional means that the statement is one for SQLite. An empty string is
        // different: the statement was handled and nothing follows it.
        const std::optional<QString> rest = runOwnWord(text);
        const QString left = rest ? *rest : runSqlite(text);
        m_line += int(text.left(before - left.size()).count(QLatin1Char('\n')));
        text = left;
    }
    return m_tokens.close();
}

// Closes a statement that succeeded. A negative count means that there is nothing to count:
// @@ROWCOUNT keeps its value and the token has no Counted flag. More is set each time, as nothing
// here knows whether another statement follows.
void TdsBatches::finish(qint64 count)
{
    m_lastError = 0;
    if (count >= 0)
        m_rowCount = count;
    m_tokens.done(TdsTokens::More | (count >= 0 ? TdsTokens::Counted : 0),
                  std::max(count, qint64(0)));
}

// Reports an error and decides how far its effect goes. With XACT_ABORT off, a duplicate key
// (2627) ends its statement and the batch continues; with it on, the batch ends and an open
// transaction is rolled back. Number 50000, which RAISERROR uses, lets the batch continue in both
// cases. A line above 0 takes the place of m_line.
void TdsBatches::fail(int number, const QString &text, int line)
{
    // These end their statement; all else ends the batch.
    const bool goesOn = number == 50000
        || (!m_abortsAtErrors && (number == 515 || number == 547 || number == 2627));
    // Later errors do not replace the first one, which is usually the cause of the others.
    if (m_firstError.isEmpty())
        m_firstError = text;
    m_lastError = number;
    m_rowCount = 0;
    m_ends = m_ends || !goesOn;
    m_tokens.error(number, text, 16, line > 0 ? line : m_line)
        .done(TdsTokens::More | TdsTokens::Failed);
    if (m_abortsAtErrors && !goesOn && m_depth > 0)
        endTransaction(10);
}

// Turns SQLite's error into the number and wording of SQL Server. The extended result code decides
// where it is precise enough, and the start or end of the message elsewhere.
void TdsBatches::fail(const SqliteAnswers::Answer &answer)
{
    const QString &text = answer.message;
    // What follows the first ": ", so "no such table: a" gives a, and a failed NOT NULL gives
    // table.column, of which only the last part is reported.
    const QString name = text.section(": "_L1, 1);
    // An interrupted batch just stops. No error token is written, and m_firstError holds the
    // reason.
    if (answer.error == SQLITE_INTERRUPT) {
        m_ends = true;
        m_firstError = u"interrupted"_s;
        return;
    }
    // Somebody else has written since this transaction began to read.
    if (answer.error == SQLITE_BUSY_SNAPSHOT) {
        // In SQLite a transaction that reads an old snapshot can no longer write, so trying again
        // within it is no use. It is rolled back first, which puts m_depth at 0 and keeps fail()
        // from rolling back a second time.
        endTransaction(10);
        fail(1205,
             u"Transaction (Process ID 51) was deadlocked on lock resources with "
             "another process and has been chosen as the deadlock victim. Rerun the "
             "transaction."_s);
        return;
    }
    // Extended codes keep the primary code in their low byte: SQLITE_CONSTRAINT_UNIQUE is 2067,
    // and 2067 & 0xff is 19, SQLITE_CONSTRAINT.
    if ((answer.error & 0xff) == SQLITE_CONSTRAINT) {
        const int kind = answer.error;
        if (kind == SQLITE_CONSTRAINT_NOTNULL) {
            fail(515,
                 u"Cannot insert the value NULL into column '%1'; column does not "
                 "allow nulls."_s.arg(name.section(QLatin1Char('.'), -1)));
        } else if (kind == SQLITE_CONSTRAINT_UNIQUE || kind == SQLITE_CONSTRAINT_PRIMARYKEY
                   || kind == SQLITE_CONSTRAINT_ROWID) {
            fail(2627,
                 u"Violation of a unique key: cannot insert duplicate key in %1."_s.arg(name));
        } else {
            // Foreign keys and CHECK constraints arrive here, as both have number 547 in SQL
            // Server.
            fail(547, u"The statement conflicted with a constraint: %1."_s.arg(text));
        }
        return;
    }
    // These failures share one general result code in SQLite, so the message is all there is to
    // tell them apart. What fits none of the texts counts as a syntax error.
    if (text.startsWith("no such column"_L1))
        fail(207, u"Invalid column name '%1'."_s.arg(name));
    else if (text.startsWith("no such table"_L1))
        fail(208, u"Invalid object name '%1'."_s.arg(name));
    else if (text.endsWith("already exists"_L1))
        fail(2714, u"There is already an object: %1."_s.arg(text));
    else
        fail(102, u"Incorrect syntax: %1."_s.arg(text));
}

// Only the outermost BEGIN reaches SQLite, which refuses a transaction within a transaction. Inner
// ones just raise the depth that @@TRANCOUNT shows.
void TdsBatches::begin()
{
    if (++m_depth > 1)
        return;
    m_answers->run(u"BEGIN"_s);
    // The client gets an 8-byte number that is new for each transaction. It is kept, because
    // endTransaction() has to send it again as the old value.
    m_transaction.clear();
    appendNumber(m_transaction, ++m_transactions, 8);
    m_tokens.environment(8, m_transaction, QByteArray());
}

// The kind is both the number of the token and the choice of what happens: 9 commits, and any
// other value, in practice 10, rolls back. All levels end at once.
void TdsBatches::endTransaction(int kind)
{
    // Set before anything can fail. fail() calls this method when a transaction is open, and with
    // the depth at 0 it cannot do so again.
    m_depth = 0;
    const SqliteAnswers::Answer answer = m_answers->run(kind == 9 ? u"COMMIT"_s : u"ROLLBACK"_s);
    if (answer.error != 0)
        fail(answer);
    m_tokens.environment(kind, QByteArray(), m_transaction);
    // Zeros in the same length stand for "no transaction".
    m_transaction.fill('\0');
}

// Each of the three ways out writes its own closing token, so the caller must not call finish()
// again.
void TdsBatches::dropDatabase(const QString &name)
{
    if (m_databases.isInUse(name)) {
        fail(3702, u"Cannot drop database \"%1\" because it is currently in use."_s.arg(name));
    } else if (!m_databases.drop(name)) {
        fail(3701, u"Cannot drop the database '%1'."_s.arg(name));
    } else {
        finish();
    }
}

// Sleeps in short slices so that an interruption takes effect within a few milliseconds. It then
// also ends the batch, not just the wait.
void TdsBatches::pause(qint64 milliseconds)
{
    QElapsedTimer clock;
    clock.start();
    while (clock.elapsed() < milliseconds && !m_ends) {
        QThread::msleep(5);
        if (m_isInterrupted && m_isInterrupted())
            m_ends = true;
    }
}

namespace {
// Tries one form after the other, and keeps the parts of the one that fits.
class Statement
{
public:
    explicit Statement(const QString &text)
        : m_text(text)
    { }

    // Replaces the previous match, also when the new form does not fit, so part(), hasPart() and
    // end() speak about the latest try. A group that took no part gives an empty text.
    bool is(const QRegularExpression &form)
    {
        m_match = form.match(m_text);
        return m_match.hasMatch();
    }
    QString part(int number) const { return m_match.captured(number); }
    bool hasPart(int number) const { return m_match.hasCaptured(number); }
    qsizetype end() const { return m_match.capturedEnd(); }

private:
    const QString m_text;
    QRegularExpressionMatch m_match;
};
} // namespace

// Returns the text that is left once a statement has been handled here, or nothing if SQLite
// should have it.
std::optional<QString> TdsBatches::runOwnWord(const QString &text)
{
    static const QRegularExpression plan = words("^SET\\s+SHOWPLAN_TEXT\\s+(ON|OFF)");
    static const QRegularExpression execute
        = words("^EXEC\\s*\\(\\s*'((?:[^']|'')*)'\\s*\\)\\s*;?");
    static const QRegularExpression call = words("^EXEC(?:UTE)?\\s+([\\w.\"]+)");

    const qsizetype end = endOfStatement(text);
    const QString rest = text.mid(end);
    // Comes first and gets the whole text, because a CATCH block runs past the first ";".
    if (const std::optional<QString> left = runControlWord(text, end))
        return left;
    Statement statement(text.left(end));
    // Has to be tried before the check of m_showsPlan, which answers every statement that reaches
    // it with a plan; otherwise SET SHOWPLAN_TEXT OFF would never take effect.
    if (statement.is(plan)) {
        m_showsPlan = statement.part(1).toUpper() == "ON"_L1;
        finish();
        return rest;
    }
    // The statement is shown and not run: one row has its text, a second one the plan, hence the
    // count of 2.
    if (m_showsPlan) {
        m_tokens.columns({u"nvarchar(max) StmtText"_s});
        m_tokens.row({text.left(end)}).row({u"  |--Stand-in plan"_s});
        finish(2);
        return rest;
    }
    // Unfinished means that a handler did its work but wrote no closing token, so that is done
    // here. With Finished nothing more may be added. sp_rename has to be found by runDefinition()
    // before the pattern for calls below, which takes any procedure name.
    for (const auto run : {&TdsBatches::runTransactionWord, &TdsBatches::runSessionWord,
                           &TdsBatches::runDefinition}) {
        const Ran ran = (this->*run)(text.left(end));
        if (ran == Ran::Unfinished)
            finish();
        if (ran != Ran::Not)
            return rest;
    }
    // The inner SQL goes in front of what is left, and run() takes it up as if it stood in the
    // batch. The first translation left it alone as a literal, so it is translated now, and the
    // ";" keeps it apart from what follows.
    if (statement.is(execute)) {
        const QString inner = statement.part(1).replace("''"_L1, "'"_L1);
        return translated(inner) + QLatin1Char(';') + rest;
    }
    if (!statement.is(call))
        return std::nullopt;
    // Procedures that no handler above knows do not exist here, and this number ends the batch.
    fail(2812, u"Could not find stored procedure '%1'."_s.arg(statement.part(1)));
    return rest;
}

// Handles IF, ELSE and TRY by cutting text: it returns the place where execution goes on, and
// run() does the rest. IF and ELSE govern a single statement, up to its ";".
std::optional<QString> TdsBatches::runControlWord(const QString &text, qsizetype end)
{
    // The condition ends before the first of these words that has white space in front. In "IF
    // EXISTS (SELECT 1 FROM t) DROP TABLE t" the SELECT follows a parenthesis and so stays in the
    // condition.
    static const QRegularExpression condition
        = words("^IF\\s+(.*?)\\s+(?=(?:INSERT|UPDATE|DELETE|DROP|ALTER|CREATE|SELECT|COMMIT|"
                "RAISERROR|EXEC)\\b)");
    static const QRegularExpression otherwise = words("^ELSE\\s+");
    static const QRegularExpression attempt = words("^BEGIN\\s+TRY\\s+");
    static const QRegularExpression afterAttempt
        = words("^END\\s+TRY\\s+BEGIN\\s+CATCH\\s.*?END\\s+CATCH");

    Statement statement(text.left(end));
    if (statement.is(condition)) {
        // A true condition goes on with the statement behind it, a false one jumps over that
        // statement. The result is kept for an ELSE that may follow; there is one flag and no
        // stack, so ELSE belongs to the IF evaluated last.
        m_heldCondition = evaluate(u"SELECT "_s + statement.part(1)).toBool();
        return text.mid(m_heldCondition ? statement.end() : end);
    }
    if (statement.is(otherwise))
        return text.mid(m_heldCondition ? end : statement.end());
    // The opening words are dropped and the statements of the block then run like any others.
    if (statement.is(attempt))
        return text.mid(statement.end());
    // Once the statements of the TRY block are through, the CATCH block is skipped whole. The
    // search uses the full text, since the block contains semicolons of its own.
    if (const QRegularExpressionMatch match = afterAttempt.match(text); match.hasMatch())
        return text.mid(match.capturedEnd());
    return std::nullopt;
}

TdsBatches::Ran TdsBatches::runTransactionWord(const QString &text)
{
    // The text is already translated, so @@TRANCOUNT appears as a function call. The loop is not
    // run: one endTransaction() brings the depth to 0.
    static const QRegularExpression commitAll = words("^WHILE global_TRANCOUNT\\(\\) > 0 COMMIT");
    static const QRegularExpression beginWords = words("^BEGIN\\s+TRAN");
    static const QRegularExpression commitWords = words("^COMMIT\\b");
    static const QRegularExpression rollbackWords
        = words("^ROLLBACK(?:\\s+TRAN(?:SACTION)?)?\\s*(\\w*)");
    static const QRegularExpression saveWords = words("^SAVE\\s+TRAN(?:SACTION)?\\s+(\\w+)");

    Statement statement(text);
    if (statement.is(commitAll)) {
        if (m_depth > 0)
            endTransaction(9);
    } else if (statement.is(beginWords)) {
        begin();
    } else if (statement.is(commitWords)) {
        if (m_depth == 0) {
            return refuse(3902,
                          u"The COMMIT TRANSACTION request has no corresponding "
                          "BEGIN TRANSACTION."_s);
        }
        // Only the COMMIT that brings the depth to 0 reaches SQLite. At depth 2 the first one just
        // counts down to 1.
        if (--m_depth == 0)
            endTransaction(9);
    } else if (statement.is(rollbackWords)) {
        if (m_depth == 0) {
            return refuse(3903,
                          u"The ROLLBACK TRANSACTION request has no corresponding "
                          "BEGIN TRANSACTION."_s);
        }
        // Without a name all levels are undone, however deep they are. With a name the work goes
        // back to that savepoint and the transaction stays open at the same depth.
        if (statement.part(1).isEmpty()) {
            endTransaction(10);
            return Ran::Unfinished;
        }
        const auto answer = m_answers->run(u"ROLLBACK TO "_s + statement.part(1));
        if (answer.error != 0)
            return refuse(6401, answer.message);
        m_answers->run(u"RELEASE "_s + statement.part(1)); // it ends with its rollback
    } else if (statement.is(saveWords)) {
        m_answers->run(u"SAVEPOINT "_s + statement.part(1));
    } else {
        return Ran::Not;
    }
    return Ran::Unfinished;
}

// Handles variables, SET options, USE, PRINT, RAISERROR and WAITFOR. Variables and the two options
// that matter have to be tried before the general SET, which would swallow them.
TdsBatches::Ran TdsBatches::runSessionWord(const QString &text)
{
    // DECLARE and SET share this form; the type is read over and not kept. "DECLARE @n int = 2 +
    // 3" evaluates SELECT 2 + 3 and stores 5 under @n. Without a value nothing is stored.
    static const QRegularExpression variable = words(
        "^(?:SET|DECLARE)\\s+(@\\w+)(?:\\s+\\w+(?:\\([\\d, ]*\\))?)?(?:\\s*=\\s*(.*?))?\\s*;?$");
    static const QRegularExpression implicit = words("^SET\\s+IMPLICIT_TRANSACTIONS\\s+(ON|OFF)");
    static const QRegularExpression abort = words("^SET\\s+XACT_ABORT\\s+(ON|OFF)");
    static const QRegularExpression set = words("^SET\\b");
    static const QRegularExpression use = words("^USE\\s+(\"(?:[^\"]|\"\")*\"|\\w+)");
    static const QRegularExpression print = words("^PRINT\\s+'((?:[^']|'')*)'");
    static const QRegularExpression raise
        = words("^RAISERROR\\s*\\(\\s*'((?:[^']|'')*)'\\s*,\\s*(\\d+)");
    static const QRegularExpression wait = words("^WAITFOR\\s+DELAY\\s+'(\\d+):(\\d+):([\\d.]+)'");

    Statement statement(text);
    if (statement.is(variable)) {
        if (!statement.part(2).isEmpty())
            m_answers->setVariable(statement.part(1), evaluate(u"SELECT "_s + statement.part(2)));
        return Ran::Finished;
    }
    if (statement.is(implicit)) {
        m_isImplicit = statement.part(1).toUpper() == "ON"_L1;
        return Ran::Unfinished;
    }
    if (statement.is(abort)) {
        m_abortsAtErrors = statement.part(1).toUpper() == "ON"_L1;
        return Ran::Unfinished;
    }
    if (statement.is(set)) // every other option is as it should be
        return Ran::Unfinished;
    if (statement.is(use))
        return goTo(plainName(statement.part(1)));
    if (statement.is(print)) {
        m_tokens.info(0, statement.part(1));
        return Ran::Finished;
    }
    // The severity has to be there for the form to fit, but the error is sent with the same one as
    // others.
    if (statement.is(raise))
        return refuse(50000, statement.part(1));
    if (!statement.is(wait))
        return Ran::Not;
    // '00:01:02.5' waits 2500 + 60000 * (0 * 60 + 1) = 62500 milliseconds.
    pause(qint64(statement.part(3).toDouble() * 1000)
          + 60'000 * (statement.part(1).toInt() * 60 + statement.part(2).toInt()));
    return Ran::Unfinished;
}

// Carries out USE. A database without schemas counts as missing. The old name is saved before
// useDatabase() overwrites it, because the token for the change carries both.
TdsBatches::Ran TdsBatches::goTo(const QString &database)
{
    if (m_databases.schemas(database).isEmpty())
        return refuse(911, u"Database '%1' does not exist."_s.arg(database));
    const QString before = m_database;
    useDatabase(database);
    m_tokens.environment(1, m_database, before);
    m_tokens.info(5701, u"Changed database context to '%1'."_s.arg(m_database));
    return Ran::Unfinished;
}

// Handles statements about whole databases and schemas, which are no SQL to SQLite, and those that
// need another wording. What gives Unfinished at the end counts as done, including constraint
// changes that are accepted without effect.
TdsBatches::Ran TdsBatches::runDefinition(const QString &text)
{
    static const QRegularExpression database
        = words("^(CREATE|DROP)\\s+DATABASE\\s+(\"(?:[^\"]|\"\")*\"|\\w+)");
    static const QRegularExpression alterDatabase
        = words("^ALTER\\s+(?:DATABASE|AUTHORIZATION)\\s+(\"(?:[^\"]|\"\")*\"|\\w+)"
                "(?:\\s+MODIFY\\s+NAME\\s*=\\s*(\"(?:[^\"]|\"\")*\"|\\w+))?");
    static const QRegularExpression schema
        = words("^(CREATE|DROP)\\s+SCHEMA\\s+(\"(?:[^\"]|\"\")*\"|\\w+)");
    static const QRegularExpression truncateWords = words("^TRUNCATE\\s+TABLE\\s+(.*?);?$");
    static const QRegularExpression rename
        = words("^(?:EXEC\\s+)?(?:sys\\.)?sp_rename\\s+'((?:[^']|'')*)'\\s*,\\s*'((?:[^']|'')*)'"
                "(\\s*,\\s*'COLUMN')?");
    // SQLite knows constraints in CREATE TABLE alone.
    static const QRegularExpression constraint = words(
        "^ALTER\\s+TABLE\\s+\\S+\\s+(?:ADD|DROP)\\s+(?:CONSTRAINT|PRIMARY|FOREIGN|CHECK)\\b|"
        "^EXEC\\s+sp_\\w+extendedproperty\\b|^DBCC\\s+CHECKIDENT\\b");

    Statement statement(text);
    if (statement.is(database)) {
        const QString name = plainName(statement.part(2));
        if (statement.part(1).toUpper() == "DROP"_L1) {
            dropDatabase(name);
            return Ran::Finished;
        }
        if (!m_databases.create(name))
            return refuse(1801, u"Database '%1' already exists."_s.arg(name));
    } else if (statement.is(alterDatabase)) {
        // Only MODIFY NAME does something; other forms of ALTER DATABASE and ALTER AUTHORIZATION
        // are accepted as they are.
        if (!statement.part(2).isEmpty())
            m_databases.rename(plainName(statement.part(1)), plainName(statement.part(2)));
    } else if (statement.is(schema)) {
        const QString name = plainName(statement.part(2));
        // The order is reversed between the two branches: a schema must exist before the
        // connection can attach it, and is detached before it is dropped, so that it is no longer
        // open here.
        if (statement.part(1).toUpper() == "CREATE"_L1) {
            m_databases.createSchema(m_database, name);
            m_answers->attachSchema(name);
        } else {
            m_answers->detach(name);
            m_databases.dropSchema(m_database, name);
        }
    } else if (statement.is(truncateWords)) {
        return truncate(statement.part(1));
    } else if (statement.is(rename)) {
        QStringList parts = partsOfName(translated(statement.part(1)));
        // For a column its name is the last part and has to leave the list before the rest is
        // joined into the table's name. 'dbo.t.a' with 'b' and 'COLUMN' gives ALTER TABLE dbo.t
        // RENAME a TO "b". The space comes with the column, so the form without one fits as well.
        const QString column
            = statement.hasPart(3) ? parts.takeLast() + QLatin1Char(' ') : QString();
        return runQuietly(u"ALTER TABLE %1 RENAME %2TO %3"_s.arg(
            parts.join(QLatin1Char('.')), column, sqliteName(statement.part(2))));
    } else if (!statement.is(constraint)) {
        return Ran::Not;
    }
    return Ran::Unfinished;
}

// SQLite has no TRUNCATE, so the rows are deleted. SQL Server refuses to truncate a table that a
// foreign key refers to, even an empty one, and therefore the keys of all tables in dbo are
// searched first.
TdsBatches::Ran TdsBatches::truncate(const QString &table)
{
    const QString name = plainName(partsOfName(table).last());
    const bool isNeeded
        = evaluate(
              u"SELECT COUNT(*) FROM dbo.sqlite_schema s, "
              "pragma_foreign_key_list(s.name, 'dbo') k "
              "WHERE s.type = 'table' AND k.\"table\" = %1 COLLATE NOCASE"_s.arg(textLiteral(name)))
              .toBool();
    if (isNeeded) {
        return refuse(4712, u"Cannot truncate table '%1': a FOREIGN KEY refers to it."_s.arg(name));
    }
    return runQuietly(u"DELETE FROM "_s + table);
}

// Runs SQL of our own making whose rows and counts the client should not see. On success the
// closing token is left to runOwnWord(); on failure fail() has written it.
TdsBatches::Ran TdsBatches::runQuietly(const QString &sql)
{
    const auto answer = m_answers->run(sql);
    if (answer.error == 0)
        return Ran::Unfinished;
    fail(answer);
    return Ran::Finished;
}

TdsBatches::Ran TdsBatches::refuse(int number, const QString &text)
{
    fail(number, text);
    return Ran::Finished;
}

// The first word decides whether a statement has its rows counted, and writes under implicit
// transactions.
QString TdsBatches::runSqlite(const QString &text)
{
    // "SELECT TOP (10) a FROM t;" becomes "SELECT a FROM t LIMIT 10". The ";" has to come off
    // before the LIMIT is added.
    static const QRegularExpression top
        = words("^(SELECT\\s+(?:DISTINCT\\s+)?)TOP\\s*\\(?(\\d+)\\)?\\s");
    static const QRegularExpression into
        = words("^(SELECT\\s.*?)\\sINTO\\s+(\\S+)\\s+(FROM\\s.*)$");
    // "INSERT INTO t OUTPUT inserted.id VALUES (1)" becomes "INSERT INTO t VALUES (1) RETURNING
    // id", as SQLite wants the clause at the end.
    static const QRegularExpression output
        = words("^((?:INSERT|DELETE)\\s.*?)\\sOUTPUT\\s+(?:inserted|deleted)\\.([^\\s;]+)(.*?);?$");
    static const QRegularExpression changes
        = words("^(?:INSERT|UPDATE|DELETE|MERGE|WITH|SELECT)\\b");

    const qsizetype end = endOfStatement(text);
    QString statement = text.left(end);
    QString rest = text.mid(end);
    const bool isChange = changes.match(statement).hasMatch();
    // The depth is checked because begin() would otherwise count one level more for each
    // statement, and a single COMMIT would no longer be enough.
    if (m_isImplicit && m_depth == 0 && isChange)
        begin();
    if (const QRegularExpressionMatch match = top.match(statement); match.hasMatch()) {
        statement = match.captured(1) + statement.mid(match.capturedEnd());
        if (statement.endsWith(QLatin1Char(';')))
            statement.chop(1);
        statement += u" LIMIT "_s + match.captured(2);
    } else if (const QRegularExpressionMatch match = into.match(statement); match.hasMatch()) {
        statement = u"CREATE TABLE %1 AS %2 %3"_s.arg(match.captured(2), match.captured(1),
                                                      match.captured(3));
    } else if (const QRegularExpressionMatch match = output.match(statement); match.hasMatch()) {
        statement
            = u"%1%3 RETURNING %2"_s.arg(match.captured(1), match.captured(2), match.captured(3));
    } else {
        statement = text; // a trigger's body holds ";"
    }
    const SqliteAnswers::Answer answer = m_answers->run(statement);
    // SQLite got the whole text and knows best where its statement ended. A rewritten statement
    // has another length than the original, so there the ";" found earlier decides.
    if (statement == text && answer.length > 0)
        rest = text.mid(answer.length);
    if (answer.error != 0) {
        // The line breaks before the place of the error are added to the line on which the
        // statement starts. A negative place counts as the start.
        const int line = m_line
            + int(statement.left(std::max(answer.errorPlace, qsizetype(0)))
                      .count(QLatin1Char('\n')));
        const int before = m_line;
        // fail() takes the line from m_line, so it is lent to it for the call. It must be put
        // back, since run() adds the breaks of the whole statement afterwards.
        m_line = line;
        fail(answer);
        m_line = before;
        return rest;
    }
    if (m_witness)
        m_witness(answer);
    add(answer);
    // add() has closed an answer with columns already. For others the changed rows are counted, or
    // nothing at all for statements such as CREATE TABLE.
    if (answer.columns.isEmpty())
        finish(isChange ? answer.changed : -1);
    return rest;
}

// Finds a type that fits all values of a column, for SQLite types values and not columns. Text or
// binary decides at once. Numbers widen on the way: 1, 3000000000 and 2.5 go from int through
// bigint to float. No rows, or NULL alone, give int.
static QString typeOfValues(const SqliteAnswers::Answer &answer, qsizetype column)
{
    QString type = u"int"_s;
    for (const QVariantList &row : answer.rows) {
        const QVariant &value = row[column];
        if (value.typeId() == QMetaType::QByteArray)
            return u"varbinary(max)"_s;
        if (value.typeId() == QMetaType::QString)
            return u"nvarchar(max)"_s;
        if (value.typeId() == QMetaType::Double)
            type = u"float"_s;
        else if (type == "int"_L1 && value.toLongLong() != int(value.toLongLong()))
            type = u"bigint"_s;
    }
    return type;
}

// Sends a result set: the columns, the rows and the closing token with their number. An answer
// without columns is left to the caller.
void TdsBatches::add(const SqliteAnswers::Answer &answer)
{
    if (answer.columns.isEmpty())
        return;
    QStringList columns;
    for (qsizetype i = 0; i < answer.columns.size(); ++i) {
        const SqliteAnswers::Column &column = answer.columns[i];
        QString type = column.type.isEmpty() ? typeOfValues(answer, i) : column.type;
        // SQLite stores what it likes.
        if (type.contains("int"_L1, Qt::CaseInsensitive))
            type = column.type.compare("INTEGER"_L1, Qt::CaseInsensitive) == 0
                ? typeOfValues(answer, i)
                : type;
        // Type, NOT NULL and name go to the tokens as one text, for example "int NOT NULL id".
        columns.append(
            u"%1%2 %3"_s.arg(type, column.isNullable ? QString() : u" NOT NULL"_s, column.name));
    }
    m_tokens.columns(columns);
    for (const QVariantList &row : answer.rows) {
        QVariantList values = row;
        // A sql_variant carries its own type with each value, so 1 is passed on as "int 1". NULL
        // stays as it is.
        for (qsizetype i = 0; i < values.size(); ++i) {
            if (!values[i].isNull() && columns[i].startsWith("sql_variant"_L1))
                values[i] = u"int "_s + values[i].toString();
        }
        m_tokens.row(values);
    }
    finish(answer.rows.size());
}
