/*
 * Writes the script that changes a SQLite table, along one of two routes. The edits that ALTER
 * TABLE cannot make are first done on the stored CREATE TABLE text. If that text has changed, a
 * new table is made from it in a transaction, filled and put in place of the old one, still with
 * the old column names. On both routes ALTER TABLE then drops, renames and adds columns. The early
 * steps fill the lists of renames, copies, lost indexes and later columns that the last steps
 * write out, so their order is fixed.
 */
#include "designer/table_changes.h"
#include "sql/code_reader.h"
#include "sql/literals.h"
#include "sql/names.h"
#include "sql/table_text.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace {

// SQLite's own ALTER TABLE wherever it does it: it carries views, triggers and keys along. For all
// else the table is built anew before, under its old names.
class SqliteScript
{
public:
    // The first text is the table's own CREATE TABLE; rebuild() runs the ones after it again. An
    // empty list gives an empty text.
    explicit SqliteScript(const TableChanges &changes)
        : m_changes(changes)
        , m_text(changes.dialect, changes.table.texts.value(0))
        , m_renames(changes.renames())
    { }

    // To be called once for an object, as it edits m_text and appends to the lists as it goes.
    QString text()
    {
        // Taken before the first edit: comparing with it at the end tells whether a rebuild is
        // needed.
        const QString stored = m_text.text();
        for (const KeptColumn &column : m_changes.kept)
            changeColumn(column);
        for (const ColumnDefinition &column : m_changes.removed)
            freeColumn(column.name);
        // Has to come before the new columns, because it clears the key from each column in the
        // text and would take away one that addColumn() had just written.
        changePrimaryKey();
        for (const ColumnDraft &column : m_changes.added)
            addColumn(column);
        // A key over several columns comes into the text last.
        const bool isRebuilt = m_text.text() != stored || m_changes.changesPrimaryKey;
        if (isRebuilt)
            rebuild(stored);
        alterTable();
        // No transaction was opened on this route, so there is none to commit. No check of
        // references is needed either: a column with a reference comes this way only without a
        // default, so its rows hold NULL.
        if (!isRebuilt)
            return m_statements.join(QLatin1Char('\n'));

        checkReferences();
        // DROP TABLE has deleted the statistics of the old table. By now the table bears its final
        // name.
        if (m_changes.server.hasStatistics)
            add(u"ANALYZE "_s + quoted(finalName()));
        add(u"COMMIT"_s);
        if (m_changes.server.checksForeignKeys)
            add(u"PRAGMA foreign_keys = ON"_s);
        return m_statements.join(QLatin1Char('\n'));
    }

private:
    void add(const QString &statement) { m_statements.append(statement + QLatin1Char(';')); }
    QString quoted(const QString &name) const { return m_changes.quoted(name); }
    QString literal(const QString &text) const { return textLiteral(m_changes.dialect, text); }
    const QString &name() const { return m_changes.table.name; }
    // For what runs after the last RENAME TO. Statements before it must use name().
    QString finalName() const { return m_changes.newName.isEmpty() ? name() : m_changes.newName; }

    // UNIQUE (a) belongs to column "A", as case does not count; UNIQUE (a, b) belongs to neither
    // column alone.
    static bool isOf(const QString &column, const TableTextConstraint &constraint,
                     TableTextConstraint::Kind kind)
    {
        return constraint.kind == kind && constraint.columns.size() == 1
            && constraint.columns.first().compare(column, Qt::CaseInsensitive) == 0;
    }

    // What the text says of one column alone, in its line or behind the columns.
    void removeUniqueKeys(const QString &column)
    {
        if (TableTextColumn *line = m_text.column(column))
            line->setClause(ClauseKind::Unique, {});
        // Counts down, so that a removal does not shift the constraints still to be looked at.
        for (qsizetype i = m_text.constraints.size() - 1; i >= 0; --i) {
            if (isOf(column, m_text.constraints[i], TableTextConstraint::Unique))
                m_text.removeConstraint(i);
        }
    }

