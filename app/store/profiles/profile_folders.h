#pragma once

#include <QObject>
#include <QSet>
#include <QVariantList>
#include <QtQml/qqmlregistration.h>

class FoldersNotifier;
struct WriteResult;

// The folders of one profile page and what its dialogs do with them. Every operation answers why it
// failed; an empty text means that the change is stored.
class ProfileFolders : public QObject
{
    Q_OBJECT
    QML_ANONYMOUS
    // Entries with id, name and isExpanded.
    Q_PROPERTY(QVariantList all READ all NOTIFY changed)

public:
    // A type names the page: "connection", "ssh" or "storage".
    ProfileFolders(FoldersNotifier &folders, const QString &type);

    QVariantList all() const;

    Q_INVOKABLE void toggle(const QString &id);
    Q_INVOKABLE QString add(const QString &name);
    Q_INVOKABLE QString addWith(const QString &name, const QString &profileId);
    Q_INVOKABLE QString rename(const QString &id, const QString &name);
    // An empty folder id takes the profile out of its folder.
    Q_INVOKABLE QString move(const QString &profileId, const QString &folderId);
    Q_INVOKABLE QString remove(const QString &id);
    Q_INVOKABLE QString removeWithProfiles(const QString &id, const QStringList &profileIds);

Q_SIGNALS:
    void changed();

private:
    FoldersNotifier &m_folders;
    const QString m_type;
    QSet<QString> m_expanded;
};

// What a dialog shows of a write; empty when it can close.
QString failureOfChange(const WriteResult &result);
// What is gone already needs no deletion.
QString failureOfDeletion(const WriteResult &result);
