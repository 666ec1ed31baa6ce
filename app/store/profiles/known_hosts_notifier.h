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
    bool isLoading() const { return m_isLoading; }

    // Reads the list again. A failure is logged and leaves the list as it was.
    void load();

    // The next connection to that server asks again.
    WriteResult remove(const QString &id);

Q_SIGNALS:
    void listChanged();

private:
    KnownHostDao &m_knownHosts;
    QList<KnownHostRecord> m_list;
    bool m_isLoading = true; // until the first load has ended
};
