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
    Q_INVOKABLE bool schemasAreUsers(DatabaseSession *session) const; // who log in by a password
    Q_INVOKABLE QString createDatabase(DatabaseSession *session, const QString &name,
                                       const QString &owner) const;
    Q_INVOKABLE QString modifyDatabase(DatabaseSession *session, const QString &database,
                                       const QString &newName, const QString &owner) const;
    // The id of the engine's family in capitals.
    Q_INVOKABLE QString engine(DatabaseSession *session) const;
    Q_INVOKABLE bool canRename(DatabaseSession *session) const;
    Q_INVOKABLE bool takesOwner(DatabaseSession *session) const; // at CREATE DATABASE
    Q_INVOKABLE QString usualOwner(DatabaseSession *session) const;
    // Whether the text names one of these. Letter case and the number of blanks make no difference.
    Q_INVOKABLE bool isOneOf(const QString &typed, const QStringList &names) const;
    // Why the engine cannot keep the name; empty when it can.
    Q_INVOKABLE QString nameProblem(DatabaseSession *session, const QString &name) const;
};
