/*
 * Finds out from the text of a SELECT which single table its rows come from and which column each
 * item shows. The text is first cut into tokens, then read once from left to right, with `m_place`
 * as the shared position that each step moves on. Whatever could merge or multiply rows, or is not
 * understood behind FROM, gives no result at all, whereas an item that is not understood merely
 * counts as computed.
 */
#include "engines/oracle/select_source.h"

#include "sql/code_reader.h"

using namespace Qt::StringLiterals;

namespace {

struct Token
{
    TokenKind kind;
    QString text;
    QString keyword; // empty for what can be none

    bool is(const char *mark) const { return text == QLatin1String(mark); }
    bool isName() const { return kind == TokenKind::Word || kind == TokenKind::QuotedName; }
    // Gives the catalogue's spelling: emp becomes EMP, while "Emp" only loses its quotes and keeps
    // its case.
    QString name() const
    {
        return kind == TokenKind::QuotedName ? text.sliced(1).chopped(1) : text.toUpper();
    }
};

// Reads the code from left to right.
class SelectReader
{
public:
    explicit SelectReader(QStringView statement)
    {
        CodeReader<char16_t> code({EngineId::Oracle}, unitsOf(statement));
        while (code.next()) {
            const std::string_view keyword = code.keyword();
            m_tokens.append({code.kind(), toString(code.text()),
                             QString::fromLatin1(keyword.data(), qsizetype(keyword.size()))});
        }
        // `readTable()` takes the end of the tokens as the end of the table clause, so a closing
        // semicolon must not remain.
        while (!m_tokens.isEmpty() && m_tokens.last().is(";"))
            m_tokens.removeLast();
    }

    std::optional<SelectSource> read()
    {
        // The search for combining words covers the whole statement, also what stands behind the
        // table, which is not read any further later on.
        if (!takeKeyword("SELECT") || combinesRows())
            return std::nullopt;
        takeKeyword("ALL");
        do {
            m_source.items.append(item());
        } while (take(","));
        if (!takeKeyword("FROM") || !readTable())
            return std::nullopt;
        return m_source;
    }

private:
    // Null behind the last token, so `m_place` may run past the end without harm.
    const Token *at(qsizetype place) const
    {
        return place < m_tokens.size() ? &m_tokens[place] : nullptr;
    }
    bool take(const char *mark)
    {
        const bool found = at(m_place) && m_tokens[m_place].is(mark);
        m_place += found;
        return found;
    }
    bool takeKeyword(const char *keyword)
    {
        const bool found = at(m_place) && m_tokens[m_place].keyword == QLatin1String(keyword);
        m_place += found;
        return found;
    }

    // Only words outside parentheses count. A GROUP BY inside a subquery in the select list leaves
    // the outer rows as they are.
    bool combinesRows() const
    {
        static const QStringList combining{
            u"DISTINCT"_s,  u"UNIQUE"_s, u"GROUP"_s,  u"HAVING"_s,  u"UNION"_s,
            u"INTERSECT"_s, u"MINUS"_s,  u"EXCEPT"_s, u"CONNECT"_s, u"JOIN"_s,
            u"APPLY"_s,     u"MODEL"_s,  u"PIVOT"_s,  u"UNPIVOT"_s, u"MATCH_RECOGNIZE"_s};
        int depth = 0;
        for (const Token &token : m_tokens) {
            depth += token.is("(") ? 1 : token.is(")") ? -1 : 0;
            if (depth == 0 && combining.contains(token.keyword))
                return true;
        }
        return false;
    }

    // Takes all up to the next comma or FROM outside parentheses, so NVL(a, b) and EXTRACT(YEAR
    // FROM d) each stay one item. `m_place` is left on that comma or FROM, which `read()` takes.
    SelectSource::Item item()
    {
        const qsizetype start = m_place;
        int depth = 0;
        for (; const Token *token = at(m_place); ++m_place) {
            if (depth == 0 && (token->is(",") || token->keyword == "FROM"_L1))
                break;
            depth += token->is("(") ? 1 : token->is(")") ? -1 : 0;
        }
        return itemOf(m_tokens.mid(start, m_place - start));
    }

    // "*", "t.*", or a column with or without its table in front and an alias behind.
    static SelectSource::Item itemOf(const QList<Token> &tokens)
    {
        QString column;
        qsizetype place = 0;
        // Steps from name to name over the dots, so that the last name wins: t.a gives A. Anything
        // else in the place of a name, such as a number or a parenthesis, makes the item computed.
        for (; place < tokens.size(); place += 2) {
            if (tokens[place].is("*"))
                return {.isEveryColumn = place + 1 == tokens.size()};
            if (!tokens[place].isName())
                return {};
            column = tokens[place].name();
            if (place + 1 == tokens.size() || !tokens[place + 1].is("."))
                break;
        }
        const QList<Token> rest = tokens.mid(place + 1);
        // What follows the column may only be "b" or "AS b". The alias is dropped, so "t.a AS b"
        // still gives A, while "a + 1" leaves a rest that is no alias and gives an empty column.
        const bool hasAlias = !rest.isEmpty() && rest.last().isName()
            && (rest.size() == 1 || (rest.size() == 2 && rest[0].keyword == "AS"_L1));
        return {.column = rest.isEmpty() || hasAlias ? column : QString()};
    }

    bool readTable()
    {
        const Token *name = at(m_place++);
        if (!name || !name->isName())
            return false;
        m_source.table = name->name();
        if (take(".")) {
            name = at(m_place++);
            if (!name || !name->isName())
                return false;
            // The first name was taken for the table until the dot showed it to be the schema: for
            // hr.emp, HR moves over and EMP takes its place.
            m_source.schema = std::exchange(m_source.table, name->name());
        }
        static const QStringList followers{u"WHERE"_s, u"ORDER"_s, u"FETCH"_s, u"OFFSET"_s};
        // Anything but an alias makes it another reading: a link, a partition, a time in the past.
        const Token *next = at(m_place);
        if (next && next->isName() && !followers.contains(next->keyword)) {
            // Oracle allows no AS before the alias of a table; here it begins AS OF, a reading of
            // past data.
            if (next->keyword == "AS"_L1)
                return false;
            next = at(++m_place);
        }
        // After the alias only the end or a known clause may come. "t, u" stops at the comma and
        // "t PARTITION (p)" at the parenthesis, so both are refused.
        return !next || followers.contains(next->keyword);
    }

    QList<Token> m_tokens;
    qsizetype m_place = 0;
    SelectSource m_source;
};

} // namespace

std::optional<SelectSource> SelectSource::fromText(QStringView statement)
{
    return SelectReader(statement).read();
}
