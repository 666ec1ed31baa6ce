#pragma once

#include "engines/engine_catalog.h"

// The catalogue of a SQLite file, which is one database with one schema.
std::shared_ptr<const EngineCatalog> sqliteCatalog();
