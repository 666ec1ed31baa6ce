/*
 * Works out from the words of one SQL statement whether it makes, fills, extends, changes or drops
 * something, which objects that concerns and which others it refers to. effectOf() sets an
 * EffectReader on the text; read() picks a branch by the first verb, and that branch moves one
 * shared token position forward while it fills in m_effect. Statements inside others, as in
 * EXPLAIN, COPY or a DO block, go through effectOf() again as a slice of the text. ScriptObjects
 * takes the effects in the order of the script and remembers which objects the script made or
 * dropped itself.
 */
#include "import_export/script_effect.h"

#include "sql/code_reader.h"
#include "sql/inserts.h"
#include "sql/names.h"
#include "sql/statement.h"

#include <QByteArrayMatcher>

using namespace Qt::StringLiterals;

// Folds a name as the server would, so that two spellings of one object compare equal. A name that
// unquotedName() leaves as it is had no quotes: on PostgreSQL Users becomes users, while "Users"
// in quotes stays Users.
static QString nameOf(const Dialect &dialect, const QString &written)
{
    const QString name = unquotedName(written);
    if (isPostgresFamilyType(dialect))
        return name == written ? name.toLower() : name;
    if (isOracleType(dialect))
        return name == written ? name.toUpper() : name;
    return isMySqlType(dialect) ? name : name.toLower(); // most of its servers tell them apart
}

static QByteArray toByteArray(std::string_view text)
{
    return {text.data(), qsizetype(text.size())};
}

// INSERT is not among them, since it takes no row away; callers that care about it too ask for it
// beside this. The verb must be in upper case.
static bool changesRows(std::string_view verb)
{
    return isOneOf(verb, {"UPDATE", "DELETE", "MERGE", "TRUNCATE"});
}

// Anything but tables that an object of this type could be mistaken for.
static QByteArray typeOfNames(const QByteArray &type)
{
    // These share their names with tables, so CREATE VIEW v and a later DROP TABLE v must come to
    // the same key in ScriptObjects.
    return isOneOf(unitsOf(type), {"VIEW", "SEQUENCE", "SYNONYM"}) ? "TABLE" : type;
}

// Finds parts of words, not whole ones: a column updated_at counts as "update". The words have to
// be given in lower case, since only the text is lowered.
static bool hasWord(QByteArrayView text, std::initializer_list<const char *> words)
{
    const QByteArray small = text.toByteArray().toLower();
    return std::ranges::any_of(words, [&](const char *word) { return small.contains(word); });
}

// What SQLite counts by: no rows of anybody.
static bool isCounter(const Dialect &dialect, const NamedObject &table)
{
    return isSqliteType(dialect)
        && (table.name == "sqlite_sequence"_L1 || table.name.startsWith("sqlite_stat"_L1));
}

// Functions of dumps that move counters and settings, blocks that only make things, and statements
// about how the server keeps its tables.
static bool leavesRows(const Dialect &dialect, std::string_view verb, QByteArrayView statement)
{
    if (isOneOf(verb,
                {"ANALYZE", "CHECK", "CLUSTER", "FLUSH", "LISTEN", "LOCK", "OPTIMIZE", "PRINT",
                 "REFRESH", "REINDEX", "REPAIR", "SECURITY", "UNLOCK", "VACUUM"}))
        return true;
    if (isMySqlType(dialect) && isOneOf(verb, {"CHANGE", "START", "STOP"})) // replication
        return true;
    if (isSqlServerType(dialect)) {
        // A procedure call passes if its text shows one of the known uses and none of the words
        // that take rows away; both lists are needed, because the SQL to run may stand inside an
        // argument.
        return (verb == "DBCC" && hasWord(statement, {"checkident"}))
            || (isOneOf(verb, {"EXEC", "EXECUTE"})
                && hasWord(statement, {"sp_addextendedproperty", "'create ", "check constraint"})
                && !hasWord(statement, {"delete", "drop", "merge", "truncate", "update"}));
    }
    if (isPostgresFamilyType(dialect) && verb == "DO") {
        // INSERT and CREATE are missing here on purpose of the split: a block with just these
        // counts as leaving rows, and readBody() then looks at what it fills.
        return !hasWord(statement,
                        {"alter", "call", "delete", "drop", "execute", "merge", "perform", "select",
                         "truncate", "update"});
    }
    // Looks at the second word alone, the start of the first thing selected: SELECT
    // pg_catalog.setval('a_id_seq', 5) is known by PG_CATALOG, SELECT setval(...) by SETVAL.
    CodeReader<char> code(dialect, unitsOf(statement));
    return isOneOf(verb, {"SELECT", "DO"}) && code.next() && code.next()
        && isOneOf(Keyword(code.text()), {"PG_CATALOG", "SET_CONFIG", "SETVAL"});
}

namespace {

// Goes through one statement from its verb on.
class EffectReader
{
public:
    EffectReader(const Dialect &dialect, QByteArrayView statement)
        : m_dialect(dialect)
        , m_statement(statement)
        , m_code(dialect, unitsOf(statement))
    {
        // Puts the reader on the first token, as all the read methods expect to stand on a token
        // that is not yet used up.
        step();
    }

