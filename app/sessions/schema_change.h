#pragma once

#include "sessions/database_session.h"

#include <functional>

// Runs the statement that a form has built, in the service session on the named database, and tells
// the form how it went. The statement can be cancelled on the server.
class SchemaChange : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(DatabaseSession *session MEMBER m_session REQUIRED)
    // Takes the place of the placeholder in what is sent, and of nothing that anybody sees.
    Q_PROPERTY(QString password MEMBER m_password)
    Q_PROPERTY(bool running READ isRunning NOTIFY changed)
    Q_PROPERTY(bool cancelling READ isCancelling NOTIFY changed)
    Q_PROPERTY(QString waitingNote READ waitingNote NOTIFY changed)
    Q_PROPERTY(QString note READ note NOTIFY changed)
    Q_PROPERTY(QVariantMap result READ result NOTIFY changed)

public:
    using QObject::QObject;
    ~SchemaChange() override;

    bool isRunning() const { return m_running; }
    bool isCancelling() const { return m_running && m_cancel.isCancelled(); }
    // What the run may be waiting for, when the tab itself can hold it up.
    QString waitingNote() const;
    // How much of the last text is done, where the engine could not take it back; or that there was
    // nothing to do.
    QString note() const { return m_note; }
    // What a success has done to databases: oldDatabase, newDatabase, and the count of what was
    // ended.
    QVariantMap result() const { return m_result; }

    // One text at a time: a second call during a run does nothing.
    Q_INVOKABLE void run(const QString &sql, const QString &database);
    // The same for the row of a form: a value that does not fit is an error on every server.
    Q_INVOKABLE void insertRow(const QString &sql, const QString &database);
    // A text that changes a table, unless the check throws an EngineError right before it does.
    using Check = std::function<void(const EngineCatalog &, EngineSession &)>;
    void defineTable(const QString &sql, const QString &database, const Check &check);
    // A text that may rename the database: nobody may stand inside.
    Q_INVOKABLE void alterDatabase(const QString &sql, const QString &name, const QString &newName);
    Q_INVOKABLE void dropDatabase(const QString &name);
    // Ends the sessions of all others there.
    Q_INVOKABLE void disconnectSessions(const QString &name);
    Q_INVOKABLE void cancel();

Q_SIGNALS:
    void changed();
    void succeeded();
    // With all that the server says. `isOpen`: nobody can know whether the statement ran, so that
    // it must not be tried again.
    void failed(const QString &errorText, bool isOpen);
    // A statement failed or was cancelled behind others that stay done: this text is still to do.
    void restLeft(const QString &sql);

private:
    using Work
        = std::function<QCoro::Task<QList<StatementOutcome>>(DatabaseAdapter &, CancelToken)>;

    bool hasStatement(const QString &sql);
    void runScript(const QString &sql, const QString &database, const RunOptions &options);
    void start(const QString &sql, const QVariantMap &result, Work work);
    QCoro::Task<void> perform(QString sql, QVariantMap result, Work work);
    void noteRest(const QString &sql, const QList<StatementOutcome> &outcomes);

    QPointer<DatabaseSession> m_session;
    QString m_password;
    CancelToken m_cancel;
    QString m_note;
    QVariantMap m_result;
    bool m_running = false;
};
