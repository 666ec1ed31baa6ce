#pragma once

#include "engines/engine_session.h"

// The version of PostgreSQL whose catalogue a server has: 1503 for "15.3", 906 for "9.6.24", 1102
// for the "11.2-YB-2.20" of a relative.
int catalogueVersion(const EngineSession &session);

// A statement that reads the catalogue, in the words of the session's server: what came later than
// it is replaced by what it means there.
QString forServer(const EngineSession &session, QString statement);