    StatementEffect read();
    // By names with a schema.
    QList<NamedObject> calledFunctions();

private:
    void step()
    {
        // After the end m_hasMore stays false and next() is not called again, so stepping too far
        // is harmless and the isAt tests simply fail.
        m_hasMore = m_hasMore && m_code.next();
        // Counted on arrival: on "(" the depth already includes it, on ")" it is already that of
        // the outside. skipParentheses() and the tests for depth 0 rely on this.
        m_depth += int(isAtMark('(')) - int(isAtMark(')'));
    }
    bool isAt(std::string_view keyword) const { return m_hasMore && m_code.keyword() == keyword; }
    bool isAtOneOf(std::initializer_list<std::string_view> keywords) const
    {
        return m_hasMore && isOneOf(m_code.keyword(), keywords);
    }
    bool isAtMark(char mark) const { return m_hasMore && m_code.isMark(mark); }
    void skip(std::initializer_list<std::string_view> keywords)
    {
        // Takes the words in any order and number, so one call covers IF EXISTS as well as IF NOT
        // EXISTS.
        while (isAtOneOf(keywords))
            step();
    }
    void skipTo(std::initializer_list<std::string_view> keywords)
    {
        // Runs to the end if none of the words comes, so m_hasMore tells the caller afterwards
        // whether one was found.
        while (m_hasMore && !isAtOneOf(keywords))
            step();
    }
    void skipParentheses();

    QByteArray readType();
    std::optional<NamedObject> readName(const QByteArray &type = "TABLE");
    QList<NamedObject> readNames(const QByteArray &type);
    void readOther();
    bool readTie();

    void readFilled();
    void readMade();
    void addShadows();
    void readTableBody();
    void readDropped();
    void readAltered();
    void readActions();
    void readChanged();
    void readWith();
    void readBlock();
    void readConcerned();
    void readSetting();
    void readSelect();
    void readRest(std::string_view verb);
    bool readInner(std::string_view verb);
    void readBody();

    const Dialect m_dialect;
    // A view, so the bytes must outlive the reader. Positions from m_code count from its start and
    // are used to slice it.
    const QByteArrayView m_statement;
    CodeReader<char> m_code;
    bool m_hasMore = true;
    int m_depth = 0; // of parentheses
    StatementEffect m_effect;
};

} // namespace

void EffectReader::skipParentheses()
{
    // The reader must stand on "(". For (a(b)) the depth goes 1, 2, 1, 0 and the loop ends on the
    // last ")", which the final step leaves behind.
    const int outside = m_depth - 1;
    while (m_hasMore && m_depth > outside)
        step();
    step();
}

// Behind CREATE, DROP or ALTER, and what may stand there before it; empty for rare ones.
QByteArray EffectReader::readType()
{
    // Passes over words such as UNIQUE or MATERIALIZED until a type comes, and stops behind it. An
    // open parenthesis ends the search, so that a word in a list of options is not taken for the
    // type.
    while (m_hasMore && !isAtMark('(')) {
        const QByteArray type = toByteArray(m_code.keyword());
        step();
        if (type == "PROC")
            return "PROCEDURE";
        // Both words mean the same in MySQL, and one spelling keeps the keys equal.
        if (type == "SCHEMA" && isMySqlType(m_dialect))
            return "DATABASE";
        if (isOneOf(unitsOf(type),
                    {"AGGREGATE", "AUTHORIZATION", "COLLATION", "DATABASE", "DEFAULT",    "DOMAIN",
                     "EVENT",     "EXTENSION",     "FUNCTION",  "INDEX",    "LANGUAGE",   "LOGIN",
                     "PACKAGE",   "POLICY",        "PROCEDURE", "ROLE",     "ROUTINE",    "RULE",
                     "SCHEMA",    "SEQUENCE",      "SERVER",    "SESSION",  "STATISTICS", "SYNONYM",
                     "SYSTEM",    "TABLE",         "TRIGGER",   "TYPE",     "USER",       "VIEW"}))
            return type;
    }
    return {};
}

// Reads a name of one or more parts: a.b.t gives the schema a.b and the name t, while written
// keeps the last part as it stood. If the first token is no name, nothing is used up, so a caller
// that loops has to step by itself.
std::optional<NamedObject> EffectReader::readName(const QByteArray &type)
{
    QStringList parts;
    QString written;
    while (m_hasMore) {
        // Names of temporary tables and table variables in SQL Server; the mark is a token of its
        // own and both kinds are noted with "#".
        const bool isTemporary = isAtMark('#') || isAtMark('@');
        if (isTemporary)
            step();
        const bool isAll = isAtMark('*') && !parts.isEmpty(); // GRANT SELECT ON shop.*
        // MySQL lets a name begin with a digit, and SQLite accepts a name in single quotes.
        const bool isName = m_hasMore
            && (m_code.kind() == TokenKind::Word || m_code.kind() == TokenKind::QuotedName
                || (m_code.kind() == TokenKind::Number && isMySqlType(m_dialect))
                || (m_code.kind() == TokenKind::Text && isSqliteType(m_dialect)));
        if (!isName && !isAll)
            return {};
        written = (isTemporary ? u"#"_s : QString()) + toString(m_code.text());
        parts.append(nameOf(m_dialect, written));
        step();
        if (!isAtMark('.'))
            break;
        step();
    }
    if (parts.isEmpty())
        return {};
    const QString name = parts.takeLast();
    return NamedObject{typeOfNames(type), parts.join(u'.'), name, written};
}

