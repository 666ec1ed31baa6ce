/*
 * Defines the log category that sync messages go through.
 */
#include "sync/sync_log.h"

// From info upwards; qCDebug lines stay silent unless logging rules enable them.
Q_LOGGING_CATEGORY(syncLog, "korvel.sync", QtInfoMsg)
