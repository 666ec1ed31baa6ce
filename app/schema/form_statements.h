#pragma once

#include "sessions/database_session.h"

// What forms of databases and schemas need of the SQL library, for a session's engine.
class FormStatements : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    using QObject::QObject;

    Q_INVOKABLE QString createSchema(DatabaseSession *session, const QString &name) const;
    // Why the engine cannot keep the name; empty when it can.
    Q_INVOKABLE QString nameProblem(DatabaseSession *session, const QString &name) const;
};
