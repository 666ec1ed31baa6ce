/*
 * Defines the logging category that lets store messages be filtered as korvel.store.
 */
#include "store/store_log.h"

Q_LOGGING_CATEGORY(storeLog, "korvel.store")