// None where not all of them are understood.
QList<NamedObject> EffectReader::readNames(const QByteArray &type)
{
    QList<NamedObject> names;
    for (;;) {
        skip({"ONLY"});
        const std::optional<NamedObject> object = readName(type);
        if (!object)
            return {};
        names.append(*object);
        // PostgreSQL allows "t *" for a table with its descendants, and DROP FUNCTION f(int),
        // g(text) has arguments between the names. Both must be passed to reach the comma.
        if (isAtMark('*'))
            step();
        if (isAtMark('('))
            skipParentheses();
        if (!isAtMark(','))
            return names;
        step();
    }
}

QList<NamedObject> EffectReader::calledFunctions()
{
    QList<NamedObject> functions;
    while (m_hasMore) {
        // A name that is read has been used up, and on failure the loop steps, so it always gets
        // ahead. Functions without a schema are left out, as they tell nothing about where they
        // lie.
        const std::optional<NamedObject> called = readName("FUNCTION");
        if (!called)
            step();
        else if (!called->schema.isEmpty() && isAtMark('('))
            functions.append(*called);
    }
    return functions;
}

void EffectReader::readOther()
{
    skip({"ONLY"});
    if (const std::optional<NamedObject> table = readName())
        m_effect.others.append(*table);
}

// Keys, parents, partitions and defaults such as nextval('a_id_seq') hold on to others. They may
// well lead to a schema that they name.
bool EffectReader::readTie()
{
    // Returns true if it used up tokens; on false the reader has not moved and the caller must
    // step, or its loop would never end. The flags may be set either way.
    const auto isAtCall = [this](std::initializer_list<std::string_view> names) {
        return m_hasMore && isOneOf(Keyword(m_code.text()), names);
    };
    m_effect.bringsTriggers |= isAtOneOf({"DEFERRABLE", "PARTITION"});
    const bool movesCounter = isAtCall({"SETVAL"});
    if (!movesCounter && !isAtCall({"NEXTVAL"}) && !isAtOneOf({"INHERITS", "OF", "REFERENCES"}))
        return false;
    m_effect.makesKey |= isAt("REFERENCES");
    // Gets through nested calls to the name itself. In setval(pg_get_serial_sequence('a.t', 'id'),
    // 5) the first round passes setval and its parenthesis, the second does so for the inner call,
    // and the reader then stands on 'a.t'.
    do {
        step();
        if (isAtMark('('))
            step();
    } while (isAtCall({"PG_GET_SERIAL_SEQUENCE"}));
    const bool isText = m_hasMore && m_code.kind() == TokenKind::Text && m_code.text().size() > 2;
    // Takes off the quotes: 'a_id_seq' has 10 characters, of which the 8 inside are read as a name
    // by a reader of their own. The size test above keeps an empty text out.
    const QByteArrayView text
        = isText ? m_statement.sliced(m_code.start() + 1, qsizetype(m_code.text().size()) - 2) : "";
    const std::optional<NamedObject> other
        = isText ? EffectReader(m_dialect, text).readName() : readName();
    // A name with a schema is dropped here unless setval() is called, because that writes to the
    // counter instead of just pointing to it.
    if (other && (movesCounter || other->schema.isEmpty()))
        m_effect.others.append(*other);
    return true;
}

void EffectReader::readFilled()
{
    const std::optional<FilledTable> table = filledTable(m_dialect, m_statement);
    // What stands behind the "(" is judged as a statement of its own, so a DELETE in there counts
    // as one. copiesRows is set last, since the assignment replaces the whole effect.
    if (!table && isAt("COPY")) { // COPY (DELETE FROM t RETURNING *) TO
        step();
        if (isAtMark('('))
            m_effect = effectOf(m_dialect, m_statement.sliced(m_code.end()));
        m_effect.copiesRows = true;
        return;
    }
    // It writes, but nobody can tell where, so it gets the kind that promises least.
    if (!table) {
        m_effect.kind = StatementEffect::Changes;
        return;
    }
    const QByteArrayView name = m_statement.sliced(table->start, table->length);
    if (const std::optional<NamedObject> object = EffectReader(m_dialect, name).readName())
        m_effect.objects = {*object};
    // REPLACE, ON DUPLICATE KEY UPDATE and ON CONFLICT DO UPDATE can overwrite rows that were
    // there before, which is more than filling.
    const bool takesOver = table->replaces || updatesRows(m_dialect, m_statement);
    m_effect.kind = takesOver ? StatementEffect::Changes : StatementEffect::Fills;
    // INSERT ... SELECT takes its rows from elsewhere. COPY has no VALUES either, but its rows
    // come with the script.
    m_effect.copiesRows = !table->hasValues && !isAt("COPY");
    if (!m_effect.objects.isEmpty() && isCounter(m_dialect, m_effect.objects.first()))
        m_effect = {};
}

