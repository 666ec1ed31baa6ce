#pragma once

#include "ui/engine_objects.h"

#include <QtQml/qqmlregistration.h>

class SshKeysNotifier;

// The saved SSH keys as views show them: without their secrets.
class SavedSshKeys : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QVariantList all READ all NOTIFY changed)
    Q_PROPERTY(QVariantList choices READ choices NOTIFY changed)

public:
    explicit SavedSshKeys(SshKeysNotifier &keys);
    static SavedSshKeys *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SavedSshKeys>(engine);
    }

    // Entries {id, name, keyType}; certificates are among them.
    QVariantList all() const;
    // The private keys as entries of an AppComboBox.
    QVariantList choices() const;

Q_SIGNALS:
    void changed();

private:
    SshKeysNotifier &m_keys;
};
