#include "testing/fixtures/sync_device.h"

#include "store/history/query_history_notifier.h"
#include "store/profiles/clear_saved_data.h"
#include "sync/cloud_time.h"

#include <QJsonDocument>
#include <QLoggingCategory>
#include <QRandomGenerator>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

// QT_LOGGING_RULES="korvel.*.debug=true" tells how a run came to its end.
static Q_LOGGING_CATEGORY(walkLog, "korvel.walk", QtInfoMsg)

    // What became of everything that was ever saved: each save writes a secret of its own.
    struct Saves
{
    QString next() { return u"v%1"_s.arg(++count); }

    int count = 0;
    QSet<QString> all;
    QSet<QString> wentOn; // somebody who saw them saved a later one
    QSet<QString> deleted; // by somebody who saw them
    QSet<QString> savedAgain; // behind their deletion
    QSet<QString> moved; // a change, though they stay the same
};

// Random steps on devices of one account. Nothing that a user saved may be lost, and in the end all
// devices have the same.
class RandomWalk
{
public:
    RandomWalk(int seed, int deviceCount, bool hasAccountSteps, bool isFromBefore)
        : m_random(seed)
        , m_email(u"random%1@example.com"_s.arg(seed))
        , m_hasAccountSteps(hasAccountSteps)
        , m_isFromBefore(isFromBefore)
    {
        m_userId = TestBackend::instance().addAccount(m_email, testAccountPassword());
        for (int place = 0; place < deviceCount; ++place) {
            m_data.push_back(std::make_unique<DeviceData>());
            m_devices.push_back(std::make_unique<SyncDevice>(*m_data.back()));
            m_devices.back()->signIn(m_email);
        }
    }

    void run(int steps)
    {
        for (int step = 0; step < steps; ++step) {
            if (m_isFromBefore && step == steps / 2)
                forgetProofs();
            takeStep();
        }
    }

    void settle()
    {
        TestBackend::instance().stopFailing();
        TestBackend::instance().release();
        for (const auto &device : m_devices) {
            for (int place = 0; place < 5; ++place)
                flip(*device, place, true);
        }
        // The last round finds nothing to do.
        bool wasSettled = false;
        for (int round = 0; round < 8 && !wasSettled; ++round) {
            wasSettled = isSettled();
            for (const auto &device : m_devices) {
                follow(*device);
                answerMissing(*device);
                if (m_mayBeClosed && device->sync.status().closedCount > 0)
                    replace(*device);
            }
        }
    }

    bool isSettled()
    {
        const QMap<QString, QJsonObject> content = m_devices.front()->content();
        return std::ranges::all_of(m_devices, [&content](const auto &device) {
            const SyncStatus &status = device->sync.status();
            return status.isDone() && !status.hasWaiting && status.missingCount == 0
                && status.problems.isEmpty()
                && !device->preferences.values.contains(u"sync_earlier_passwords"_s)
                && device->content() == content;
        });
    }

    void check()
    {
        const QMap<QString, QJsonObject> content = m_devices.front()->content();
        // The account alone has all of it.
        m_data.push_back(std::make_unique<DeviceData>());
        m_data.back()->password = m_devices.front()->data.password;
        m_devices.push_back(std::make_unique<SyncDevice>(*m_data.back()));
        m_devices.back()->signIn(m_email);
        awaited(m_devices.back()->sync.syncNow());
        for (const auto &device : m_devices) {
            QCOMPARE(device->sync.status().phase, SyncStatus::Success);
            QCOMPARE(device->sync.status().problems, QVariantList());
            QVERIFY(!device->sync.status().hasWaiting);
            QCOMPARE(device->content().keys(), content.keys());
            QCOMPARE(device->content(), content);
        }
        QSet<QString> present;
        for (const QJsonObject &entry : content) {
            const QString secret = secretOf(entry);
            present.insert(secret);
            const bool isOlder = entry["name"].toString().contains(u"older version"_s);
            const bool mayBeBack = m_hasEndedSending || m_hasNewVault || m_isRestored || isOlder
                || m_saves.savedAgain.contains(secret) || m_saves.moved.contains(secret);
            if (m_saves.deleted.contains(secret) && !mayBeBack)
                QFAIL(qPrintable(secret + u" was deleted and is back"_s));
        }
        for (const QString &save : std::as_const(m_saves.all)) {
            if (!present.contains(save) && !m_saves.wentOn.contains(save)
                && !m_saves.deleted.contains(save))
                QFAIL(qPrintable(save + u" is lost"_s));
        }
        for (const auto &device : m_devices) {
            // One pass finds the last proof, the next tells the account that it has them all.
            for (int pass = 0; m_isFromBefore && pass < 2; ++pass)
                awaited(device->sync.syncNow());
            const qsizetype before = countSyncRequests();
            awaited(device->sync.syncNow());
            QCOMPARE(countSyncRequests() - before, 7);
        }
    }

private:
    // Each device also asks for its login now and then, by its own clock.
    static qsizetype countSyncRequests()
    {
        const QJsonArray all = TestBackend::instance().requests();
        return std::count_if(all.begin(), all.end(), [](const QJsonValue &request) {
            return request["path"].toString() != u"/rest/active_devices";
        });
    }

