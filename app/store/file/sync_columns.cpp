/*
 * Carries the sync columns between structs and JSON maps and chooses the values a map leaves out.
 * A new row or a user's change is dirty by default, a change with a cloud time is not. Local
 * changes take their time from nowText().
 */
#include "store/file/sync_columns.h"

#include "store/file/record_maps.h"

#include <QDateTime>

using namespace Qt::StringLiterals;

void SyncColumns::addTo(QJsonObject &map) const
{
    map["sync_dirty"_L1] = dirty;
    map["sync_deleted"_L1] = deleted;
    map["sync_last_local_change_at"_L1] = textOrNull(lastLocalChangeAt);
    map["sync_last_cloud_updated_at"_L1] = textOrNull(lastCloudUpdatedAt);
}

static int flag(const QJsonObject &map, QLatin1StringView key, int absent)
{
    const QJsonValue value = map.value(key);
    if (value.isNull() || value.isUndefined())
        return absent;
    // Whatever is no whole number, such as the text "1" or true, becomes -1 and is refused like 2
    // would be.
    const qint64 number = value.toInteger(-1);
    if (number != 0 && number != 1)
        throwWrongType(key);
    return int(number);
}

static SyncColumns syncColumns(const QJsonObject &map, int dirty, const QString &changedAt,
                               const QString &cloudTime)
{
    SyncColumns columns;
    columns.dirty = flag(map, "sync_dirty"_L1, dirty);
    columns.deleted = flag(map, "sync_deleted"_L1, 0);
    columns.lastLocalChangeAt = optionalText(map, "sync_last_local_change_at"_L1, changedAt);
    columns.lastCloudUpdatedAt = optionalText(map, "sync_last_cloud_updated_at"_L1, cloudTime);
    return columns;
}

SyncColumns syncColumnsForInsert(const QJsonObject &map)
{
    return syncColumns(map, 1, nowText(), {});
}

SyncColumns syncColumnsForUpdate(const QJsonObject &map, const QString &cloudTime)
{
    // The test is for null: an empty but non-null text still counts as a cloud time.
    if (!cloudTime.isNull())
        return syncColumns(map, 0, cloudTime, cloudTime);
    // For a user's change the map decides only the deleted flag and the last cloud time; dirty and
    // the change time are overwritten below.
    SyncColumns columns = syncColumns(map, 1, {}, {});
    columns.dirty = 1;
    columns.lastLocalChangeAt = nowText();
    return columns;
}

// Cloud sync tells by this time whether a row was saved again while an earlier version was under
// way, so no two saves may share it.
QString nowText()
{
    using std::chrono::microseconds;
    static qint64 last = 0;
    const auto time = std::chrono::system_clock::now().time_since_epoch();
    qint64 now = std::chrono::duration_cast<microseconds>(time).count();
    // With last at 5000, a clock reading of 5000 or 4500 gives 5001. A reading of 4000 or less
    // means the clock was set back, and is followed.
    if (now <= last && now > last - 1000)
        now = last + 1;
    last = now;
    QString text = QDateTime::fromMSecsSinceEpoch(now / 1000, Qt::UTC).toString(Qt::ISODateWithMs);
    // The rest goes in before the final "Z": 1500042 microseconds give "01.500Z" and a rest of 42,
    // padded to "042", so the text ends in "01.500042Z".
    if (now % 1000 != 0)
        text.insert(text.size() - 1, u"%1"_s.arg(now % 1000, 3, 10, QLatin1Char('0')));
    return text;
}

QString localNowText()
{
    return QDateTime::currentDateTime().toString(Qt::ISODateWithMs);
}
