#pragma once

#include "sql/dialect.h"

#include <QString>

// A title for a tab from the first statement of its text: the table that it is about, "CREATE
// orders", "VACUUM", else "Query " and the number.
QString suggestTabTitle(const Dialect &dialect, QStringView sql, int number);
