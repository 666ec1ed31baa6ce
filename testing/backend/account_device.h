#pragma once

#include "store/store_holders.h"
#include "testing/backend/test_account.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"
#include "ui/ui_holders.h"

#include <QTemporaryDir>
#include <QTest>

// A device with saved data of its own, and the account on it.
struct AccountDevice
{
    AccountDevice()
    {
        account.setBackend(testBackendSettings());
        account.endWork = []() -> QCoro::Task<bool> { co_return true; };
        awaited(store.vault.refresh());
    }

    void saveConnection(const QString &name)
    {
        store.connections.addConnection(
            {{QStringLiteral("name"), name}, {QStringLiteral("type"), QStringLiteral("sqlite")}});
    }
    QStringList connections() const
    {
        QStringList names;
        for (const ConnectionProfile &connection : store.connections.list())
            names.append(connection.name);
        return names;
    }

    // The order counts: members are built from top to bottom, and ui, store and account take those
    // above them. They are destroyed the other way round, the folder last.
    QTemporaryDir ownFolder;
    StandInPreferences preferences;
    MemorySecretStore secrets;
    StandInFileDialogs fileDialogs;
    StandInUrlLauncher browser;
    UiHolders ui{preferences, &fileDialogs, &browser};
    StoreHolders store{ownFolder.path(), &secrets, preferences};
    AuthSessionController account{store, ui, nullptr};
};
