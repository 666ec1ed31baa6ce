/*
 * Writes the SQL Server script for the changes of one table. sqlServerScript() makes a
 * SqlServerScript over the changes and takes its text(); the overrides answer one kind of change
 * each by adding statements to the list in m_statements. Keys and defaults are constraints of
 * their own here, so they are dropped before the column that they hold, and defaults are added
 * again behind it. A copied column is filled by copyRows(), which addColumn() calls for a new
 * column and changeColumn() for one that is there but not yet filled.
 */
#include "designer/alter_script.h"
#include "sql/schema_statements.h"

using namespace Qt::StringLiterals;

namespace {

// One statement for each change: the engine takes them back together.
class SqlServerScript : public AlterScript
{
public:
    explicit SqlServerScript(const TableChanges &changes)
        : AlterScript(changes)
    { }

private:
    // The old name is read as a statement's, the new one as it stands.
    void rename(const QString &before, const QString &now, const QString &type)
    {
        // sp_rename takes the new name letter for letter, so brackets around it would become part
        // of the name. Renaming b to it's gives '[dbo].[t].[b]' and 'it''s': only the first
        // literal has brackets.
        add(u"EXEC sp_rename %1, %2%3"_s.arg(literal(before), literal(now), type));
    }

    void renameColumn(const QString &before, const QString &now) override
    {
        rename(m_table + QLatin1Char('.') + quoted(before), now, u", N'COLUMN'"_s);
    }
    void renameTable(const QString &name) override { rename(m_table, name, {}); }

    void dropColumn(const ColumnDefinition &column) override
    {
        // The server refuses to drop a column while its default constraint is there.
        dropDefault(column);
        AlterScript::dropColumn(column);
    }

    // The server drops no column that a key still holds.
    void dropKeys() override
    {
        const QString drop = u"DROP CONSTRAINT "_s;
        // Foreign keys go first: one that refers to this same table would hold the unique or
        // primary key that it leads to.
        for (const ForeignKey &key : m_changes.table.foreignKeys) {
            if (m_changes.lostForeignKeys.contains(key) || m_changes.losesOneOf(key.columns))
                alter(drop + quoted(key.name));
        }
        for (const UniqueKey &key : m_changes.table.uniqueKeys) {
            if (!m_changes.lostUniqueKeys.contains(key) && !m_changes.losesOneOf(key.columns))
                continue;
            // A unique index that was not made as a constraint is unknown to DROP CONSTRAINT.
            if (key.isConstraint)
                alter(drop + quoted(key.name));
            else
                add(u"DROP INDEX %1 ON %2"_s.arg(quoted(key.name), m_table));
        }
        if (m_changes.changesPrimaryKey && !m_changes.table.primaryKey.isEmpty())
            alter(drop + quoted(m_changes.primaryKeyName));
    }

    void dropDefault(const ColumnDefinition &column)
    {
        if (!column.defaultName.isEmpty())
            alter(u"DROP CONSTRAINT "_s + quoted(column.defaultName));
    }

    void changeColumn(const KeptColumn &column) override
    {
        const QString name = column.now.writtenName();
        // The column is there already, so only its rows are left to fill.
        if (column.isUnfinishedCopy()) {
            copyRows(column.now);
            return;
        }
        const bool changesLine = column.changesType() || column.changesNullability();
        const bool changesDefault = column.changesDefault();
        // A default holds its column's type in place.
        const bool replacesDefault = changesDefault || column.changesType();
        if (replacesDefault)
            dropDefault(column.definition);
        if (changesLine) {
            // Nullability is written even if only the type changes, as ALTER COLUMN would not keep
            // a NOT NULL that is left out.
            alter(u"ALTER COLUMN %1 %2 %3"_s.arg(quoted(name),
                                                 withCollation(column.now.type, column.definition),
                                                 column.now.notNull ? u"NOT NULL"_s : u"NULL"_s));
        }
        // An unchanged default goes back in the server's own words, such as ('x'); a changed or
        // first one comes from the draft.
        const QString now = changesDefault || column.definition.defaultValue.isEmpty()
            ? m_changes.defaultOf(column.now)
            : u"DEFAULT "_s + column.definition.defaultValue;
        if (!replacesDefault || now.isEmpty())
            return;
        // A default keeps its name through the change. The first default of column b in table t is
        // named DF_t_b.
        const QString constraint = column.definition.defaultName.isEmpty()
            ? u"DF_%1_%2"_s.arg(m_changes.table.name, name)
            : column.definition.defaultName;
        alter(u"ADD CONSTRAINT %1 %2 FOR %3"_s.arg(quoted(constraint), now, quoted(name)));
    }

    // Without it, that of the database would take its place.
    static QString withCollation(const QString &type, const ColumnDefinition &column)
    {
        const bool holdsText = type.contains("char"_L1, Qt::CaseInsensitive)
            || type.contains("text"_L1, Qt::CaseInsensitive);
        return holdsText && !column.collation.isEmpty() ? type + u" COLLATE "_s + column.collation
                                                        : type;
    }

    void addColumn(const ColumnDraft &column) override
    {
        ColumnDraft written = column;
        const ColumnDefinition *const source = m_changes.sourceOf(column);
        if (source)
            written.type = withCollation(column.type, *source);
        QString definition = m_changes.definitionOf(written);
        if (source && !column.notNull)
            definition += u" NULL"_s;
        add(u"ALTER TABLE "_s + m_table + u"\n  ADD "_s + definition);
        if (source)
            copyRows(column);
    }

    // A batch cannot use a column that it adds. Triggers would take the copy for the user's
    // changes.
    void copyRows(const ColumnDraft &column)
    {
        if (!column.copiesRows || !m_changes.sourceOf(column))
            return;
        // GO is a line for the client and no SQL, so it bypasses add() and bears no semicolon.
        m_statements.append(u"GO"_s);
        const QString triggers = m_changes.quotedList(m_changes.table.activeTriggers);
        const auto turnTriggers = [&](const char *way) {
            if (!triggers.isEmpty())
                add(u"ALTER TABLE %1 %2 TRIGGER %3"_s.arg(m_table, QLatin1String(way), triggers));
        };
        // Only the triggers that were active are named, so one that was off before stays off.
        turnTriggers("DISABLE");
        add(u"UPDATE %1 SET %2 = %3"_s.arg(m_table, quoted(column.writtenName()),
                                           quoted(column.sourceName)));
        turnTriggers("ENABLE");
    }

    void changeComment() override
    {
        // The server keeps the comment as a property, which cannot be added twice, nor updated or
        // dropped while it is missing. From "old" to an empty text the way is "drop".
        const char *const way = m_changes.table.comment.isEmpty() ? "add"
            : m_changes.comment.isEmpty()                         ? "drop"
                                                                  : "update";
        add(buildPropertySql(QString::fromLatin1(way),
                             {.value = m_changes.comment,
                              .schema = m_changes.table.schema,
                              .object = m_changes.table.name}));
    }
};

} // namespace

QString sqlServerScript(const TableChanges &changes)
{
    return SqlServerScript(changes).text();
}
