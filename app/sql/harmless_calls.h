#pragma once

#include "sql/dialect.h"

#include <string_view>

// Whether the word, in upper case, stands before a "(" without any effect: as a keyword, a type or
// a function of the server's own that changes nothing.
bool isHarmlessCall(const Dialect &dialect, std::string_view keyword);