    // The first one, as the catalogue reads them: others of the same column stay.
    void removeReference(TableTextColumn &line)
    {
        if (line.has(ClauseKind::References))
            return line.setClause(ClauseKind::References, {});
        const auto key = std::ranges::find_if(m_text.constraints, [&line](const auto &constraint) {
            return isOf(line.name, constraint, TableTextConstraint::ForeignKey);
        });
        if (key != m_text.constraints.end())
            m_text.removeConstraint(key - m_text.constraints.begin());
    }

    // DROP COLUMN refuses what has a key or an index.
    void freeColumn(const QString &column)
    {
        if (TableTextColumn *line = m_text.column(column))
            line->setClause(ClauseKind::Unique, {});
        // Unlike isOf(), this also takes keys over several columns: UNIQUE (a, b) goes when b
        // does. The column itself stays in the text and is dropped by alterTable().
        for (qsizetype i = m_text.constraints.size() - 1; i >= 0; --i) {
            const TableTextConstraint &constraint = m_text.constraints[i];
            const bool isKey = constraint.kind == TableTextConstraint::ForeignKey
                || constraint.kind == TableTextConstraint::Unique;
            if (isKey && constraint.columns.contains(column, Qt::CaseInsensitive))
                m_text.removeConstraint(i);
        }
        // An index over two removed columns turns up twice, and a second DROP INDEX would fail. A
        // lost index leaves the text alone and so causes no rebuild by itself.
        for (const QString &index : m_changes.table.indexesOfColumns.values(column)) {
            if (!m_lostIndexes.contains(index))
                m_lostIndexes.append(index);
        }
    }

    void changeColumn(const KeptColumn &column)
    {
        if (!column.isTouched())
            return;
        // The text keeps the old name during all edits; the rename itself waits in m_renames.
        const QString &old = column.definition.name;
        TableTextColumn *line = m_text.column(old);
        if (!line)
            return;
        if (column.changesType())
            line->setClause(ClauseKind::Type, column.now.type);
        if (column.changesDefault())
            line->setClause(ClauseKind::Default, m_changes.defaultOf(column.now));
        if (column.changesNullability()) {
            line->setClause(ClauseKind::Nullability,
                            QLatin1String(column.now.notNull ? "NOT NULL" : ""));
        }
        // Only keys over this one column are handled here. A constraint is part of the CREATE
        // TABLE text and is cut from there, while an index has a statement of its own and is
        // dropped by name.
        for (const UniqueKey &key : m_changes.lostUniqueKeys) {
            if (key.columns != QStringList{old})
                continue;
            if (key.isConstraint)
                removeUniqueKeys(old);
            else
                m_lostIndexes.append(key.name);
        }
        // Old keys are removed before new ones are set, as removeReference() clears the same
        // clause. Lost keys list the old name of the column, new keys the name it will have.
        for (const ForeignKey &key : m_changes.lostForeignKeys) {
            if (key.columns == QStringList{old})
                removeReference(*line);
        }
        for (const ForeignKey &key : m_changes.newForeignKeys) {
            if (key.columns == QStringList{column.now.writtenName()})
                m_text.column(old)->setClause(ClauseKind::References, referenceOf(key));
        }
    }

    QString referenceOf(const ForeignKey &key) const
    {
        const QString name = key.name.isEmpty()
            ? QString()
            : u"CONSTRAINT "_s + quoted(key.name) + QLatin1Char(' ');
        return name + referencesClause(m_changes.dialect, {}, key);
    }

    // The names that the columns have while the table is built anew.
    QString nameBefore(const QString &now) const
    {
        // If column a is to be called b, "b" gives "a". A new column that was set aside gives its
        // temporary name, and other names come back unchanged.
        for (const KeptColumn &column : m_changes.kept) {
            if (column.now.writtenName().compare(now, Qt::CaseInsensitive) == 0)
                return column.definition.name;
        }
        return m_namesAside.value(now, now);
    }

