#pragma once

#include "testing/fixtures/test_engine.h"
#include "testing/servers/client_tools.h"

#include <QRegularExpression>

// The servers' own tools, which tell what a database really holds and bring it back.

inline bool isPostgres(const TestEngine &server)
{
    return server.login().port == PostgresServer::instance().port();
}

inline QStringList addressOf(const TestEngine &server)
{
    return {"--host=127.0.0.1", QString("--port=%1").arg(server.login().port),
            (isPostgres(server) ? "--username=" : "--user=") + server.login().username};
}

// By the server's own tool, with the options that follow.
inline QByteArray dumpOf(const TestEngine &server, const QString &database,
                         const QStringList &options)
{
    if (server.isFile())
        return toolOutput("sqlite3", {database, ".dump"});
    return toolOutput(isPostgres(server) ? "pg_dump" : "mariadb-dump",
                      addressOf(server) + options + QStringList(database));
}

// Everything in the database, as two equal ones show it.
inline QString contentOf(const TestEngine &server, const QString &database)
{
    if (server.isFile()) {
        // The table of ANALYZE stands where it was first made.
        QStringList lines
            = QString::fromUtf8(dumpOf(server, database, {})).split(QLatin1Char('\n'));
        std::stable_partition(lines.begin(), lines.end(), [](const QString &line) {
            return !line.contains("sqlite_stat1") && !line.startsWith("ANALYZE");
        });
        return lines.join(QLatin1Char('\n'));
    }
    const QStringList options = isPostgres(server)
        ? QStringList{"--inserts", "-O", "-x"}
        : QStringList{"--skip-comments",    "--routines",    "--triggers",
                      "--hex-blob",         "--skip-opt",    "--create-options",
                      "--order-by-primary", "--no-create-db"};
    QStringList lines
        = QString::fromUtf8(dumpOf(server, database, options)).split(QLatin1Char('\n'));
    const QRegularExpression random("^\\\\(un)?restrict |^-- Dump|character_set");
    lines.removeIf([&random](const QString &line) { return random.match(line).hasMatch(); });
    // Defaults name the sequences of their own database in full.
    return lines.join(QLatin1Char('\n')).remove("`" + database + "`.");
}

// Runs a script as its server's client does, up to the first error.
inline void restore(const TestEngine &server, const QString &database, const QByteArray &script)
{
    if (server.isFile())
        // Newer clients refuse the rows of a full-text index, also those of their own dumps.
        toolOutput("sqlite3", {"-bail", "-cmd", ".dbconfig defensive off", database}, script);
    else if (isPostgres(server))
        toolOutput("psql", addressOf(server) + QStringList{"-Xqv", "ON_ERROR_STOP=1", database},
                   script);
    else
        toolOutput("mariadb",
                   addressOf(server) + QStringList{"--default-character-set=utf8mb4", database},
                   script);
}