void EffectReader::readMade()
{
    m_effect.kind = StatementEffect::Makes;
    step();
    // CREATE OR REPLACE TABLE drops the old table together with its rows, hence the kind Drops
    // further down. For a view or a function just the definition is exchanged.
    const bool mayReplace = isAt("OR") && isMySqlType(m_dialect);
    const bool isVirtual = isAt("VIRTUAL");
    skip({"GLOBAL", "LOCAL", "OR", "REPLACE"});
    // In Oracle a temporary table is a lasting definition whose rows alone are short-lived, so it
    // is treated like an ordinary table.
    const bool isShortLived = isAtOneOf({"TEMP", "TEMPORARY"}) && !isOracleType(m_dialect);
    const QByteArray type = readType();
    const bool isTemporary = isShortLived && typeOfNames(type) == "TABLE";
    m_effect.replaces
        = mayReplace && isOneOf(unitsOf(type), {"DATABASE", "SCHEMA", "SEQUENCE", "TABLE"});
    if (m_effect.replaces)
        m_effect.kind = StatementEffect::Drops;
    skip({"BODY", "CONCURRENTLY", "FUNCTION"});
    // With IF NOT EXISTS the object may be somebody else's, and ScriptObjects then does not count
    // it as made by the script.
    m_effect.mayBeThere = isAt("IF") && !isTemporary;
    skip({"IF", "NOT", "EXISTS"});
    if (!type.isEmpty() && !isAt("ON")) { // an index may have no name
        if (const std::optional<NamedObject> made = readName(isTemporary ? "TEMPORARY" : type))
            m_effect.objects = {*made};
        m_effect.makesView = isOneOf(unitsOf(type), {"SYNONYM", "VIEW"});
        if (isTemporary && hasWord(m_statement, {"on commit drop"}))
            m_effect.objects.clear(); // nobody sees it go
    }
    if (isVirtual) {
        addShadows();
    } else if (type == "TABLE") {
        readTableBody();
    } else if (isOneOf(unitsOf(type), {"INDEX", "POLICY", "RULE", "TRIGGER"})) {
        // The table comes behind ON, but in CREATE RULE r AS ON INSERT TO t it comes behind TO.
        skipTo({type == "RULE" ? "TO" : "ON"});
        step();
        readOther();
        // An index lies in the schema of its table: CREATE INDEX i ON a.t is noted as a.i, which
        // is how a later DROP INDEX a.i names it.
        if (type == "INDEX" && !m_effect.objects.isEmpty() && !m_effect.others.isEmpty())
            m_effect.objects.first().schema = m_effect.others.first().schema;
    }
}

// SQLite keeps the rows of a virtual table in ordinary ones, which dumps fill.
void EffectReader::addShadows()
{
    // For a full-text table docs this adds docs_content, docs_segments and so on, so that filling
    // them counts as filling something the script made. Names that this kind of virtual table does
    // not use do no harm.
    const NamedObject table = m_effect.objects.value(0);
    for (const char *ending : {"config", "content", "data", "docsize", "idx", "node", "parent",
                               "rowid", "segdir", "segments", "stat"}) {
        NamedObject shadow = table;
        shadow.name += u'_' + QLatin1String(ending);
        m_effect.objects.append(shadow);
    }
}

void EffectReader::readTableBody()
{
    while (m_hasMore) {
        // Must be asked before the step: on AS the flag is set, and behind the step the word TABLE
        // then means a copy, not a part of a definition.
        const bool mayCopy = isAt("AS"); // AS TABLE b
        m_effect.copiesRows |= isAt("SELECT");
        if (!readTie())
            step();
        m_effect.copiesRows |= mayCopy && isAt("TABLE");
    }
}

void EffectReader::readDropped()
{
    m_effect.kind = StatementEffect::Drops;
    skip({"DROP"});
    const bool isOwned = isAt("OWNED"); // whatever belongs to a role
    const bool isTemporary = isAt("TEMPORARY");
    const QByteArray type = isOwned ? QByteArray() : readType();
    skip({"BODY", "CONCURRENTLY", "IF", "EXISTS"});
    if (!type.isEmpty())
        m_effect.objects = readNames(isTemporary ? "TEMPORARY" : type);
    skipTo({"CASCADE"});
    // Reaching CASCADE leaves m_hasMore true. It is also used for the two decisions below, so
    // nothing may step in between.
    m_effect.cascades = m_hasMore;
    if (type.isEmpty() && !isOwned && !m_hasMore && isPostgresFamilyType(m_dialect))
        m_effect.kind = StatementEffect::Nothing; // text searches, operators and the like
    // DROP SCHEMA a CASCADE takes tables along that the statement does not name. For a table,
    // CASCADE reaches views and keys, not the rows of other tables.
    m_effect.dropsMore = isOwned || (m_hasMore && typeOfNames(type) != "TABLE");
}

void EffectReader::readAltered()
{
    skip({"ALTER", "ONLINE"});
    const bool dropsRows = isAt("IGNORE"); // that a new key would refuse
    const QByteArray type = readType();
    // ALTER SESSION SET CURRENT_SCHEMA = a moves the place where names without a schema are looked
    // up, and touches no object.
    if (type == "SESSION") {
        skipTo({"CURRENT_SCHEMA"});
        step();
        step(); // "="
        if (const std::optional<NamedObject> schema = readName())
            m_effect.place = schema->name;
        return;
    }
    if (isOneOf(unitsOf(type),
                {"DATABASE", "DEFAULT", "EXTENSION", "LANGUAGE", "LOGIN", "ROLE", "SERVER",
                 "SYSTEM", "USER", "AUTHORIZATION"}))
        return; // settings and rights
    if (type.isEmpty() && isPostgresFamilyType(m_dialect))
        return; // publications, operators and the like hold no rows
    skip({"IF", "EXISTS", "ONLY"});
    const std::optional<NamedObject> object = readName(type);
    // Begins with the mild kind; readActions() raises it if one of the actions takes something
    // away.
    m_effect.kind = object && !dropsRows ? StatementEffect::Extends : StatementEffect::Changes;
    if (!object)
        return;
    m_effect.objects = {*object};
    if (isAtMark('('))
        skipParentheses();
    if (isAt("OWNER")) // TO somebody
        m_effect.kind = StatementEffect::Nothing;
    readActions();
}

