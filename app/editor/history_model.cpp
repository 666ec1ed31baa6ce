/*
 * Turns the query history into list rows, narrowed to the entries whose text holds the search. A
 * change of the history or the search leads to filter(), which tests short texts at once and hands
 * long ones to searchBeside(). That looks through them on a worker, keeps the answers in
 * m_longHits and calls filter() again. filter() changes m_rows in single steps that a view can
 * follow, and data() works out the shown texts from them on request.
 */
#include "editor/history_model.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "ui/counted.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QSet>

using namespace Qt::StringLiterals;

// A key press has time for fifty texts of this length.
static constexpr qsizetype mostSearchedAtOnce = 100'000;

QString relativeTimeText(const QString &executedAt, const QDateTime &now)
{
    const QDateTime time = QDateTime::fromString(executedAt, Qt::ISODateWithMs);
    if (!time.isValid())
        return executedAt;
    // Whole numbers drop the rest, here and below: 119 seconds give 1 min, 150 minutes 2h and 47
    // hours 1d. A time ahead of now gives less than 1 and so reads as just now.
    const qint64 minutes = time.secsTo(now) / 60;
    if (minutes < 1)
        return u"Just now"_s;
    if (minutes < 60)
        return u"%1 min ago"_s.arg(minutes);
    if (minutes < 24 * 60)
        return u"%1h ago"_s.arg(minutes / 60);
    if (minutes < 7 * 24 * 60)
        return u"%1d ago"_s.arg(minutes / (24 * 60));
    return time.toString(u"d/M/yyyy"_s);
}

// "12ms · 3 rows · 5 min ago"
static QString summaryOf(const HistoryEntry &entry)
{
    return u"%1ms · %2 · %3"_s.arg(
        QString::number(entry.milliseconds),
        entry.succeeded ? counted(entry.rowCount, u"row"_s) : u"Error"_s,
        relativeTimeText(entry.executedAt, QDateTime::currentDateTime()));
}

// A label lays out all that it is given, and a script may have megabytes. This is more than a row
// shows, so that the label still marks where it cuts.
static QString beginningOf(const QString &query)
{
    // The cut to 600 characters comes before the copy and the split into lines, so the work stays
    // small for a long script. At most five lines are left.
    return QStringView(query).trimmed().left(600).toString().section(u'\n', 0, 4);
}

HistoryModel::HistoryModel(QObject *parent)
    : QAbstractListModel(parent)
{ }

void HistoryModel::setHistory(QueryHistoryNotifier *history)
{
    if (m_history == history)
        return;
    // Without this, changes of the former history would still run filter().
    if (m_history)
        disconnect(m_history, nullptr, this, nullptr);
    m_history = history;
    if (history)
        connect(history, &QueryHistoryNotifier::changed, this, &HistoryModel::filter);
    Q_EMIT historyChanged();
    filter();
}

void HistoryModel::setSearch(const QString &search)
{
    if (m_search == search)
        return;
    m_search = search;
    // The answers belong to the former search. They have to go before filter() reads them.
    m_longHits.clear();
    filter();
    Q_EMIT searchChanged();
}

static bool holds(const HistoryEntry &entry, const QString &search)
{
    return entry.query.contains(search, Qt::CaseInsensitive);
}

QCoro::Task<void> HistoryModel::searchBeside(QList<HistoryEntry> entries)
{
    // Set before the first wait, so that a filter() in the meantime starts no second search.
    m_isSearching = true;
    const QString search = m_search;
    // The worker gets copies of the entries and the search, and touches no member.
    const auto look = [entries, search] {
        QHash<qint64, bool> hits;
        for (const HistoryEntry &entry : entries)
            hits.insert(entry.id, holds(entry, search));
        return hits;
    };
    const QHash<qint64, bool> hits = co_await whileAlive(this, onWorker(look));
    m_isSearching = false;
    // Answers to a search that has been replaced would be wrong for the new one and are dropped.
    if (search == m_search)
        m_longHits.insert(hits);
    filter(); // there may be another search by now
}

// Rows that stay keep their place in the view, and with it the focus.
void HistoryModel::filter()
{
    QList<HistoryEntry> wanted = m_history ? m_history->entries() : QList<HistoryEntry>();
    QList<HistoryEntry> unread;
    wanted.removeIf([this, &unread](const HistoryEntry &entry) {
        if (m_search.isEmpty() || entry.query.size() <= mostSearchedAtOnce)
            return !holds(entry, m_search);
        const auto hit = m_longHits.constFind(entry.id);
        // A long text without an answer yet stays out of the rows until searchBeside() has one.
        if (hit == m_longHits.cend())
            unread.append(entry);
        return hit == m_longHits.cend() || !*hit;
    });
    // One search runs at a time. Its end calls filter(), which finds what is still unread and
    // starts the next.
    if (!unread.isEmpty() && !m_isSearching)
        startFlow("Searching the history failed", searchBeside(unread));
    QSet<qint64> ids;
    for (const HistoryEntry &entry : std::as_const(wanted))
        ids.insert(entry.id);
    // From the end, so that a removal does not shift the rows still to be looked at.
    for (qsizetype row = m_rows.size() - 1; row >= 0; --row) {
        if (!ids.contains(m_rows.at(row).id))
            takeRow(row);
    }
    // Rows A B C with A C left and D new in front become D A C by one insertion. If A B is to
    // become B A, B goes in first, which gives B A B, and the loop below takes the last.
    for (qsizetype row = 0; row < wanted.size(); ++row) {
        if (row < m_rows.size() && m_rows.at(row).id == wanted.at(row).id)
            continue;
        beginInsertRows({}, int(row), int(row));
        m_rows.insert(row, wanted.at(row));
        endInsertRows();
    }
    while (m_rows.size() > wanted.size()) // their order has changed
        takeRow(m_rows.size() - 1);
    // The ids agree by now, but other fields such as the bookmark may be new.
    m_rows = wanted;
    if (!m_rows.isEmpty())
        Q_EMIT dataChanged(index(0), index(int(m_rows.size()) - 1));
}

void HistoryModel::takeRow(qsizetype row)
{
    beginRemoveRows({}, int(row), int(row));
    m_rows.removeAt(row);
    endRemoveRows();
}

void HistoryModel::copyQuery(int row) const
{
    QGuiApplication::clipboard()->setText(query(row));
}

void HistoryModel::toggleBookmark(int row)
{
    const HistoryEntry entry = m_rows.value(row);
    // m_rows is left alone here: the row follows when the history emits changed and filter() runs.
    m_history->setBookmarked(entry.id, !entry.bookmarked);
}

void HistoryModel::deleteEntry(int row)
{
    m_history->deleteEntry(m_rows.value(row).id);
}

int HistoryModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : int(m_rows.size());
}

QVariant HistoryModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const HistoryEntry &entry = m_rows.at(index.row());
    switch (role) {
    case Beginning:
        return beginningOf(entry.query);
    case Succeeded:
        return entry.succeeded;
    case ErrorMessage:
        return beginningOf(entry.errorMessage); // servers quote the value that they refuse
    case Summary:
        return summaryOf(entry);
    case Bookmarked:
        return entry.bookmarked;
    default:
        return {};
    }
}

QHash<int, QByteArray> HistoryModel::roleNames() const
{
    return {{Beginning, "beginning"},
            {Succeeded, "succeeded"},
            {ErrorMessage, "errorMessage"},
            {Summary, "summary"},
            {Bookmarked, "bookmarked"}};
}
