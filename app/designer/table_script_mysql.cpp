/*
 * Writes the script that brings a MySQL or MariaDB table to its draft. MySqlScript walks through
 * the changes once and sorts what it finds into four lists: renames, actions of the main ALTER
 * TABLE, keys that must wait, and statements that follow. text() joins them at the end in the
 * order in which the server has to run them. Changed columns start from their stored line, not
 * from the draft, so clauses that the form does not show survive. The lists grow while text()
 * runs, so it is to be called once per object.
 */
#include "designer/table_changes.h"
#include "sql/code_reader.h"
#include "sql/literals.h"
#include "sql/names.h"
#include "sql/table_text.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

static bool hasCharacterSet(const QString &type)
{
    // varchar and mediumtext match by a part of their name, but enum and set must come first in
    // the type.
    static const QRegularExpression texts(u"char|text|^\\s*(enum|set)\\b"_s,
                                          QRegularExpression::CaseInsensitiveOption);
    return texts.match(type).hasMatch();
}

static bool isMoment(const QString &type)
{
    return type.contains("timestamp"_L1, Qt::CaseInsensitive)
        || type.contains("datetime"_L1, Qt::CaseInsensitive);
}

namespace {

// One ALTER TABLE with all changes, since the server takes back no other. Only new names go alone:
// together with a new type they cut the foreign keys of the tables around, or are refused.
class MySqlScript
{
public:
    explicit MySqlScript(const TableChanges &changes)
        : m_changes(changes)
        , m_text(changes.dialect, changes.table.texts.value(0))
        , m_renamesFirst(renamesKeyColumn())
    {
        // By the quoted name, so that withNewNames replaces a token only if it is that name as a
        // whole, not a word inside a string.
        for (const KeptColumn &column : changes.kept) {
            if (column.isRenamed())
                m_newNames.insert(quoted(column.definition.name), quoted(column.now.writtenName()));
        }
    }

    QString text()
    {
        // The steps below fill the lists in the order in which the actions are to stand.
        // m_statements already holds what must follow the main ALTER TABLE when that is put in
        // front of it.
        dropKeys();
        for (const ColumnDefinition &column : m_changes.removed)
            m_actions.append(u"DROP COLUMN "_s + quoted(column.name));
        for (const KeptColumn &column : m_changes.kept)
            changeColumn(column);
        for (const ColumnDraft &column : m_changes.added)
            addColumn(column);
        if (!m_changes.server.isMariaDb)
            renameInChecks();
        addKeys();
        if (m_changes.changesComment) {
            m_actions.append(u"COMMENT = "_s + textLiteral(m_changes.dialect, m_changes.comment));
        }
        if (!m_actions.isEmpty())
            m_statements.prepend(alter(m_actions));
        // Put in front last and so run first: the actions behind it already use the new names of
        // the columns.
        if (!m_renames.isEmpty())
            m_statements.prepend(alter(m_renames));
        // After the statements above have given the rows their values, which a unique or primary
        // key needs.
        if (!m_lateKeys.isEmpty())
            m_statements.append(alter(m_lateKeys));
        // Last, since every statement before it names the table by its old name.
        if (!m_changes.newName.isEmpty()) {
            m_statements.append(alter(
                {u"RENAME TO "_s
                 + qualifyName(m_changes.dialect, m_changes.table.schema, m_changes.newName)}));
        }
        return m_statements.join(QLatin1Char('\n'));
    }

private:
    QString alter(const QStringList &actions) const
    {
        return u"ALTER TABLE "_s + m_changes.qualifiedTable() + u"\n  "_s + actions.join(",\n  "_L1)
            + QLatin1Char(';');
    }
    QString quoted(const QString &name) const { return m_changes.quoted(name); }

