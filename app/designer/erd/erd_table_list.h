#pragma once

#include "designer/erd/erd_model.h"

#include <QAbstractListModel>
#include <QtQml/qqmlregistration.h>

// The tables of a diagram for the list in which they are ticked.
class ErdTableList : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each diagram has one")

public:
    enum Role { NameRole = Qt::UserRole, SchemaRole, ShownRole };

    using QAbstractListModel::QAbstractListModel;

    // The schema is told only where there are several.
    void show(std::shared_ptr<const ErdModel> model, const QList<bool> &shown);

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

private:
    std::shared_ptr<const ErdModel> m_model;
    QList<bool> m_shown;
    bool m_hasSchemas = false;
};
