/*
 * Seals a new key with a password, stores it as the vault's row and then unlocks the vault while a
 * StandStill watches the thread. The same payload is first opened directly, which gives the time
 * of the derivation to compare with.
 */
#include "figure.h"
#include "stand_still.h"

#include "store/store_holders.h"
#include "store/vault/vault_payload.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"

#include <QElapsedTimer>
#include <QTemporaryDir>

#include <stdexcept>

using namespace Qt::StringLiterals;

// How long the UI thread does nothing else while a master password is turned into the key, which
// takes half a second by design.
static QList<Figure> measureUnlock()
{
    const QTemporaryDir folder;
    StandInPreferences preferences;
    MemorySecretStore secrets;
    secrets.isMissing = true;
    StoreHolders store(folder.path(), &secrets, preferences);
    const QString password = u"correct horse"_s;
    const QString payload = sealVaultPayload(generateDeviceKeyMaterial(), password);
    // The row has to exist before the unlock, and it must be sealed with the same password.
    store.store.database().run("INSERT INTO security_vault (id, encrypted_payload, updated_at,"
                               " recovery_encrypted_payload) VALUES (1, ?, '', NULL)",
                               payload);

    QElapsedTimer clock;
    clock.start();
    // Only the time matters here, so the opened key is dropped. It runs before the StandStill
    // exists, so this blocking call does not count as one.
    openVaultPayload(payload, password);
    const double derivation = double(clock.nsecsElapsed()) / 1e6;

    const StandStill standStill;
    if (!awaited(store.vault.unlockWithMasterPassword(password)))
        throw std::runtime_error("the vault does not open");
    return {{"unlock: longest stand-still", standStill.milliseconds(), "ms", 16},
            {"unlock: derivation of the key", derivation, "ms"}};
}

static const FigureSource unlock("unlock", measureUnlock);
