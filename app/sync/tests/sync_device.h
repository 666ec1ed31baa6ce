#pragma once

#include "quick_vault.h"
#include "store/vault/passphrase_cipher.h"
#include "sync/cloud_sync.h"
#include "testing/backend/test_account.h"
#include "testing/memory_secret_store.h"
#include "testing/standins.h"
#include "ui/ui_holders.h"

#include <QTemporaryDir>
#include <QTest>

// What one device keeps between two runs of the program.
struct DeviceData
{
    QTemporaryDir folder;
    QHash<QString, QVariant> preferences = StandInPreferences().values;
    QHash<QString, QString> secrets;
    std::optional<AuthSession> session;
    QString password = QStringLiteral("master password");
};

// One run of the program on a device, signed in. Passes begin only when a test wants them.
struct SyncDevice
{
    explicit SyncDevice(DeviceData &data)
        : data(data)
        , store(data.folder.path(), &secrets, preferences)
    {
        account.setBackend(testBackendSettings());
        preferences.values = data.preferences;
        secrets.entries = data.secrets;
        awaited(store.vault.refresh());
        if (store.knownHosts.list().isEmpty()) // opens with the device key, which so proves itself
            store.repositories.knownHosts.insert({.host = QStringLiteral("h")});
        store.store.database().run(
            "INSERT OR IGNORE INTO security_vault (id, encrypted_payload, updated_at)"
            " VALUES (1, ?, '')",
            sealAccountPayload(store.encryption.deviceKey(), data.password));
        if (data.session)
            awaited(account.takeOver(*data.session));
        sync.setPassword(data.password);
    }

    ~SyncDevice() { keep(); }

    // What the next run finds.
    void keep()
    {
        data.preferences = preferences.values;
        data.secrets = secrets.entries;
        data.session = account.session();
    }

    void signIn(const QString &email)
    {
        awaited(account.takeOver(newSession(account, email)));
        awaited(account.checkDeviceSessionValid());
        sync.setPassword(data.password);
    }

    // Another one, or the one that the account has.
    void setPassword(const QString &password, const OpenedCopy &copy = {})
    {
        VaultDraft draft = quickVault(store, password, QStringLiteral("ABCD"), copy);
        if (copy.answer != CloudData::Yes)
            draft.replacedPassword = data.password;
        store.vault.completeSetup(draft);
        data.password = password;
    }

    QString saveConnection(const QString &name, const QString &secret)
    {
        const QString id = generateUuidV4();
        store.connections.addConnection({{QStringLiteral("id"), id},
                                         {QStringLiteral("name"), name},
                                         {QStringLiteral("type"), QStringLiteral("sqlite")},
                                         {QStringLiteral("password"), secret}});
        return id;
    }
    void changeSecret(const QString &id, const QString &secret)
    {
        store.connections.changeKeys(id, {{QStringLiteral("password"), secret}});
    }
    // "name password", sorted.
    QStringList connections()
    {
        QStringList found;
        store.connections.load();
        for (const ConnectionProfile &connection : store.connections.list())
            found.append(connection.name + QLatin1Char(' ')
                         + connection.map().value(QStringLiteral("password")).toString());
        found.sort();
        return found;
    }

    // All that syncs, in the clear: two devices that agree have the same.
    QMap<QString, QJsonObject> content()
    {
        QMap<QString, QJsonObject> all;
        for (const SyncKind *kind : SyncKind::all()) {
            for (const EntryState &state : kind->states(store.store.database(), preferences)) {
                const auto entry = kind->find(store.store.database(), preferences, state.id);
                if (entry && !state.isDeleted)
                    all.insert(entryKey(*kind, state.id),
                               kind->contentOf(entry->values, store.encryption));
            }
        }
        return all;
    }

    DeviceData &data;
    StandInPreferences preferences;
    MemorySecretStore secrets;
    UiHolders ui{preferences, nullptr, nullptr};
    StoreHolders store;
    AuthSessionController account{store, ui, nullptr};
    CloudSync sync{store, ui, account, std::chrono::hours(1)};
};