    // Of the table's own keys: other tables refer to these columns, or they refer to others.
    bool isInKey(const QString &column) const
    {
        // Without regard to case, as MySQL does not tell column names apart by it.
        const auto has = [&column](const auto &key) {
            return key.columns.contains(column, Qt::CaseInsensitive);
        };
        return m_changes.table.primaryKey.contains(column, Qt::CaseInsensitive)
            || std::ranges::any_of(m_changes.table.uniqueKeys, has)
            || std::ranges::any_of(m_changes.table.foreignKeys, has);
    }

    // With the row that it leads to. The server computes no other column from such a one.
    bool changesByItself(const QString &column) const
    {
        // ON DELETE SET NULL or ON UPDATE CASCADE writes into this column. Whatever is not in the
        // list, an empty action too, counts as such a one.
        static const QStringList passive{u"NO ACTION"_s, u"RESTRICT"_s};
        return std::ranges::any_of(m_changes.table.foreignKeys, [&column](const ForeignKey &key) {
            return key.columns.contains(column, Qt::CaseInsensitive)
                && !(passive.contains(key.onDelete) && passive.contains(key.onUpdate));
        });
    }

    bool renamesKeyColumn() const
    {
        // If b is dropped and a becomes b, a separate rename up front would meet the old b. Both
        // must then be in one statement, even if a is in a key.
        const auto takesNameOfRemoved = [this](const KeptColumn &column) {
            return column.isRenamed() && m_changes.losesOneOf({column.now.writtenName()});
        };
        return std::ranges::none_of(m_changes.kept, takesNameOfRemoved)
            && std::ranges::any_of(m_changes.kept, [this](const KeptColumn &column) {
                   return column.isRenamed() && isInKey(column.definition.name);
               });
    }

    // What is copied may have a new name by then.
    QString sourceOf(const ColumnDraft &copy) const
    {
        const auto source = std::ranges::find_if(m_changes.kept, [&copy](const KeptColumn &column) {
            return column.definition.name == copy.sourceName;
        });
        return quoted(source == m_changes.kept.end() ? copy.sourceName : source->now.writtenName());
    }

    void dropKeys()
    {
        for (const ForeignKey &key : m_changes.lostForeignKeys)
            m_actions.append(u"DROP FOREIGN KEY "_s + quoted(key.name));
        // A foreign key over a removed column has to go before the column can. Those in
        // lostForeignKeys are skipped, since a second DROP of the same key would be refused.
        for (const ForeignKey &key : m_changes.table.foreignKeys) {
            const bool goes
                = std::ranges::any_of(m_changes.removed, [&key](const ColumnDefinition &column) {
                      return key.columns.contains(column.name, Qt::CaseInsensitive);
                  });
            if (goes && !m_changes.lostForeignKeys.contains(key))
                m_actions.append(u"DROP FOREIGN KEY "_s + quoted(key.name));
        }
        // A key over the removed column alone needs no action: MySQL drops an index together with
        // its last column.
        for (const UniqueKey &key : m_changes.table.uniqueKeys) {
            // Without its column a key over several would be refused, or forbid more than before.
            const bool goes = key.columns.size() > 1 && m_changes.losesOneOf(key.columns);
            if (goes || m_changes.lostUniqueKeys.contains(key))
                m_actions.append(u"DROP INDEX "_s + quoted(key.name));
        }
        if (m_changes.changesPrimaryKey && !m_changes.table.primaryKey.isEmpty())
            primaryKeyActions().append(u"DROP PRIMARY KEY"_s);
    }

    // A new key over a column whose rows have no values yet would find them all alike.
    QStringList &primaryKeyActions()
    {
        // dropKeys and addKeys both ask here, so DROP and ADD PRIMARY KEY end up in the same ALTER
        // TABLE and the table is never without a key in between.
        const bool isLater
            = std::ranges::any_of(m_changes.added, [this](const ColumnDraft &column) {
                  return column.isPrimaryKey && isUuidLater(column);
              });
        return isLater ? m_lateKeys : m_actions;
    }

