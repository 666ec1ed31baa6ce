/*
 * Makes an editable draft of a table definition and carries a user's edits from one state of the
 * table to another. draftOf supplies the unedited form; movedDraft calls it on the old and the new
 * definition and counts as an edit what differs from the old one. Columns are matched by
 * existingName, which stays put while name is edited and is empty for a new column. The functions
 * for written names and defaults turn the raw text of a form into what a script takes.
 */
#include "designer/table_draft.h"

#include <algorithm>

using namespace Qt::StringLiterals;

// A name that nobody touched stays byte for byte: blanks around it are its own.
static QString writtenName(const QString &name, const QString &existing, const QString &whenEmpty)
{
    // A typed "  id " becomes "id". If nothing but blanks is typed, the old name stands; a new
    // column or table, which has none, gets the fallback.
    const QString written = name == existing ? existing : name.trimmed();
    if (!written.isEmpty())
        return written;
    return existing.isEmpty() ? whenEmpty : existing;
}

QString ColumnDraft::writtenName() const
{
    return ::writtenName(name, existingName, nameWhenEmpty);
}

QString TableDraft::writtenName() const
{
    return ::writtenName(name, existingName, u"new_table"_s);
}

QString ColumnDraft::writtenDefault() const
{
    return hasDefault && !autoIncrement && !uuidDefault ? defaultValue.trimmed() : QString();
}

static bool makesUuid(const Dialect &dialect, QString expression)
{
    const auto withoutBrackets = [](const QString &text) {
        return text.startsWith(QLatin1Char('(')) && text.endsWith(QLatin1Char(')'))
            ? text.mid(1, text.size() - 2)
            : text;
    };
    // Empty where the dialect has no such expression; without the test below, a column without a
    // default would then match it. One outer pair of brackets is ignored on both sides, so
    // "(UUID())" equals "uuid()".
    const QString own = uuidDefaultExpression(dialect);
    return !own.isEmpty()
        && withoutBrackets(expression).compare(withoutBrackets(own), Qt::CaseInsensitive) == 0;
}

TableDraft draftOf(const Dialect &dialect, const TableDefinition &table)
{
    TableDraft draft{.schema = table.schema,
                     .existingName = table.name,
                     .name = table.name,
                     .comment = table.comment};
    for (const ColumnDefinition &column : table.columns) {
        ColumnDraft row{.existingName = column.name,
                        .name = column.name,
                        .type = column.type,
                        .isPrimaryKey = table.primaryKey.contains(column.name),
                        .notNull = !column.isNullable,
                        .autoIncrement = column.isAutoIncrement};
        row.uuidDefault = makesUuid(dialect, column.defaultValue);
        if (!row.autoIncrement && !row.uuidDefault && !column.defaultValue.isEmpty()) {
            row.hasDefault = true;
            row.defaultValue = column.defaultValue;
        }
        // A key over (a, b) makes neither a nor b unique alone, and a reference over two columns
        // has no place in the row of one.
        const QStringList alone{column.name};
        row.unique = std::ranges::any_of(
            table.uniqueKeys, [&alone](const UniqueKey &key) { return key.columns == alone; });
        const auto reference = std::ranges::find_if(
            table.foreignKeys, [&alone](const ForeignKey &key) { return key.columns == alone; });
        if (reference != table.foreignKeys.end()) {
            row.isForeignKey = true;
            if (reference->toSchema != table.schema)
                row.referencedSchema = reference->toSchema;
            row.referencedTable = reference->toTable;
            row.referencedColumn = reference->toColumns.value(0);
            row.onDeleteAction = reference->onDelete;
        }
        draft.columns.append(row);
    }
    return draft;
}

static qsizetype placeOf(const QList<ColumnDraft> &columns, const QString &existingName)
{
    const auto found = std::ranges::find(columns, existingName, &ColumnDraft::existingName);
    // New columns have an empty existingName, so an empty one must match nothing.
    return existingName.isEmpty() || found == columns.end() ? -1 : found - columns.begin();
}

// `now` with all that differs between the first two.
static ColumnDraft withEdits(const ColumnDraft &edited, const ColumnDraft &before, ColumnDraft now)
{
    // An edit wins, and what the user left alone follows the table: if they made an int a bigint
    // while somebody else set NOT NULL, the row has both.
    const auto take = [&](auto member) {
        if (edited.*member != before.*member)
            now.*member = edited.*member;
    };
    take(&ColumnDraft::name);
    take(&ColumnDraft::type);
    take(&ColumnDraft::isPrimaryKey);
    take(&ColumnDraft::notNull);
    take(&ColumnDraft::unique);
    take(&ColumnDraft::autoIncrement);
    take(&ColumnDraft::uuidDefault);
    take(&ColumnDraft::hasDefault);
    take(&ColumnDraft::defaultValue);
    take(&ColumnDraft::isForeignKey);
    take(&ColumnDraft::referencedSchema);
    take(&ColumnDraft::referencedTable);
    take(&ColumnDraft::referencedColumn);
    take(&ColumnDraft::onDeleteAction);
    take(&ColumnDraft::isRemoved);
    return now;
}

TableDraft movedDraft(const Dialect &dialect, const TableDraft &edited,
                      const TableDefinition &before, const TableDefinition &now, bool isHalfDone)
{
    const TableDraft old = draftOf(dialect, before);
    TableDraft moved = draftOf(dialect, now);
    QList<ColumnDraft> columns;
    for (const ColumnDraft &column : edited.columns) {
        const qsizetype was = placeOf(old.columns, column.existingName);
        qsizetype is = placeOf(moved.columns, column.existingName);
        // A half-done script may have renamed a to b already: a is gone, b is there, and the old
        // table had no b. If it had one, b is another column.
        if (is < 0 && isHalfDone && placeOf(old.columns, column.writtenName()) < 0)
            is = placeOf(moved.columns, column.writtenName());
        if (is < 0) {
            if (was < 0)
                columns.append(column);
            continue; // somebody has taken it away
        }
        // A new column that the script has created by now keeps its whole form, and counts as
        // existing from here on.
        ColumnDraft row = was < 0 ? column : withEdits(column, old.columns[was], moved.columns[is]);
        row.existingName = moved.columns[is].existingName;
        columns.append(row);
        // Columns that no row of the draft claims are left over, and go to the end.
        moved.columns.removeAt(is);
    }
    moved.columns = columns + moved.columns;
    if (edited.name != old.name)
        moved.name = edited.name;
    if (edited.comment != old.comment)
        moved.comment = edited.comment;
    return moved;
}
