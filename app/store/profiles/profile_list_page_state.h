#pragma once

#include "store/profiles/profile_folders.h"
#include "store/profiles/profile_lines.h"

#include <QCoroTask>

class StoredList;

// What every page of saved profiles in folders does. The page of a kind derives from it, says what
// a card shows and how a profile is deleted, and gives it to a ProfileListView.
class ProfileListPageState : public QObject
{
    Q_OBJECT
    QML_ANONYMOUS
    Q_PROPERTY(ProfileLines *lines READ lines CONSTANT)
    Q_PROPERTY(ProfileFolders *folders READ folders CONSTANT)
    Q_PROPERTY(bool isRefreshing READ isRefreshing NOTIFY isRefreshingChanged)

public:
    ProfileLines *lines() { return &m_lines; }
    ProfileFolders *folders() { return &m_ownFolders; }
    bool isRefreshing() const { return m_isRefreshing; }

    // Reads profiles and folders again.
    Q_INVOKABLE void refresh();
    // Answers why it failed, or an empty text.
    Q_INVOKABLE QString remove(const QString &profileId);

Q_SIGNALS:
    void isRefreshingChanged();

protected:
    // The folder type is one of ProfileFolders. A page whose cards tell something of other lists
    // names these too, and follows them.
    ProfileListPageState(StoredList &profiles, FoldersNotifier &folders, const QString &folderType,
                         ProfileCardSource cards, const QList<StoredList *> &alsoShown = {});

    virtual WriteResult deleteProfile(const QString &id) = 0;

private:
    void setRefreshing(bool isRefreshing);
    void reload();
    QCoro::Task<void> syncLists();

    const QList<StoredList *> m_lists;
    ProfileFolders m_ownFolders;
    ProfileLines m_lines;
    bool m_isRefreshing = false;
};
