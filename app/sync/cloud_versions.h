#pragma once

#include <QHash>
#include <QJsonArray>
#include <QSet>
#include <QStringList>

class SyncKind;

// How this device stands with the master password of the account.
struct AccountPassword
{
    enum Owner { ThisDevice, AnotherDevice, Nobody }; // nobody uses the password that it has
    Owner owner = ThisDevice;
    QString present; // of this device
    QStringList earlier;
};

// What the account has at one moment, by entryKey().
struct CloudVersions
{
    QHash<QString, QString> times;
    QSet<QString> closed; // whoever signs in cannot open these
    QSet<QString> sealedBefore; // but this device can

    void add(const SyncKind &kind, const QJsonArray &rows);
    // Of whole rows. Each takes a cipher a few times, which is no work for the UI thread.
    void findClosed(const SyncKind &kind, const QJsonArray &rows, const AccountPassword &password);
    // Whether whoever signs in finds the version that was noted, or a later one.
    bool hold(const QString &key, const QString &notedTime) const;
};