    void addKeys()
    {
        if (m_changes.changesPrimaryKey && !m_changes.primaryKey.isEmpty()) {
            primaryKeyActions().append(u"ADD PRIMARY KEY ("_s
                                       + m_changes.quotedList(m_changes.primaryKey)
                                       + QLatin1Char(')'));
        }
        // In the main ALTER TABLE, where the names are already the new ones.
        for (const QString &column : m_changes.newUniqueColumns)
            m_actions.append(u"ADD UNIQUE ("_s + quoted(column) + QLatin1Char(')'));
        for (ForeignKey key : m_changes.newForeignKeys) {
            // The name of a key that goes is free only after the statement. A refused key leaves
            // the old one standing.
            const QString name = key.name;
            // If fk_orders_user_id gets a new target, the old key is dropped and the new one is
            // added as fk_orders_user_id_2. A key without a name stays so, and the server names
            // it.
            for (int number = 2; isTaken(key.name); ++number)
                key.name = name + QLatin1Char('_') + QString::number(number);
            m_actions.append(u"ADD "_s
                             + namedForeignKey(m_changes.dialect, m_changes.table.schema, key));
        }
    }

    bool isTaken(const QString &name) const
    {
        return std::ranges::any_of(m_changes.table.foreignKeys, [&name](const ForeignKey &key) {
            return key.name.compare(name, Qt::CaseInsensitive) == 0;
        });
    }

    // The server's own line, since a MODIFY forgets what it does not name.
    void changeColumn(const KeptColumn &column)
    {
        const QString name = column.now.writtenName();
        // Goes on with what addColumn began in an earlier run. A column that is still generated
        // has its values and must just become a plain one; any other gets its rows by the UPDATE.
        if (column.isUnfinishedCopy()) {
            if (!column.definition.generatedAs.isEmpty())
                m_statements.append(plainCopy(column.now));
            else if (column.now.copiesRows)
                m_statements.append(updateOfCopy(column.now));
            return;
        }
        if (!column.isTouched())
            return;
        const TableTextColumn *stored = m_text.column(column.definition.name);
        if (!stored)
            return;
        // `before` is the stored line, `line` the one to reach. Both have the new names in their
        // expressions, so a rename elsewhere does not count as a change of this column.
        TableTextColumn before = withNewNames(*stored);
        TableTextColumn line = before;
        if (column.changesType()) {
            setType(line, column.now.type);
            // By older settings a timestamp is NOT NULL and follows each UPDATE, unless it says so.
            if (isMoment(column.now.type) && !column.now.notNull)
                line.setClause(ClauseKind::Nullability, u"NULL"_s);
        }
        if (column.changesNumbering()) {
            line.setClause(ClauseKind::AutoIncrement,
                           QLatin1String(column.now.autoIncrement ? "AUTO_INCREMENT" : ""));
        }
        // With the type changes whether a plain value is taken.
        const bool keepsDefault = !column.changesDefault() && !column.changesNumbering()
            && !(column.changesType() && column.now.hasDefault);
        if (!keepsDefault) {
            // The call also appends the later ALTER COLUMN to m_statements, so it must be made
            // once per column.
            const bool isLater = setsUuidLater(column.now);
            line.setClause(ClauseKind::Default,
                           isLater ? QString() : m_changes.defaultOf(column.now));
        }
        if (column.changesNullability()) {
            // "NULL" is needed by timestamps alone, and harms nobody.
            line.setClause(ClauseKind::Nullability,
                           QLatin1String(column.now.notNull ? "NOT NULL" : "NULL"));
            // MySQL refuses NOT NULL next to DEFAULT NULL, and the stored line of a nullable
            // column often has the latter.
            if (column.now.notNull && line.defaultValue().isEmpty())
                line.setClause(ClauseKind::Default, {}); // DEFAULT NULL
        }
        if (column.isRenamed()) {
            const QString change = u"CHANGE COLUMN "_s + quoted(column.definition.name) + u' ';
            line.setClause(ClauseKind::Name, quoted(name));
            // Without a separate rename, one CHANGE COLUMN carries the new name and all else.
            // Otherwise a int to b bigint takes two steps: CHANGE COLUMN `a` `b` int in the first
            // ALTER TABLE, MODIFY COLUMN `b` bigint in the main one.
            if (!m_renamesFirst) {
                m_actions.append(change + line.text());
                return;
            }
            // The name is set in both lines, so the comparison below sees what else differs and
            // writes no MODIFY for a mere rename.
            before.setClause(ClauseKind::Name, quoted(name));
            m_renames.append(change + before.text());
        }
        if (line.text() != before.text())
            m_actions.append(u"MODIFY COLUMN "_s + line.text());
    }

