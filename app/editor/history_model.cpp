#include "editor/history_model.h"

QString relativeTimeText(const QString &executedAt, const QDateTime &now)
{
    const QDateTime time = QDateTime::fromString(executedAt, Qt::ISODateWithMs);
    if (!time.isValid())
        return executedAt;
    const qint64 minutes = time.secsTo(now) / 60;
    if (minutes < 1)
        return QStringLiteral("Just now");
    if (minutes < 60)
        return QStringLiteral("%1 min ago").arg(minutes);
    if (minutes < 24 * 60)
        return QStringLiteral("%1h ago").arg(minutes / 60);
    if (minutes < 7 * 24 * 60)
        return QStringLiteral("%1d ago").arg(minutes / (24 * 60));
    return time.toString(QStringLiteral("d/M/yyyy"));
}

// "12ms · 3 rows · 5 min ago"
static QString summaryOf(const HistoryEntry &entry)
{
    return QStringLiteral("%1ms · %2 · %3")
        .arg(QString::number(entry.milliseconds),
             entry.succeeded ? QStringLiteral("%1 rows").arg(entry.rowCount)
                             : QStringLiteral("Error"),
             relativeTimeText(entry.executedAt, QDateTime::currentDateTime()));
}

HistoryModel::HistoryModel(QObject *parent)
    : QAbstractListModel(parent)
{ }

void HistoryModel::setHistory(QueryHistoryNotifier *history)
{
    if (m_history == history)
        return;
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
    Q_EMIT searchChanged();
    filter();
}

void HistoryModel::filter()
{
    beginResetModel();
    m_rows = m_history ? m_history->entries() : QList<HistoryEntry>();
    m_rows.removeIf([this](const HistoryEntry &entry) {
        return !entry.query.contains(m_search, Qt::CaseInsensitive);
    });
    endResetModel();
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
    case Id:
        return entry.id;
    case Query:
        return entry.query;
    case Succeeded:
        return entry.succeeded;
    case ErrorMessage:
        return entry.errorMessage;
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
    return {{Id, "entryId"},          {Query, "query"},
            {Succeeded, "succeeded"}, {ErrorMessage, "errorMessage"},
            {Summary, "summary"},     {Bookmarked, "bookmarked"}};
}
