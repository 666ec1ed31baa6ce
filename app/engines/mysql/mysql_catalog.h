#pragma once

#include "engines/engine_catalog.h"

// The catalogue of MySQL, MariaDB and Aurora MySQL, where a schema is a database.
std::shared_ptr<const EngineCatalog> mySqlCatalog();
