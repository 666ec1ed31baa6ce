#pragma once

#include "engines/database_adapter.h"

// The one table that all columns with an origin name; none for a join or where no column has one.
// Its keys are left to the engine's catalogue.
std::optional<SourceTable> namedSource(const ResultTable &table);
