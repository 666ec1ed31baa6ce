#pragma once

#include "program_process.h"

// Steps by keyboard that several walks take.

// Replaces what stands in a field further on.
inline bool fill(ProgramProcess &program, const QString &name, const QString &text)
{
    if (!program.tabTo(name))
        return false;
    ProgramProcess::press({"ctrl+a"});
    ProgramProcess::type(text);
    return true;
}

// Leaves the guided tour that a new user meets on a page.
inline bool skipTour(ProgramProcess &program)
{
    if (!program.focuses("Next"))
        return false;
    ProgramProcess::press({"Escape"});
    return program.hides("Skip Tutorial");
}

// From the empty page of the databases to an open session in a new file.
inline bool openNewDatabaseFile(ProgramProcess &program, const QString &name)
{
    if (!program.tabTo("Add Connection"))
        return false;
    ProgramProcess::press({"Return"});
    if (!program.focuses("Database Type"))
        return false;
    ProgramProcess::press({"Down"});
    ProgramProcess::type("sqli");
    ProgramProcess::press({"Return"});
    if (!program.shows("SQLite Setup") || !fill(program, "Connection Name", name)
        || !program.tabTo("Create New DB"))
        return false;
    ProgramProcess::press({"space"});
    if (!fill(program, "Database Name", name.toLower() + ".db"))
        return false;
    ProgramProcess::press({"Return"});
    return program.shows("CONNECTED");
}

// Back to the list, which closes the connection.
inline bool leaveConnection(ProgramProcess &program)
{
    if (!program.click("Back to My Connections") || !program.focuses("No")
        || !program.tabTo("Yes, close"))
        return false;
    ProgramProcess::press({"Return"});
    return program.hides("CONNECTED");
}
