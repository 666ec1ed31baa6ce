#pragma once

#include "engines/engine_ddl.h"

// The texts of relatives that lack what PostgreSQL's own functions need: from the standard's views,
// with a name for each part that they do not tell.
DdlText readPlainDdl(EngineSession &session, const DdlScope &scope, bool isCockroach);

// Takes away what stands in the place of the object. `signature`: how statements name a routine.
QString dropStatement(const Dialect &dialect, const SchemaObject &object, const QString &signature);
