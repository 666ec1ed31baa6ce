#include "sync/password_change.h"

#include "account/backend_client.h"
#include "store/file/store_error.h"
#include "store/vault/earlier_passwords.h"
#include "store/vault/encryption_service.h"
#include "sync/cloud_time.h"
#include "sync/entry_upload.h"
#include "sync/fingerprints.h"
#include "sync/pass_work.h"

using namespace Qt::StringLiterals;

PasswordChange::PasswordChange(PassWork &work, BackendClient &client, const QString &userId,
                               const SyncKeys &keys)
    : m_work(work)
    , m_client(client)
    , m_userId(userId)
    , m_keys(keys)
{ }

// Where no known password opens the version there, the same one may be here.
static std::optional<QJsonObject> contentHere(const SyncKind &kind,
                                              const std::optional<StoredEntry> &here,
                                              const QString &cloudTime, const DeviceKey &deviceKey)
{
    if (!here || here->state.isDeleted || !isSameMoment(here->state.notedTime, cloudTime))
        return std::nullopt;
    EncryptionService encryption;
    encryption.setKeyMaterial(deviceKey);
    try {
        const QJsonObject content = kind.contentOf(here->values, encryption);
        const bool isNoted = !kind.canChange()
            || Fingerprints(here->state.seen).noted == fingerprintOf(content, deviceKey.key);
        return isNoted ? std::optional(content) : std::nullopt;
    } catch (const StoreError &) {
        return std::nullopt;
    }
}

static std::optional<QJsonObject> openEarlier(const SyncKind &kind, const QJsonObject &row,
                                              const QStringList &earlierPasswords)
{
    for (const QString &password : earlierPasswords) {
        if (const auto content = kind.open(row, password))
            return content;
    }
    return std::nullopt;
}

QCoro::Task<SyncReport> PasswordChange::finish()
{
    SyncReport report;
    EntryUpload upload(m_work, m_client, m_userId, report);
    for (const SyncKind *kind : SyncKind::all()) {
        if (!kind->isSealed())
            continue;
        TableRows all(kind->cloudTable);
        all.equal(u"user_id"_s, m_userId);
        const QJsonArray rows = co_await m_work.wait(m_client.select(ActFor::User, all));
        const auto seal
            = [kind, rows, keys = m_keys,
               deleted = DeletedQueries(m_work.store.preferences)](SqliteDatabase &database) {
                  QList<Outgoing> messages;
                  for (const QJsonValue value : rows) {
                      const QJsonObject row = value.toObject();
                      if (kind->open(row, keys.password))
                          continue;
                      const QString id = row["id"_L1].toString();
                      const QString time = row["updated_at"_L1].toString();
                      auto content = openEarlier(*kind, row, keys.earlierPasswords);
                      if (!content)
                          content = contentHere(*kind, kind->find(database, deleted, id), time,
                                                keys.deviceKey);
                      if (content)
                          messages.append({.verb = Outgoing::SealAnew,
                                           .kind = kind,
                                           .name = kind->nameOf(*content),
                                           .replacedTime = time,
                                           .row = kind->seal(id, *content, keys.password),
                                           .sent = {.id = id}});
                  }
                  return messages;
              };
        const QList<Outgoing> messages = co_await m_work.wait(m_work.store.store.beside(seal));
        upload.add(messages);
        co_await upload.sendAll();
    }
    if (!report.wantsAnother && report.problems.isEmpty())
        forgetEarlierPasswords(m_work.store.preferences, m_work.store.encryption,
                               m_keys.earlierPasswords);
    co_return report;
}