    int below(int end) { return m_random.bounded(end); }

    static QString secretOf(const QJsonObject &content)
    {
        const QJsonObject details = content["encrypted_details"].toObject();
        if (!details.isEmpty())
            return details["password"].toString();
        return content[content.contains("query") ? "query" : "encrypted_private_key"].toString();
    }

    SyncDevice &device() { return *m_devices[below(int(m_devices.size()))]; }

    void takeStep()
    {
        SyncDevice &here = device();
        if (m_hasAccountSteps && below(4) == 0) {
            takeAccountStep(here, below(20));
            return;
        }
        const int kind = below(100);
        tell(here, u"step %1"_s.arg(kind));
        if (kind < 14) {
            const QString save = m_saves.next();
            m_saves.all.insert(save);
            here.saveConnection(u"c"_s + save, save);
        } else if (kind < 44) {
            edit(here);
        } else if (kind < 66) {
            // What a pass writes just now is not what the user sees.
            here.store.store.transaction([&] { arrange(here, kind); });
        } else if (kind < 69) {
            // Only who has the account's password may change it for all.
            if (!here.sync.status().hasOtherPassword)
                changePassword(here);
        } else if (kind < 72 && m_meetsByChance) {
            restart(here);
        } else if (kind < 80) {
            sync(here, TestBackend::Html, 1 + below(3));
        } else if (kind < 83) {
            sync(here, TestBackend::CutAfterTheWork, 4);
        } else if (kind < 92 && m_meetsByChance) {
            // All at once; the next steps happen meanwhile.
            for (const auto &device : m_devices)
                device->sync.startSync();
            const int end = below(25);
            QTest::qWait(end);
        } else {
            follow(here);
            if (below(2) == 0)
                answerMissing(here);
        }
    }

    void tell(const SyncDevice &here, const QString &what) const
    {
        const auto device
            = std::ranges::find(m_data, &here.data, &std::unique_ptr<DeviceData>::get);
        qCDebug(walkLog, "device %d: %ls", int(device - m_data.begin()), qUtf16Printable(what));
    }

    // Half of the time the link breaks off somewhere in the sync that follows.
    void changePassword(SyncDevice &here)
    {
        here.setPassword(nextPassword());
        tell(here, u"another master password, "_s + here.data.password);
        if (below(2) == 0)
            breakOff(here);
    }

    // Some requests come through, and no more.
    void breakOff(SyncDevice &here)
    {
        static constexpr TestBackend::Fault faults[]
            = {TestBackend::Html, TestBackend::CutBeforeTheWork, TestBackend::CutAfterTheWork};
        const int through = 1 + below(30);
        const TestBackend::Fault fault = faults[below(3)];
        tell(here, u"the link breaks off behind %1 requests, %2"_s.arg(through).arg(fault));
        TestBackend::instance().fail(u"/rest"_s, TestBackend::None, 0, through);
        TestBackend::instance().fail(u"/rest"_s, fault, 0, 9999);
        awaited(here.sync.syncNow());
        TestBackend::instance().stopFailing();
    }

