#pragma once

#include "engines/engine_ddl.h"

// Texts come from the server's own package where the user may read it; else they are rebuilt from
// the catalogue, and the script says what they lack.
std::shared_ptr<const EngineDdl> oracleDdl();
