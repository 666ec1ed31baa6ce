/*
 * Decides whether the rows of a result can be written back to their table, and by which columns a
 * row is found again. editSourceOf() picks a key from the catalogue's facts, then checks that the
 * result shows it; a failed check leaves its reason in `readOnlyReason`, and an empty reason means
 * writable. rowTarget() later turns such a source into what row changes need: the key with its
 * types and the columns to copy.
 */
#include "engines/edit_source.h"

using namespace Qt::StringLiterals;

bool EditSource::isSameTable(const EditSource &other) const
{
    return std::tie(database, schema, table) == std::tie(other.database, other.schema, other.table);
}

const ColumnSummary *EditSource::tableColumn(const QString &name) const
{
    // The pointer leads into `tableColumns` and is good only while that list stays unchanged.
    const auto column = std::find_if(tableColumns.begin(), tableColumns.end(),
                                     [&name](const auto &one) { return one.name == name; });
    return column == tableColumns.end() ? nullptr : &*column;
}

RowTarget EditSource::rowTarget() const
{
    RowTarget target{.schema = schema, .table = table, .hasRealKey = hasRealKey};
    for (const QString &name : key) {
        const ColumnSummary *column = tableColumn(name);
        target.key.append({name, column ? column->fullType : QString()});
    }
    for (const ColumnSummary &column : tableColumns) {
        // What the server fills by itself would collide with the row that is copied.
        const bool isFilled = column.isGenerated || column.isAutomatic
            || (hasRealKey && key.contains(column.name) && column.defaultValue);
        // A key column without a default is still copied, as the server has no value to put there.
        // With a default, such as a number from a sequence, it is left out. That holds for a real
        // key only: where the key is all columns, defaults do not matter.
        if (!isFilled)
            target.copied.append(column.name);
        target.types.insert(column.name, column.fullType);
    }
    return target;
}

EditSource readOnlySource(const QString &reason)
{
    EditSource source;
    source.readOnlyReason = reason;
    return source;
}

QString noSingleTableReason()
{
    return u"Inline editing is not available for JOIN, UNION, or aggregate queries."_s;
}

QString noPlainReadReason()
{
    return u"Read-only: run a plain SELECT to edit these rows."_s;
}

// The first key in the list that is primary or has no nullable column. A unique key over a
// nullable column may let several rows with NULL in, so it cannot tell them apart: of a nullable
// (email) and then a NOT NULL (code), (code) is taken.
static std::optional<QStringList> realKey(const SourceTable &table, const EditSource &source)
{
    const auto isNeverNull = [&source](const QString &name) {
        const ColumnSummary *column = source.tableColumn(name);
        return column && !column->isNullable;
    };
    for (const SourceTable::Key &key : table.keys) {
        if (key.isPrimary || std::all_of(key.columns.begin(), key.columns.end(), isNeverNull))
            return key.columns;
    }
    return std::nullopt;
}

EditSource editSourceOf(const SourceTable &table, const QList<ColumnSummary> &tableColumns)
{
    EditSource source{.database = table.database,
                      .schema = table.schema,
                      .table = table.table,
                      .columns = table.columns,
                      .canRollBack = table.canRollBack,
                      .tableColumns = tableColumns};
    if (!table.isTable || tableColumns.isEmpty()) {
        source.readOnlyReason
            = u"Read-only: %1 is a view, or new or temporary in this session."_s.arg(
                table.table.isEmpty() ? u"this table"_s : table.table);
        return source;
    }
    const std::optional<QStringList> key = realKey(table, source);
    source.hasRealKey = key.has_value();
    if (key) {
        source.key = *key;
    } else {
        for (const ColumnSummary &column : tableColumns)
            source.key.append(column.name);
    }
    // Computed result columns have an empty name here and so match no key column. With the key
    // (id, tenant) and a result that shows only id, the reason names both columns.
    const bool showsKey
        = std::all_of(source.key.begin(), source.key.end(),
                      [&source](const QString &column) { return source.columns.contains(column); });
    if (!showsKey && source.hasRealKey) {
        source.readOnlyReason
            = u"Read-only: add the key to the query (%1)."_s.arg(source.key.join(", "_L1));
    } else if (!showsKey) {
        source.readOnlyReason
            = u"Read-only: %1 has no key, so the query must show all its columns."_s.arg(
                source.table);
    } else if (!source.hasRealKey && !source.canRollBack) {
        // Two equal rows cannot be told apart by all their columns, so a change may hit both. That
        // is bearable only where it can be rolled back.
        source.readOnlyReason
            = u"Read-only: %1 has no key, and changes to it cannot be taken back."_s.arg(
                source.table);
    }
    return source;
}
