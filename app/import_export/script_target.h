#pragma once

#include "import_export/script_import.h"
#include "import_export/script_look.h"

// Raises an EngineError for a script that cannot go where it was sent, or would go elsewhere too.
void checkTarget(const ScriptImport &import, const ScriptLook &look, const ScriptObjects &objects,
                 EngineSession &session);