    // The user sees what the form shows, whatever comes until it is saved.
    void edit(SyncDevice &here)
    {
        const ConnectionProfile *one = chooseConnection(here);
        if (!one)
            return;
        const QString id = one->id;
        const QObject form;
        here.store.connections.noteEdited(id, &form);
        one = here.store.connections.find(id);
        if (!one)
            return;
        const QString seen = one->map()["password"].toString();
        if (below(3) == 0)
            awaited(here.sync.syncNow());
        const QString save = m_saves.next();
        if (!here.changeSecret(id, save).isOk())
            return; // the form says so
        m_saves.all.insert(save);
        m_saves.wentOn.insert(seen);
        qCDebug(walkLog, "%ls: %ls instead of %ls", qUtf16Printable(id), qUtf16Printable(save),
                qUtf16Printable(seen));
    }

    const ConnectionProfile *chooseConnection(SyncDevice &here)
    {
        here.store.connections.load();
        const QList<ConnectionProfile> &list = here.store.connections.list();
        return list.isEmpty() ? nullptr : &list[below(int(list.size()))];
    }

    void arrange(SyncDevice &here, int kind)
    {
        const ConnectionProfile *one = chooseConnection(here);
        const QString id = one ? one->id : QString();
        if (kind < 50 && one) {
            m_saves.moved.insert(one->map()["password"].toString());
            const auto folder
                = here.store.folders.addFolder(u"f%1"_s.arg(below(9)), u"connection"_s);
            here.store.folders.moveProfile(u"connection"_s, id, folder.id);
        } else if (kind < 53 && !here.store.folders.list().isEmpty()) {
            const QString folder = here.store.folders.list().first().id;
            for (const ConnectionProfile &connection : here.store.connections.list()) {
                if (connection.folderId == folder)
                    m_saves.moved.insert(connection.map()["password"].toString());
            }
            here.store.folders.removeFolder(folder);
        } else if (kind < 56) {
            changeKeys(here);
        } else if (kind < 59 && one) {
            const QString secret = one->map()["password"].toString();
            qCDebug(walkLog, "%ls: deletes %ls", qUtf16Printable(id), qUtf16Printable(secret));
            m_saves.deleted.insert(secret);
            here.store.connections.deleteConnection(id);
        } else {
            changeBookmarks(here);
        }
    }

    void changeKeys(SyncDevice &here)
    {
        SshKeysNotifier &keys = here.store.sshKeys;
        keys.load();
        if (keys.list().isEmpty() || below(3) > 0) {
            const QString save = m_saves.next();
            m_saves.all.insert(save);
            keys.addKey({{"name", "k"}, {"private_key", save}});
            return;
        }
        const QString id = keys.list().first().id;
        m_saves.deleted.insert(secretOf(here.content()[u"ssh_keys/"_s + id]));
        keys.deleteKey(id);
    }

    // Whoever knows that the account was restored wants to keep them.
    void answerMissing(SyncDevice &here)
    {
        if (here.sync.status().missingCount == 0)
            return;
        if (m_isRestored) {
            tell(here, u"uploads the missing again"_s);
            here.sync.uploadMissing();
        } else {
            tell(here, u"removes the missing"_s);
            here.sync.removeMissing();
        }
        awaited(here.sync.syncNow());
    }

    // What a user does to the account, to the vault, or to all that a device has.
    void takeAccountStep(SyncDevice &here, int kind)
    {
        tell(here, u"account step %1"_s.arg(kind));
        here.signIn(m_email); // another device may have ended the session
        switch (kind) {
        case 0:
            m_hasNewVault = true;
            if (below(3) == 0) {
                breakOffFreshStart(here);
                break;
            }
            here.startFresh(nextPassword());
            m_saves.deleted += nowhere();
            break;
        case 1:
            startOver(here);
            break;
        case 2:
            here.store.store.transaction([&] {
                const QSet<QString> before = secretsOn(here);
                clearAppData(here);
                m_saves.deleted += before - secretsOn(here);
            });
            break;
        case 3:
            if (!isNothingOnlyHere(here))
                return;
            awaited(here.account.signOut());
            clearAppData(here);
            here.signIn(m_email);
            break;
        case 4:
        case 5:
            m_hasEndedSending |= here.sync.status().isSyncing();
            awaited(here.sync.switchOff(kind == 5));
            break;
        case 6:
        case 7:
        case 8:
            if (below(3) == 0)
                awaited(here.sync.upload());
            if (!isNothingOnlyHere(here))
                return;
            tell(here, u"logs out and erases"_s);
            m_saves.deleted += secretsOn(here) & m_replaced;
            awaited(here.account.logOutAndErase());
            startAgain(here).signIn(m_email);
            break;
        case 9:
        case 10:
            flip(here, below(3), below(3) == 0);
            break;
        case 11:
            if (here.sync.status().closedCount > 0)
                replace(here);
            break;
        case 12:
        case 13:
            m_backup ? restoreAccount() : backUpAccount();
            break;
        case 14:
        case 15:
            m_copy.of == &here.data ? restoreDevice(here) : backUpDevice(here);
            break;
        default:
            follow(here);
            changePassword(here);
            break;
        }
    }

