#pragma once

#include "platform/preferences_store.h"
#include "store/sync_service.h"

// Remembers for a later cloud sync that there is something to upload.
class UnsyncedDataMark : public SyncService
{
public:
    explicit UnsyncedDataMark(PreferencesStore &preferences);
    void notifyLocalChange() override;

private:
    PreferencesStore &m_preferences;
};
