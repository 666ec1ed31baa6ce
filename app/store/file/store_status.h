#pragma once

#include "ui/engine_objects.h"

#include <QTimer>
#include <QtQml/qqmlregistration.h>

class LocalStore;
class VaultNotifier;

// Tells views whether the saved profiles can be used and, if not, what the user can do about it.
class StoreStatus : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool isOpen READ isOpen NOTIFY changed)
    Q_PROPERTY(QString problemKey READ problemKey NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(QString filePath READ filePath CONSTANT)
    Q_PROPERTY(bool isSlow READ isSlow NOTIFY changed)
    Q_PROPERTY(bool lacksKeyStore READ lacksKeyStore NOTIFY changed)
    Q_PROPERTY(bool canMakeVault READ canMakeVault NOTIFY changed)
    Q_PROPERTY(bool canStartFresh READ canStartFresh NOTIFY changed)
    Q_PROPERTY(bool canOpenDamaged READ canOpenDamaged NOTIFY changed)

public:
    StoreStatus(const LocalStore &store, VaultNotifier &vault);
    static StoreStatus *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<StoreStatus>(engine);
    }

    bool isOpen() const;
    // The text that explains the problem; empty without one. Its {path} is the file's.
    QString problemKey() const;
    QString errorText() const;
    QString filePath() const;
    // The key store lets the program wait, perhaps for the user.
    bool isSlow() const { return m_isSlow; }

    // The problem is one of this machine, and no retry will mend it.
    bool lacksKeyStore() const;
    // A master password can do what the key store does not: nothing depends on a key yet.
    bool canMakeVault() const;
    // Nothing opens the saved data any more.
    bool canStartFresh() const;

    // Parts of the file can still be read.
    bool canOpenDamaged() const;

    Q_INVOKABLE void retry();
    Q_INVOKABLE void openDamaged();

Q_SIGNALS:
    void changed();

private:
    void onStateChanged();

    const LocalStore &m_store;
    VaultNotifier &m_vault;
    QTimer m_patience;
    bool m_isSlow = false;
};
