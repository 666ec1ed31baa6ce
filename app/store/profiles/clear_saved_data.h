#pragma once

#include <QFlags>

class LocalStore;
struct ProfileRepositories;

// What a user can have deleted at once.
enum class SavedKind {
    Connections = 1,
    SshClients = 2,
    StorageHosts = 4,
    QueryHistory = 8,
    SavedQueries = 16,
    KnownHosts = 32,
};
Q_DECLARE_FLAGS(SavedKinds, SavedKind)
Q_DECLARE_OPERATORS_FOR_FLAGS(SavedKinds)

// Deletes all of the kinds or, when it throws StoreError, nothing. With the mark, profiles stay as
// marked rows, so that cloud sync can pass their deletion on; it has to be told of saved queries
// before. Needs no device key: who has lost it may want just this.
void clearSavedData(LocalStore &store, ProfileRepositories &repositories, SavedKinds kinds,
                    bool markForSync);
