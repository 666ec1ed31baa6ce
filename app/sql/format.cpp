#include "sql/format.h"

#include "sql/blanks.h"
#include "sql/code_reader.h"
#include "sql/keyword.h"
#include "sql/script.h"

#include <QList>

#include <algorithm>

using namespace std::string_view_literals;

// Each begins a line. "DELETE FROM" and "LEFT JOIN" are no clauses of their own: their FROM and
// JOIN begin a line anyway.
static constexpr std::string_view clauses[] = {
    "SELECT",
    "FROM",
    "WHERE",
    "GROUP BY",
    "ORDER BY",
    "HAVING",
    "LIMIT",
    "LEFT JOIN",
    "RIGHT JOIN",
    "INNER JOIN",
    "JOIN",
    "UNION",
    "VALUES",
    "SET",
    "INSERT INTO",
    "UPDATE",
    "CREATE TABLE",
    "CREATE SCHEMA",
    "CREATE VIEW",
    "CREATE OR REPLACE VIEW",
    "CREATE USER",
    "CREATE SEQUENCE",
    "CREATE OR REPLACE FUNCTION",
    "ALTER TABLE",
    "DROP TABLE",
    "DROP VIEW",
};

static constexpr std::string_view keywords[] = {
    "INSERT", "INTO",    "DELETE",  "CREATE", "TABLE",   "DROP",       "ALTER",
    "ADD",    "COLUMN",  "PRIMARY", "KEY",    "FOREIGN", "REFERENCES", "INDEX",
    "UNIQUE", "DEFAULT", "NULL",    "NOT",    "AND",     "OR",         "IN",
    "IS",     "LIKE",    "BETWEEN", "AS",     "ON",      "EXPLAIN",    "RETURNING",
};

namespace {
class Formatter
{
public:
    Formatter(const Dialect &dialect, QStringView sql);
    QString format();

private:
    struct Piece
    {
        TokenKind kind;
        QStringView text;
        bool beginsLine = false;
        bool isKeyword = false;
        bool isKept = false; // part of a statement that stays as it is, like the space in it
    };

    bool isClientLine(QStringView text) const;
    bool keepStatements();
    bool isName(qsizetype word) const;
    QStringView codeBefore(qsizetype word) const;
    bool holdsQuery(qsizetype bracket) const;
    bool beginsClause(qsizetype word) const;
    void findKeywords();
    void markPhrase(qsizetype word, std::string_view phrase);
    void separate(qsizetype next);
    bool mayBreakLine() const;
    qsizetype appendExecutableComment(qsizetype start);

    const Dialect &m_dialect;
    QStringView m_sql;
    QList<Piece> m_pieces;
    QList<qsizetype> m_brackets; // open where the keywords are looked for
    QString m_out;
};
} // namespace

static Keyword keywordOf(QStringView word)
{
    return Keyword(std::u16string_view(word.utf16(), word.size()));
}

Formatter::Formatter(const Dialect &dialect, QStringView sql)
    : m_dialect(dialect)
    , m_sql(sql)
{
    SqlLexer<char16_t> lexer(dialect, std::u16string_view(sql.utf16(), sql.size()), true);
    SqlToken token;
    while (lexer.next(token))
        m_pieces += Piece{token.kind, sql.sliced(token.start, token.length)};
}

// Servers store the text of what they create, and users lay out what they comment. A right is no
// clause, whatever it is called.
static bool staysAsItIs(TokenKind first, QStringView text)
{
    return first == TokenKind::Comment || text.startsWith(u"/*")
        || (first == TokenKind::Word
            && isOneOf(
                keywordOf(text),
                {"CREATE", "ALTER", "DROP", "TRUNCATE", "GRANT", "REVOKE", "DENY", "COMMENT"}));
}

// Behind these the tokens may be others than they seem.
static bool changesQuotes(QStringView statement)
{
    return statement.contains(u"sql_mode", Qt::CaseInsensitive)
        || statement.contains(u"standard_conforming_strings", Qt::CaseInsensitive);
}

// What would be a command of the server's own client, were it the first on its line.
bool Formatter::isClientLine(QStringView text) const
{
    SqlToken first;
    SqlLexer<char16_t>(m_dialect, unitsOf(text)).next(first);
    return first.kind == TokenKind::ClientLine;
}