// A definition that grows, a default, an owner or a counter costs nobody a row.
void EffectReader::readActions()
{
    // Actions are divided by commas outside parentheses: in MODIFY price DECIMAL(10,2), DROP a the
    // comma in the type is at depth 1 and begins nothing, the second one does.
    bool isFirst = true; // word of an action
    bool altersColumn = false;
    bool modifiesColumn = false; // by more than the counter that dumps give it so
    // Whether MODIFY does more than add a counter is known once its last word has been read, so
    // the verdict falls when the next action begins, and once more behind the loop for the last
    // one.
    const auto endAction = [&] {
        if (modifiesColumn)
            m_effect.kind = StatementEffect::Changes;
    };
    while (m_hasMore) {
        if (isFirst) {
            endAction();
            altersColumn = isAt("ALTER");
            modifiesColumn = isAt("MODIFY");
            if (isAtOneOf({"CHANGE", "COALESCE", "CONVERT", "DETACH", "DISCARD", "DROP", "EXCHANGE",
                           "MERGE", "MOVE", "REMOVE", "RENAME", "REORGANIZE", "SPLIT", "SWITCH",
                           "TRUNCATE"}))
                m_effect.kind = StatementEffect::Changes;
            // first() needs an object, which readAltered() makes sure of. Attaching an index moves
            // no rows, attaching a table brings those it has.
            m_effect.copiesRows |= m_effect.objects.first().type != "INDEX"
                && isAtOneOf({"ATTACH", "EXCHANGE", "INHERIT", "RENAME", "SWITCH"});
        }
        modifiesColumn &= !isAt("AUTO_INCREMENT");
        isFirst = m_depth == 0 && isAtMark(',');
        // SQL Server writes ALTER COLUMN c INT without the word TYPE, so there each ALTER action
        // counts as a change of type.
        if (altersColumn && (isAt("TYPE") || isSqlServerType(m_dialect)))
            m_effect.kind = StatementEffect::Changes;
        if (isOracleType(m_dialect) && isAt("GENERATED")) // only where numbers come from
            m_effect.kind = StatementEffect::Extends;
        // The object leaves its schema or comes from another one, so the name in the statement is
        // not enough to find it afterwards.
        if (m_depth == 0 && isAtOneOf({"SCHEMA", "TRANSFER"})) { // SET SCHEMA a, TRANSFER a.b
            const QByteArray type = isAt("SCHEMA") ? "SCHEMA" : "TABLE";
            step();
            m_effect.kind = StatementEffect::Changes;
            m_effect.copiesRows = true;
            if (const std::optional<NamedObject> other = readName(type))
                m_effect.others.append(*other);
        } else if (isAt("ATTACH")) {
            step();
            skip({"PARTITION"});
            readOther();
        } else if (!readTie()) {
            step();
        }
    }
    endAction();
}

// DELETE FROM t, UPDATE t, MERGE INTO t, TRUNCATE TABLE a, b
void EffectReader::readChanged()
{
    const bool isList = isAt("TRUNCATE");
    m_effect.kind = StatementEffect::Changes;
    const bool isDelete = isAt("DELETE");
    step();
    skip({"ABORT", "FAIL", "IGNORE", "INTO", "LOW_PRIORITY", "ONLY", "OR", "QUICK", "REPLACE",
          "ROLLBACK", "TABLE"});
    // UPDATE x SET ... FROM t x names the alias first, and so does DELETE x FROM t x. This has to
    // be asked before FROM is skipped, since DELETE FROM t names the table itself.
    const bool mayBeAlias
        = isSqlServerType(m_dialect) || (isDelete && !isAt("FROM") && isMySqlType(m_dialect));
    skip({"FROM", "ONLY"});
    if (isList) {
        m_effect.objects = readNames("TABLE");
        skipTo({"CASCADE"});
        // With CASCADE, tables that refer to these are emptied too, without being named.
        m_effect.dropsMore = m_hasMore;
        return;
    }
    const std::optional<NamedObject> table = readName();
    if (!table)
        return;
    // Looks for FROM outside parentheses. In DELETE FROM t WHERE id IN (SELECT id FROM b) the
    // second FROM is at depth 1, so the end is reached and t counts as the table.
    while (mayBeAlias && m_hasMore && (m_depth > 0 || !isAt("FROM")))
        step();
    if (!mayBeAlias || !m_hasMore) // else it may stand for a table that is named there
        m_effect.objects = {*table};
    // UPDATE a JOIN b SET b.c = 1, DELETE x FROM a x
    while (isMySqlType(m_dialect) && m_hasMore && !isAtOneOf({"SET", "USING", "WHERE"})) {
        // Must be noted before the step: it tells whether the next name is a table or an alias.
        // UPDATE a JOIN b SET adds b; the words behind SET or WHERE are values and conditions.
        const bool isBeforeTable = isAtMark(',') || isAtOneOf({"FROM", "JOIN", "STRAIGHT_JOIN"});
        if (isAtMark('('))
            skipParentheses();
        else
            step();
        if (const auto other = isBeforeTable ? readName() : std::nullopt)
            m_effect.objects.append(*other);
    }
    if (isCounter(m_dialect, *table))
        m_effect = {};
}

