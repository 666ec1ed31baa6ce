#pragma once

#include "engines/engine_catalog.h"

// The catalogue of PostgreSQL and its relatives.
std::shared_ptr<const EngineCatalog> postgresCatalog();