    // The user's expressions name the columns as they will be called.
    QString withNamesBefore(const QString &expression) const
    {
        // The result is put together from the tokens alone, and tokens that need no other name
        // keep their spelling.
        QString text;
        SqlLexer<char16_t> lexer(m_changes.dialect, unitsOf(expression));
        for (SqlToken token; lexer.next(token);) {
            const QString part = expression.sliced(token.start, token.length);
            const bool isName
                = token.kind == TokenKind::Word || token.kind == TokenKind::QuotedName;
            const QString name = unquotedName(part);
            // A word before a bracket is taken for a function. If column size is to be called
            // length, then in "length(name) > length" only the last word becomes the quoted old
            // name.
            const bool isCall = QStringView(expression)
                                    .sliced(token.start + token.length)
                                    .trimmed()
                                    .startsWith(u'(');
            const QString before = isName && !isCall ? nameBefore(name) : name;
            text += before == name ? part : quoted(before);
        }
        return text;
    }

    void changePrimaryKey()
    {
        // A changed key is first taken out wholly, from the lines of the columns and from behind
        // them. Below, a key of one column is written into its line; rebuild() adds one over
        // several.
        if (m_changes.changesPrimaryKey) {
            for (TableTextColumn &column : m_text.columns)
                column.setClause(ClauseKind::PrimaryKey, {});
            for (qsizetype i = m_text.constraints.size() - 1; i >= 0; --i) {
                if (m_text.constraints[i].kind == TableTextConstraint::PrimaryKey)
                    m_text.removeConstraint(i);
            }
        }
        for (const KeptColumn &column : m_changes.kept) {
            TableTextColumn *line = m_text.column(column.definition.name);
            if (!line || (!column.isTouched() && !m_changes.changesPrimaryKey))
                continue;
            if (m_changes.changesPrimaryKey
                && m_changes.primaryKey == QStringList{column.now.writtenName()})
                line->setClause(ClauseKind::PrimaryKey, u"PRIMARY KEY"_s);
            if (const QString key = line->clause(ClauseKind::PrimaryKey); !key.isEmpty()) {
                line->setClause(ClauseKind::PrimaryKey,
                                numbered(key, key.size(), column.now.autoIncrement));
            }
            // Reached with a key that stays and stands behind the columns. AUTOINCREMENT has to go
            // inside its brackets, hence the position of the last one.
            for (TableTextConstraint &key : m_text.constraints) {
                if (key.kind == TableTextConstraint::PrimaryKey && key.columns.size() == 1
                    && key.columns.contains(line->name, Qt::CaseInsensitive))
                    key.text = numbered(key.text, key.text.lastIndexOf(QLatin1Char(')')),
                                        column.now.autoIncrement);
            }
        }
    }

    // The key of one column, in whose text a new AUTOINCREMENT stands at this end.
    static QString numbered(QString key, qsizetype end, bool counts)
    {
        // "PRIMARY KEY (id)" with end 15 becomes "PRIMARY KEY (id AUTOINCREMENT)". The lookahead
        // leaves the closing bracket in place when the word is removed again. A key that already
        // is as wanted comes back unchanged.
        static const QRegularExpression counting(u"\\s*\\bAUTOINCREMENT(?=\\s*(\\)|$))"_s,
                                                 QRegularExpression::CaseInsensitiveOption);
        if (key.contains(counting) == counts)
            return key;
        return counts ? key.insert(end, u" AUTOINCREMENT"_s) : key.remove(counting);
    }

    // ADD COLUMN takes no keys and, in a filled table, no default that is worked out.
    bool needsNewTable(const ColumnDraft &column) const
    {
        // "DEFAULT 0" can be added directly, "DEFAULT (1 + 1)" and "DEFAULT CURRENT_TIMESTAMP"
        // cannot. A reference together with a default is refused by SQLite while foreign keys are
        // on. A column with a source needs the INSERT of the rebuild to fill it.
        const QString value = m_changes.defaultOf(column);
        return column.unique || column.isPrimaryKey || !column.sourceName.isEmpty()
            || value.startsWith("DEFAULT ("_L1)
            || value.startsWith("DEFAULT CURRENT_"_L1, Qt::CaseInsensitive)
            || (column.hasReference() && !value.isEmpty());
    }

    // The given name may be a temporary one, but new foreign keys are still looked up by the
    // column's own name.
    QString definitionOf(const ColumnDraft &column, const QString &name) const
    {
        ColumnDraft written = column;
        written.name = name;
        QString definition = m_changes.definitionOf(written);
        for (const ForeignKey &key : m_changes.newForeignKeys) {
            if (key.columns == QStringList{column.writtenName()})
                definition += QLatin1Char(' ') + referenceOf(key);
        }
        return definition;
    }