void EffectReader::readWith()
{
    std::string before;
    while (m_hasMore) {
        const std::string verb(m_code.keyword());
        // ON DELETE, FOR UPDATE and ON DUPLICATE KEY UPDATE have no table behind the verb, so the
        // word before it decides.
        const bool writes = (changesRows(verb) || verb == "INSERT")
            && !isOneOf(before, {"DO", "FOR", "KEY", "ON"});
        if (before == "DO" && verb == "UPDATE")
            m_effect.kind = StatementEffect::Changes;
        before = verb;
        step();
        if (!writes)
            continue;
        skip({"FROM", "INTO", "ONLY"});
        if (const std::optional<NamedObject> table = readName())
            m_effect.objects.append(*table);
        // Once Changes, it stays so: WITH x AS (DELETE FROM a RETURNING *) INSERT INTO b SELECT *
        // FROM x notes both a and b, and the INSERT does not soften the kind.
        if (m_effect.kind != StatementEffect::Changes)
            m_effect.kind = verb == "INSERT" ? StatementEffect::Fills : StatementEffect::Changes;
        m_effect.copiesRows = true;
    }
}

// One that runs a single text, as scripts do to drop what may not be there, does what that does.
void EffectReader::readBlock()
{
    // The worst is assumed first, and the early return below keeps it.
    m_effect.kind = StatementEffect::Changes;
    QList<QByteArrayView> texts;
    std::string before;
    bool doesMore = false;
    bool concernsKeys = false;
    for (; m_hasMore; step()) {
        if (m_code.kind() == TokenKind::Text) {
            concernsKeys |= m_code.text().find(" CONSTRAINT ") != std::string_view::npos;
            if (before == "IMMEDIATE")
                texts.append(m_statement.sliced(m_code.start(), m_code.end() - m_code.start()));
        }
        doesMore |= changesRows(m_code.keyword()) || isAtOneOf({"CALL", "INSERT"});
        before = m_code.keyword();
    }
    // BEGIN EXECUTE IMMEDIATE 'DROP TABLE t'; EXCEPTION WHEN OTHERS THEN NULL; END; has one text
    // and no write beside it, so it is judged as DROP TABLE t. The size test makes room for
    // cutting off both quotes.
    if (doesMore || texts.size() != 1 || texts.first().size() < 2)
        return;
    const QByteArrayView text = texts.first().sliced(1).chopped(1);
    if (text.startsWith("CREATE ") || text.startsWith("DROP "))
        m_effect = effectOf(m_dialect, text);
    else if (text.startsWith("ALTER TABLE ") && concernsKeys)
        m_effect.kind = StatementEffect::Extends;
}

// COMMENT ON TABLE t, GRANT SELECT ON t
void EffectReader::readConcerned()
{
    skipTo({"ON"});
    step();
    const bool isColumn = isAt("COLUMN");
    skip({"COLUMN", "FOREIGN", "MATERIALIZED", "SEQUENCE", "TABLE", "VIEW"});
    if (isAt("ALL")) // TABLES IN SCHEMA a
        skipTo({"SCHEMA"});
    if (isAtOneOf({"CONSTRAINT", "DATABASE", "EXTENSION", "LANGUAGE", "LARGE", "POLICY", "ROLE",
                   "RULE", "TRIGGER"}))
        return;
    QByteArray type = "TABLE";
    if (isAtOneOf({"AGGREGATE", "DOMAIN", "FUNCTION", "PROCEDURE", "SCHEMA", "TYPE"})) {
        type = toByteArray(m_code.keyword());
        step();
    }
    std::optional<NamedObject> object = readName(type);
    // COMMENT ON COLUMN a.t.c was read as schema a.t and name c. The table is wanted: t becomes
    // the name and a the schema; for t.c the schema ends up empty.
    if (object && isColumn) {
        object->name = object->schema.section(u'.', -1);
        object->schema = object->schema.section(u'.', 0, -2);
    }
    if (object)
        m_effect.others = {*object};
}

// SET search_path = a, b
void EffectReader::readSetting()
{
    // A function in the assignment may write, but reading the last id or a row count does not. The
    // whole statement is examined here, because readInner() has already moved the reader on.
    if (isMySqlType(m_dialect) && statementInfo(m_dialect, m_statement).callsFunction
        && !hasWord(m_statement, {"last_insert_id()", "row_count()", "found_rows()"}))
        m_effect.kind = StatementEffect::Changes;
    if (!isPostgresFamilyType(m_dialect))
        return;
    step();
    skip({"LOCAL", "SESSION"});
    if (!isAtOneOf({"SCHEMA", "SEARCH_PATH"}))
        return;
    step();
    if (isAt("TO") || isAtMark('='))
        step();
    // Of a path with several schemas just the first is kept, as that is where PostgreSQL makes new
    // objects.
    if (m_hasMore && !isAt("DEFAULT"))
        m_effect.place = nameOf(m_dialect, toString(m_code.text()));
}