    // An expression in a new line is read by the names that the columns get.
    TableTextColumn withNewNames(TableTextColumn line) const
    {
        for (ColumnClause &clause : line.clauses) {
            if (clause.kind != ClauseKind::Name)
                clause.text = withNewNames(clause.text);
        }
        return line;
    }

    QString withNewNames(const QString &text) const
    {
        // Each token is looked up once, so swapping a and b turns `a` + `b` into `b` + `a`. The
        // text is rebuilt from tokens alone and stays whole only if the lexer returns blanks too.
        QString renamed;
        SqlLexer<char16_t> lexer(m_changes.dialect, unitsOf(text));
        for (SqlToken token; lexer.next(token);) {
            const QString part = text.sliced(token.start, token.length);
            renamed += m_newNames.value(part, part);
        }
        return renamed;
    }

    // MySQL renames no column that a check names. MariaDB takes care of the check itself.
    void renameInChecks()
    {
        for (const TableTextConstraint &constraint : m_text.constraints) {
            // A constraint without a name could not be dropped by it.
            if (constraint.kind != TableTextConstraint::Other || constraint.name.isEmpty())
                continue;
            const QString head = u"CONSTRAINT "_s + quoted(constraint.name) + u' ';
            if (!constraint.text.startsWith(head + u"CHECK"_s))
                continue;
            const QString check = constraint.text.sliced(head.size());
            const QString renamed = withNewNames(check);
            if (renamed == check)
                continue;
            // The check must go and come back in the same ALTER TABLE that renames its column,
            // whichever of the two that is. It keeps its name.
            QStringList &actions = m_renamesFirst ? m_renames : m_actions;
            actions.append(
                {u"DROP CONSTRAINT "_s + quoted(constraint.name), u"ADD "_s + head + renamed});
        }
    }

    static void setType(TableTextColumn &line, const QString &type)
    {
        line.setClause(ClauseKind::Type, type);
        // Clauses that the new type does not take must go with the old one: an int has no
        // character set, and a date does not follow updates.
        if (!hasCharacterSet(type)) {
            line.setClause(ClauseKind::CharacterSet, {});
            line.setClause(ClauseKind::Collation, {});
        }
        if (!isMoment(type))
            line.setClause(ClauseKind::OnUpdate, {});
    }

    // Together with other changes MySQL refuses this default for its log. MariaDB fills the rows
    // by it.
    bool isUuidLater(const ColumnDraft &column) const
    {
        return column.uuidDefault && !m_changes.server.isMariaDb;
    }

    bool setsUuidLater(const ColumnDraft &column)
    {
        if (!isUuidLater(column))
            return false;
        // By the new name, since it runs after the main ALTER TABLE.
        m_statements.append(alter({u"ALTER COLUMN "_s + quoted(column.writtenName()) + u" SET "_s
                                   + m_changes.defaultOf(column)}));
        return true;
    }

