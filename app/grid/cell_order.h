#pragma once

#include "grid/shown_cells.h"

#include <atomic>

// Which rows of a result a grid shows, and in which order: numbers of its rows.
using RowOrder = std::vector<quint32>;

struct RowSelectionRules
{
    QString search; // empty: all rows
    int sortColumn = -1; // -1: as the server sent them
    bool ascending = true;
};

// NULL first, then numbers by their exact value with NaN behind them, then everything else by its
// text. Unlike an order that compares each pair by its own rule it never contradicts itself.
int compareCells(const CellView &left, const CellView &right);

// The rows that hold the search, letter case aside, in the wanted order; rows that are equal stay
// as they were. Takes long for a large result, so it runs on a worker; ends early, with whatever it
// has, when `stop` is set.
RowOrder orderRows(const ShownCells &cells, const RowSelectionRules &rules,
                   const std::atomic_bool &stop);
