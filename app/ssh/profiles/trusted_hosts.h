#pragma once

#include "store/profiles/profile_lines.h"
#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QtQml/qqmlregistration.h>

class KnownHostsNotifier;
struct UiHolders;

// The servers whose host keys the user trusts, as the page of them shows them.
class TrustedHosts : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // Cards with id, address, keyType, fingerprint, fingerprintSha256, createdAt and summary.
    Q_PROPERTY(ProfileLines *lines READ lines CONSTANT)
    Q_PROPERTY(int unreadableCount READ unreadableCount NOTIFY changed)

public:
    TrustedHosts(KnownHostsNotifier &hosts, UiHolders &ui);
    static TrustedHosts *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<TrustedHosts>(engine);
    }

    ProfileLines *lines() { return &m_lines; }
    int unreadableCount() const;

    Q_INVOKABLE void refresh();
    // Removes the host when the user agrees.
    Q_INVOKABLE void confirmRemoval(const QString &id, const QString &address);

Q_SIGNALS:
    void changed();

private:
    QCoro::Task<void> removeIfConfirmed(QString id, QString address);

    KnownHostsNotifier &m_hosts;
    UiHolders &m_ui;
    ProfileLines m_lines;
};
