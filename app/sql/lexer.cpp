/*
 * Passes each request for a token on to an SqlScanner, which gets the same whole text every time.
 */
#include "sql/lexer.h"

#include "sql/scanner.h"

template <class Unit>
SqlLexer<Unit>::SqlLexer(const Dialect &dialect, std::basic_string_view<Unit> sql, bool isScript)
    : m_scanner(std::make_unique<SqlScanner<Unit>>(
        dialect,
        isScript ? SqlScanner<Unit>::Reading::Script : SqlScanner<Unit>::Reading::Everything))
    , m_sql(sql)
{ }

// Defined here because unique_ptr needs the complete type of the scanner to delete it.
template <class Unit> SqlLexer<Unit>::~SqlLexer() = default;

template <class Unit> bool SqlLexer<Unit>::next(SqlToken &token)
{
    return m_scanner->next(m_sql, true, token) == SqlScanner<Unit>::Step::Token;
}

template class SqlLexer<char16_t>;
template class SqlLexer<char>;
