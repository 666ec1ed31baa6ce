#pragma once

#include <QJsonObject>
#include <QString>

// What each row of a synced table notes for cloud sync. Times are kept as the texts they came as:
// those of the cloud carry microseconds, which QDateTime would drop.
struct SyncColumns
{
    int dirty = 0;
    int deleted = 0;
    QString lastLocalChangeAt; // null where the column is
    QString lastCloudUpdatedAt;

    void addTo(QJsonObject &map) const;
};

// The columns of a new row: changed here and never synced, unless the map says otherwise.
SyncColumns syncColumnsForInsert(const QJsonObject &map);

// The columns of a changed row. A cloud time says that the change came from there; without one it
// is the user's.
SyncColumns syncColumnsForUpdate(const QJsonObject &map, const QString &cloudTime = {});

// The current moment as the store writes it: UTC with milliseconds or microseconds and "Z". Another
// text at each call.
QString nowText();

// The same as the creation times are written: local, without a zone.
QString localNowText();
