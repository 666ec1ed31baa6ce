/*
 * Turns the changes made to one table into a script of Oracle statements. Keys that stand in the
 * way are dropped, kept columns get their MODIFY clauses, and new columns are added and, where
 * wanted, filled from another column. Plain statements end in a semicolon, PL/SQL blocks in a line
 * with a slash. Columns are called by their new names throughout, so a rename has to come earlier
 * in the script.
 */
#include "designer/alter_script.h"
#include "sql/plsql.h"
#include "sql/types.h"

using namespace Qt::StringLiterals;

namespace {

// One statement for each change: the server keeps each of them, whatever becomes of the next.
class OracleScript : public AlterScript
{
public:
    explicit OracleScript(const TableChanges &changes)
        : AlterScript(changes)
    { }

private:
    void modify(const QString &column, const QString &clause)
    {
        alter(u"MODIFY "_s + quoted(column) + QLatin1Char(' ') + clause);
    }

    // A key over one column goes with it, one over several holds it.
    bool holdsLostColumn(const QStringList &columns) const
    {
        // With B lost, a key over (A, B) is dropped by name, while a key over B alone is left to
        // DROP COLUMN.
        return columns.size() > 1 && m_changes.losesOneOf(columns);
    }

    // Foreign keys go first: one of them may refer to a unique or primary key of this same table,
    // and Oracle refuses to drop a key that is still referred to.
    void dropKeys() override
    {
        const QString drop = u"DROP CONSTRAINT "_s;
        for (const ForeignKey &key : m_changes.table.foreignKeys) {
            if (m_changes.lostForeignKeys.contains(key) || holdsLostColumn(key.columns))
                alter(drop + quoted(key.name));
        }
        for (const UniqueKey &key : m_changes.table.uniqueKeys) {
            if (m_changes.lostUniqueKeys.contains(key) || holdsLostColumn(key.columns))
                alter(drop + quoted(key.name));
        }
        if (m_changes.changesPrimaryKey && !m_changes.table.primaryKey.isEmpty())
            alter(u"DROP PRIMARY KEY"_s);
    }

    void changeColumn(const KeptColumn &column) override
    {
        const QString name = column.now.writtenName();
        // For such a column only the copying is left to do; its other properties are not looked
        // at.
        if (column.isUnfinishedCopy()) {
            copyRows(column.now);
            return;
        }
        const QString newDefault = m_changes.defaultOf(column.now);
        // Oracle cannot remove a default, so DEFAULT NULL stands in for that. From VARCHAR2 with
        // default 'abc' to NUMBER with default 5 the script says DEFAULT NULL, then NUMBER, then
        // DEFAULT 5. If the default alone changes, the last step is enough.
        const bool hadDefault = !column.definition.defaultValue.isEmpty();
        // An old default may not fit the new type.
        if (column.changesDefault() && hadDefault && (newDefault.isEmpty() || column.changesType()))
            modify(name, u"DEFAULT NULL"_s);
        if (column.changesType())
            modify(name, oracleTypeFor(column.now.type));
        if (column.changesDefault() && !newDefault.isEmpty())
            modify(name, newDefault);
        const QString nullability = QLatin1String(column.now.notNull ? "NOT NULL" : "NULL");
        // The old key lists old names, hence definition.name. A column that leaves the key gets
        // its nullability stated even if the user did not touch it.
        if (m_changes.table.primaryKey.contains(column.definition.name) && !column.now.isPrimaryKey)
            modifyUnlessSo(name, nullability);
        else if (column.changesNullability())
            modify(name, nullability);
    }

    // A column that leaves the primary key may have had its NOT NULL from there alone. The server
    // refuses to set what holds already.
    void modifyUnlessSo(const QString &column, const QString &nullability)
    {
        addBlock(tolerantBlock(u"ALTER TABLE "_s + m_table + u" MODIFY "_s + quoted(column)
                                   + QLatin1Char(' ') + nullability,
                               {1442, 1451}));
    }

    // Semicolons inside a block do not end it, so the slash on its own line does.
    void addBlock(const QString &block) { m_statements.append(block + u"\n/"_s); }

    void addColumn(const ColumnDraft &column) override
    {
        QString definition = m_changes.definitionOf(column);
        if (!column.sourceName.isEmpty() && !column.notNull)
            definition += u" NULL"_s;
        m_statements.append(u"ALTER TABLE "_s + m_table + u"\n  ADD "_s + definition
                            + QLatin1Char(';'));
        if (!column.sourceName.isEmpty())
            copyRows(column);
    }

    // Triggers would take the copy for the user's changes.
    void copyRows(const ColumnDraft &column)
    {
        if (!column.copiesRows || !m_changes.sourceOf(column))
            return;
        // Brings its own semicolon, since it serves both as a statement and as a line inside the
        // block below.
        const QString update = u"UPDATE "_s + m_table + u" SET "_s + quoted(column.writtenName())
            + u" = "_s + quoted(column.sourceName) + QLatin1Char(';');
        if (m_changes.table.activeTriggers.isEmpty()) {
            m_statements.append(update);
            return;
        }
        // PL/SQL takes no DDL directly, hence EXECUTE IMMEDIATE. The literal ends in a blank so
        // that DISABLE or ENABLE can follow. Trigger names go in unquoted and must already be fit
        // for SQL.
        QStringList lines{u"DECLARE\n  PROCEDURE turn_triggers(way VARCHAR2) IS\n"
                          "  BEGIN"_s};
        for (const QString &trigger : m_changes.table.activeTriggers) {
            lines.append(u"    EXECUTE IMMEDIATE "_s
                         + literal(u"ALTER TRIGGER "_s + trigger + QLatin1Char(' '))
                         + u" || way;"_s);
        }
        lines.append(u"  END;\nBEGIN\n  turn_triggers('DISABLE');\n  "_s + update);
        // ALTER TRIGGER commits, so no rollback would bring the triggers back after a failed
        // UPDATE. The handler enables them and then raises the error again, so that the script
        // still fails.
        lines.append(u"  turn_triggers('ENABLE');\nEXCEPTION\n  WHEN OTHERS THEN\n"
                     "    turn_triggers('ENABLE');\n    RAISE;\nEND;"_s);
        addBlock(lines.join(QLatin1Char('\n')));
    }
};

} // namespace

QString oracleScript(const TableChanges &changes)
{
    return OracleScript(changes).text();
}
