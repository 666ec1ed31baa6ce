#include "engines/mysql/mysql_diagnostics.h"

#include "sql/lexer.h"

#include <QStringList>

Diagnostics diagnosticsReadBy(const Dialect &dialect, QStringView sql)
{
    static const QStringList listed{QStringLiteral("WARNINGS"), QStringLiteral("ERRORS"),
                                    QStringLiteral("COUNT"), QStringLiteral("DIAGNOSTICS"),
                                    QStringLiteral("CURRENT")};
    static const QStringList selected{
        QStringLiteral("ROW_COUNT"),       QStringLiteral("FOUND_ROWS"),
        QStringLiteral("WARNING_COUNT"),   QStringLiteral("ERROR_COUNT"),
        QStringLiteral("@@WARNING_COUNT"), QStringLiteral("@@ERROR_COUNT")};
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
        const bool lists = first.compare(QLatin1String("SHOW"), Qt::CaseInsensitive) == 0
            || first.compare(QLatin1String("GET"), Qt::CaseInsensitive) == 0;
        if (lists && words > 1)
            return listed.contains(word, Qt::CaseInsensitive) ? Diagnostics::Listed
                                                              : Diagnostics::None;
        if (selected.contains(word, Qt::CaseInsensitive))
            return Diagnostics::Selected;
    }
    return Diagnostics::None;
}
