#include "sql/table_text.h"

#include "sql/code_reader.h"
#include "sql/names.h"

#include <QStringBuilder>

using namespace Qt::StringLiterals;

namespace {

struct Token
{
    TokenKind kind = TokenKind::Mark;
    qsizetype start = 0;
    qsizetype end = 0;
    int depth = 0; // an opening parenthesis stands outside of itself, the closing one too
    QString word; // in upper case; empty for names in quotes
};

class Tokens
{
public:
    Tokens(const Dialect &dialect, const QString &text)
        : m_text(text)
    {
        SqlLexer<char16_t> lexer(dialect, unitsOf(text));
        SqlToken token;
        int depth = 0;
        while (lexer.next(token)) {
            if (token.kind == TokenKind::Space || token.kind == TokenKind::Comment)
                continue;
            const QStringView own = QStringView(text).mid(token.start, token.length);
            if (own == u")")
                --depth;
            m_tokens.append({token.kind, token.start, token.start + token.length, depth,
                             token.kind == TokenKind::Word ? own.toString().toUpper() : QString()});
            if (own == u"(")
                ++depth;
        }
    }

    qsizetype size() const { return m_tokens.size(); }
    const Token &at(qsizetype place) const { return m_tokens[place]; }
    QString word(qsizetype place) const
    {
        return place >= 0 && place < size() ? m_tokens[place].word : QString();
    }
    QStringView text(qsizetype place) const
    {
        return place >= 0 && place < size() ? QStringView(m_text).mid(
                   m_tokens[place].start, m_tokens[place].end - m_tokens[place].start)
                                            : QStringView();
    }
    bool isMark(qsizetype place, QStringView mark) const { return text(place) == mark; }
    // Of the text from the first to behind the last of them.
    QString between(qsizetype first, qsizetype last) const
    {
        return m_text.mid(m_tokens[first].start, m_tokens[last].end - m_tokens[first].start);
    }
    bool isName(qsizetype place) const
    {
        return place < size() && m_tokens[place].kind != TokenKind::Mark
            && m_tokens[place].kind != TokenKind::Number;
    }
    QString name(qsizetype place) const { return unquotedName(text(place)); }

    // The names in the parenthesis that opens at this place; none where one of them is more than a
    // whole column. `end` gets the place of its end.
    QStringList names(qsizetype open, qsizetype *end = nullptr) const
    {
        QStringList names;
        bool areWhole = true;
        const int depth = m_tokens[open].depth;
        qsizetype place = open + 1;
        for (; place < size() && m_tokens[place].depth > depth; ++place) {
            const bool isFirst = place == open + 1 || isMark(place - 1, u",");
            if (m_tokens[place].depth > depth + 1 || isMark(place, u"("))
                areWhole = false;
            else if (isFirst)
                names.append(name(place));
        }
        if (end)
            *end = place;
        return areWhole ? names : QStringList();
    }

private:
    const QString m_text;
    QList<Token> m_tokens;
};

} // namespace

QString textOfLiteral(const Dialect &dialect, QStringView literal)
{
    QString text;
    const QStringView inner = literal.mid(1, literal.size() - 2);
    for (qsizetype i = 0; i < inner.size(); ++i) {
        const QChar letter = inner[i];
        if (letter == u'\'' || (letter == u'\\' && dialect.backslashEscapes)) {
            const QChar next = ++i < inner.size() ? inner[i] : letter;
            const bool isEscape = letter == u'\\';
            text += isEscape && next == u'n' ? QChar(u'\n')
                : isEscape && next == u'r'   ? QChar(u'\r')
                : isEscape && next == u't'   ? QChar(u'\t')
                : isEscape && next == u'0'   ? QChar(QChar::Null)
                                             : next;
            continue;
        }
        text += letter;
    }
    return text;
}

// REFERENCES and all that follows it.
static ForeignKey referenceAt(const Tokens &tokens, qsizetype place)
{
    ForeignKey key;
    key.toTable = tokens.name(++place);
    if (tokens.isMark(place + 1, u".")) {
        key.toSchema = key.toTable;
        key.toTable = tokens.name(place += 2);
    }
    ++place;
    if (tokens.isMark(place, u"(")) {
        key.toColumns = tokens.names(place, &place);
        ++place;
    }
    while (place < tokens.size()) {
        const QString word = tokens.word(place);
        if (word == u"ON") {
            QString &action = tokens.word(place + 1) == u"DELETE" ? key.onDelete : key.onUpdate;
            action = tokens.word(place + 2);
            place += 3;
            if (action == u"SET" || action == u"NO")
                action += u' ' % tokens.word(place++);
        } else if (word == u"MATCH") {
            key.match = tokens.name(place + 1);
            place += 2;
        } else {
            key.rest = tokens.between(place, tokens.size() - 1);
            break;
        }
    }
    return key;
}

