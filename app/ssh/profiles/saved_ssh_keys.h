#pragma once

#include "store/profiles/profile_lines.h"
#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QtQml/qqmlregistration.h>

class SshKeysNotifier;
struct UiHolders;

// The saved SSH keys as views show them, without their secrets.
class SavedSshKeys : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // Cards with id, name and keyType; certificates are among them.
    Q_PROPERTY(ProfileLines *lines READ lines CONSTANT)
    Q_PROPERTY(QVariantList choices READ choices NOTIFY changed)
    Q_PROPERTY(bool isRefreshing READ isRefreshing NOTIFY isRefreshingChanged)

public:
    SavedSshKeys(SshKeysNotifier &keys, UiHolders &ui);
    static SavedSshKeys *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SavedSshKeys>(engine);
    }

    ProfileLines *lines() { return &m_lines; }
    // The private keys as entries of an AppComboBox.
    QVariantList choices() const;

    bool isRefreshing() const { return m_isRefreshing; }
    Q_INVOKABLE void refresh();
    // Deletes the key when the user agrees.
    Q_INVOKABLE void confirmDeleteSshKey(const QString &id, const QString &name);

Q_SIGNALS:
    void changed();
    void isRefreshingChanged();

private:
    QCoro::Task<void> refreshOnce();
    void setRefreshing(bool isRefreshing);
    QCoro::Task<void> deleteIfConfirmed(QString id, QString name);

    SshKeysNotifier &m_keys;
    UiHolders &m_ui;
    ProfileLines m_lines;
    bool m_isRefreshing = false;
};
