/*
 * Keeps the log and the figures of a run behind one mutex, so that one thread can write while
 * another reads. Writers mark the lines they touch in m_changed, and takeChanges() hands those
 * over and clears the marks. Lines are not removed, so an index stays good for the whole run.
 * append() and change() expect the lock to be held already, as the mutex cannot be locked twice.
 */
#include "import_export/transfer_notes.h"

#include <QTime>

using namespace Qt::StringLiterals;

void TransferNotes::append(const QString &text)
{
    const QString time = QTime::currentTime().toString(u"[HH:mm:ss] "_s);
    m_changed.insert(int(m_lines.size()));
    m_lines.append(time + text);
}

void TransferNotes::change(int line, const QString &text)
{
    // Keeps the time of the first writing: in "[12:34:56] " the bracket is at 9, so the first 11
    // characters stay.
    const qsizetype time = m_lines[line].indexOf(QLatin1Char(']')) + 2;
    m_lines[line] = m_lines[line].first(time) + text;
    m_changed.insert(line);
}

void TransferNotes::log(const QString &text)
{
    const std::lock_guard lock(m_mutex);
    if (m_lines.size() < mostLines)
        append(text);
}

void TransferNotes::logEnd(const QString &text)
{
    const std::lock_guard lock(m_mutex);
    append(text);
}

void TransferNotes::logUnder(const QString &key, const QString &text)
{
    const std::lock_guard lock(m_mutex);
    // A known key can still change its line when the log is full. A new one is then not stored, so
    // m_places holds no index without a line.
    if (const auto place = m_places.constFind(key); place != m_places.cend()) {
        change(*place, text);
    } else if (m_lines.size() < mostLines) {
        m_places.insert(key, int(m_lines.size()));
        append(text);
    }
}

void TransferNotes::logError(qint64 line, const QString &reason)
{
    const std::lock_guard lock(m_mutex);
    // Any other line in between ends the series, and the same error then starts a new line.
    const bool isAgain = m_lastErrorLine == m_lines.size() - 1 && reason == m_lastError;
    if (isAgain) {
        ++m_lastErrorCount;
        // Built from the first text, so that the counts do not pile up behind each other.
        change(m_lastErrorLine,
               u"%1 (%2 times)"_s.arg(m_lastErrorText, QString::number(m_lastErrorCount)));
    } else if (m_lines.size() < mostLines) {
        m_lastError = reason;
        m_lastErrorText = u"[Warning] SQL Error: line %1: %2"_s.arg(line).arg(reason);
        m_lastErrorLine = int(m_lines.size());
        m_lastErrorCount = 1;
        append(m_lastErrorText);
    }
}

void TransferNotes::setTotal(qint64 total)
{
    const std::lock_guard lock(m_mutex);
    m_figures.total = total;
}

void TransferNotes::setDone(qint64 done)
{
    const std::lock_guard lock(m_mutex);
    m_figures.done = done;
}

void TransferNotes::setChecked(qint64 bytes)
{
    const std::lock_guard lock(m_mutex);
    m_figures.checked = bytes;
}

void TransferNotes::addRows(qint64 count)
{
    const std::lock_guard lock(m_mutex);
    m_figures.rows += count;
}

void TransferNotes::setBytes(qint64 bytes)
{
    const std::lock_guard lock(m_mutex);
    m_figures.bytes = bytes;
}

void TransferNotes::beginStatement(const QString &beginning)
{
    const std::lock_guard lock(m_mutex);
    m_figures.statement = beginning;
    m_statementClock.start();
}

TransferFigures TransferNotes::figures() const
{
    const std::lock_guard lock(m_mutex);
    TransferFigures figures = m_figures;
    if (!figures.statement.isEmpty())
        figures.statementTime = m_statementClock.elapsed();
    return figures;
}

QList<std::pair<int, QString>> TransferNotes::takeChanges()
{
    const std::lock_guard lock(m_mutex);
    QList<std::pair<int, QString>> changes;
    for (const int line : std::as_const(m_changed))
        changes.append({line, m_lines[line]});
    m_changed.clear();
    // The set has no order, and TransferJob::look() needs the highest index last.
    std::sort(changes.begin(), changes.end());
    return changes;
}
