/*
 * Sets a flag in the preferences at a local change and saves it at once; while it is set, further
 * changes write nothing, and a failed save is only logged.
 */
#include "store/file/unsynced_data_mark.h"

#include "store/file/store_log.h"

UnsyncedDataMark::UnsyncedDataMark(PreferencesStore &preferences)
    : m_preferences(preferences)
{ }

void UnsyncedDataMark::notifyLocalChange()
{
    const auto name = QStringLiteral("sync_has_unsynced_data");
    if (m_preferences.value(name).toBool())
        return;
    m_preferences.setValue(name, true);
    if (const QString error = m_preferences.save(); !error.isEmpty())
        qCWarning(storeLog, "Noting unsynced data failed: %s", qUtf8Printable(error));
}
