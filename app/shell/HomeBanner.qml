import QtQuick
import Korvel.Shell
import Korvel.Sync

// What the home screen has to say about the sync.
SyncBanner {
    isAmongProfiles: HomeSections.current <= HomeSections.Storage
    isOnSyncPage: HomeSections.current === HomeSections.CloudSync
    onSetupWanted: HomeSections.selectSection(HomeSections.CloudSync)
}