// False when nothing is left to format.
bool Formatter::keepStatements()
{
    bool keepsAll = true;
    auto piece = m_pieces.begin();
    const auto isBefore = [&](qsizetype place) {
        return piece != m_pieces.end() && piece->text.data() - m_sql.data() < place;
    };
    for (const SqlPiece &statement : splitScript(m_dialect, m_sql)) {
        while (isBefore(statement.start))
            ++piece;
        if (piece == m_pieces.end()) // no server takes a text that can be read in two ways
            break;
        const bool isKept = staysAsItIs(piece->kind, piece->text);
        keepsAll = keepsAll && isKept;
        piece->beginsLine = piece->kind == TokenKind::Word && !isClientLine(piece->text)
            && !isClientLine(m_sql.sliced(statement.start));
        for (; isBefore(statement.start + statement.length); ++piece)
            piece->isKept = isKept;
        // A byte order mark ends a statement together with the space around it.
        if (std::prev(piece)->kind == TokenKind::Space)
            std::prev(piece)->isKept = false;
        if (changesQuotes(m_sql.sliced(statement.start, statement.length))) {
            std::for_each(piece, m_pieces.end(), [](Piece &rest) { rest.isKept = true; });
            break;
        }
    }
    return !keepsAll;
}

// t.from, @from, :limit and #set are names.
bool Formatter::isName(qsizetype word) const
{
    const auto endsWith = [](const Piece &piece, QStringView signs) {
        return piece.kind == TokenKind::Mark && signs.contains(piece.text.back());
    };
    if (word > 0 && endsWith(m_pieces[word - 1], u"@:#$."))
        return true;
    return word > 1 && m_pieces[word - 1].kind == TokenKind::Space
        && endsWith(m_pieces[word - 2], u".");
}

static bool isCode(TokenKind kind)
{
    return kind != TokenKind::Space && kind != TokenKind::Comment;
}

QStringView Formatter::codeBefore(qsizetype word) const
{
    do
        --word;
    while (word >= 0 && !isCode(m_pieces[word].kind));
    return word < 0 ? QStringView() : m_pieces[word].text;
}

bool Formatter::holdsQuery(qsizetype bracket) const
{
    const auto first
        = std::find_if(m_pieces.begin() + bracket, m_pieces.end(),
                       [](const Piece &piece) { return isCode(piece.kind) && piece.text != u"("; });
    return first != m_pieces.end()
        && isOneOf(keywordOf(first->text), {"SELECT", "WITH", "DELETE", "UPDATE", "INSERT"});
}

// FOR UPDATE, DO UPDATE SET, IS DISTINCT FROM and extract(year FROM day) go on with what is there.
bool Formatter::beginsClause(qsizetype word) const
{
    const Keyword clause = keywordOf(m_pieces[word].text);
    const Keyword before = keywordOf(codeBefore(word));
    if (clause == "UPDATE")
        return !isOneOf(before, {"FOR", "KEY", "DO", "THEN"});
    if (clause == "SET")
        return before != "UPDATE";
    if (clause == "VALUES")
        return before != "=";
    return clause != "FROM"
        || (before != "DISTINCT" && (m_brackets.isEmpty() || holdsQuery(m_brackets.last())));
}

void Formatter::markPhrase(qsizetype word, std::string_view phrase)
{
    qsizetype at = word;
    for (;;) {
        const size_t blank = phrase.find(' ');
        if (at >= m_pieces.size() || m_pieces[at].kind != TokenKind::Word
            || keywordOf(m_pieces[at].text) != phrase.substr(0, blank))
            return;
        if (blank == phrase.npos)
            break;
        phrase.remove_prefix(blank + 1);
        at += 2; // the space between the words
        if (at > m_pieces.size() || m_pieces[at - 1].kind != TokenKind::Space)
            return;
    }
    m_pieces[word].beginsLine = beginsClause(word);
    for (; word <= at; word += 2)
        m_pieces[word].isKeyword = true;
}

