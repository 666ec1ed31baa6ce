#pragma once

#include "engines/engine_ddl.h"

// The texts of PostgreSQL and its relatives. Servers that lack what PostgreSQL's own functions need
// get plainer ones.
std::shared_ptr<const EngineDdl> postgresDdl(bool isCockroach);
