/*
 * Reads the tokens of the first statement and derives a short title from its verb. Statements that
 * change the schema are titled by verb and object, the others by the table they name. Where no
 * name is found, a short verb stands alone, or else the numbered title does.
 */
#include "editor/tab_titles.h"

#include "sql/code_reader.h"

#include <QStringList>

using namespace Qt::StringLiterals;

// One token of code. The keyword is empty for all that can be none.
struct CodeToken
{
    TokenKind kind;
    QString text;
    QString keyword; // in upper case
};

// Far more than stand before the name of any table.
static constexpr qsizetype mostTokens = 2000;

static QList<CodeToken> firstStatement(const Dialect &dialect, QStringView sql)
{
    QList<CodeToken> tokens;
    CodeReader<char16_t> reader(dialect, unitsOf(sql));
    // Ends at the first semicolon or at the limit, so a huge script costs no more than a short
    // one.
    while (tokens.size() < mostTokens && reader.next() && !reader.isMark(';')) {
        const QString text = toString(reader.text());
        tokens.append({reader.kind(), text, reader.keyword().empty() ? QString() : text.toUpper()});
    }
    return tokens;
}

static bool isName(const CodeToken &token)
{
    return token.kind == TokenKind::Word || token.kind == TokenKind::QuotedName;
}

// The last part of the qualified name at that place; empty when no name stands there.
static QString nameAt(const QList<CodeToken> &tokens, qsizetype place)
{
    if (place >= tokens.size() || !isName(tokens.at(place)))
        return {};
    // Goes on by two tokens, over the dot and to the next name: in a.b.c it ends at c.
    while (place + 2 < tokens.size() && tokens.at(place + 1).text == u'.'
           && isName(tokens.at(place + 2)))
        place += 2;
    QString name = tokens.at(place).text;
    for (const QChar quote : {u'"', u'`', u'[', u']'})
        name.remove(quote);
    return name;
}

static QString nameBehind(const QList<CodeToken> &tokens, QStringView keyword)
{
    for (qsizetype place = 0; place < tokens.size(); ++place) {
        // A keyword without a name behind it is passed over. In "FROM (SELECT 1 FROM x)" a
        // parenthesis follows the first FROM, so the second one gives x.
        if (tokens.at(place).keyword == keyword) {
            if (const QString name = nameAt(tokens, place + 1); !name.isEmpty())
                return name;
        }
    }
    return {};
}

static QString changedObject(const QList<CodeToken> &tokens)
{
    static const QStringList kinds{u"TABLE"_s, u"VIEW"_s, u"INDEX"_s};
    static const QStringList between{u"IF"_s, u"NOT"_s, u"EXISTS"_s};
    const QString plain = u"DDL"_s;
    if (tokens.size() < 3 || !kinds.contains(tokens.at(1).keyword))
        return plain;
    qsizetype place = 2;
    // In CREATE TABLE IF NOT EXISTS a.x this moves from token 2 to 5, where the name begins; the
    // title is "CREATE x".
    while (place < tokens.size() && between.contains(tokens.at(place).keyword))
        ++place;
    const QString name = nameAt(tokens, place);
    return name.isEmpty() ? plain : tokens.first().keyword + u' ' + name;
}

static QString targetTableOf(const QList<CodeToken> &tokens)
{
    // Needs at least one token; suggestTabTitle() has returned before for an empty statement.
    const QString verb = tokens.first().keyword;
    if (verb == u"SELECT" || verb == u"DELETE") {
        const QString name = nameBehind(tokens, u"FROM");
        // DELETE may come without FROM, with the table right behind the verb.
        return name.isEmpty() && verb == u"DELETE" ? nameAt(tokens, 1) : name;
    }
    if (verb == u"INSERT")
        return nameBehind(tokens, u"INTO");
    return verb == u"UPDATE" ? nameAt(tokens, 1) : QString();
}

QString suggestTabTitle(const Dialect &dialect, QStringView sql, int number)
{
    static const QStringList changing{u"CREATE"_s,   u"DROP"_s,   u"ALTER"_s,
                                      u"TRUNCATE"_s, u"RENAME"_s, u"COMMENT"_s};
    const QString numbered = u"Query %1"_s.arg(number);
    const QList<CodeToken> tokens = firstStatement(dialect, sql);
    if (tokens.isEmpty())
        return numbered;
    const QString verb = tokens.first().keyword;
    if (changing.contains(verb))
        return changedObject(tokens);
    if (const QString name = targetTableOf(tokens); !name.isEmpty())
        return name;
    // An opening parenthesis has no keyword, so "(SELECT 1)" is numbered. Words of up to 14
    // letters may be titles.
    const bool isPlainWord = !verb.isEmpty()
        && std::all_of(verb.begin(), verb.end(),
                       [](QChar letter) { return letter >= u'A' && letter <= u'Z'; });
    return isPlainWord && verb.size() < 15 ? verb : numbered;
}
