/*
 * Decides whether a script may go where it was sent, from what the look at it has found and a few
 * questions to the server. An import into one table asks how many tables the script fills; any
 * other asks whether names or side effects lead out of the chosen schema. Tables that the script
 * writes into SQLite's list are tested in both cases. The checks run in turn and the first one
 * that objects throws, so only one obstacle is reported at a time.
 */
#include "import_export/script_target.h"

#include "import_export/import_file.h"

using namespace Qt::StringLiterals;

// Lets a script through only if it fills exactly one table. The crowded line is tested first,
// because the count means little where statements cannot be told apart.
static void checkTables(const ScriptLook &look)
{
    if (look.crowdedLine > 0) { // the rows of the second one would go where it says
        throw refusal(u"Line %1 begins several statements without anything "
                      "between them. Write \";\" behind each, or import "
                      "the script into the database."_s.arg(look.crowdedLine));
    }
    if (look.filledTables.size() == 1)
        return;
    throw refusal(look.filledTables.isEmpty() ? u"This script holds no rows."_s
                                              : u"This script fills %1 tables. Import it into the "
                                                "database."_s.arg(look.filledTables.size()));
}

// The rest of the database is not what the script was let loose on.
static void checkSchemas(const ScriptImport &import, const ScriptLook &look, EngineSession &session)
{
    const Dialect dialect = import.row.dialect();
    // Without a schema the import is for the whole database, so there is no border that a name
    // could cross.
    if (import.schema.isEmpty() || isMySqlType(dialect) || isSqliteType(dialect))
        return;
    static const QStringList ofServer{u"pg_catalog"_s, u"pg_temp"_s, u"sys"_s};
    // PostgreSQL can hold "Sales" and "sales" side by side, so there a difference in case means
    // another schema.
    const Qt::CaseSensitivity letters
        = isPostgresFamilyType(dialect) ? Qt::CaseSensitive : Qt::CaseInsensitive;
    // A script may put the database in front: with database shop and schema dbo, both dbo and
    // shop.dbo pass, while other.dbo is refused.
    const QString inDatabase = session.state().database + u'.' + import.schema;
    for (const auto &[schema, line] : look.schemas) {
        if (schema.compare(import.schema, letters) == 0 || ofServer.contains(schema)
            || schema.compare(inDatabase, letters) == 0)
            continue;
        throw refusal(u"Line %1 names schema %2, and this import is for schema %3 alone. "
                      "Change the name there, or import the script into the "
                      "database."_s.arg(QString::number(line), schema, import.schema));
    }
    // A cascade matters only if something would be taken along with the tables of this schema. The
    // catalog is asked only when the script has such a line at all.
    const bool isNeeded = look.cascadeLine > 0
        && !import.catalog->takenAlong(session, {ObjectKind::Table, import.schema}).isEmpty();
    const qint64 strayLine = isNeeded ? look.cascadeLine : look.strayLine;
    if (strayLine > 0) {
        throw refusal(u"Line %1 may change other schemas, and this import is for schema %2 "
                      "alone. Import the script into the database."_s.arg(
                          QString::number(strayLine), import.schema));
    }
}

// SQL Server looks for all names without a schema in that of the login.
static void checkBareNames(const ScriptImport &import, const ScriptLook &look,
                           EngineSession &session)
{
    // This has to come before the query, which only SQL Server understands: bareName stays empty
    // where a setting can lead the script into the schema.
    if (look.bareName.isEmpty() || import.schema.isEmpty())
        return;
    const QString own = session.query(u"SELECT SCHEMA_NAME()"_s)->cell(0, 0).toText();
    if (import.schema.compare(own, Qt::CaseInsensitive) == 0)
        return;
    throw refusal(u"Line %1 names %2 without a schema, so it would go to %3. "
                  "Write the schema before such names."_s.arg(QString::number(look.bareLine),
                                                              look.bareName, own));
}

// SQLite opens no database whose list has a name twice.
static void checkListedTables(const ScriptLook &look, const ScriptObjects &objects,
                              EngineSession &session)
{
    for (const auto &[table, line] : look.listedTables) {
        const QString key = objects.keyOf({.type = "TABLE", .name = table.toLower()});
        // The name alone is compared, without regard to case and whatever the type of the entry.
        const auto known
            = session.query(u"SELECT 1 FROM sqlite_master WHERE name = %1 COLLATE NOCASE"_s.arg(
                textLiteral(session.state().dialect(EngineId::Sqlite), table)));
        // A name that the script does not drop gives the default of -1. A drop may begin at byte
        // 0, hence >= 0.
        if (known->rowCount() == 0 || look.fates.value(key).dropped >= 0)
            continue;
        throw refusal(u"Line %1 makes the virtual table %2, which is there already. Drop it "
                      "first."_s.arg(QString::number(line), table));
    }
}

void checkTarget(const ScriptImport &import, const ScriptLook &look, const ScriptObjects &objects,
                 EngineSession &session)
{
    if (!import.table.isEmpty()) {
        checkTables(look);
    } else {
        checkSchemas(import, look, session);
        checkBareNames(import, look, session);
    }
    checkListedTables(look, objects, session);
}
