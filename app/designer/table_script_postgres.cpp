/*
 * Turns the changes made to one table into PostgreSQL statements. For a kept column the order
 * matters: the old default and identity go before the type changes, and the new default, NOT NULL
 * and numbering come after it. Settings that a change of type would lose are written again from
 * the old definition. Rows are copied into a new column by a change of type with a USING
 * expression instead of an UPDATE.
 */
#include "designer/alter_script.h"
#include "sql/names.h"
#include "sql/types.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// Looks at the beginning of the type alone, so "varchar(20)" and "text[]" both count. The word
// boundary keeps out longer words that merely begin alike.
static bool isCharacterType(const QString &type)
{
    static const QRegularExpression characters(
        u"^\\s*(char|character|varchar|bpchar|text|citext|name)\\b"_s,
        QRegularExpression::CaseInsensitiveOption);
    return characters.match(type).hasMatch();
}

// Whether values can be long enough to be packed or stored elsewhere.
static bool isLongType(const QString &type)
{
    // The last alternative is not tied to the beginning: anything that ends in a bracket, such as
    // "integer[]", is an array and counts as long.
    static const QRegularExpression longOnes(
        u"^\\s*(bytea|json|jsonb|xml|numeric|decimal|tsvector|bit varying)\\b|\\]$"_s,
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
        alter(u"ALTER COLUMN "_s + quoted(column) + QLatin1Char(' ') + action);
    }

    // Foreign keys go first, as one may refer to a unique or primary key of this same table. Keys
    // that merely contain a dropped column need no line here, because PostgreSQL drops them
    // together with the column.
    void dropKeys() override
    {
        const QString drop = u"DROP CONSTRAINT "_s;
        for (const ForeignKey &key : m_changes.lostForeignKeys)
            alter(drop + quoted(key.name));
        for (const UniqueKey &key : m_changes.lostUniqueKeys) {
            // ALTER TABLE does not know a unique index that is no constraint. Such an index lies
            // in the schema of its table, so its name is qualified with that.
            if (key.isConstraint) {
                alter(drop + quoted(key.name));
            } else {
                m_statements.append(
                    u"DROP INDEX "_s
                    + qualifyName(m_changes.dialect, m_changes.table.schema, key.name)
                    + QLatin1Char(';'));
            }
        }
        // PostgreSQL has no DROP PRIMARY KEY; the key goes by the name of its constraint.
        if (m_changes.changesPrimaryKey && !m_changes.table.primaryKey.isEmpty())
            alter(drop + quoted(m_changes.primaryKeyName));
    }

    // A new type takes all of them away. `source` is an expression.
    QString typeAction(const ColumnDefinition &column, const QString &type, const QString &source)
    {
        QString action = u"TYPE "_s + type;
        // COLLATE is refused for types without collation, so text that becomes integer leaves it
        // out. The collation goes in as it is and must already be quoted.
        if (!column.collation.isEmpty() && isCharacterType(type))
            action += u" COLLATE "_s + column.collation;
        return source.isEmpty() ? action : action + u" USING "_s + source;
    }

    void changeType(const KeptColumn &column, const QString &name)
    {
        const QString &type = column.now.type;
        // Only a cast of the server's own refuses a text that would be cut.
        const bool isSameBase = typesEquivalent(withTypeParameter(type, {}),
                                                withTypeParameter(column.definition.type, {}));
        // From varchar to integer there is no automatic cast, so the action ends in USING
        // "c"::integer. From varchar(20) to varchar(10) the base is the same and no cast is
        // written: an explicit one would cut long texts silently. PostgreSQL refuses USING for
        // generated columns.
        const bool needsCast
            = !isSameBase && !isCharacterType(type) && column.definition.generatedAs.isEmpty();
        alterColumn(name,
                    typeAction(column.definition, type,
                               needsCast ? quoted(name) + u"::"_s + type : QString()));
        // Types of fixed length such as integer take neither setting, so both are dropped once the
        // new type is short.
        if (isLongType(type)) {
            if (!column.definition.storage.isEmpty())
                alterColumn(name, u"SET STORAGE "_s + column.definition.storage);
            if (!column.definition.compression.isEmpty())
                alterColumn(name, u"SET COMPRESSION "_s + column.definition.compression);
        }
        // That of an identity follows by itself.
        static const QStringList numbers{u"smallint"_s, u"integer"_s, u"int"_s, u"bigint"_s};
        // The sequence of a serial column keeps its own type. When integer becomes bigint, it
        // would otherwise still stop at 2147483647.
        if (column.now.autoIncrement && column.definition.identity.isEmpty()
            && !column.definition.sequence.isEmpty() && numbers.contains(type.toLower())) {
            m_statements.append(u"ALTER SEQUENCE "_s + column.definition.sequence + u" AS "_s + type
                                + QLatin1Char(';'));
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
        // At most one of these two is true. If neither is, the column is numbered, or not, as
        // before.
        const bool beginsNumbering = column.changesNumbering() && column.now.autoIncrement;
        const bool endsNumbering = column.changesNumbering() && !column.now.autoIncrement;
        const QString newDefault = m_changes.defaultOf(column.now);
        // An old default may not fit the new type.
        if (hadDefault
            && (column.changesNumbering()
                || (column.changesDefault() && (newDefault.isEmpty() || column.changesType()))))
            alterColumn(name, u"DROP DEFAULT"_s);
        // A serial column has no identity: its numbering was a default, which is gone by now. An
        // identity has to go before the type changes, since it allows integer types only.
        if (endsNumbering && !column.definition.identity.isEmpty())
            alterColumn(name, u"DROP IDENTITY"_s);
        if (column.changesType())
            changeType(column, name);
        // When numbering ends, the default was dropped above whether or not the user changed it,
        // so it is set again here.
        if ((column.changesDefault() || endsNumbering) && !newDefault.isEmpty()
            && !column.now.autoIncrement)
            alterColumn(name, u"SET "_s + newDefault);
        // PostgreSQL adds an identity only to a column that is NOT NULL. A nullable column that
        // begins to be numbered therefore gets SET NOT NULL even if the draft does not ask for it.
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
        alterColumn(column, u"ADD GENERATED BY DEFAULT AS IDENTITY"_s);
        // With 41 as the largest number, setval gets 41 and true, and the next one is 42. With -5
        // it gets 1 and false, and the next is 1. In an empty table max() is NULL, setval does
        // nothing and the numbers begin at 1. The function parses its first argument as an SQL
        // name but takes the second literally, so only the table is passed quoted.
        const QString largest = u"max("_s + quoted(column) + QLatin1Char(')');
        m_statements.append(u"SELECT setval(pg_get_serial_sequence("_s + literal(m_table) + u", "_s
                            + literal(column) + u"), greatest("_s + largest + u", 1), "_s + largest
                            + u" > 0) FROM "_s + m_table + QLatin1Char(';'));
    }

    void addColumn(const ColumnDraft &column) override
    {
        QString definition = m_changes.definitionOf(column);
        if (!column.sourceName.isEmpty())
            definition += u" NULL"_s;
        m_statements.append(u"ALTER TABLE "_s + m_table + u"\n  ADD COLUMN "_s + definition
                            + QLatin1Char(';'));
        if (!column.sourceName.isEmpty())
            copyRows(column);
    }

    // Writes the table anew without an UPDATE, which would fire its triggers.
    void copyRows(const ColumnDraft &column)
    {
        const ColumnDefinition *const source = m_changes.sourceOf(column);
        if (!source)
            return;
        // USING names the source column, so each row takes its value from there while the
        // collation comes along. Without rows to copy, the statement is needed just for the
        // collation.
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