    // What the dialog of "Log Out & Erase" says. Deletions that the account does not know yet are
    // no loss.
    bool isNothingOnlyHere(SyncDevice &here)
    {
        const OnlyHere entries = awaited(here.sync.onlyHere());
        if (entries.count > 0 || entries.isUnsure)
            return false;
        m_saves.savedAgain += m_saves.deleted;
        return true;
    }

    void flip(SyncDevice &here, int place, bool isOn)
    {
        using Flip = void (SettingsNotifier::*)(bool);
        static constexpr Flip switches[]
            = {&SettingsNotifier::setSyncConnections, &SettingsNotifier::setSyncKeys,
               &SettingsNotifier::setSyncSavedQueries, &SettingsNotifier::setSyncSshClients,
               &SettingsNotifier::setSyncStorageHosts};
        (here.ui.settings.*switches[place])(isOn);
    }

    // Over what this device cannot open, which the user agrees to.
    void startOver(SyncDevice &here)
    {
        m_hasNewVault = m_mayBeClosed = true;
        const QSet<QString> before = secretsInAccount();
        here.startOver(nextPassword());
        // What the user has agreed to counts until it is done.
        for (int attempt = 0; attempt < 5 && !here.sync.status().isDone(); ++attempt)
            awaited(here.sync.syncNow());
        m_saves.deleted += nowhere();
        m_replaced += before - secretsInAccount();
    }

    void replace(SyncDevice &here)
    {
        tell(here, u"replaces what does not open"_s);
        m_hasNewVault = true;
        const QSet<QString> before = secretsInAccount();
        awaited(here.sync.replaceClosed());
        m_saves.deleted += nowhere();
        m_replaced += before - secretsInAccount();
    }

    void backUpAccount()
    {
        TestBackend::instance().backUp(m_userId);
        m_backup = versionsInAccount();
    }

    // Only where each device can see it: a loss beside which nothing is older than before looks
    // like deletions.
    void restoreAccount()
    {
        awaitPasses(); // what they send would be gone without a sign
        QList<SyncDevice *> inOrder; // who sees it first tells the others, before the sign can go
        for (const auto &device : m_devices) {
            bool hasLost = false;
            bool hasEarlier = false;
            for (const SyncKind *kind : SyncKind::all()) {
                for (const EntryState &state :
                     kind->states(device->store.store.database(), device->preferences)) {
                    if (state.notedTime.isNull())
                        continue;
                    const auto version = m_backup->constFind(entryKey(*kind, state.id));
                    hasLost |= version == m_backup->cend();
                    hasEarlier |= version != m_backup->cend()
                        && cloudMoment(*version) < cloudMoment(state.notedTime)
                        && kind->isWanted(device->ui.settings.settings());
                }
            }
            if (hasLost && !hasEarlier)
                return;
            inOrder.insert(hasEarlier ? 0 : inOrder.size(), device.get());
        }
        tell(*m_devices.front(), u"the account is restored"_s);
        m_isRestored = m_mayBeClosed = true;
        TestBackend::instance().restore(m_userId);
        m_backup.reset();
        m_saves.deleted += nowhere();
        if (below(2) == 0)
            breakOff(*inOrder.first());
        for (SyncDevice *device : std::as_const(inOrder))
            follow(*device);
    }

    struct DeviceCopy
    {
        DeviceData *of = nullptr;
        QHash<QString, QByteArray> files;
        QHash<QString, QVariant> preferences;
        QHash<QString, QString> secrets;
        QString password;
    };

    void backUpDevice(SyncDevice &here)
    {
        startAgain(here, [this](DeviceData &data) {
            const QDir folder(data.folder.path());
            // A worker may still end what the device had begun.
            QTRY_VERIFY(folder.entryList({u"*-journal"_s}, QDir::Files).isEmpty());
            m_copy = {&data, {}, data.preferences, data.secrets, data.password};
            for (const QFileInfo &info : folder.entryInfoList(QDir::Files)) {
                QFile file(info.filePath());
                QVERIFY(file.open(QIODevice::ReadOnly));
                m_copy.files.insert(info.fileName(), file.readAll());
            }
        });
    }

