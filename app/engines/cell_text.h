#pragma once

#include "engines/result_table.h"

// The text of a value as people read it. All who show, search, copy, export or write a value take
// it from here, so that they agree: texts as they are, numbers as digits, truth values as "true"
// and "false", bytes as "0x" and hex digits. NULL has no text: who shows it says so by itself.

// In UTF-8 and without a copy where the value's own bytes are its text; else it is written into
// `space`. Lives as long as the table, the space and the next call with it.
std::string_view cellText(const CellView &cell, std::string &space);

QString cellText(const CellView &cell);

// How a statement shows a value whose type cannot be read here: one line, with the type's name.
QString howToReadUnread(const CellView &cell);

// For views, which lay out all that they are given: at most `length` characters and an ellipsis,
// at a cost that does not grow with the value.
QString beginningOfCellText(const CellView &cell, qsizetype length);
