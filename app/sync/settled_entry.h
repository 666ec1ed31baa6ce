#pragma once

#include "store/vault/device_key.h"
#include "sync/decide.h"
#include "sync/sync_kind.h"

// What the worker seals and opens with. It shares nothing with the UI thread.
struct SyncKeys
{
    DeviceKey deviceKey;
    QString password;
    QStringList earlierPasswords; // under which the account may still have something
    QList<SealingKey> sealing = {}; // of all these passwords, the present one first
    QString olderName; // what an older version is called, with {name} for its name
    // The versions here are sent over those that do not open.
    bool replacesClosed = false;
};

// One entry as it stands here and in the account.
struct OpenEntry
{
    QString id;
    std::optional<StoredEntry> here;
    QString cloudTime; // null: the account has none
    std::optional<QJsonObject> row; // where it had to be read
    bool isNew = false; // here
    bool isOfSameVault = true; // what is missing there was deleted by the user
    bool needsProof = true; // the account has had one for every entry of this kind
};

// One write to the account. It names the version that it replaces.
struct Outgoing
{
    enum Verb { Insert, Update, SealAnew, Delete };
    Verb verb = Insert;
    const SyncKind *kind = nullptr;
    QString name;
    QString replacedTime; // not with Insert
    QJsonObject row; // not with Delete
    EntryState sent; // what is noted with the answer, but for its time
};

// What is to be done about one entry. It holds as long as the entry here is as it was.
struct SettledEntry
{
    Step step = Step::None;
    std::optional<EntryState> before;
    QString id;
    QString name;
    QString cloudTime;
    std::optional<StoredEntry> written; // the new version here
    std::optional<EntryState> state; // only its state changes
    std::optional<StoredEntry> older; // a version that becomes an entry of its own
    QList<Outgoing> outgoing;
    bool isUnreadable = false; // here, so that it cannot be sent
    bool isSealedAnew = false; // it did not open, or had no proof
    bool isUnproven = false; // there, so that it stays there
};

SettledEntry settle(const SyncKind &kind, const OpenEntry &entry, const SyncKeys &keys,
                    const EncryptionService &encryption);
