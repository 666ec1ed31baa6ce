#pragma once

#include "engines/edit_source.h"
#include "engines/row_writer.h"

// A row as messages name it: "Row 17 (id = 7)". Rows without a number are not in sight, and those
// without a real key have a number at most.
QString rowName(const EditSource &source, int number, const QList<SqlValue> &key);

// Why rows were not written, and what became of the others. `row` is the name of the failed one.
QString rowsFailure(const EditSource &source, const RowsOutcome &outcome, const QString &row);