    void addColumn(const ColumnDraft &column)
    {
        if (column.sourceName.isEmpty()) {
            ColumnDraft added = column;
            // The column is first added without its default and its UNIQUE, as all old rows would
            // start with the same value. Then the default is set, the UPDATE gives each row a uuid
            // of its own, and m_lateKeys makes the column unique.
            if (setsUuidLater(column)) {
                added.uuidDefault = added.unique = false;
                if (!column.hasReference()) // which no new value would keep
                    m_statements.append(update(column, u"uuid()"_s));
                // A primary key is unique as it is, and primaryKeyActions puts it off as well.
                if (column.unique && !column.isPrimaryKey)
                    m_lateKeys.append(u"ADD UNIQUE ("_s + quoted(column.writtenName()) + u')');
            }
            m_actions.append(u"ADD COLUMN "_s + m_changes.definitionOf(added));
            return;
        }
        const TableTextColumn *source = m_text.column(column.sourceName);
        // The server lets no generated column read an AUTO_INCREMENT one, so such a source is left
        // to the UPDATE, as are those that are generated or change by a foreign key.
        const bool copiesByItself = column.copiesRows && source
            && !source->has(ClauseKind::AutoIncrement) && !source->has(ClauseKind::Generated)
            && !changesByItself(column.sourceName);
        if (copiesByItself) {
            // Without an UPDATE, which would fire triggers and set every ON UPDATE column to now.
            m_actions.append(u"ADD COLUMN "_s + lineOfCopy(column) + u" AS ("_s + sourceOf(column)
                             + u") STORED"_s);
            // For a copy b of a: ADD COLUMN `b` int AS (`a`) STORED fills the rows, then MODIFY
            // COLUMN `b` int NULL makes it a plain column that keeps its values.
            m_statements.append(plainCopy(column));
            return;
        }
        // Nullable, because the rows have no value until the UPDATE, and none at all if they are
        // not copied.
        m_actions.append(u"ADD COLUMN "_s + lineOfCopy(column) + u" NULL"_s);
        if (column.copiesRows)
            m_statements.append(updateOfCopy(column));
    }

    QString lineOfCopy(const ColumnDraft &column) const
    {
        QString line = quoted(column.writtenName()) + QLatin1Char(' ') + column.type;
        if (const TableTextColumn *source = m_text.column(column.sourceName)) {
            // Without these the copy would take the table's own character set and collation, and
            // its text could be converted or compare in another way.
            for (const ClauseKind kind : {ClauseKind::CharacterSet, ClauseKind::Collation}) {
                if (source->has(kind))
                    line += QLatin1Char(' ') + source->clause(kind);
            }
        }
        return line;
    }

    QString plainCopy(const ColumnDraft &column) const
    {
        return alter({u"MODIFY COLUMN "_s + lineOfCopy(column) + u" NULL"_s});
    }

    QString updateOfCopy(const ColumnDraft &column) const
    {
        return update(column, sourceOf(column));
    }

    QString update(const ColumnDraft &column, const QString &value) const
    {
        // Gives for instance UPDATE `t` SET `b` = `a`, `changed` = `changed`; where the second
        // column has an ON UPDATE clause. Names are the new ones of the columns, but the old one
        // of the table.
        QStringList values{quoted(column.writtenName()) + u" = "_s + value};
        for (const KeptColumn &other : m_changes.kept) {
            const TableTextColumn *stored = m_text.column(other.definition.name);
            const QString name = quoted(other.now.writtenName());
            if (stored && stored->has(ClauseKind::OnUpdate)) // else it becomes now
                values.append(name + u" = "_s + name);
        }
        return u"UPDATE "_s + m_changes.qualifiedTable() + u" SET "_s + values.join(", "_L1)
            + QLatin1Char(';');
    }

    // A reference: the changes must outlive this object.
    const TableChanges &m_changes;
    const TableText m_text;
    QHash<QString, QString> m_newNames; // in quotes, by the old ones
    const bool m_renamesFirst; // then m_renames holds all new names of columns
    QStringList m_renames;
    QStringList m_actions;
    QStringList m_lateKeys; // the last ALTER TABLE of columns
    QStringList m_statements; // behind the one ALTER TABLE
};

} // namespace

QString mySqlScript(const TableChanges &changes)
{
    return MySqlScript(changes).text();
}
