/*
 * Gathers what the account has and tells whether an entry can be counted on there. add() notes the
 * time of each row, and findClosed() marks the rows that the master password of the account does
 * not open. hold() only reads what these two have gathered, so they have to run first.
 */
#include "sync/cloud_versions.h"

#include "sync/cloud_time.h"
#include "sync/sync_kind.h"

using namespace Qt::StringLiterals;

static QString keyOf(const SyncKind &kind, const QJsonObject &row)
{
    return entryKey(kind, row["id"_L1].toString());
}

void CloudVersions::add(const SyncKind &kind, const QJsonArray &rows)
{
    for (const QJsonValue value : rows) {
        const QJsonObject row = value.toObject();
        times.insert(keyOf(kind, row), row["updated_at"_L1].toString());
    }
}

void CloudVersions::findClosed(const SyncKind &kind, const QJsonArray &rows,
                               const AccountPassword &password)
{
    QList<SealingKey> keys;
    for (const QString &one : QStringList(password.present) + password.earlier)
        keys.append(SealingKey(one));
    for (const QJsonValue value : rows) {
        const QJsonObject row = value.toObject();
        const auto opened = kind.open(row, keys);
        const bool isOpen = opened && !opened->isOfEarlierPassword;
        const bool wasOpen = opened && opened->isOfEarlierPassword;
        // What is sealed under the password of another device opens with none that is known here.
        const bool isHeld = (password.owner == AccountPassword::ThisDevice && isOpen)
            || (password.owner == AccountPassword::AnotherDevice && !isOpen && !wasOpen);
        if (isHeld)
            continue;
        closed.insert(keyOf(kind, row));
        if (isOpen || wasOpen)
            sealedBefore.insert(keyOf(kind, row));
    }
}

bool CloudVersions::hold(const QString &key, const QString &notedTime) const
{
    const auto time = times.constFind(key);
    // A noted time that cannot be read is later than nothing, so any open version will do for it.
    return time != times.cend() && !closed.contains(key) && !isBefore(*time, notedTime);
}
