#pragma once

#include "grid/result_source.h"
#include "grid/row_sender.h"
#include "grid/selected_changes.h"

// Deletes and copies the selected rows of a result, and knows which of the rows on the screen are
// gone from their table.
class SelectedRowsWriter : public QObject
{
    Q_OBJECT

public:
    using NewValues = QHash<quint32, QList<ColumnValue>>; // by their rows

    SelectedRowsWriter(ResultModel &model, ResultSource &source, RowSender &sender);

    void deleteRows();
    // `edits` are not applied yet: the copies get them.
    void copyRows(const NewValues &edits);

    QBitArray deletedRows() const;
    bool isDeleted(int tableRow) const;
    void startAnew() { m_deleted.clear(); } // the screen has other rows
    void noteCommit();
    void noteRollback();

Q_SIGNALS:
    void deleted(const QBitArray &rows);
    void failed(const QString &message);
    void noted(const QString &message);

private:
    struct DeletedRows
    {
        QBitArray rows; // of the shown table
        bool isUncommitted = false;
    };

    QCoro::Task<void> change(RowChange::Kind kind, NewValues edits);

    ResultModel &m_model;
    ResultSource &m_source;
    RowSender &m_sender;
    QList<DeletedRows> m_deleted;
};
