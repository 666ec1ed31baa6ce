#pragma once

#include "store/profiles/profile_repositories.h"
#include "store/profiles/profile_writer.h"

#include <QObject>

// The host keys that the user trusts, for the page that lists them. They are no profiles: cloud
// sync never hears of them.
class KnownHostsNotifier : public QObject
{
    Q_OBJECT

public:
    explicit KnownHostsNotifier(KnownHostDao &knownHosts);

    const QList<KnownHostRecord> &list() const { return m_list; }
    // Rows that do not open with this device's key: their servers are asked about as new ones.
    int unreadableCount() const { return m_unreadableCount; }

    // Reads the list again. A failure is logged and leaves the list as it was.
    void load();

    // The next connection to that server asks again.
    WriteResult remove(const QString &id);

Q_SIGNALS:
    void listChanged();

private:
    KnownHostDao &m_knownHosts;
    QList<KnownHostRecord> m_list;
    int m_unreadableCount = 0;
};
