#pragma once

#include "engines/edit_source.h"
#include "grid/shown_cells.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

// One cell of a result. Whoever keeps it, as a dialog does, means this cell still when the grid has
// got other rows.
class GridCell
{
    Q_GADGET
    QML_VALUE_TYPE(gridCell)
    Q_PROPERTY(QString columnName READ columnName)

public:
    bool isValid() const { return rows.table() && row >= 0 && row < rows.rowCount(); }
    QString columnName() const
    {
        return rows.table() ? rows.table()->columns().value(column).name : QString();
    }
    CellView shown() const { return rows.cell(row, column); }
    CellView received() const { return rows.table()->cell(row, column); }

    ShownCells rows;
    std::optional<EditSource> source; // none: nobody knows yet
    QString server; // where the rows came from
    int row = -1; // of the table
    int column = -1;
};
