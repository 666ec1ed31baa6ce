#pragma once

#include "sql/dialect.h"

#include <QStringView>

// What a statement reads of that which the one before it left behind: a list like SHOW WARNINGS, or
// values like SELECT ROW_COUNT(). Whatever runs in between takes it away.
enum class Diagnostics { None, Listed, Selected };

Diagnostics diagnosticsReadBy(const Dialect &dialect, QStringView sql);
