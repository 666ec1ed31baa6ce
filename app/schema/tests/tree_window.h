/*
 * Drives the schema tree of a workspace in a window and reads results back through a client that
 * shares no connection with the session. Opening by engine name makes a new database and leaves
 * its settings in the profile, which the reading client then uses, so the profile has to be filled
 * first. Actions on nodes wait until the tree shows the text. A failed connection, a node that
 * does not appear or a missing menu entry ends the whole process through qFatal.
 */
#pragma once

#include "sessions/tests/profile_fixture.h"
#include "testing/view_window.h"
#include "testing/workspace_fixture.h"

#include <QProcess>
#include <QTest>

// The workspace in a window, whose tree is used through its menus; another client tells what is
// really stored.
class TreeWindow
{
public:
    TreeWindow()
    {
        workspace.giveTo(window.view.engine());
        workspace.ui.pageRegistry.add("workspace.results", {}); // of a room above this one
    }

    // A session on a new database.
    DatabaseSession *open(const QString &engine)
    {
        if (engine == "SQLite") {
            profile = workspace.sqliteProfile(QUuid::createUuid().toString(QUuid::Id128));
        } else if (engine == "MariaDB") {
            profile = mariaDbProfile();
            profile.database = MariaDbServer::instance().createDatabase();
        } else {
            profile = postgresProfile();
            profile.database = PostgresServer::instance().createDatabase();
        }
        return open();
    }
    // Connects with the profile as it stands, so a test can change its port or user first.
    DatabaseSession *open()
    {
        DatabaseSession *session = workspace.open(profile);
        if (!session->errorText().isEmpty())
            qFatal("%s", qPrintable(session->errorText()));
        return session;
    }
    void show() { window.show("Korvel.Sessions", "WorkspaceHostScreen"); }

    // By the engine's own client.
    QString stored(const QString &sql) const { return stored(sql, profile.database); }
    QString stored(const QString &sql, const QString &database) const
    {
        if (profile.engine == EngineType::MariaDb)
            return MariaDbServer::instance().query(sql, database).trimmed();
        if (profile.engine == EngineType::PostgreSql)
            return PostgresServer::instance().query(sql, database).trimmed();
        QProcess client;
        client.start("sqlite3", {"-batch", "-separator", "\t", database, sql});
        client.waitForFinished();
        // Errors are appended to the output, so a refused statement shows up in a comparison
        // instead of passing for an empty result.
        return QString::fromUtf8(client.readAll() + client.readAllStandardError()).trimmed();
    }

    // The last row of that name, once the tree shows it.
    int rowOf(DatabaseSession *session, const QString &text)
    {
        const SchemaTreeModel &tree = *workspace.explorers.explorerOf(session)->rows();
        int row = -1;
        // Searches again at each poll, as the tree fills while events run. It goes from the end:
        // with rows a, b, a the text "a" gives 2, and without a match row ends at -1.
        const auto find = [&] {
            for (row = int(tree.rows().size()) - 1; row >= 0 && tree.rows()[row].text != text;)
                --row;
            return row >= 0;
        };
        if (!QTest::qWaitFor(find))
            qFatal("The tree shows no %s", qPrintable(text));
        return row;
    }
    void activate(DatabaseSession *session, const QString &text)
    {
        const int row = rowOf(session, text);
        workspace.explorers.explorerOf(session)->activate(row);
    }
    void choose(DatabaseSession *session, const QString &node, const QString &entry)
    {
        const int row = rowOf(session, node);
        SchemaExplorerState &explorer = *workspace.explorers.explorerOf(session);
        for (const SchemaMenuEntry &offered : explorer.menu(row)) {
            if (offered.text == entry) {
                explorer.choose(offered);
                return;
            }
        }
        qFatal("%s has no entry %s", qPrintable(node), qPrintable(entry));
    }

    // Must stay above the window, which is built from its ui and has to be destroyed before it.
    WorkspaceFixture workspace;
    ViewWindow window{workspace.ui};
    ConnectionSettings profile;
};
