#include "engines/table_readings.h"

#include "sql/keyword.h"
#include "sql/lexer.h"
#include "sql/names.h"

// What may stand behind a table in place of an alias. An unknown one passes for an alias that
// nobody uses, and so costs the edits and no row.
static bool followsTable(QStringView token)
{
    return isOneOf(token,
                   {"JOIN",          "LEFT",  "RIGHT",  "FULL",     "INNER", "CROSS",     "NATURAL",
                    "STRAIGHT_JOIN", "ON",    "USING",  "WHERE",    "GROUP", "HAVING",    "WINDOW",
                    "ORDER",         "LIMIT", "FETCH",  "OFFSET",   "FOR",   "PARTITION", "LOCK",
                    "USE",           "FORCE", "IGNORE", "PROCEDURE"});
}

TableReadings::TableReadings(const Dialect &dialect, QStringView sql)
{
    struct Parenthesis
    {
        bool namesTables = false; // tables stand here
        bool isSubquery = false;
    };
    SqlLexer<char16_t> lexer(dialect, {sql.utf16(), size_t(sql.size())});
    SqlToken token;
    std::vector<Parenthesis> open{{}};
    QStringView last;
    QStringView beforeName; // in front of schema.table
    QString unnamed; // the table that may get an alias now
    bool isBehindSubquery = false; // which gets one
    while (lexer.next(token)) {
        if (token.kind == TokenKind::Space || token.kind == TokenKind::Comment)
            continue;
        const QStringView text = sql.mid(token.start, token.length);
        if (token.kind == TokenKind::Word && isOneOf(text, {"ONLY", "LATERAL"}))
            continue; // FROM ONLY orders
        const QStringView before = last;
        if (last != u"." && text != u".")
            beforeName = last;
        last = text;
        // FOR SYSTEM_TIME ..., AS OF SYSTEM TIME ...
        m_hasOtherRows |= (isOneOf(before, {"FOR"}) && isOneOf(text, {"SYSTEM_TIME"}))
            || (isOneOf(before, {"OF"}) && isOneOf(text, {"SYSTEM"}));
        // The NULLs of their sums may be the key of a row. GROUP BY a WITH ROLLUP, ROLLUP (a)
        m_hasOtherRows |= (isOneOf(before, {"WITH"}) && isOneOf(text, {"ROLLUP", "CUBE"}))
            || (isOneOf(before, {"ROLLUP", "CUBE", "SETS"}) && text == u"(");
        const bool isName = token.kind == TokenKind::Word || token.kind == TokenKind::QuotedName
            || (token.kind == TokenKind::Text && isSqliteType(dialect)); // FROM 'orders'
        if (!unnamed.isEmpty() && !isOneOf(text, {"AS"})) {
            const bool isAlias
                = isName && (token.kind == TokenKind::QuotedName || !followsTable(text));
            if (isAlias)
                m_readings[unnamed].alias = unquotedName(text);
            else if (text == u"(") // WITH orders AS (...
                m_readings[unnamed].isInSubquery = true;
            unnamed.clear();
        }
        if (isBehindSubquery && !isOneOf(text, {"AS"})) {
            if (isName)
                m_subqueries.append(unquotedName(text));
            isBehindSubquery = false;
        }
        if (text == u"(") {
            open.push_back(
                {.namesTables = open.back().namesTables, .isSubquery = open.back().isSubquery});
        } else if (text == u")") {
            if (open.size() > 1)
                open.pop_back();
            isBehindSubquery = open.back().namesTables;
        } else if (token.kind == TokenKind::Word
                   && isOneOf(text, {"UNION", "INTERSECT", "EXCEPT", "MINUS"})) {
            m_hasUnion = true;
        } else if (token.kind == TokenKind::Word
                   && isOneOf(text, {"FROM", "JOIN", "STRAIGHT_JOIN", "APPLY", "WITH", "TABLE"})) {
            open.back().namesTables = true;
            open.back().isSubquery |= before == u"("; // (WITH ...
        } else if (token.kind == TokenKind::Word
                   && isOneOf(text, {"SELECT", "WHERE", "GROUP", "HAVING", "ORDER", "LIMIT"})) {
            open.back().namesTables = false;
            open.back().isSubquery |= before == u"(";
        } else if (isName && open.back().namesTables
                   && isOneOf(beforeName,
                              {"FROM", "JOIN", "STRAIGHT_JOIN", "APPLY", "WITH", "TABLE",
                               "RECURSIVE", ",", "("})) {
            unnamed = unquotedName(text).toLower();
            Reading &reading = m_readings[unnamed];
            ++reading.count;
            reading.isInSubquery = open.back().isSubquery;
        }
    }
}

bool TableReadings::isReadOnce(const QString &table) const
{
    // Some clients name the table of the first part for the rows of a whole union.
    if (m_hasOtherRows || m_hasUnion)
        return false;
    const Reading reading = m_readings.value(table.toLower());
    // The subquery may be what is read in two places.
    return reading.count == 1 && !(reading.isInSubquery && hasRepeats());
}

bool TableReadings::isReadOnceAs(const QString &table, const QString &name) const
{
    if (!isReadOnce(table))
        return false;
    const Reading reading = m_readings.value(table.toLower());
    const bool isSame = reading.alias.isEmpty() ? name.compare(table, Qt::CaseInsensitive) == 0
                                                : name == reading.alias;
    return !reading.isInSubquery && isSame && !m_subqueries.contains(name);
}
