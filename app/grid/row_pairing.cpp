/*
 * Finds the rows of a result that belong to wanted ones, by comparing keys as byte strings.
 * claimsOf() files each key of the wanted rows under its form, and pairRows() looks up the form of
 * each table row there. Both sides go through appendForm(), so two keys are equal when the marks
 * and texts of their values are.
 */
#include "grid/row_pairing.h"

#include "engines/cell_text.h"
#include "grid/shown_cells.h"

static char markOf(ValueKind kind)
{
    if (isNumber(kind)) // SQLite takes 1 and '1' for two keys
        return 'd';
    return kind == ValueKind::Null ? 'n' : kind == ValueKind::Bytes ? 'b' : 't';
}

// The length keeps neighbours apart: the texts a, bc give t1:at2:bc, while ab, c give t2:abt1:c.
static void appendForm(QByteArray &form, const CellView &cell, std::string &space)
{
    const std::string_view text = cellText(cell, space);
    form += markOf(cell.kind);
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

struct Claim
{
    int number;
    qsizetype age; // of the key: 0 for the last one
};

static QHash<QByteArray, Claim> claimsOf(const QList<WantedRow> &wanted)
{
    QHash<QByteArray, Claim> claims;
    for (const WantedRow &row : wanted) {
        // Keys come oldest first: three of them get the ages 2, 1 and 0.
        qsizetype age = row.keys.size();
        for (const QList<SqlValue> &key : row.keys) {
            --age;
            QList<CellView> views;
            for (const SqlValue &value : key)
                views.append(viewOf(value));
            const QByteArray form = keyForm(views);
            // When two wanted rows have had the same key, the one that had it more recently gets
            // it; at equal age the later in the list wins.
            if (const auto other = claims.constFind(form);
                other == claims.constEnd() || other->age >= age)
                claims.insert(form, {row.number, age});
        }
    }
    return claims;
}

PairedRows pairRows(const ResultTable &table, const QList<int> &keyColumns,
                    const QList<WantedRow> &wanted)
{
    const QHash<QByteArray, Claim> claims = claimsOf(wanted);
    // Only candidates, since the best age of a wanted row is certain only after the last table
    // row.
    QHash<quint32, Claim> found;
    QHash<int, qsizetype> ages; // of the best key of each wanted row
    QByteArray form;
    std::string space;
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        form.resize(0);
        for (const int column : keyColumns)
            appendForm(form, table.cell(row, column), space);
        const auto claim = claims.constFind(form);
        if (claim == claims.constEnd())
            continue;
        found.insert(quint32(row), *claim);
        ages.insert(claim->number, qMin(claim->age, ages.value(claim->number, claim->age)));
    }
    PairedRows rows;
    for (const auto &[row, claim] : found.asKeyValueRange()) {
        // If one table row matched the key of age 0 and another that of age 2, only the first is
        // paired. Rows that share the best age all stay.
        if (claim.age == ages.value(claim.number))
            rows.insert(row, claim.number);
    }
    return rows;
}