    void addColumn(const ColumnDraft &column)
    {
        const QString own = column.writtenName();
        if (!needsNewTable(column)) {
            // ADD COLUMN runs after the drops and renames, so this definition uses the final names
            // and needs no temporary one.
            m_later.append(definitionOf(column, own));
            return;
        }
        QString name = own;
        if (m_text.column(own)) { // the name of a column that goes or gets another
            // If a is removed and a new a added, both are in the rebuilt table for a while. The
            // new one is called _temp_a there, and gets its name after the old one is dropped. Its
            // rename goes to the end of the list, behind those that may free the name.
            name = u"_temp_"_s + own;
            m_namesAside.insert(own, name);
            m_renames.append({name, own});
        }
        const bool isKey = column.isPrimaryKey && m_changes.primaryKey.size() == 1;
        ColumnDraft written = column;
        // Comes after m_namesAside is filled, so that a check which names its own column finds the
        // temporary name. RENAME COLUMN later corrects the expression along with the column.
        written.checkExpression = withNamesBefore(column.checkExpression);
        QString definition = definitionOf(written, name);
        if (isKey) {
            definition
                += u" PRIMARY KEY"_s + QLatin1String(column.autoIncrement ? " AUTOINCREMENT" : "");
        }
        m_text.addColumn(name, definition);
        if (!column.sourceName.isEmpty() && column.copiesRows)
            m_copies.append({name, column.sourceName});
    }

    void rebuild(const QString &stored)
    {
        // Needs the names of all new columns, including those set aside, and so waits until
        // addColumn() has run for each. The old name of the key is kept.
        if (m_changes.changesPrimaryKey && m_changes.primaryKey.size() > 1) {
            QStringList key;
            for (const QString &column : m_changes.primaryKey)
                key.append(nameBefore(column));
            const QString named = m_changes.table.primaryKeyName.isEmpty()
                ? QString()
                : u"CONSTRAINT "_s + quoted(m_changes.table.primaryKeyName) + QLatin1Char(' ');
            m_text.addConstraint(named + u"PRIMARY KEY ("_s + m_changes.quotedList(key)
                                 + QLatin1Char(')'));
        }
        const QString temporary = u"_temp_migration_"_s + name();
        // Only the beginning is replaced, so the edited text creates the new table beside the old
        // one.
        m_text.beginning = u"CREATE TABLE "_s + quoted(temporary) + QLatin1Char(' ');

        QStringList columns;
        QStringList sources;
        // SQLite takes no values for generated columns. Removed columns are still copied, as they
        // are dropped later.
        for (const ColumnDefinition &column : m_changes.table.columns) {
            if (column.generatedAs.isEmpty())
                columns.append(column.name);
        }
        // Both lists must stay in step. With columns a and b, and c as a copy of b, rows go into
        // (a, b, c) from a, b, b. New columns without a source are left out and get their default.
        sources = columns;
        for (const auto &[copy, source] : m_copies) {
            columns.append(copy);
            sources.append(source);
        }

        // While they are on, DROP TABLE deletes the rows of others that refer to it.
        add(u"PRAGMA foreign_keys = OFF"_s);
        add(u"BEGIN IMMEDIATE"_s);
        // Else a view on the table makes its RENAME fail.
        add(u"PRAGMA legacy_alter_table = ON"_s);
        add(m_text.text());
        add(u"INSERT INTO "_s + quoted(temporary) + u" ("_s + m_changes.quotedList(columns)
            + u") SELECT "_s + m_changes.quotedList(sources) + u" FROM "_s + quoted(name()));
        const auto counts = [](const QString &text) {
            return text.contains("AUTOINCREMENT"_L1, Qt::CaseInsensitive);
        };
        // If the last number given was 10 and rows 8 to 10 were deleted, the INSERT above leaves
        // the counter at 7. The old value is therefore copied over it, before DROP TABLE deletes
        // the old entry. The later RENAME carries the entry along.
        if (counts(stored) && counts(m_text.text())) { // else numbers of deleted rows come back
            add(u"DELETE FROM sqlite_sequence WHERE name = "_s + literal(temporary));
            add(u"INSERT INTO sqlite_sequence SELECT "_s + literal(temporary)
                + u", seq FROM sqlite_sequence WHERE name = "_s + literal(name()));
        }
        add(u"DROP TABLE "_s + quoted(name()));
        add(u"ALTER TABLE "_s + quoted(temporary) + u" RENAME TO "_s + quoted(name()));
        // DROP TABLE takes the table's indexes and triggers with it. They are made again only now
        // that the new table has the old name, after its rows are in.
        for (const QString &text : m_changes.table.texts.mid(1))
            add(text);
        // The renames that follow have to correct views and triggers, which the legacy way leaves
        // undone.
        add(u"PRAGMA legacy_alter_table = OFF"_s);
    }

