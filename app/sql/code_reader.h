#pragma once

#include "sql/keyword.h"
#include "sql/lexer.h"

#include <QByteArrayView>
#include <QString>

inline std::u16string_view unitsOf(QStringView text)
{
    return {text.utf16(), size_t(text.size())};
}

inline std::string_view unitsOf(QByteArrayView text)
{
    return {text.data(), size_t(text.size())};
}

inline QString toString(std::u16string_view text)
{
    return QString::fromUtf16(text.data(), text.size());
}

inline QString toString(std::string_view text)
{
    return QString::fromUtf8(text.data(), text.size());
}

// Reads the code of a statement token by token: no white space, no comments, and what executable
// comments hold like the rest.
template <class Unit> class CodeReader
{
public:
    using Text = std::basic_string_view<Unit>;

    CodeReader(const Dialect &dialect, Text sql)
        : m_lexer(dialect, sql)
        , m_sql(sql)
    { }

    bool next()
    {
        while (m_lexer.next(m_token)) {
            const bool isCode
                = m_token.kind != TokenKind::Space && m_token.kind != TokenKind::Comment;
            if (!isCode)
                continue;
            const bool isDirect = m_token.start == m_end;
            const Unit before = isDirect && m_end > 0 ? m_sql[m_end - 1] : Unit(0);
            m_end = m_token.start + m_token.length;
            if (m_token.kind == TokenKind::Mark && m_token.length > 1) {
                m_hasExecutable = true;
                continue;
            }
            // Behind these stands a name or a variable, whatever it is called.
            const bool isName
                = before == '.' || before == '@' || before == ':' || before == '#' || before == '$';
            m_word = Keyword(m_token.kind == TokenKind::Word && !isName ? text() : Text());
            return true;
        }
        return false;
    }

    TokenKind kind() const { return m_token.kind; }
    qsizetype start() const { return m_token.start; }
    qsizetype end() const { return m_end; }
    Text text() const { return m_sql.substr(m_token.start, m_token.length); }
    bool isMark(char mark) const
    {
        return m_token.kind == TokenKind::Mark && m_sql[m_token.start] == Unit(mark);
    }
    // The word in upper case; empty for all that can be no keyword.
    std::string_view keyword() const { return m_word; }
    bool hasExecutableComment() const { return m_hasExecutable; }

private:
    SqlLexer<Unit> m_lexer;
    Text m_sql;
    SqlToken m_token;
    qsizetype m_end = 0;
    Keyword m_word{Text()};
    bool m_hasExecutable = false;
};
