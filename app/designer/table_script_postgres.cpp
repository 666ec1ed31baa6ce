#include "designer/alter_script.h"
#include "sql/names.h"
#include "sql/types.h"

#include <QRegularExpression>

static bool isCharacterType(const QString &type)
{
    static const QRegularExpression characters(
        QStringLiteral("^\\s*(char|character|varchar|bpchar|text|citext|name)\\b"),
        QRegularExpression::CaseInsensitiveOption);
    return characters.match(type).hasMatch();
}

// Whether values can be long enough to be packed or stored elsewhere.
static bool isLongType(const QString &type)
{
    static const QRegularExpression longOnes(
        QStringLiteral("^\\s*(bytea|json|jsonb|xml|numeric|decimal|tsvector|bit varying)\\b|\\]$"),
        QRegularExpression::CaseInsensitiveOption);
    return isCharacterType(type) || longOnes.match(type).hasMatch();
}

namespace {

// One statement for each change: the engine takes them back together.
class PostgresScript : public AlterScript
{
public:
    explicit PostgresScript(const TableChanges &changes)
        : AlterScript(changes)
    { }

private:
    void alterColumn(const QString &column, const QString &action)
    {
        alter(QStringLiteral("ALTER COLUMN ") + quoted(column) + QLatin1Char(' ') + action);
    }

    void dropKeys() override
    {
        const QString drop = QStringLiteral("DROP CONSTRAINT ");
        for (const ForeignKey &key : m_changes.lostForeignKeys)
            alter(drop + quoted(key.name));
        for (const UniqueKey &key : m_changes.lostUniqueKeys) {
            if (key.isConstraint) {
                alter(drop + quoted(key.name));
            } else {
                m_statements.append(
                    QStringLiteral("DROP INDEX ")
                    + qualifyName(m_changes.dialect, m_changes.table.schema, key.name)
                    + QLatin1Char(';'));
            }
        }
        if (m_changes.changesPrimaryKey && !m_changes.table.primaryKey.isEmpty())
            alter(drop + quoted(m_changes.primaryKeyName));
    }

    // A new type takes all of them away. `source` is an expression.
    QString typeAction(const ColumnDefinition &column, const QString &type, const QString &source)
    {
        QString action = QStringLiteral("TYPE ") + type;
        if (!column.collation.isEmpty() && isCharacterType(type))
            action += QStringLiteral(" COLLATE ") + column.collation;
        return source.isEmpty() ? action : action + QStringLiteral(" USING ") + source;
    }

    void changeType(const KeptColumn &column, const QString &name)
    {
        const QString &type = column.now.type;
        // Only a cast of the server's own refuses a text that would be cut.
        const bool isSameBase = typesEquivalent(withTypeParameter(type, {}),
                                                withTypeParameter(column.definition.type, {}));
        const bool needsCast
            = !isSameBase && !isCharacterType(type) && column.definition.generatedAs.isEmpty();
        alterColumn(name,
                    typeAction(column.definition, type,
                               needsCast ? quoted(name) + QStringLiteral("::") + type : QString()));
        if (isLongType(type)) {
            if (!column.definition.storage.isEmpty())
                alterColumn(name, QStringLiteral("SET STORAGE ") + column.definition.storage);
            if (!column.definition.compression.isEmpty())
                alterColumn(name,
                            QStringLiteral("SET COMPRESSION ") + column.definition.compression);
        }
        // That of an identity follows by itself.
        static const QStringList numbers{QStringLiteral("smallint"), QStringLiteral("integer"),
                                         QStringLiteral("int"), QStringLiteral("bigint")};
        if (column.now.autoIncrement && column.definition.identity.isEmpty()
            && !column.definition.sequence.isEmpty() && numbers.contains(type.toLower())) {
            m_statements.append(QStringLiteral("ALTER SEQUENCE ") + column.definition.sequence
                                + QStringLiteral(" AS ") + type + QLatin1Char(';'));
        }
    }

    void changeColumn(const KeptColumn &column) override
    {
        const QString name = column.now.writtenName();
        if (column.isUnfinishedCopy()) {
            copyRows(column.now);
            return;
        }
        const bool hadDefault = !column.definition.defaultValue.isEmpty();
        const bool beginsNumbering = column.changesNumbering() && column.now.autoIncrement;
        const bool endsNumbering = column.changesNumbering() && !column.now.autoIncrement;
        const QString newDefault = m_changes.defaultOf(column.now);
        // An old default may not fit the new type.
        if (hadDefault
            && (column.changesNumbering()
                || (column.changesDefault() && (newDefault.isEmpty() || column.changesType()))))
            alterColumn(name, QStringLiteral("DROP DEFAULT"));
        if (endsNumbering && !column.definition.identity.isEmpty())
            alterColumn(name, QStringLiteral("DROP IDENTITY"));
        if (column.changesType())
            changeType(column, name);
        if ((column.changesDefault() || endsNumbering) && !newDefault.isEmpty()
            && !column.now.autoIncrement)
            alterColumn(name, QStringLiteral("SET ") + newDefault);
        if (column.changesNullability() || (beginsNumbering && column.definition.isNullable)) {
            const bool isSet = column.now.notNull || beginsNumbering;
            alterColumn(name, QLatin1String(isSet ? "SET NOT NULL" : "DROP NOT NULL"));
        }
        if (beginsNumbering)
            beginNumbering(name);
    }

    // Goes on behind the largest number that is there.
    void beginNumbering(const QString &column)
    {
        alterColumn(column, QStringLiteral("ADD GENERATED BY DEFAULT AS IDENTITY"));
        const QString largest = QStringLiteral("max(") + quoted(column) + QLatin1Char(')');
        m_statements.append(QStringLiteral("SELECT setval(pg_get_serial_sequence(")
                            + literal(m_table) + QStringLiteral(", ") + literal(column)
                            + QStringLiteral("), greatest(") + largest + QStringLiteral(", 1), ")
                            + largest + QStringLiteral(" > 0) FROM ") + m_table + QLatin1Char(';'));
    }

    void addColumn(const ColumnDraft &column) override
    {
        QString definition = m_changes.definitionOf(column);
        if (!column.sourceName.isEmpty())
            definition += QStringLiteral(" NULL");
        m_statements.append(QStringLiteral("ALTER TABLE ") + m_table
                            + QStringLiteral("\n  ADD COLUMN ") + definition + QLatin1Char(';'));
        if (!column.sourceName.isEmpty())
            copyRows(column);
    }

    // Writes the table anew without an UPDATE, which would fire its triggers.
    void copyRows(const ColumnDraft &column)
    {
        const ColumnDefinition *const source = m_changes.sourceOf(column);
        if (!source)
            return;
        if (column.copiesRows)
            alterColumn(column.writtenName(),
                        typeAction(*source, column.type, quoted(column.sourceName)));
        else if (!source->collation.isEmpty())
            alterColumn(column.writtenName(), typeAction(*source, column.type, {}));
    }
};

} // namespace

QString postgresScript(const TableChanges &changes)
{
    return PostgresScript(changes).text();
}
