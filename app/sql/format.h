#pragma once

#include "sql/dialect.h"

#include <QString>

// Starts each statement and each main clause on a new line and writes keywords in upper case. Only
// the white space between tokens and the letter case of keywords change, never what a statement
// does. A statement that begins with a comment or creates, alters, drops or truncates something
// stays as it is.
QString formatSql(const Dialect &dialect, QStringView sql);
