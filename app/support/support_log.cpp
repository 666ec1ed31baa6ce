/*
 * Defines the logging category under which the support code writes.
 */
#include "support/support_log.h"

Q_LOGGING_CATEGORY(supportLog, "korvel.support")
