/*
 * Runs local changes as transactions and spreads the news: the lists hear of it through written(),
 * cloud sync through notifyLocalChange(). Changes made by cloud sync take the other way, from
 * noteOutdated() to announce(), and a list counts as outdated in between.
 */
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
    // Cleared before the signal, so that a list asking isOutdated() while it reads again is not
    // told to wait.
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

// Thrown through the transaction so that it is rolled back.
struct RowGone
{ };

WriteResult ProfileWriter::write(ProfileLists touched, const std::function<qint64()> &work)
{
    WriteResult result;
    try {
        if (!m_encryption.isLoaded())
            throw VaultLockedException();
        m_store.transaction([&work] {
            if (work() == 0)
                throw RowGone();
        });
    } catch (const RowGone &) {
        result.outcome = WriteResult::Gone;
    } catch (const std::exception &error) {
        return {WriteResult::Failed, QString::fromUtf8(error.what())};
    }
    // Sent for Gone too, since a list may still show the deleted row. Cloud sync hears only of Ok,
    // as otherwise nothing was stored.
    Q_EMIT written(touched);
    if (result.isOk())
        m_cloud.sync->notifyLocalChange();
    return result;
}
