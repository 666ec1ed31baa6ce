#include "store/profiles/profile_folders.h"

#include "store/profiles/folders_notifier.h"

using namespace Qt::StringLiterals;

QString failureOfChange(const WriteResult &result)
{
    switch (result.outcome) {
    case WriteResult::Ok:
        return {};
    case WriteResult::Gone:
        return u"This entry was deleted meanwhile."_s;
    case WriteResult::Failed:
        break;
    }
    return u"The change was not saved: "_s + result.errorText;
}

QString failureOfDeletion(const WriteResult &result)
{
    return result.outcome == WriteResult::Failed ? u"Nothing was deleted: "_s + result.errorText
                                                 : QString();
}

ProfileFolders::ProfileFolders(FoldersNotifier &folders, const QString &type)
    : m_folders(folders)
    , m_type(type)
{
    connect(&folders, &StoredList::listChanged, this, &ProfileFolders::changed);
}

QVariantList ProfileFolders::all() const
{
    QVariantList entries;
    for (const FolderRecord &folder : m_folders.list()) {
        if (folder.type == m_type)
            entries << QVariantMap{{u"id"_s, folder.id},
                                   {u"name"_s, folder.name},
                                   {u"isExpanded"_s, m_expanded.contains(folder.id)}};
    }
    return entries;
}

void ProfileFolders::toggle(const QString &id)
{
    if (!m_expanded.remove(id))
        m_expanded.insert(id);
    Q_EMIT changed();
}

QString ProfileFolders::add(const QString &name)
{
    return failureOfChange(m_folders.addFolder(name, m_type).result);
}

QString ProfileFolders::addWith(const QString &name, const QString &profileId)
{
    return failureOfChange(m_folders.addFolderWith(name, m_type, profileId).result);
}

QString ProfileFolders::rename(const QString &id, const QString &name)
{
    return failureOfChange(m_folders.renameFolder(id, name));
}

QString ProfileFolders::move(const QString &profileId, const QString &folderId)
{
    return failureOfChange(m_folders.moveProfile(m_type, profileId, folderId));
}

QString ProfileFolders::remove(const QString &id)
{
    return failureOfDeletion(m_folders.removeFolder(id));
}

QString ProfileFolders::removeWithProfiles(const QString &id, const QStringList &profileIds)
{
    return failureOfDeletion(m_folders.removeFolderWithProfiles(id, profileIds));
}