// Told by the verb and by the functions that it calls.
void EffectReader::readRest(std::string_view verb)
{
    if (leavesRows(m_dialect, verb, m_statement)) {
        // A DO block starts from Nothing so that readBody() can still raise it to Fills.
        m_effect.kind = verb == "DO" ? StatementEffect::Nothing : StatementEffect::Extends;
        m_effect.copiesRows = verb == "VACUUM" && hasWord(m_statement, {"into"}); // SQLite's backup
        while (m_hasMore) {
            if (!readTie())
                step();
        }
    } else if (mayWrite(statementInfo(m_dialect, m_statement))) {
        m_effect.kind = StatementEffect::Changes;
        m_effect.copiesRows = verb == "RENAME" || hasWord(m_statement, {"sp_rename"});
        // A second reader starts again from the first word, so this one keeps its position for
        // readSelect().
        if (isPostgresFamilyType(m_dialect))
            m_effect.others = EffectReader(m_dialect, m_statement).calledFunctions();
    }
    // Comes last, because readBody() goes by the kind that was set above.
    if (verb == "DO" && isPostgresFamilyType(m_dialect))
        readBody();
}

// EXPLAIN ANALYZE DELETE and SET STATEMENT ... FOR DELETE delete too.
bool EffectReader::readInner(std::string_view verb)
{
    if (verb == "SET" && isMySqlType(m_dialect)) {
        step();
        if (!isAt("STATEMENT"))
            return false;
        skipTo({"FOR"});
        step();
    } else if (isOneOf(verb, {"ANALYZE", "EXPLAIN", "PREPARE"})) {
        // For EXPLAIN SELECT or ANALYZE t this runs to the end and false is returned. read() then
        // goes on with the verb it saved, though the reader has nothing left.
        skipTo({"DELETE", "INSERT", "MERGE", "REPLACE", "UPDATE", "WITH"});
    } else {
        return false;
    }
    if (m_hasMore)
        m_effect = effectOf(m_dialect, m_statement.sliced(m_code.start()));
    return m_hasMore;
}

// What a DO block of PostgreSQL makes, fills or changes may lie in the schema that it names.
void EffectReader::readBody()
{
    CodeReader<char> block(m_dialect, unitsOf(m_statement));
    bool hasMore = block.next();
    while (hasMore && block.kind() != TokenKind::Text)
        hasMore = block.next();
    if (!hasMore)
        return;
    // The body is the first text of the block. An opening $x$ is cut behind its second "$", here 3
    // characters, a plain quote after 1; the closing mark stays and is not read as a verb.
    const QByteArrayView text = m_statement.first(block.end()).sliced(block.start());
    const QByteArrayView body = text.sliced(text.startsWith('$') ? text.indexOf('$', 1) + 1 : 1);
    CodeReader<char> code(m_dialect, unitsOf(body));
    while (code.next()) {
        if (!changesRows(code.keyword())
            && !isOneOf(code.keyword(), {"ALTER", "CREATE", "DROP", "INSERT"}))
            continue;
        const QByteArrayView rest = body.sliced(code.start());
        const qsizetype end = rest.indexOf(';');
        const StatementEffect inner = effectOf(m_dialect, end < 0 ? rest : rest.first(end));
        // Filling counts as such while nothing worse is known. In a block that already counts as
        // Changes, the tables filled go to others instead, and there only if they name a schema.
        const bool onlyFills = inner.kind == StatementEffect::Fills
            && (m_effect.kind == StatementEffect::Nothing
                || m_effect.kind == StatementEffect::Fills);
        if (onlyFills) {
            m_effect.kind = StatementEffect::Fills;
            m_effect.objects += inner.objects;
            continue;
        }
        for (const NamedObject &object : inner.objects) {
            if (!object.schema.isEmpty())
                m_effect.others.append(object);
        }
    }
}

// SELECT ... INTO makes a table.
void EffectReader::readSelect()
{
    // Runs first, so that its verdict on the functions called stands if no INTO follows. Where
    // INTO names a table, the effect is set anew.
    readRest("SELECT");
    skipTo({"INTO"});
    step();
    const QByteArray type = isAtOneOf({"TEMP", "TEMPORARY"}) ? "TEMPORARY" : "TABLE";
    skip({"TABLE", "TEMP", "TEMPORARY", "UNLOGGED"});
    if (const std::optional<NamedObject> table = readName(type))
        m_effect = {.kind = StatementEffect::Makes, .objects = {*table}, .copiesRows = true};
}

StatementEffect EffectReader::read()
{
    // IF OBJECT_ID('t') IS NOT NULL DROP TABLE t
    if (isSqlServerType(m_dialect) && isAt("IF"))
        skipTo({"ALTER", "BEGIN", "CREATE", "DELETE", "DROP", "EXEC", "EXECUTE", "INSERT", "MERGE",
                "TRUNCATE", "UPDATE"});
    // A copy, since the reader moves on while the verb is still needed. An empty statement gives
    // an empty verb.
    const std::string verb(m_hasMore ? m_code.keyword() : "");
    if (readInner(verb))
        return m_effect;
    if (isOneOf(verb, {"COPY", "INSERT", "REPLACE"})) {
        readFilled();
    } else if (verb == "CREATE") {
        readMade();
    } else if (verb == "DROP") {
        readDropped();
    } else if (verb == "ALTER") {
        readAltered();
    } else if (changesRows(verb)) {
        readChanged();
    } else if (verb == "WITH") {
        readWith();
    } else if (isOracleType(m_dialect) && isOneOf(verb, {"BEGIN", "DECLARE"})) {
        readBlock();
    } else if (isOneOf(verb, {"COMMENT", "DENY", "GRANT", "REVOKE"})) {
        readConcerned();
    } else if (verb == "SET") {
        readSetting();
    } else if (verb == "SELECT"
               && (isSqlServerType(m_dialect) || isPostgresFamilyType(m_dialect))) {
        readSelect();
    } else if (verb == "USE" && isMySqlType(m_dialect)) {
        step();
        if (const std::optional<NamedObject> database = readName())
            m_effect.place = database->name;
    } else {
        readRest(verb);
    }
    return m_effect;
}

