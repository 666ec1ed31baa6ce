// profile-probe save|read: a process of its own that saves one profile of each kind in the user's
// store, or reads them again. Part of the test with the real program.
#include "platform/desktop/keychain_secret_store.h"
#include "store/store_holders.h"
#include "testing/fixtures/standins.h"

#include <QCoreApplication>

// Inserts through the repositories, past the lists, so the caller has to run it inside the writer.
// Each kind keeps its secret under a key of its own, and only the result of the last insert is
// returned.
static qint64 saveOfEachKind(ProfileRepositories &repositories)
{
    repositories.folders.insertFolder({{"id", "f"}, {"name", "Folder"}});
    repositories.connections.insertConnection(
        {{"name", "Shop"}, {"type", "PostgreSQL"}, {"dbPassword", "secret"}});
    repositories.sshClients.insertClient({{"name", "Web"}, {"password", "secret"}});
    repositories.sshKeys.insertKey({{"name", "Key"}, {"private_key", "secret"}});
    return repositories.storageHosts.insertHost(
        {{"name", "Files"}, {"protocol", "SFTP"}, {"fields", QJsonObject{{"Password", "secret"}}}});
}

// Demands exactly one row of each kind, so a row left from an earlier run fails as well as a
// missing one. The sizes come before first(), which must not be called on an empty list.
static bool readOfEachKind(const StoreHolders &store)
{
    return store.folders.list().size() == 1 && store.connections.list().size() == 1
        && store.connections.list().first().map()["dbPassword"] == "secret"
        && store.sshClients.list().size() == 1
        && store.sshClients.list().first().map()["password"] == "secret"
        && store.sshKeys.list().size() == 1 && store.sshKeys.list().first().privateKey == "secret"
        && store.storageHosts.list().size() == 1
        && store.storageHosts.list().first().fields["Password"] == "secret";
}

int main(int argc, char *argv[])
{
    // Qt's standard data paths contain this name, so it is set before the folder is asked for.
    QCoreApplication::setApplicationName("korvel");
    const QCoreApplication app(argc, argv);
    KeychainSecretStore secrets;
    StandInPreferences preferences;
    StoreHolders store(LocalStore::standardFolder(), &secrets, preferences);
    // The lists are read right after this, so the refresh has to be finished first.
    QCoro::waitFor(store.vault.refresh());
    // A missing argument gives an empty string and therefore saves.
    if (app.arguments().value(1) == "read")
        return readOfEachKind(store) ? 0 : 1;
    const ProfileLists all = ProfileList::Connections | ProfileList::Folders | ProfileList::SshKeys
        | ProfileList::SshClients | ProfileList::StorageHosts;
    const WriteResult saved
        = store.writer.write(all, [&store] { return saveOfEachKind(store.repositories); });
    return saved.isOk() && readOfEachKind(store) ? 0 : 1;
}
