/*
 * Keeps the start positions of a query's matches in a SqlDocument, and steps through them or
 * replaces them. An edit sets m_isOld and nothing more; the search runs again when the document
 * settles, or sooner when stepping or replacing needs correct positions. searchWholeText()
 * rebuilds m_matches and puts m_current at the first match, or at -1 when there is none.
 */
#include "ui/sql_search.h"

#include <algorithm>

// More marks than a screen can show only cost time.
static constexpr int mostMarks = 1000;

SqlSearch::SqlSearch(QObject *parent)
    : QObject(parent)
{ }

void SqlSearch::setDocument(SqlDocument *document)
{
    if (m_document == document)
        return;
    if (m_document)
        disconnect(m_document, nullptr, this, nullptr);
    m_document = document;
    if (document) {
        connect(document, &SqlDocument::edited, this, [this] { m_isOld = true; });
        connect(document, &SqlDocument::settled, this, &SqlSearch::searchAgainIfOld);
    }
    Q_EMIT documentChanged();
    searchWholeText();
}

void SqlSearch::setQuery(const QString &query)
{
    if (m_query == query)
        return;
    m_query = query;
    searchWholeText();
}

// Matches do not overlap, as the search goes on behind the last one: "aa" in "aaaa" is found at 0
// and 2. replaceAll() relies on this and on the rising order.
QList<int> SqlSearch::search(QStringView text, QStringView query)
{
    QList<int> found;
    if (query.isEmpty())
        return found;
    // In the text itself: a lower-cased copy may be longer, and every later position be wrong.
    for (qsizetype at = 0; (at = text.indexOf(query, at, Qt::CaseInsensitive)) >= 0;
         at += query.size())
        found.append(int(at));
    return found;
}

void SqlSearch::searchWholeText()
{
    m_matches
        = m_document && !m_query.isEmpty() ? search(m_document->text(), m_query) : QList<int>();
    m_current = m_matches.isEmpty() ? -1 : 0;
    m_isOld = false;
    Q_EMIT matchesChanged();
}

void SqlSearch::searchAgainIfOld()
{
    if (m_isOld && !m_query.isEmpty())
        searchWholeText();
}

void SqlSearch::step(int by)
{
    searchAgainIfOld();
    if (m_matches.isEmpty())
        return;
    // Adding count() keeps a step back from going below zero: with 3 matches, from 0 it gives (0 -
    // 1 + 3) % 3 = 2.
    m_current = (m_current + by + count()) % count();
    Q_EMIT matchesChanged();
}

void SqlSearch::nextMatch()
{
    step(1);
}

void SqlSearch::previousMatch()
{
    step(-1);
}

int SqlSearch::currentPosition() const
{
    return m_current < 0 ? -1 : m_matches.at(m_current);
}

void SqlSearch::replaceCurrent(const QString &replacement)
{
    searchAgainIfOld();
    if (m_current < 0)
        return;
    // Kept because searchWholeText() goes back to the first match. With the second of 3 replaced,
    // index 1 is then the former third, unless the replacement matches too.
    const int place = m_current;
    m_document->replaceRange(m_matches.at(place), int(m_query.size()), replacement);
    searchWholeText();
    if (place > 0 && !m_matches.isEmpty()) {
        m_current = std::min(place, count() - 1);
        Q_EMIT matchesChanged();
    }
}

void SqlSearch::replaceAll(const QString &replacement)
{
    searchAgainIfOld();
    if (m_matches.isEmpty())
        return;
    const QString text = m_document->text();
    QString replaced;
    qsizetype copied = 0;
    for (const int match : std::as_const(m_matches)) {
        replaced += QStringView(text).sliced(copied, match - copied);
        replaced += replacement;
        copied = match + m_query.size();
    }
    replaced += QStringView(text).sliced(copied);
    m_document->replaceText(replaced);
    searchWholeText();
}

QVariantList SqlSearch::matchesInLines(int first, int last) const
{
    QVariantList found;
    if (!m_document || m_query.isEmpty())
        return found;
    // Searched afresh, since m_matches may be out of date until the text settles. The positions
    // found count from the first of these lines, so its start is added.
    const QString text = m_document->textOfLines(first, last);
    const int start = m_document->lineStart(first);
    for (const int match : search(text, m_query)) {
        if (found.size() == mostMarks)
            break;
        found.append(start + match);
    }
    return found;
}