    // The saved data go with the preferences. The key store has a backup of its own.
    void restoreDevice(SyncDevice &here)
    {
        const bool isKeyStore = below(3) == 0;
        tell(here, isKeyStore ? u"its key store is restored"_s : u"its data are restored"_s);
        startAgain(here, [this, isKeyStore](DeviceData &data) {
            if (isKeyStore) {
                data.secrets = m_copy.secrets;
                return;
            }
            data.preferences = m_copy.preferences;
            data.password = m_copy.password;
            const QDir folder(data.folder.path());
            for (const QString &name : folder.entryList(QDir::Files))
                QFile::remove(folder.filePath(name));
            for (const auto &[name, content] : m_copy.files.asKeyValueRange()) {
                QFile file(folder.filePath(name));
                QVERIFY(file.open(QIODevice::WriteOnly));
                file.write(content);
            }
        });
        // The earlier passwords of a change that was not finished are gone with the preferences.
        m_isRestored = m_mayBeClosed = true;
        m_saves.deleted += nowhere();
    }

    // Part of what the account had is gone then, and no password opens the rest.
    void breakOffFreshStart(SyncDevice &here)
    {
        static const char *const paths[]
            = {"/rest/connections", "/rest/folders", "/rest/saved_queries"};
        TestBackend::instance().fail(paths[below(3)], TestBackend::Html, 0, 99);
        QVERIFY_THROWS_EXCEPTION(StoreError, awaited(here.store.vault.startFresh()));
        TestBackend::instance().stopFailing();
    }

    void awaitPasses()
    {
        for (const auto &device : m_devices)
            QTRY_VERIFY(!device->sync.status().isSyncing());
    }

    QString nextPassword()
    {
        m_passwords.prepend(u"password "_s + m_saves.next());
        return m_passwords.first();
    }

    static QSet<QString> secretsOn(SyncDevice &device)
    {
        QSet<QString> secrets;
        for (const QJsonObject &entry : device.content())
            secrets.insert(secretOf(entry));
        secrets.remove({}); // folders have none
        return secrets;
    }

    // What the account had alone, or the device that was emptied.
    QSet<QString> nowhere()
    {
        QSet<QString> saves = m_saves.all - secretsInAccount();
        for (const auto &device : m_devices)
            saves -= secretsOn(*device);
        return saves;
    }

    // As an earlier version of the program has left the account and the devices.
    void forgetProofs()
    {
        awaitPasses(); // one that has read the proofs would still note that there are any
        QString changes = u"SET session_replication_role = replica;"_s; // the times stay
        readAccount([&](const SyncKind &kind, const QJsonObject &row) {
            const auto password = std::ranges::find_if(m_passwords, [&](const QString &one) {
                const auto opened = kind.open(row, SealingKey(one));
                return opened && opened->proof.holds;
            });
            for (auto column = row.begin(); column != row.end(); ++column) {
                if (password == m_passwords.end() || !column.key().startsWith("encrypted_"_L1)
                    || column->toString().isEmpty())
                    continue;
                const QString text = decryptWithPassphrase(column->toString(), *password);
                changes += u"UPDATE %1 SET %2 = '%3' WHERE id = '%4';"_s.arg(
                    kind.cloudTable, column.key(), encryptWithPassphrase(text, *password),
                    row["id"].toString());
            }
        });
        const QString copy = TestBackend::instance().query(
            u"SELECT encrypted_vault_payload FROM vault_recovery_backups WHERE user_id = '%1'"_s
                .arg(m_userId));
        for (const QString &password : std::as_const(m_passwords)) {
            if (const auto vaultId = vaultIdIn(copy.trimmed(), password))
                changes += u"UPDATE vault_recovery_backups SET encrypted_vault_payload = '%1'"
                           " WHERE user_id = '%2';"_s.arg(
                               sealAccountPayload(generateDeviceKeyMaterial(), password, *vaultId),
                               m_userId);
        }
        TestBackend::instance().query(changes);
        // These know of proofs.
        m_backup.reset();
        m_copy = {};
        static const QRegularExpression sealTime(u"@\\d+"_s);
        for (const auto &device : m_devices) {
            tell(*device, u"gets the version with proofs"_s);
            device->preferences.values.remove(u"sync_proven_kinds_"_s + m_userId);
            // That version noted none, so that nobody finishes its changes of the password.
            m_mayBeClosed |= device->preferences.values.remove(u"sync_earlier_passwords"_s);
            SqliteDatabase &database = device->store.store.database();
            for (const SyncKind *kind : SyncKind::all()) {
                for (EntryState state : kind->states(database, device->preferences)) {
                    state.seen.remove(sealTime);
                    if (kind->canChange())
                        kind->writeState(database, state);
                }
            }
        }
    }