QString TableTextColumn::clause(ClauseKind kind) const
{
    for (const ColumnClause &clause : clauses) {
        if (clause.kind == kind)
            return clause.text;
    }
    return {};
}

void TableTextColumn::setClause(ClauseKind kind, const QString &text)
{
    bool isSet = text.isEmpty();
    for (qsizetype i = 0; i < clauses.size();) {
        if (clauses[i].kind != kind) {
            ++i;
        } else if (!isSet) {
            clauses[i++].text = text;
            isSet = true;
        } else {
            const QString comment = clauses[i].gap.trimmed().isEmpty() ? QString() : clauses[i].gap;
            clauses.removeAt(i);
            (i < clauses.size() ? clauses[i].gap : after).prepend(comment);
        }
    }
    if (isSet)
        return;
    const auto next = std::ranges::find_if(clauses, [kind](const ColumnClause &clause) {
        return clause.kind != ClauseKind::Other && clause.kind > kind;
    });
    clauses.insert(next, {kind, u" "_s, text});
}

QString TableTextColumn::text() const
{
    QString text;
    for (const ColumnClause &clause : clauses)
        text += clause.gap % clause.text;
    return text;
}

bool TableTextColumn::isNotNull() const
{
    return std::ranges::any_of(clauses, [this](const ColumnClause &clause) {
        return clause.kind == ClauseKind::Nullability
            && Tokens(dialect, clause.text).size() > 1; // "NULL" allows what is allowed anyway
    });
}

QString TableTextColumn::defaultValue() const
{
    const QString text = clause(ClauseKind::Default);
    const Tokens tokens(dialect, text);
    for (qsizetype i = 0; i < tokens.size(); ++i) {
        if (tokens.word(i) != u"DEFAULT")
            continue;
        const QString value = text.mid(tokens.at(i).end).trimmed();
        return value.compare(u"NULL", Qt::CaseInsensitive) == 0 ? QString() : value;
    }
    return {};
}

QString TableTextColumn::generatedAs() const
{
    const QString text = clause(ClauseKind::Generated);
    const Tokens tokens(dialect, text);
    for (qsizetype i = 0; i < tokens.size(); ++i) {
        if (!tokens.isMark(i, u"("))
            continue;
        qsizetype end = i;
        tokens.names(i, &end);
        return text.mid(tokens.at(i).end, tokens.at(end).start - tokens.at(i).end);
    }
    return text;
}

static std::optional<ForeignKey> referenceIn(const Dialect &dialect, const QString &text)
{
    const Tokens tokens(dialect, text);
    for (qsizetype i = 0; i < tokens.size(); ++i) {
        if (tokens.word(i) == u"REFERENCES")
            return referenceAt(tokens, i);
    }
    return std::nullopt;
}

std::optional<ForeignKey> TableTextColumn::reference() const
{
    std::optional<ForeignKey> key = referenceIn(dialect, clause(ClauseKind::References));
    if (key)
        key->columns = {name};
    return key;
}

std::optional<ForeignKey> TableTextConstraint::reference() const
{
    if (kind != ForeignKey)
        return std::nullopt;
    std::optional<::ForeignKey> key = referenceIn(dialect, text);
    if (key) {
        key->name = name;
        key->columns = columns;
    }
    return key;
}

namespace {

// Cuts one line of a column into its clauses.
class ColumnCutter
{
public:
    ColumnCutter(const Dialect &dialect, const Tokens &tokens, const QString &text, qsizetype first,
                 qsizetype last)
        : m_dialect(dialect)
        , m_tokens(tokens)
        , m_text(text)
    {
        m_column.dialect = dialect;
        m_column.name = tokens.name(first);
        m_column.clauses.append({ClauseKind::Name, {}, tokens.text(first).toString()});
        m_end = tokens.at(first).end;
        for (qsizetype i = first + 1; i <= last; ++i)
            take(i);
        close(last + 1);
    }

