#pragma once

#include "account/auth_session_controller.h"
#include "platform/desktop/json_preferences.h"
#include "sync/cloud_sync.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/kept_secret_store.h"
#include "testing/fixtures/quick_vault.h"
#include "ui/ui_holders.h"

#include <QTest>

// One run of the program on data that outlive its process. Passes begin only when a test wants
// them.
struct KeptDevice
{
    KeptDevice(
        const QString &folder, const BackendSettings &backend,
        const std::function<void()> &beginWrite = [] {})
        : preferences(folder + QStringLiteral("/preferences.json"), beginWrite)
        , secrets(folder, beginWrite)
        , store(folder, &secrets, preferences)
    {
        account.setBackend(backend);
        preferences.setValue(QStringLiteral("local_vault_welcome_completed"), true);
        awaited(store.vault.refresh());
        account.start();
    }

    struct Preferences : JsonPreferences
    {
        Preferences(const QString &file, const std::function<void()> &beginWrite)
            : JsonPreferences(file)
            , beginWrite(beginWrite)
        { }
        QString save() override
        {
            beginWrite();
            return JsonPreferences::save();
        }
        const std::function<void()> beginWrite;
    };

    struct Secrets : KeptSecretStore
    {
        Secrets(const QString &folder, const std::function<void()> &beginWrite)
            : KeptSecretStore(folder)
            , beginWrite(beginWrite)
        { }
        void write(const QString &name, const QString &text, Answered answered) override
        {
            beginWrite();
            KeptSecretStore::write(name, text, answered);
        }
        const std::function<void()> beginWrite;
    };

    Preferences preferences;
    Secrets secrets;
    UiHolders ui{preferences, nullptr, nullptr};
    StoreHolders store;
    AuthSessionController account{store, ui, nullptr};
    CloudSync sync{store, ui, account, std::chrono::hours(1)};
};
