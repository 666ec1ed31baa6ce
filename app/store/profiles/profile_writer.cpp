#include "store/profiles/profile_writer.h"

#include "store/cloud_services.h"
#include "store/file/local_store.h"
#include "store/vault/encryption_service.h"

using namespace Qt::StringLiterals;

ProfileWriter::ProfileWriter(LocalStore &store, EncryptionService &encryption,
                             const CloudServices &cloud)
    : m_store(store)
    , m_encryption(encryption)
    , m_cloud(cloud)
{ }

QCoro::Task<bool> ProfileWriter::syncNow()
{
    return m_cloud.sync->syncNow();
}

void ProfileWriter::announce(ProfileLists touched)
{
    m_outdated &= ~touched;
    Q_EMIT written(touched);
}

bool ProfileWriter::isOutdated(ProfileList list)
{
    if (!m_outdated.testFlag(list))
        return false;
    m_store.transaction([] {}); // comes behind the one that is under way
    return true;
}

void ProfileWriter::noteEdited(const QString &id, const QObject *form)
{
    const bool isEdited = edited.contains(id); // by a form that may know an older version
    edited.hold(id, form);
    if (isEdited)
        return;
    // A sync that was already writing the entry comes first.
    m_store.transaction([&] { m_othersVersions.noteRead(m_store.database(), id); });
}

qint64 ProfileWriter::fileState()
{
    return m_store.database().writes().others;
}

// Thrown through the transaction so that it is rolled back.
struct RowGone
{ };

WriteResult ProfileWriter::write(ProfileLists touched, const std::function<qint64()> &work)
{
    WriteResult result;
    try {
        if (!m_encryption.isLoaded())
            throw VaultLockedException();
        const auto changed = m_store.transaction([this, &work] {
            SqliteDatabase &database = m_store.database();
            const auto before = m_othersVersions.beforeWrite(database, edited.ids(),
                                                             olderName ? olderName() : u"{name}"_s);
            if (work() == 0)
                throw RowGone();
            return OthersVersions::afterWrite(database, before);
        });
        m_othersVersions.noteWritten(changed);
    } catch (const RowGone &) {
        result.outcome = WriteResult::Gone;
    } catch (const std::exception &error) {
        return {WriteResult::Failed, QString::fromUtf8(error.what())};
    }
    Q_EMIT written(touched);
    if (result.isOk())
        m_cloud.sync->notifyLocalChange();
    return result;
}
