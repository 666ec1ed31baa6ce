/*
 * Turns selected rows into the changes that delete or copy them, each with the key values of its
 * row. Rows that are gone and rows whose key came before are left out, so there may be fewer
 * changes than selected rows.
 */
#include "grid/selected_changes.h"

#include "grid/row_pairing.h"

#include <QSet>

QList<int> keyColumns(const EditSource &source)
{
    QList<int> columns;
    for (const QString &column : source.key)
        columns.append(int(source.columns.indexOf(column)));
    return columns;
}

QList<SqlValue> keyOfRow(const ResultTable &table, const EditSource &source, qint64 row)
{
    QList<SqlValue> key;
    for (const int column : keyColumns(source))
        key.append(table.cell(row, column).toValue());
    return key;
}

SelectedChanges changesOf(RowChange::Kind kind, const EditSource &source,
                          const SelectedRows &selected)
{
    const QList<int> columns = keyColumns(source);
    SelectedChanges result;
    result.changes.reserve(selected.rows.size());
    result.rows.reserve(selected.rows.size());
    QSet<QByteArray> keys;
    keys.reserve(selected.rows.size());
    for (const quint32 row : selected.rows) {
        // The size comes first, since testBit takes no index behind the end.
        if (row < selected.deleted.size() && selected.deleted.testBit(row))
            continue;
        QList<CellView> key;
        for (const int column : columns)
            key.append(selected.table->cell(row, column));
        // insert does not tell whether the key was new, but the size does.
        const qsizetype known = keys.size();
        keys.insert(keyForm(key));
        if (keys.size() == known)
            continue;
        RowChange change;
        change.kind = kind;
        for (const CellView &cell : std::as_const(key))
            change.key.append(cell.toValue());
        if (kind == RowChange::Copy)
            change.values = selected.edits.value(row);
        // Both lists grow together: the change at an index belongs to the row at the same index.
        result.changes.append(std::move(change));
        result.rows.append(row);
    }
    return result;
}
