#include "designer/alter_script.h"
#include "sql/schemastatements.h"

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
        add(QStringLiteral("EXEC sp_rename %1, %2%3").arg(literal(before), literal(now), type));
    }

    void renameColumn(const QString &before, const QString &now) override
    {
        rename(m_table + QLatin1Char('.') + quoted(before), now, QStringLiteral(", N'COLUMN'"));
    }
    void renameTable(const QString &name) override { rename(m_table, name, {}); }

    void dropColumn(const ColumnDefinition &column) override
    {
        dropDefault(column);
        AlterScript::dropColumn(column);
    }

    // The server drops no column that a key still holds.
    void dropKeys() override
    {
        const QString drop = QStringLiteral("DROP CONSTRAINT ");
        for (const ForeignKey &key : m_changes.table.foreignKeys) {
            if (m_changes.lostForeignKeys.contains(key) || m_changes.losesOneOf(key.columns))
                alter(drop + quoted(key.name));
        }
        for (const UniqueKey &key : m_changes.table.uniqueKeys) {
            if (!m_changes.lostUniqueKeys.contains(key) && !m_changes.losesOneOf(key.columns))
                continue;
            if (key.isConstraint)
                alter(drop + quoted(key.name));
            else
                add(QStringLiteral("DROP INDEX %1 ON %2").arg(quoted(key.name), m_table));
        }
        if (m_changes.changesPrimaryKey && !m_changes.table.primaryKey.isEmpty())
            alter(drop + quoted(m_changes.primaryKeyName));
    }

    void dropDefault(const ColumnDefinition &column)
    {
        if (!column.defaultName.isEmpty())
            alter(QStringLiteral("DROP CONSTRAINT ") + quoted(column.defaultName));
    }

    void changeColumn(const KeptColumn &column) override
    {
        const QString name = column.now.writtenName();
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
            alter(
                QStringLiteral("ALTER COLUMN %1 %2 %3")
                    .arg(quoted(name), withCollation(column.now.type, column.definition),
                         column.now.notNull ? QStringLiteral("NOT NULL") : QStringLiteral("NULL")));
        }
        const QString now = changesDefault || column.definition.defaultValue.isEmpty()
            ? m_changes.defaultOf(column.now)
            : QStringLiteral("DEFAULT ") + column.definition.defaultValue;
        if (!replacesDefault || now.isEmpty())
            return;
        const QString constraint = column.definition.defaultName.isEmpty()
            ? QStringLiteral("DF_%1_%2").arg(m_changes.table.name, name)
            : column.definition.defaultName;
        alter(QStringLiteral("ADD CONSTRAINT %1 %2 FOR %3")
                  .arg(quoted(constraint), now, quoted(name)));
    }

    // Without it, that of the database would take its place.
    static QString withCollation(const QString &type, const ColumnDefinition &column)
    {
        const bool holdsText = type.contains(QLatin1String("char"), Qt::CaseInsensitive)
            || type.contains(QLatin1String("text"), Qt::CaseInsensitive);
        return holdsText && !column.collation.isEmpty()
            ? type + QStringLiteral(" COLLATE ") + column.collation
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
            definition += QStringLiteral(" NULL");
        add(QStringLiteral("ALTER TABLE ") + m_table + QStringLiteral("\n  ADD ") + definition);
        if (source)
            copyRows(column);
    }

    // A batch cannot use a column that it adds. Triggers would take the copy for the user's
    // changes.
    void copyRows(const ColumnDraft &column)
    {
        if (!column.copiesRows || !m_changes.sourceOf(column))
            return;
        m_statements.append(QStringLiteral("GO"));
        const QString triggers = m_changes.quotedList(m_changes.table.activeTriggers);
        const auto turnTriggers = [&](const char *way) {
            if (!triggers.isEmpty())
                add(QStringLiteral("ALTER TABLE %1 %2 TRIGGER %3")
                        .arg(m_table, QLatin1String(way), triggers));
        };
        turnTriggers("DISABLE");
        add(QStringLiteral("UPDATE %1 SET %2 = %3")
                .arg(m_table, quoted(column.writtenName()), quoted(column.sourceName)));
        turnTriggers("ENABLE");
    }

    void changeComment() override
    {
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