// SQL Server needs no ";" between statements: whether another one follows that may take something
// away.
static bool holdsAnotherChange(const Dialect &dialect, QByteArrayView statement)
{
    CodeReader<char> code(dialect, unitsOf(statement));
    if (!isSqlServerType(dialect) || !code.next())
        return false;
    const std::string verb(code.keyword());
    // These have such words as parts of their own, as in GRANT DELETE ON t or WHEN MATCHED THEN
    // UPDATE.
    if (isOneOf(verb, {"DENY", "GRANT", "MERGE", "REVOKE"}))
        return false;
    bool isOwnVerb = isOneOf(verb, {"IF", "WITH"}); // IF EXISTS (...) DROP TABLE t
    int depth = 0;
    std::string before;
    for (; code.next(); before = code.keyword()) {
        depth += int(code.isMark('(')) - int(code.isMark(')'));
        if (depth > 0)
            continue;
        const bool hasBody = isOneOf(verb, {"ALTER", "CREATE"})
            && isOneOf(code.keyword(), {"FUNCTION", "PROC", "PROCEDURE", "TRIGGER", "VIEW"});
        // The statements in the body belong to the definition and do not run now.
        if (hasBody)
            return false;
        // ON DELETE CASCADE is no statement, but in SET IDENTITY_INSERT t ON DELETE FROM t the ON
        // ends the setting and a new one begins. ALTER TABLE t DROP COLUMN c is still the same
        // ALTER.
        const bool isChange
            = (changesRows(code.keyword()) || isOneOf(code.keyword(), {"DROP", "EXEC", "EXECUTE"}))
            && (verb == "SET" || !isOneOf(before, {"FOR", "ON"}))
            && !(verb == "ALTER" && code.keyword() == "DROP");
        // IF and WITH may have one change as their own; exchange() uses that up, and the next one
        // counts. INSERT INTO a VALUES (1) DELETE FROM b has no such allowance, so its DELETE
        // counts at once.
        if (isChange && !std::exchange(isOwnVerb, false))
            return true;
    }
    return false;
}

StatementEffect effectOf(const Dialect &dialect, QByteArrayView statement)
{
    StatementEffect effect = EffectReader(dialect, statement).read();
    if (holdsAnotherChange(dialect, statement)) {
        effect.kind = StatementEffect::Changes;
        // With more than one statement in the text, the objects found no longer stand for all that
        // is changed, so they are kept as mere mentions.
        effect.others += std::exchange(effect.objects, {});
    }
    return effect;
}

// Of a long list of rows only its letters are looked at.
bool updatesRows(const Dialect &dialect, QByteArrayView insert)
{
    // A plain search of the bytes spares most long inserts the slow reading by tokens. A hit may
    // lie in the data, so the word is then looked for again as a keyword.
    static const QByteArrayMatcher large("UPDATE");
    static const QByteArrayMatcher small("update");
    if (large.indexIn(insert) < 0 && small.indexIn(insert) < 0)
        return false;
    CodeReader<char> code(dialect, unitsOf(insert));
    while (code.next()) {
        if (code.keyword() == "UPDATE")
            return true;
    }
    return false;
}

void ScriptObjects::follow(const StatementEffect &effect)
{
    if (!effect.place.isEmpty())
        m_place = effect.place;
    // What the script has dropped counts as its own too: after DROP TABLE t, a CREATE TABLE IF NOT
    // EXISTS t can only meet what came later. A table made with IF NOT EXISTS alone is not added.
    const bool isNew = effect.kind == StatementEffect::Makes && !effect.mayBeThere;
    const bool isGone = effect.kind == StatementEffect::Drops;
    const bool isRenamed = effect.kind == StatementEffect::Changes && effect.copiesRows;
    for (const NamedObject &object : effect.objects) {
        const QString key = keyOf(object);
        if ((isGone || isRenamed) && isTemporary(object))
            m_own.remove(key); // the name leads to an older table again
        else if (isNew || isGone)
            m_own.insert(key);
        if (effect.makesView)
            m_views.insert(key);
    }
}

bool ScriptObjects::isOwn(const NamedObject &object) const
{
    // Writing through a view reaches the rows of the tables behind it, which need not be the
    // script's.
    return m_own.contains(keyOf(object)) && !isView(object);
}

QString ScriptObjects::keyOf(const NamedObject &object) const
{
    const bool isPlace = object.isSchema() || object.type == "DATABASE";
    // Type, schema and name are divided by null characters, which no name contains, so a.b with c
    // and a with b.c stay apart. Schemas and databases lie in no schema themselves.
    const QString name
        = QChar(0) + (isPlace ? QString() : schemaOf(object)) + QChar(0) + object.name;
    const QString temporary = temporaryType + name;
    // A temporary table hides an ordinary one of the same name: after CREATE TEMPORARY TABLE t, a
    // plain t leads to the temporary key, while a.t still means the ordinary table. Once follow()
    // has removed that key, t leads there again.
    const bool isHidden
        = object.type == "TABLE" && object.schema.isEmpty() && m_own.contains(temporary);
    return isHidden ? temporary : QString::fromLatin1(object.type) + name;
}
