#pragma once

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
    Q_PROPERTY(QVariantList all READ all NOTIFY changed)

public:
    TrustedHosts(KnownHostsNotifier &hosts, UiHolders &ui);
    static TrustedHosts *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<TrustedHosts>(engine);
    }

    // Entries {id, address, keyType, fingerprint, fingerprintSha256, createdAt, summary}.
    QVariantList all() const;

    Q_INVOKABLE void refresh();
    // Removes the host when the user agrees.
    Q_INVOKABLE void confirmRemoval(const QString &id, const QString &address);

Q_SIGNALS:
    void changed();

private:
    QCoro::Task<void> removeIfConfirmed(QString id, QString address);

    KnownHostsNotifier &m_hosts;
    UiHolders &m_ui;
};
