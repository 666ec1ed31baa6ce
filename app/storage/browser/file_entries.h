#pragma once

#include "storage/adapters/storage_adapter.h"

#include <QAbstractListModel>
#include <QSet>
#include <QtQml/qqmlregistration.h>

// The entries that the browser shows at once: a whole folder, or a page of a large one.
class FileEntries : public QAbstractListModel
{
    Q_OBJECT
    QML_ANONYMOUS

public:
    enum Role {
        Name = Qt::UserRole,
        IsDirectory,
        IsLink,
        IconName,
        IconColor,
        SizeText,
        TimeText,
        IsSelected
    };

    // The set of the selected paths must outlive the model.
    explicit FileEntries(const QSet<QString> &selected)
        : m_selected(selected)
    { }

    void show(const QList<RemoteEntry> &entries);
    void updateSelection();
    const QList<RemoteEntry> &shown() const { return m_entries; }

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

private:
    const QSet<QString> &m_selected;
    QList<RemoteEntry> m_entries;
};
