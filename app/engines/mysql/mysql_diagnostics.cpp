/*
 * Judges a statement by its words alone, without parsing it; tokens of other kinds are passed
 * over. With SHOW or GET in front the word behind it settles the answer, otherwise one name from
 * the second list is enough, wherever it stands.
 */
#include "engines/mysql/mysql_diagnostics.h"

#include "sql/lexer.h"

#include <QStringList>

using namespace Qt::StringLiterals;

Diagnostics diagnosticsReadBy(const Dialect &dialect, QStringView sql)
{
    static const QStringList listed{u"WARNINGS"_s, u"ERRORS"_s,  u"COUNT"_s,   u"DIAGNOSTICS"_s,
                                    u"CURRENT"_s,  u"PROFILE"_s, u"PROFILES"_s};
    static const QStringList selected{u"ROW_COUNT"_s,   u"FOUND_ROWS"_s,      u"WARNING_COUNT"_s,
                                      u"ERROR_COUNT"_s, u"@@WARNING_COUNT"_s, u"@@ERROR_COUNT"_s};
    SqlLexer<char16_t> lexer(dialect, {sql.utf16(), size_t(sql.size())});
    SqlToken token;
    QStringView first;
    for (int words = 0; lexer.next(token);) {
        if (token.kind != TokenKind::Word)
            continue;
        const QStringView word = sql.mid(token.start, token.length);
        ++words;
        if (words == 1)
            first = word;
        const bool lists = first.compare("SHOW"_L1, Qt::CaseInsensitive) == 0
            || first.compare("GET"_L1, Qt::CaseInsensitive) == 0;
        // The second word decides even when it is not listed: SHOW COUNT(*) WARNINGS is Listed
        // because of COUNT, and SHOW TABLES is None, however it goes on.
        if (lists && words > 1)
            return listed.contains(word, Qt::CaseInsensitive) ? Diagnostics::Listed
                                                              : Diagnostics::None;
        if (selected.contains(word, Qt::CaseInsensitive))
            return Diagnostics::Selected;
    }
    return Diagnostics::None;
}