    TableTextColumn take() { return std::move(m_column); }

private:
    // What begins with this word, if anything does.
    std::optional<ClauseKind> kindAt(qsizetype place) const
    {
        const QString word = m_tokens.word(place);
        const QString next = m_tokens.word(place + 1);
        const QString before = m_tokens.word(place - 1);
        const bool isMySql = isMySqlType(m_dialect);
        const auto is = [&](std::initializer_list<QStringView> words) {
            return std::find(words.begin(), words.end(), word) != words.end();
        };
        if (m_tokens.text(place).startsWith(u"/*"))
            return ClauseKind::Other; // for some versions of the server only
        if (word.isEmpty() || before == u"SET") // ON DELETE SET NULL
            return std::nullopt;
        if (word == u"NOT")
            return next == u"NULL" ? std::optional(ClauseKind::Nullability) : std::nullopt;
        if (word == u"NULL")
            return before == u"NOT" ? std::nullopt : std::optional(ClauseKind::Nullability);
        if (word == u"DEFAULT")
            return ClauseKind::Default;
        if (word == u"PRIMARY")
            return ClauseKind::PrimaryKey;
        if (word == u"UNIQUE")
            return ClauseKind::Unique;
        if (word == u"CHECK")
            return ClauseKind::Check;
        if (word == u"REFERENCES")
            return ClauseKind::References;
        if (word == u"COLLATE")
            return ClauseKind::Collation;
        if (word == u"GENERATED" || (word == u"AS" && m_kind != ClauseKind::Generated))
            return ClauseKind::Generated;
        if (!isMySql)
            return std::nullopt;
        if ((word == u"CHARACTER" && next == u"SET") || word == u"CHARSET")
            return ClauseKind::CharacterSet;
        if (word == u"COMMENT")
            return ClauseKind::Comment;
        if (word == u"AUTO_INCREMENT")
            return ClauseKind::AutoIncrement;
        if (word == u"ON" && next == u"UPDATE" && m_kind != ClauseKind::References)
            return ClauseKind::OnUpdate;
        if (is({u"INVISIBLE", u"VISIBLE", u"COMPRESSED", u"STORAGE", u"COLUMN_FORMAT", u"SRID",
                u"REF_SYSTEM_ID", u"WITH", u"WITHOUT", u"ENGINE_ATTRIBUTE",
                u"SECONDARY_ENGINE_ATTRIBUTE"}))
            return ClauseKind::Other;
        return std::nullopt;
    }

    void take(qsizetype place)
    {
        if (m_tokens.text(place) == u"*/") {
            m_isInComment = false;
            return;
        }
        if (m_isInComment || m_tokens.at(place).depth > 1 || place <= m_skip)
            return;
        const bool isConstraint = m_tokens.word(place) == u"CONSTRAINT";
        const std::optional<ClauseKind> kind = isConstraint ? ClauseKind::Other : kindAt(place);
        if (kind && m_isNamed) { // CONSTRAINT x and what it names are one
            m_kind = *kind;
            m_isNamed = false;
        } else if (kind || m_start < 0) {
            close(place);
            m_start = place;
            m_kind = kind.value_or(ClauseKind::Type);
            m_isNamed = isConstraint;
        }
        m_isInComment = m_tokens.text(place).startsWith(u"/*");
        // The name, and the value of a default, are no keywords whatever they look like.
        if (isConstraint || (kind == ClauseKind::Default && !m_tokens.isMark(place + 1, u"(")))
            m_skip = place + 1;
    }

    void close(qsizetype next)
    {
        if (m_start < 0)
            return;
        m_column.clauses.append({m_kind, m_text.mid(m_end, m_tokens.at(m_start).start - m_end),
                                 m_tokens.between(m_start, next - 1)});
        m_end = m_tokens.at(next - 1).end;
        m_start = -1;
    }

    const Dialect m_dialect;
    const Tokens &m_tokens;
    const QString &m_text;
    TableTextColumn m_column;
    ClauseKind m_kind = ClauseKind::Type;
    qsizetype m_start = -1; // of the clause at hand
    qsizetype m_end = 0; // of the text so far
    qsizetype m_skip = -1;
    bool m_isNamed = false;
    bool m_isInComment = false;
};

} // namespace

static bool isConstraintWord(const Dialect &dialect, const Tokens &tokens, qsizetype place)
{
    // MySQL writes every name in quotes. In SQLite a column may be called "key".
    const QString word = tokens.word(place);
    return isMySqlType(dialect)
        ? !word.isEmpty()
        : QStringList{u"CONSTRAINT"_s, u"PRIMARY"_s, u"UNIQUE"_s, u"FOREIGN"_s, u"CHECK"_s}
              .contains(word);
}

static TableTextConstraint constraintAt(const Dialect &dialect, const Tokens &tokens,
                                        qsizetype first, qsizetype last, bool *isOne)
{
    TableTextConstraint constraint;
    constraint.dialect = dialect;
    constraint.text = tokens.between(first, last);
    if (tokens.word(first) == u"CONSTRAINT") {
        constraint.name = tokens.name(first + 1);
        first += 2;
    }
    const QString word = tokens.word(first);
    constraint.kind = word == u"PRIMARY" ? TableTextConstraint::PrimaryKey
        : word == u"UNIQUE"              ? TableTextConstraint::Unique
        : word == u"FOREIGN"             ? TableTextConstraint::ForeignKey
                                         : TableTextConstraint::Other;
    qsizetype open = first;
    while (open < last && !tokens.isMark(open, u"("))
        ++open;
    // UNIQUE KEY `name` (...)
    if (constraint.name.isEmpty() && open - 1 > first && tokens.word(open - 1).isEmpty())
        constraint.name = tokens.name(open - 1);
    if (constraint.kind != TableTextConstraint::Other && tokens.isMark(open, u"("))
        constraint.columns = tokens.names(open);
    // SQLite needs no comma between two of them.
    for (qsizetype i = open + 1; i <= last; ++i)
        *isOne = *isOne
            && (tokens.at(i).depth > 1 || !isConstraintWord(dialect, tokens, i)
                || isMySqlType(dialect));
    return constraint;
}

