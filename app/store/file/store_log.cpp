/*
 * Defines the logging category under which the store's warnings appear.
 */
#include "store/file/store_log.h"

Q_LOGGING_CATEGORY(storeLog, "korvel.store")
