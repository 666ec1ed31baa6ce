#pragma once

#include "schema/schema_rows.h"

#include <QAbstractListModel>
#include <QtQml/qqmlregistration.h>

// The rows of the schema tree for its view, which keeps its place when they change.
class SchemaTreeModel : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each schema explorer has one")

public:
    enum Role {
        IsNode = Qt::UserRole, // else the row says something in place of a list
        IsLoading,
        HasFailed,
        Icon,
        Text,
        Detail,
        Description, // what a screen reader says behind the name
        Depth,
        CanOpen,
        IsOpen,
        IsPrimaryKey,
        IsForeignKey,
        CanSelectAll,
        HasMenu
    };

    using QAbstractListModel::QAbstractListModel;

    void show(const QList<SchemaRow> &rows, const Dialect &dialect);
    const QList<SchemaRow> &rows() const { return m_rows; }

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

private:
    struct Change;

    QList<Change> changesTo(const QList<SchemaRow> &rows, qsizetype first, qsizetype oldEnd,
                            qsizetype newEnd) const;
    void replace(qsizetype first, qsizetype count, const QList<SchemaRow> &rows);

    QList<SchemaRow> m_rows;
    Dialect m_dialect;
};