    // Whatever password seals it.
    QSet<QString> secretsInAccount()
    {
        QSet<QString> secrets;
        readAccount([&](const SyncKind &kind, const QJsonObject &row) {
            for (const QString &password : std::as_const(m_passwords)) {
                if (const auto opened = kind.open(row, SealingKey(password)))
                    secrets.insert(secretOf(opened->content));
            }
        });
        return secrets;
    }

    QHash<QString, QString> versionsInAccount()
    {
        QHash<QString, QString> times;
        readAccount([&](const SyncKind &kind, const QJsonObject &row) {
            times.insert(entryKey(kind, row["id"].toString()), row["updated_at"].toString());
        });
        return times;
    }

    template <typename Take> void readAccount(Take take)
    {
        QStringList tables;
        for (const SyncKind *kind : SyncKind::all())
            tables.append(u"SELECT '%1', row_to_json(r) FROM %1 r WHERE user_id = '%2'"_s.arg(
                kind->cloudTable, m_userId));
        const QString rows = TestBackend::instance().query(tables.join(u" UNION ALL "_s));
        for (const QString &line : rows.split(u'\n', Qt::SkipEmptyParts)) {
            const QString table = line.section(u'\t', 0, 0);
            const auto kind = std::ranges::find(SyncKind::all(), table,
                                                [](auto *one) { return one->cloudTable; });
            take(**kind, QJsonDocument::fromJson(line.section(u'\t', 1).toUtf8()).object());
        }
    }

    // As the dialog does.
    static void clearAppData(SyncDevice &here)
    {
        const bool isSignedIn = here.account.isSignedIn();
        QueryHistoryNotifier history(here.store.store, here.preferences, here.ui.settings,
                                     here.store.cloud);
        if (isSignedIn)
            history.recordSavedQueryDeletions();
        clearSavedData(here.store.store, here.store.repositories,
                       SavedKind::Connections | SavedKind::SavedQueries, isSignedIn);
        here.sync.notifyLocalChange();
    }

    void changeBookmarks(SyncDevice &here)
    {
        QueryHistoryNotifier history(here.store.store, here.preferences, here.ui.settings,
                                     here.store.cloud);
        if (history.count() == 0 || below(2) == 0) {
            const QString save = m_saves.next();
            m_saves.all.insert(save);
            history.addEntry({.connectionName = u"c"_s, .query = save});
            const QList<HistoryEntry> entries = history.entries();
            const auto added = std::ranges::find(entries, save, &HistoryEntry::query);
            qCDebug(walkLog, "saves query %ls %ls", qUtf16Printable(added->uuid),
                    qUtf16Printable(save));
            history.setBookmarked(added->id, true);
            return;
        }
        const HistoryEntry entry = history.entries()[below(history.count())];
        qCDebug(walkLog, "query %ls %ls, %d", qUtf16Printable(entry.uuid),
                qUtf16Printable(entry.query), int(entry.bookmarked));
        (entry.bookmarked ? m_saves.deleted : m_saves.savedAgain).insert(entry.query);
        history.setBookmarked(entry.id, !entry.bookmarked);
    }

    // Requests to one table fail from some moment on.
    void sync(SyncDevice &here, TestBackend::Fault fault, int times)
    {
        static const char *const paths[]
            = {"/rest/connections", "/rest/folders", "/rest/saved_queries", "/rest/vault", "/rest"};
        TestBackend::instance().fail(paths[below(5)], fault, 0, times);
        awaited(here.sync.syncNow());
        TestBackend::instance().stopFailing();
    }

