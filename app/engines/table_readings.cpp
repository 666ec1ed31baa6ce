#include "engines/table_readings.h"

#include "sql/lexer.h"
#include "sql/names.h"

static bool isOneOf(QStringView token, std::initializer_list<const char *> words)
{
    return std::any_of(words.begin(), words.end(), [token](const char *word) {
        return token.compare(QLatin1String(word), Qt::CaseInsensitive) == 0;
    });
}

TableReadings::TableReadings(const Dialect &dialect, QStringView sql)
{
    SqlLexer<char16_t> lexer(dialect, {sql.utf16(), size_t(sql.size())});
    SqlToken token;
    std::vector<bool> namesTables{false}; // for each open parenthesis: tables stand here
    QStringView last;
    QStringView beforeName; // in front of schema.table
    while (lexer.next(token)) {
        if (token.kind == TokenKind::Space || token.kind == TokenKind::Comment)
            continue;
        const QStringView text = sql.mid(token.start, token.length);
        if (last != u"." && text != u".")
            beforeName = last;
        last = text;
        if (text == u"(") {
            namesTables.push_back(namesTables.back());
        } else if (text == u")") {
            if (namesTables.size() > 1)
                namesTables.pop_back();
        } else if (token.kind == TokenKind::Word
                   && isOneOf(text, {"UNION", "INTERSECT", "EXCEPT", "MINUS"})) {
            // Some clients name the table of the first part for the rows of all.
            m_counts.clear();
            return;
        } else if (token.kind == TokenKind::Word && isOneOf(text, {"FROM", "JOIN", "WITH"})) {
            namesTables.back() = true;
        } else if (token.kind == TokenKind::Word
                   && isOneOf(text, {"SELECT", "WHERE", "GROUP", "HAVING", "ORDER", "LIMIT"})) {
            namesTables.back() = false;
        } else if ((token.kind == TokenKind::Word || token.kind == TokenKind::QuotedName)
                   && namesTables.back()
                   && isOneOf(beforeName, {"FROM", "JOIN", "WITH", "RECURSIVE", ",", "("})) {
            ++m_counts[unquotedName(text).toLower()];
        }
    }
}
