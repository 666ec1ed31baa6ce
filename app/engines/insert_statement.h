#pragma once

#include "engines/engine_session.h"

// What the mode comes to: without a key nothing can be updated, and a row that is all key has
// nothing to update.
InsertMode modeOf(const InsertTarget &target);

// For who looks for the rows that are there by an UPDATE of its own: without a part of their key it
// would find others too.
bool hasWholeKey(const InsertTarget &target);

// An INSERT of the given row lists, with the clause for rows that are there already. On MySQL an
// Ignore makes warnings of all other faults too, and in an Update a row that shares a unique key
// with another one than its own fails as a subquery of two rows (ER_SUBQUERY_NO_1_ROW).
QString insertStatement(const Dialect &dialect, const InsertTarget &target, const QString &rows);