    // The program ends somewhere in a pass.
    void restart(SyncDevice &here)
    {
        for (auto &device : m_devices) {
            if (device.get() != &here)
                continue;
            m_hasEndedSending = true;
            device->sync.startSync();
            QElapsedTimer time;
            time.start();
            const int end = below(40);
            while (time.elapsed() < end)
                QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
            startAgain(here);
            return;
        }
    }

    SyncDevice &startAgain(
        const SyncDevice &here, const std::function<void(DeviceData &)> &between = [](auto &) {})
    {
        const auto device = std::ranges::find(m_devices, &here, &std::unique_ptr<SyncDevice>::get);
        DeviceData &data = here.data;
        device->reset();
        between(data);
        *device = std::make_unique<SyncDevice>(data);
        return **device;
    }

    // The user syncs, whatever that takes: a sign-in, or the account's present password.
    void follow(SyncDevice &here)
    {
        if (here.account.isSignedIn())
            awaited(here.sync.syncNow());
        if (!here.sync.status().isOn) { // switched off, or another device has ended the session
            if (!here.account.isSignedIn())
                here.signIn(m_email);
            here.sync.switchOn();
            here.sync.setPassword(here.data.password);
            awaited(here.sync.syncNow());
        }
        if (here.sync.status().isHalfEmptied) {
            QCOMPARE(awaited(here.store.cloud.vault->clear()), QString());
            m_saves.deleted += nowhere();
            awaited(here.sync.syncNow());
        }
        if (!here.sync.status().hasOtherPassword)
            return;
        // Another device may be changing it right now, so that a user would have to try again.
        const QStringList passwords = m_passwords + m_passwords + m_passwords;
        for (const QString &password : passwords) {
            const OpenedCopy copy = awaited(here.store.cloud.vault->opens(password));
            if (copy.answer == CloudData::Yes) {
                here.setPassword(password, copy);
                awaited(here.sync.syncNow());
                return;
            }
        }
        QFAIL("No password opens the account");
    }

    QRandomGenerator m_random;
    const QString m_email;
    QString m_userId;
    const bool m_hasAccountSteps;
    const bool m_isFromBefore; // half of the walk was in a version that gave no proofs
    std::vector<std::unique_ptr<DeviceData>> m_data;
    std::vector<std::unique_ptr<SyncDevice>> m_devices;
    Saves m_saves;
    QStringList m_passwords{DeviceData().password};
    QSet<QString> m_replaced; // in the account, by a user who could not open them there
    std::optional<QHash<QString, QString>> m_backup; // of the account: the times by entryKey()
    DeviceCopy m_copy;
    bool m_hasNewVault = false; // the account cannot tell what was deleted before
    bool m_isRestored = false; // the same
    bool m_mayBeClosed = false; // some of the account, by a password that no device has any more
    bool m_hasEndedSending = false; // nobody knows whether the service has read it
    // Who meets whom then depends on the machine, so that only a search for faults takes these
    // steps.
    const bool m_meetsByChance = qEnvironmentVariableIsSet("KORVEL_SEEDS");
};

class TestSyncRandom : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // KORVEL_FIRST_SEED=7 and the argument losesNothing:7 repeat a walk. With KORVEL_SEEDS=1000 the
    // search takes longer ones, on which devices meet by chance.
    void losesNothing_data()
    {
        QTest::addColumn<int>("seed");
        bool isChosen = false;
        int first = qEnvironmentVariableIntValue("KORVEL_FIRST_SEED", &isChosen);
        // Else each run of the tests takes the same walks, so that a change answers for what it
        // breaks.
        if (m_isSearch && !isChosen)
            first = QRandomGenerator::global()->bounded(1'000'000);
        const int count = m_isSearch ? qEnvironmentVariableIntValue("KORVEL_SEEDS") : 100;
        for (int seed = first; seed < first + count; ++seed)
            QTest::addRow("%d", seed) << seed;
    }
    void losesNothing()
    {
        QFETCH(int, seed);
        RandomWalk walk(seed, 1 + seed % 3, seed % 4 != 0, seed % 5 == 0);
        walk.run(m_isSearch ? 40 : 20);
        if (!QTest::currentTestFailed())
            walk.settle();
        if (!QTest::currentTestFailed())
            walk.check();
    }

private:
    const bool m_isSearch = qEnvironmentVariableIsSet("KORVEL_SEEDS");
};

QTEST_MAIN(TestSyncRandom)
#include "tst_sync_random.moc"
