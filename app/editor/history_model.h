#pragma once

#include "store/history/query_history_notifier.h"

#include <QAbstractListModel>
#include <QDateTime>

// "5 min ago" for a stored time; a text that is no time stays as it is.
QString relativeTimeText(const QString &executedAt, const QDateTime &now);

// The entries of the query history whose text holds the search. Those with long texts join the
// others when they are found: fifty scripts of megabytes take a second to search.
class HistoryModel : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QueryHistoryNotifier *history READ history WRITE setHistory NOTIFY historyChanged)
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY searchChanged)

public:
    enum Role { Beginning = Qt::UserRole, Succeeded, ErrorMessage, Summary, Bookmarked };

    explicit HistoryModel(QObject *parent = nullptr);

    QueryHistoryNotifier *history() const { return m_history; }
    void setHistory(QueryHistoryNotifier *history);
    QString search() const { return m_search; }
    void setSearch(const QString &search);

    Q_INVOKABLE QString query(int row) const { return m_rows.value(row).query; }
    Q_INVOKABLE void copyQuery(int row) const;
    Q_INVOKABLE void toggleBookmark(int row);
    Q_INVOKABLE void deleteEntry(int row);

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

Q_SIGNALS:
    void historyChanged();
    void searchChanged();

private:
    void filter();
    QCoro::Task<void> searchBeside(QList<HistoryEntry> entries);
    void takeRow(qsizetype row);

    QueryHistoryNotifier *m_history = nullptr;
    QString m_search;
    QList<HistoryEntry> m_rows;
    QHash<qint64, bool> m_longHits; // whether a long text holds the search, by its entry's id
    bool m_isSearching = false;
};
