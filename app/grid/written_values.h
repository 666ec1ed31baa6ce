#pragma once

#include "engines/result_table.h"
#include "sql/dialect.h"

// How texts and values stand in JSON and SQL files, added to what is there. `space` is for texts
// that have to be made: it spares a new one for each cell.

void appendJsonText(std::string &buffer, std::string_view text);
void appendJsonValue(std::string &buffer, const CellView &cell, std::string &space);
// What most cells hold. False for values that need a closer look, with a part of them in the
// buffer.
bool appendPlainLiteral(std::string &buffer, const Dialect &dialect, const CellView &cell,
                        std::string &space);
