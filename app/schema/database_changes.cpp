/*
 * Passes the news that a session has created, renamed or dropped a database on to the trees,
 * editors, database lists and the saved profile. The databaseChanged signal brings an old and a
 * new name, and which of them is empty selects the case. Renames and drops are settled within the
 * handler, while a creation goes on as a flow, since it may wait for an answer in a dialog. Both
 * paths write the profile through the same helper.
 */
#include "schema/database_changes.h"

#include "editor/query_editors.h"
#include "flow/flow.h"
#include "schema/schema_explorers.h"
#include "sessions/session_closing.h"
#include "sessions/workspace_parts.h"
#include "store/profiles/connections_notifier.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

DatabaseChanges::DatabaseChanges(const Holders &holders)
    : m_holders(holders)
{
    connect(&holders.parts, &WorkspaceParts::databaseChanged, this,
            &DatabaseChanges::handleSchemaChange);
}

void DatabaseChanges::handleSchemaChange(DatabaseSession *session, const QString &oldName,
                                         const QString &newName)
{
    if (oldName.isEmpty()) {
        m_holders.parts.databasesOf(session)->addCreated(newName);
        startFlow("Telling of a new database failed", tellOfCreated(session, newName));
        return;
    }
    if (newName.isEmpty())
        m_holders.editors.editorOf(session)->noteDropped(oldName);
    else
        noteRenamed(session, oldName, newName);
    // The editor's session has moved by now, so that the new profile does not end it. Of a dropped
    // database the profile keeps the place where the session stands instead.
    const ConnectionSettings &profile = session->profile();
    // A profile that names some other database stays as it is.
    if (profile.database == oldName) {
        QString now = newName;
        // With the session now on "postgres", dropping "shop" writes "postgres"; with the session
        // still on "shop", the name is written empty. A rename of "shop" to "store" writes
        // "store".
        if (now.isEmpty() && session->currentDatabase() != oldName)
            now = session->currentDatabase();
        changeProfile(profile.id, {{u"dbName"_s, now}});
    }
    m_holders.parts.databasesOf(session)->refreshSchema();
}

void DatabaseChanges::noteRenamed(DatabaseSession *session, const QString &oldName,
                                  const QString &newName)
{
    m_holders.explorers.explorerOf(session)->renameDatabase(oldName, newName);
    m_holders.editors.editorOf(session)->renameDatabase(oldName, newName);
    m_holders.parts.databasesOf(session)->noteNewName(oldName, newName);
}

void DatabaseChanges::changeProfile(const QString &id, const QJsonObject &changes)
{
    const WriteResult result = m_holders.connections.changeKeys(id, changes);
    // Callers get no result and go on after a failure, so the user is told here.
    if (result.outcome == WriteResult::Failed) {
        m_holders.ui.snackBar.show(u"The connection was not saved: "_s + result.errorText,
                                   SnackBar::Danger);
    }
}

// Runs on after the signal handler has returned, so it takes a QPointer and its own copy of the
// name instead of references.
QCoro::Task<void> DatabaseChanges::tellOfCreated(QPointer<DatabaseSession> session, QString name)
{
    UiHolders &ui = m_holders.ui;
    m_holders.editors.editorOf(session)->leaveCreatedDatabase(name);
    if (session->profile().allDatabases) {
        ui.snackBar.show(ui.translator.translate(u"db_created_title"_s) + u": \"%1\""_s.arg(name));
        co_return;
    }
    const QVariantMap properties{{u"database"_s, name}};
    const QVariant answer = co_await whileAlive(
        this, ui.dialogs.open(moduleFile(u"Schema", u"CreatedDatabaseDialog"), properties));
    // The session can end while the dialog is open.
    if (!session)
        co_return;
    const QString id = session->profileId();
    // An answer other than these two leaves the profile and the session alone.
    if (answer == u"all"_s) {
        changeProfile(id, {{u"allDatabases"_s, true}});
    } else if (answer == u"switch"_s) {
        changeProfile(id, {{u"dbName"_s, name}});
        // Else the next CREATE TABLE would land in the old one.
        m_holders.editors.editorOf(session)->followProfileTo(name);
        m_holders.closing.reconnect(session);
    }
}