TableText::TableText(const Dialect &dialect, const QString &text)
    : m_dialect(dialect)
{
    const Tokens tokens(dialect, text);
    qsizetype open = 0;
    while (open < tokens.size() && !tokens.isMark(open, u"("))
        ++open;
    qsizetype close = open + 1;
    while (close < tokens.size() && tokens.at(close).depth > 0)
        ++close;
    if (tokens.word(0) != u"CREATE" || tokens.word(1) == u"VIRTUAL" || close >= tokens.size())
        return;
    beginning = text.left(tokens.at(open).start);
    options = text.mid(tokens.at(close).end);

    m_isUnderstood = true;
    for (qsizetype first = open + 1; first < close;) {
        qsizetype end = first;
        while (end < close && !(tokens.at(end).depth == 1 && tokens.isMark(end, u",")))
            ++end;
        const qsizetype begin = tokens.at(first - 1).end;
        const QString before = text.mid(begin, tokens.at(first).start - begin);
        if (end == first) {
            m_isUnderstood = false;
            return;
        }
        const qsizetype lineEnd = tokens.at(end - 1).end;
        const QString after = text.mid(lineEnd, tokens.at(end).start - lineEnd);
        if (isConstraintWord(dialect, tokens, first)) {
            constraints.append(constraintAt(dialect, tokens, first, end - 1, &m_isUnderstood));
            constraints.last().before = before;
            constraints.last().after = after;
        } else {
            m_isUnderstood = m_isUnderstood && constraints.isEmpty() && tokens.isName(first);
            columns.append(ColumnCutter(dialect, tokens, text, first, end - 1).take());
            columns.last().before = before;
            columns.last().after = after;
        }
        first = end + 1;
    }
}

QString TableText::text() const
{
    QStringList lines;
    for (const TableTextColumn &column : columns)
        lines << column.before % column.text() % column.after;
    for (const TableTextConstraint &constraint : constraints)
        lines << constraint.before % constraint.text % constraint.after;
    return beginning % u'(' % lines.join(u',') % u')' % options;
}

TableTextColumn *TableText::column(const QString &name)
{
    return const_cast<TableTextColumn *>(std::as_const(*this).column(name));
}

const TableTextColumn *TableText::column(const QString &name) const
{
    const auto found = std::ranges::find_if(columns, [&name](const TableTextColumn &column) {
        return column.name.compare(name, Qt::CaseInsensitive) == 0;
    });
    return found == columns.end() ? nullptr : &*found;
}

// Blanks in front of a new line, like those of its neighbour but without its comments.
static QString blanksOf(const QString &gap)
{
    return gap.trimmed().isEmpty() ? gap : u"\n  "_s;
}

// The last line's break stands before the closing parenthesis, whichever line is the last.
static QString takeEnd(QString &after)
{
    return after.trimmed().isEmpty() ? std::exchange(after, QString()) : u"\n"_s;
}

void TableText::addColumn(const QString &name, const QString &definition)
{
    TableTextColumn column;
    column.dialect = m_dialect;
    column.name = name;
    column.before = blanksOf(columns.last().before);
    column.clauses.append({ClauseKind::Name, {}, definition});
    if (constraints.isEmpty())
        column.after = takeEnd(columns.last().after);
    columns.append(column);
}

void TableText::addConstraint(const QString &definition)
{
    QString &end = constraints.isEmpty() ? columns.last().after : constraints.last().after;
    TableTextConstraint constraint;
    constraint.dialect = m_dialect;
    constraint.before = blanksOf(columns.last().before);
    constraint.text = definition;
    constraint.after = takeEnd(end);
    constraints.append(constraint);
}

void TableText::removeConstraint(qsizetype place)
{
    const QString after = constraints[place].after;
    constraints.removeAt(place);
    if (place == constraints.size())
        (constraints.isEmpty() ? columns.last().after : constraints.last().after) += after;
}

QString TableText::comment() const
{
    const Tokens tokens(m_dialect, options);
    for (qsizetype i = 0; i < tokens.size(); ++i) {
        if (tokens.word(i) == u"COMMENT" && tokens.isMark(i + 1, u"="))
            return textOfLiteral(m_dialect, tokens.text(i + 2));
    }
    return {};
}
