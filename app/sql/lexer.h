#pragma once

#include "sql/dialect.h"

#include <memory>
#include <string_view>

enum class TokenKind { Word, Number, Text, QuotedName, Mark, Comment, Space, ClientLine };

// One token by its place in the text.
//
// Text carries its prefix (E'...', N'...', X'...', q'[...]'). Mark is a single sign, but for the
// delimiter that a DELIMITER line named and for the two ends of an executable comment, "/*!50003"
// and "*/": what stands between those are tokens like any other. ClientLine is a line for the
// client alone (\connect, DELIMITER, GO, /) without its line break, or the data behind
// COPY ... FROM STDIN up to the end.
struct SqlToken
{
    TokenKind kind = TokenKind::Space;
    qsizetype start = 0;
    qsizetype length = 0;
};

template <class Unit> class SqlScanner;

// Cuts SQL into tokens that together cover the whole text: char16_t for the editor, whose places
// are those of its text, and char for files in UTF-8.
template <class Unit> class SqlLexer
{
public:
    // `isScript`: the text may hold lines for SQL*Plus between its statements.
    SqlLexer(const Dialect &dialect, std::basic_string_view<Unit> sql, bool isScript = false);
    ~SqlLexer();

    // False at the end of the text.
    bool next(SqlToken &token);

private:
    std::unique_ptr<SqlScanner<Unit>> m_scanner;
    std::basic_string_view<Unit> m_sql;
};

extern template class SqlLexer<char16_t>;
extern template class SqlLexer<char>;
