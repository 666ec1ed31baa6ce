#include "sync/cloud_versions.h"

#include "sync/cloud_time.h"
#include "sync/sync_kind.h"

using namespace Qt::StringLiterals;

void CloudVersions::add(const SyncKind &kind, const QJsonArray &rows,
                        const AccountPassword &password)
{
    const auto opens = [&](const QJsonObject &row, const QString &one) {
        return !one.isEmpty() && kind.open(row, one).has_value();
    };
    for (const QJsonValue value : rows) {
        const QJsonObject row = value.toObject();
        const QString key = entryKey(kind, row["id"_L1].toString());
        times.insert(key, row["updated_at"_L1].toString());
        if (!kind.isSealed() || row.size() == 2)
            continue;
        const bool isOpen = opens(row, password.present);
        const bool wasOpen = std::ranges::any_of(
            password.earlier, [&](const QString &earlier) { return opens(row, earlier); });
        // What is sealed under a password of another device opens with none that is known here.
        const bool isHeld = (password.owner == AccountPassword::ThisDevice && isOpen)
            || (password.owner == AccountPassword::AnotherDevice && !isOpen && !wasOpen);
        if (isHeld)
            continue;
        closed.insert(key);
        if (isOpen || wasOpen)
            sealedBefore.insert(key);
    }
}

bool CloudVersions::hold(const QString &key, const QString &notedTime) const
{
    const auto time = times.constFind(key);
    return time != times.cend() && !closed.contains(key) && !isBefore(*time, notedTime);
}
