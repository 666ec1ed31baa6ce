#pragma once

#include <QString>

class LocalStore;
class PreferencesStore;

// Whose account the saved data belong to: the id of who signed in last; empty before.
QString dataOwner(PreferencesStore &preferences);
// Answers what failed, or an empty text.
QString setDataOwner(PreferencesStore &preferences, const QString &userId);

// How many profiles, keys, folders and saved queries there are.
int countEntries(LocalStore &store);

// For another account: everything is new to it, and what was deleted was never there.
void countAsNeverSynced(LocalStore &store, PreferencesStore &preferences);

// What this device has noted about syncing with an account. The user id may be empty.
void forgetSyncSettings(PreferencesStore &preferences, const QString &userId);
