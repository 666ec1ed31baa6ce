#pragma once

#include "grid/cell_order.h"

// The rows as text with tabs, as spreadsheets take it from the clipboard: values that hold a tab, a
// line end or a quote at their start stand in quotes. Works long for many rows.
QString rowsAsText(const ShownCells &cells, const RowOrder &rows);
