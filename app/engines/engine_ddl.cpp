/*
 * Builds the text of DDL scripts and the order in which their objects can be made. The helpers
 * close single statements and give objects their titles; DdlText joins its statements into one
 * script, with what is missing on top. orderByNeed() works on plain indexes, not on objects: the
 * caller numbers its objects and lists for each the numbers it needs.
 */
#include "engines/engine_ddl.h"

#include "sql/lexer.h"
#include "sql/names.h"

using namespace Qt::StringLiterals;

QString titleOf(const SchemaObject &object)
{
    // A routine's own type goes before the kind. Anything without one that is neither view nor
    // sequence is called a table.
    QString kind = object.routineType.toLower();
    if (kind.isEmpty()) {
        kind = object.kind == ObjectKind::View    ? u"view"_s
            : object.kind == ObjectKind::Sequence ? u"sequence"_s
                                                  : u"table"_s;
    }
    kind[0] = kind[0].toUpper();
    const QString place = object.schema.isEmpty() ? QString() : object.schema + QLatin1Char('.');
    return kind + QLatin1Char(' ') + place + object.name;
}

QString closed(QString statement)
{
    // "DROP TABLE a; " loses its last space and gets no second ";". An empty text becomes ";"
    // alone.
    while (!statement.isEmpty() && statement.back().isSpace())
        statement.chop(1);
    return statement.endsWith(QLatin1Char(';')) ? statement : statement + QLatin1Char(';');
}

QString closedBehindComment(const Dialect &dialect, const QString &statement)
{
    // The lexer reads the statement's own characters without a copy, and the token's start and
    // length are used on the same string below.
    SqlLexer<char16_t> lexer(dialect, {QStringView(statement).utf16(), size_t(statement.size())});
    SqlToken token;
    SqlToken last;
    while (lexer.next(token)) {
        if (token.kind != TokenKind::Space)
            last = token;
    }
    if (last.kind != TokenKind::Comment)
        return closed(statement);
    const QStringView comment = QStringView(statement).mid(last.start, last.length);
    const bool isOpen
        = comment.startsWith("/*"_L1) && (comment.size() < 4 || !comment.endsWith("*/"_L1));
    return statement + QLatin1String(isOpen ? "*/\n;" : "\n;");
}

void throwNotFound(const SchemaObject &object)
{
    throw EngineError(EngineError::Server,
                      titleOf(object) + u" is not there, or its text is hidden from this user."_s);
}

QString DdlText::missingText() const
{
    QString text;
    if (!missing.isEmpty())
        text += u"-- This script does not bring back:\n"_s;
    for (const QString &line : missing)
        text += commentLine(u"  "_s + line) + QLatin1Char('\n');
    return text;
}

QString DdlText::text() const
{
    QString text = missingText();
    // Kept across both halves: an object that ends the first and begins the second gets its title
    // once.
    SchemaObject last;
    for (const QList<DdlStatement> &half : {create, afterRows}) {
        for (const DdlStatement &statement : half) {
            if (statement.object != last && !text.isEmpty())
                text += QLatin1Char('\n');
            if (statement.object != last && !statement.object.name.isEmpty())
                text += commentLine(titleOf(statement.object)) + QLatin1Char('\n');
            text += statement.sql + QLatin1Char('\n');
            last = statement.object;
        }
    }
    return text;
}

QString DdlText::takeText()
{
    // The text must be built before the lists are emptied. `missing` stays, so missingText() still
    // answers afterwards.
    const QString all = text();
    create.clear();
    afterRows.clear();
    return all;
}

// A depth-first walk that places a node once all its needs are dealt with. It keeps a reference to
// `needs`, which must outlive it, and each number in there must be a valid index into that list.
class NeedOrder
{
public:
    NeedOrder(const QList<QList<qsizetype>> &needs, QSet<qsizetype> *circular)
        : m_needs(needs)
        , m_circular(circular)
        , m_states(needs.size(), State::New)
    {
        m_order.reserve(needs.size());
        for (qsizetype node = 0; node < needs.size(); ++node)
            visit(node);
    }

    QList<qsizetype> take() { return std::move(m_order); }

private:
    // Open nodes are on the current path; meeting one again means a circle.
    enum class State { New, Open, Placed };

    // Without recursion: a chain may be as long as the database has views.
    void visit(qsizetype first)
    {
        if (m_states[first] != State::New)
            return;
        // Each entry is a node and the index of its next need. If 0 needs 1 and 1 needs 2, the
        // path grows to 0, 1, 2 and is taken down from its end, which gives 2, 1, 0.
        std::vector<std::pair<qsizetype, qsizetype>> path{{first, 0}};
        m_states[first] = State::Open;
        while (!path.empty()) {
            const qsizetype node = path.back().first;
            if (path.back().second == m_needs[node].size()) {
                m_states[node] = State::Placed;
                m_order.append(node);
                path.pop_back();
                continue;
            }
            // The index moves on before the path grows, so the node resumes with its next need
            // when it is on top again.
            const qsizetype need = m_needs[node][path.back().second++];
            if (m_states[need] == State::New) {
                m_states[need] = State::Open;
                path.emplace_back(need, 0);
            } else if (m_states[need] == State::Open && need != node && m_circular) {
                // If 0 and 1 need each other, the walk from 0 finds 0 still open at 1: 1 is noted
                // and placed first. A node that needs itself is not noted.
                m_circular->insert(node);
            }
        }
    }

    const QList<QList<qsizetype>> &m_needs;
    QSet<qsizetype> *m_circular;
    QList<State> m_states;
    QList<qsizetype> m_order;
};

QList<qsizetype> orderByNeed(const QList<QList<qsizetype>> &needs, QSet<qsizetype> *circular)
{
    return NeedOrder(needs, circular).take();
}
