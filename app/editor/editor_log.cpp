/*
 * Defines the logging category korvel.editor, by which Qt filters the messages logged under it.
 */
#include "editor/editor_log.h"

Q_LOGGING_CATEGORY(editorLog, "korvel.editor")
