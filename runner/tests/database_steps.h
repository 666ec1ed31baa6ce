#pragma once

#include "place.h"
#include "program_process.h"
#include "testing/sqlserver/tds_server.h"

#include <QTest>

// Where the walks through databases begin, and a step that they share.

// One for each row of the table below.
inline QMap<QString, Place> placesOnAllEngines()
{
    return {{"PostgreSQL", placeOn(PostgresServer::instance(), "PostgreSQL")},
            {"MariaDB", placeOn(MariaDbServer::instance(), "MariaDB")},
            {"SQLite", placeInFile()}};
}

inline void addEngineRows()
{
    QTest::addColumn<QString>("engine");
    for (const char *engine : {"PostgreSQL", "MariaDB", "SQLite"})
        QTest::newRow(engine) << QString(engine);
}

// The same with a stand-in for SQL Server, for walks that need nothing which it lacks.
inline QMap<QString, Place> placesWithSqlServer()
{
    QMap<QString, Place> places = placesOnAllEngines();
    places.insert("MSSQL", placeOn(TdsServer::instance(), "MSSQL"));
    return places;
}

inline void addRowsWithSqlServer()
{
    addEngineRows();
    QTest::newRow("MSSQL") << QString("MSSQL");
}

// A name that was written without quotes, as the server keeps it.
inline QString kept(const Place &place, const QString &name)
{
    return place.profile.engine == EngineType::Oracle ? name.toUpper() : name;
}

// Starts the program and opens a profile there.
inline bool openWorkspace(ProgramProcess &program, const Place &place)
{
    return program.start() && program.click(place.profile.name) && program.shows("CONNECTED")
        && program.focuses("SQL EDITOR");
}

inline void runInEditor(ProgramProcess &program, const QString &sql)
{
    QVERIFY(program.click("SQL EDITOR"));
    QVERIFY(program.focuses("SQL EDITOR"));
    program.press({"ctrl+a"});
    program.type(sql);
    program.press({"ctrl+Return"});
}

// Finds a node by searching the tree, and takes an entry of its menu.
inline bool chooseInTree(ProgramProcess &program, const QString &node, const QString &entry)
{
    const QString search("Search tables or columns...");
    if (!program.click(search) || !program.focuses(search))
        return false;
    ProgramProcess::press({"Down"});
    ProgramProcess::type(node);
    if (!program.focuses(node))
        return false;
    ProgramProcess::press({"Menu"});
    return program.click(entry);
}
