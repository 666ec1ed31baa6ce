#pragma once

#include "store/query_history_notifier.h"

#include <QAbstractListModel>
#include <QDateTime>

// "5 min ago" for a stored time; a text that is no time stays as it is.
QString relativeTimeText(const QString &executedAt, const QDateTime &now);

// The entries of the query history whose text holds the search.
class HistoryModel : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QueryHistoryNotifier *history READ history WRITE setHistory NOTIFY historyChanged)
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY searchChanged)

public:
    enum Role { Id = Qt::UserRole, Query, Succeeded, ErrorMessage, Summary, Bookmarked };

    explicit HistoryModel(QObject *parent = nullptr);

    QueryHistoryNotifier *history() const { return m_history; }
    void setHistory(QueryHistoryNotifier *history);
    QString search() const { return m_search; }
    void setSearch(const QString &search);

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

Q_SIGNALS:
    void historyChanged();
    void searchChanged();

private:
    void filter();

    QueryHistoryNotifier *m_history = nullptr;
    QString m_search;
    QList<HistoryEntry> m_rows;
};
