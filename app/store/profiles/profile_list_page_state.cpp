/*
 * Keeps a page's lines in step with its lists and runs its refresh: the flag goes up first, then
 * the lists load, and the profile list alone is synced after that.
 */
#include "store/profiles/profile_list_page_state.h"

#include "flow/flow.h"
#include "store/profiles/folders_notifier.h"

// Members are built in the header's order, so m_ownFolders has to stay declared before m_lines,
// which gets a pointer to it.
ProfileListPageState::ProfileListPageState(StoredList &profiles, FoldersNotifier &folders,
                                           const QString &folderType, ProfileCardSource cards,
                                           const QList<StoredList *> &alsoShown)
    : m_lists(QList<StoredList *>{&profiles, &folders} + alsoShown)
    , m_ownFolders(folders, folderType)
    , m_lines(std::move(cards), &m_ownFolders)
{
    connect(&profiles, &StoredList::listChanged, &m_lines, &ProfileLines::readAgain);
    connect(&m_ownFolders, &ProfileFolders::changed, &m_lines, &ProfileLines::readAgain);
    for (const StoredList *list : alsoShown)
        connect(list, &StoredList::listChanged, &m_lines, &ProfileLines::updateCards);
}

void ProfileListPageState::refresh()
{
    // A second call while the flag is up does nothing, so two reloads are not queued.
    if (m_isRefreshing)
        return;
    setRefreshing(true);
    // Reading blocks: the user sees first that it runs.
    QTimer::singleShot(50, this, &ProfileListPageState::reload);
}

void ProfileListPageState::reload()
{
    for (StoredList *list : m_lists)
        list->load();
    startFlow("Refreshing the profiles failed", syncLists());
}

QCoro::Task<void> ProfileListPageState::syncLists()
{
    // The constructor puts the profiles in front, so first() is their list, whatever alsoShown
    // adds.
    co_await whileAlive(this, m_lists.first()->refresh());
    setRefreshing(false);
}

QString ProfileListPageState::remove(const QString &profileId)
{
    return failureOfDeletion(deleteProfile(profileId));
}

void ProfileListPageState::setRefreshing(bool isRefreshing)
{
    m_isRefreshing = isRefreshing;
    Q_EMIT isRefreshingChanged();
}