void Formatter::findKeywords()
{
    for (qsizetype i = 0; i < m_pieces.size(); ++i) {
        Piece &piece = m_pieces[i];
        if (piece.text == u"(")
            m_brackets.append(i);
        else if (piece.text == u")" && !m_brackets.isEmpty())
            m_brackets.removeLast();
        else if (piece.text == u";")
            m_brackets.clear();
        if (piece.kind != TokenKind::Word || piece.isKept || isName(i))
            continue;
        const Keyword word = keywordOf(piece.text);
        if (std::find(std::begin(keywords), std::end(keywords), std::string_view(word))
            != std::end(keywords))
            piece.isKeyword = true;
        for (const std::string_view clause : clauses) {
            if (clause.starts_with(std::string_view(word)))
                markPhrase(i, clause);
        }
    }
}

// A line break must not leave GO or "/" alone on a line, nor stand behind the two signs of "5--a":
// it would make a command of the client or a comment of them.
bool Formatter::mayBreakLine() const
{
    const auto lineStart = std::find_if(m_out.crbegin(), m_out.crend(), isLineBreak<QChar>).base();
    const QString line
        = m_out.sliced(lineStart - m_out.cbegin()).remove(QChar(byteOrderMark)).trimmed();
    if (isSqlServerType(m_dialect))
        return !isClientLine(line);
    if (isOracleType(m_dialect))
        return line != u"/";
    return !isMySqlType(m_dialect) || !m_out.endsWith(u"--");
}

static bool endsWithItsLine(TokenKind kind, QStringView text)
{
    return kind == TokenKind::ClientLine || (kind == TokenKind::Comment && !text.startsWith(u"/*"));
}

static QStringView firstLineBreak(QStringView space)
{
    const auto found = std::find_if(space.begin(), space.end(), isLineBreak<QChar>);
    const qsizetype at = found - space.begin();
    return space.sliced(at, space.sliced(at).startsWith(u"\r\n") ? 2 : qMin(1, space.size() - at));
}

// Writes what stands between the last piece and the next one.
void Formatter::separate(qsizetype next)
{
    const Piece &piece = m_pieces[next];
    const bool hasSpace = next > 0 && m_pieces[next - 1].kind == TokenKind::Space;
    const QStringView space = hasSpace ? m_pieces[next - 1].text : QStringView();
    const bool isPlain = std::all_of(space.begin(), space.end(), isBlank<QChar>);
    if (!isPlain) { // blanks beyond ASCII decide what is first on its line
        m_out += space;
        return;
    }
    if (m_out.isEmpty())
        return;
    const Piece &last = m_pieces[hasSpace ? next - 2 : next - 1];
    const QStringView lineBreak = firstLineBreak(space);
    // PostgreSQL joins two texts only across a line break.
    const bool areTexts = last.kind == TokenKind::Text && piece.kind == TokenKind::Text;
    // Behind the line before, a comment would speak of another statement.
    const bool isComment = piece.kind == TokenKind::Comment;
    if (!lineBreak.isEmpty()
        && (areTexts || isComment || piece.isKept || endsWithItsLine(last.kind, last.text)))
        m_out += lineBreak;
    else if (piece.kind == TokenKind::ClientLine || (piece.beginsLine && mayBreakLine()))
        m_out += u'\n';
    else if (hasSpace)
        m_out += u' ';
}

// Its tokens are code, but older servers and other clients read it as a comment.
qsizetype Formatter::appendExecutableComment(qsizetype start)
{
    qsizetype i = start;
    while (i + 1 < m_pieces.size() && m_pieces[i].text != u"*/")
        m_out += m_pieces[i++].text;
    m_out += m_pieces[i].text;
    return i;
}

QString Formatter::format()
{
    if (!keepStatements())
        return m_sql.toString();
    findKeywords();
    m_out.reserve(m_sql.size());
    for (qsizetype i = 0; i < m_pieces.size(); ++i) {
        const Piece &piece = m_pieces[i];
        if (piece.isKept) {
            if (i > 0 && !m_pieces[i - 1].isKept)
                separate(i);
            m_out += piece.text;
            continue;
        }
        if (piece.kind == TokenKind::Space)
            continue;
        separate(i);
        if (piece.kind == TokenKind::Mark && piece.text.startsWith(u"/*"))
            i = appendExecutableComment(i);
        else if (piece.isKeyword)
            m_out += piece.text.toString().toUpper();
        else
            m_out += piece.text;
    }
    return m_out;
}

QString formatSql(const Dialect &dialect, QStringView sql)
{
    return Formatter(dialect, sql).format();
}
