#pragma once

#include <QCoroTask>
#include <QObject>
#include <QPointer>

class ConnectionsNotifier;
class DatabaseSession;
class QueryEditors;
class SchemaExplorers;
class SessionClosing;
class WorkspaceParts;
struct UiHolders;

// Lets the tree, the tabs and the profile follow when a session has created, renamed or dropped a
// database. Also while no tree is shown.
class DatabaseChanges : public QObject
{
    Q_OBJECT

public:
    struct Holders
    {
        WorkspaceParts &parts;
        SessionClosing &closing;
        QueryEditors &editors;
        SchemaExplorers &explorers;
        ConnectionsNotifier &connections;
        UiHolders &ui;
    };

    explicit DatabaseChanges(const Holders &holders);

private:
    void handleSchemaChange(DatabaseSession *session, const QString &oldName,
                            const QString &newName);
    void noteRenamed(DatabaseSession *session, const QString &oldName, const QString &newName);
    void changeProfile(const QString &id, const QJsonObject &changes);
    QCoro::Task<void> tellOfCreated(QPointer<DatabaseSession> session, QString name);

    const Holders m_holders;
};
