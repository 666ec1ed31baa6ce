#pragma once

#include "sessions/connect_profile.h"

#include <QObject>
#include <QTimer>
#include <QtQml/qqmlregistration.h>

// The database session of one workspace tab: made when the tab opens, destroyed when it closes.
// What other rooms keep for the tab hangs on it as children.
class DatabaseSession : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Opened tabs have one")
    Q_PROPERTY(Status status READ status NOTIFY statusChanged)
    Q_PROPERTY(QString errorText READ errorText NOTIFY statusChanged)
    Q_PROPERTY(QString engineLine READ engineLine NOTIFY statusChanged)
    Q_PROPERTY(QString profileId READ profileId CONSTANT)
    Q_PROPERTY(QString name READ name NOTIFY profileChanged)
    Q_PROPERTY(QString engineName READ engineName NOTIFY profileChanged)
    Q_PROPERTY(QString hostLine READ hostLine NOTIFY profileChanged)
    Q_PROPERTY(QVariantMap details READ details NOTIFY profileChanged)
    Q_PROPERTY(bool settingsWait READ settingsWait NOTIFY profileChanged)

public:
    enum Status { Disconnected, Connecting, Connected, Error };
    Q_ENUM(Status)

    DatabaseSession(const ConnectionSettings &profile, ConnectServices services, QObject *parent);
    ~DatabaseSession() override;

    Status status() const { return m_status; }
    QString errorText() const { return m_errorText; } // with Error
    QString serverVersion() const; // empty while not connected
    QString engineLine() const; // "PostgreSQL 15.8", without the number while not connected

    // The one that the session was opened with, under its present name.
    const ConnectionSettings &profile() const { return m_profile; }
    QString profileId() const { return m_profile.id; }
    QString name() const { return m_profile.name; }
    QString engineName() const { return m_profile.engine.text(); }
    QString hostLine() const; // host and port, or the path of the file
    // What the user may see of the settings: type, host, port, database, username, ssl, sshHost.
    QVariantMap details() const;
    // True when the profile was changed and the session could not end for it: the new settings hold
    // from the next connect.
    bool settingsWait() const { return m_newProfile.has_value(); }

    // Null while not connected. A new connection has a new adapter.
    DatabaseAdapter *adapter() const { return m_connected.adapter.get(); }
    bool hasOpenTransaction() const;
    bool isBusy() const { return adapter() && adapter()->isBusy(); }
    Dialect dialect() const; // the engine's, also while not connected
    // As forms need it, whose statements run beside the editor's session.
    Dialect serviceDialect() const;
    // Where statements run that name no database, or will run once the session stands again.
    QString currentDatabase() const;

    // Returns when the attempt has ended; a new one cancels the one before.
    QCoro::Task<void> connectToDatabase();
    // The same for a button.
    Q_INVOKABLE void reconnect();
    // Cancels what runs and lets adapter and route go, without waiting. The next connect leads back
    // to the database that the session stood in.
    Q_INVOKABLE void close();

    // The stored profile was changed. New settings end the session, once nothing runs in it and
    // unless it holds something of the user's: an open transaction, temporary tables, own settings.
    // A new name, folder or database does not.
    void updateProfile(const ConnectionSettings &profile);

Q_SIGNALS:
    void statusChanged();
    void profileChanged();
    // The database, the transaction or the connection of the editor's session changed.
    void stateChanged();

private:
    void setStatus(Status status, const QString &errorText = {});
    void dropConnection();
    void setProfile(const ConnectionSettings &profile);

    const ConnectServices m_services;
    ConnectionSettings m_profile;
    std::optional<ConnectionSettings> m_newProfile;
    ConnectedProfile m_connected;
    CancelToken m_attempt;
    QTimer m_untilIdle; // looks again whether the new profile may end the session
    QString m_lostDatabase;
    Status m_status = Disconnected;
    QString m_errorText;
};
