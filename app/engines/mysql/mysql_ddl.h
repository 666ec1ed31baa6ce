#pragma once

#include "engines/engine_ddl.h"

// The texts of MySQL, MariaDB and their relatives, as the server itself writes them.
std::shared_ptr<const EngineDdl> mySqlDdl();

// What SHOW CREATE answers. MariaDB puts the default of a binary column there byte by byte, which
// no text can hold: such literals come as X'...'.
QString createTextOf(const CellView &cell);
