#pragma once

#include "sessions/database_session.h"

// The databases that the editor's tabs of one session can run in. Belongs to the session; asked on
// the service session, so it disturbs no open transaction.
class DatabaseNames : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each database session has one")
    Q_PROPERTY(QStringList names READ names NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)
    Q_PROPERTY(bool hasServerLevel READ hasServerLevel NOTIFY changed)

public:
    explicit DatabaseNames(DatabaseSession &session);

    QStringList names() const { return m_names; }
    QString errorText() const { return m_errorText; } // the session stays connected all the same
    // A SQLite session is one file: its tabs have nothing to choose.
    bool hasServerLevel() const;

    Q_INVOKABLE void refreshSchema();
    // Made by a run of this session, so its tabs can choose it even when the connection is meant
    // for one database.
    void addCreated(const QString &name);
    // Before the names are read again.
    void noteNewName(const QString &before, const QString &now);

Q_SIGNALS:
    void changed();
    // The session leads elsewhere than before: nothing that was read there holds any longer.
    void serverChanged();

private:
    void noteServer();
    void noteProfile();
    QCoro::Task<void> load();
    void set(QStringList names, QString errorText);

    DatabaseSession &m_session;
    std::optional<ConnectionSettings> m_server; // as it was last connected to
    QStringList m_names;
    QStringList m_created;
    QString m_errorText;
    int m_lastLoad = 0;
};
