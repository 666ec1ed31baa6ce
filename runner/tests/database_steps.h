#pragma once

#include "place.h"
#include "program_process.h"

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
