#pragma once

#include "engines/engine_ddl.h"

// The script of a SQL Server's objects, with a GO line behind each, so that any client can run it.
std::shared_ptr<const EngineDdl> sqlServerDdl();
