#pragma once

#include "engines/engine_ddl.h"

// The texts that a SQLite file keeps of its own objects.
std::shared_ptr<const EngineDdl> sqliteDdl();
