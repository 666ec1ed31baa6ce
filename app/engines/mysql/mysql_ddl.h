#pragma once

#include "engines/engine_ddl.h"

// The texts of MySQL, MariaDB and their relatives, as the server itself writes them.
std::shared_ptr<const EngineDdl> mySqlDdl();
