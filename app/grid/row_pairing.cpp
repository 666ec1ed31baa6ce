#include "grid/row_pairing.h"

#include "engines/cell_text.h"

static void appendForm(QByteArray &form, const CellView &cell, std::string &space)
{
    const std::string_view text = cellText(cell, space);
    form += cell.isNull() ? 'n' : cell.kind == ValueKind::Bytes ? 'b' : 't';
    form += QByteArray::number(qulonglong(text.size()));
    form += ':';
    form.append(text.data(), qsizetype(text.size()));
}

QByteArray keyForm(const QList<CellView> &key)
{
    QByteArray form;
    std::string space;
    for (const CellView &cell : key)
        appendForm(form, cell, space);
    return form;
}

PairedRows pairRows(const ResultTable &table, const QList<int> &keyColumns,
                    const WantedKeys &wanted)
{
    PairedRows rows;
    QByteArray form;
    std::string space;
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        form.resize(0);
        for (const int column : keyColumns)
            appendForm(form, table.cell(row, column), space);
        if (const auto found = wanted.constFind(form); found != wanted.constEnd())
            rows.insert(quint32(row), *found);
    }
    return rows;
}