    // Each step clears the way for the next. Indexes go before the columns they hold, drops free
    // names for the renames, and renames free names for the new columns. The table is renamed
    // last, so that the same beginning fits all the statements before it.
    void alterTable()
    {
        const QString alter = u"ALTER TABLE "_s + quoted(name()) + QLatin1Char(' ');
        for (const QString &index : m_lostIndexes)
            add(u"DROP INDEX "_s + quoted(index));
        for (const ColumnDefinition &column : m_changes.removed)
            add(alter + u"DROP COLUMN "_s + quoted(column.name));
        for (const auto &[before, now] : m_renames) {
            add(alter + u"RENAME COLUMN "_s + quoted(before) + u" TO "_s + quoted(now));
        }
        for (const QString &definition : m_later)
            add(alter + u"ADD COLUMN "_s + definition);
        // SQLite cannot add a unique constraint to a table that exists, so an index does it:
        // column email of table t gets uq_t_email. The columns have their final names by now.
        for (const QString &column : m_changes.newUniqueColumns) {
            add(u"CREATE UNIQUE INDEX "_s + quoted(u"uq_"_s + name() + QLatin1Char('_') + column)
                + u" ON "_s + quoted(name()) + u" ("_s + quoted(column) + QLatin1Char(')'));
        }
        if (!m_changes.newName.isEmpty())
            add(alter + u"RENAME TO "_s + quoted(m_changes.newName));
    }

    // A new key over rows that refer to nothing is taken silently. The failed check names it.
    void checkReferences()
    {
        if (m_changes.newForeignKeys.isEmpty())
            return;
        // Runs after the renames, so the names are the new ones. A key is recognised by its first
        // column.
        QStringList columns;
        for (const ForeignKey &key : m_changes.newForeignKeys)
            columns.append(literal(key.columns.first()));
        const QString check = u"temp.\"_temp_key_check\""_s;
        // The name of the constraint is what SQLite reports when the check fails, so it is worded
        // as a message.
        add(u"CREATE TABLE "_s + check
            + u" (n INT CONSTRAINT \"the foreign key: rows refer to nothing\" "
              "CHECK (n = 0))"_s);
        add(u"INSERT INTO "_s + check + u" SELECT count(*) FROM pragma_foreign_key_check("_s
            + literal(finalName())
            + u") WHERE fkid IN (SELECT id FROM "
              "pragma_foreign_key_list("_s
            + literal(finalName()) + u") WHERE \"from\" COLLATE NOCASE IN ("_s
            + columns.join(", "_L1) + u"))"_s);
        add(u"DROP TABLE "_s + check);
    }

    // Held by reference, so the changes must outlive this object.
    const TableChanges &m_changes;
    TableText m_text;
    // Pairs of old and new name, carried out in this order.
    QList<std::pair<QString, QString>> m_renames;
    QHash<QString, QString> m_namesAside; // of new columns whose name is not free yet
    // Pairs of new column and source, under the names they have during the rebuild.
    QList<std::pair<QString, QString>> m_copies;
    QStringList m_later; // new columns that ADD COLUMN takes
    QStringList m_lostIndexes;
    QStringList m_statements;
};

} // namespace

QString sqliteScript(const TableChanges &changes)
{
    return SqliteScript(changes).text();
}
