/*
 * Shows what the program says when its store can't be opened at the start. Each picture hands gate
 * a function that puts a ClosedStore into one bad state, through its secrets, its database or its
 * file. The gate keeps that store, prepares it, starts it on the stage and then waits. The
 * preparation has to be complete before the start, which meets the store as it was left.
 */
#include "closed_store.h"
#include "shot.h"

// Encrypts with the given key but doesn't put that key into the secrets. This is how callers make
// rows that the program can't read.
static void saveProfile(ClosedStore &store, const DeviceKey &key)
{
    EncryptionService encryption;
    encryption.setKeyMaterial(key);
    ConnectionDao(store.holders.store, encryption)
        .insertConnection({{"name", "Shop"}, {"type", ""}});
}

static void writeFile(ClosedStore &store, const QByteArray &content)
{
    // WriteOnly empties the file first, so the content replaces the whole database. Empty content
    // leaves a file of zero bytes.
    QFile file(store.holders.store.filePath());
    if (file.open(QIODevice::WriteOnly))
        file.write(content);
}

static std::function<void(ShotStage &)> gate(std::function<void(ClosedStore &)> prepare)
{
    // The function is captured by value, because gate returns long before the picture is taken.
    return [prepare](ShotStage &stage) {
        ClosedStore &store = stage.keep(std::make_shared<ClosedStore>());
        prepare(store);
        store.start(stage);
        stage.wait(2500);
    };
}

static const ShotSource keyStore("store-fails",
                                 gate([](ClosedStore &store) { store.secrets.worksFor = 0; }));
static const ShotSource locked("store-locked",
                               gate([](ClosedStore &store) { store.secrets.isLocked = true; }));
static const ShotSource missing("store-key-missing", gate([](ClosedStore &store) {
                                    saveProfile(store, generateDeviceKeyMaterial());
                                }));
static const ShotSource unusable("store-file-unusable", gate([](ClosedStore &store) {
                                     writeFile(store, QByteArray(5000, 'x'));
                                 }));
static const ShotSource
    damaged("store-file-damaged", gate([](ClosedStore &store) {
                store.holders.store.database().execute(
                    "PRAGMA ignore_check_constraints = ON;"
                    " INSERT INTO security_vault (id, encrypted_payload, updated_at)"
                    " VALUES (2, '', '')");
            }));
static const ShotSource
    newer("store-file-newer", gate([](ClosedStore &store) {
              // SQLite takes an empty file for a new database, so the file ends up with a version
              // number and no tables.
              writeFile(store, {});
              SqliteDatabase(store.holders.store.filePath()).execute("PRAGMA user_version = 6");
          }));
static const ShotSource waiting("store-waiting",
                                gate([](ClosedStore &store) { store.secrets.isSilent = true; }));
static const ShotSource unreadable("store-unreadable", gate([](ClosedStore &store) {
                                       const DeviceKey key = generateDeviceKeyMaterial();
                                       // Here the secrets do hold a key, but the three profiles
                                       // are saved with others, made anew for each row. With
                                       // store-key-missing there is no key at all.
                                       store.secrets.entries
                                           = {{"db_encryption_key", deviceKeyText(key.key)},
                                              {"db_encryption_iv", deviceKeyText(key.iv)}};
                                       for (int row = 0; row < 3; ++row)
                                           saveProfile(store, generateDeviceKeyMaterial());
                                   }));
