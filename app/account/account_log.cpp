/*
 * Defines the logging category under which the account code writes.
 */
#include "account/account_log.h"

Q_LOGGING_CATEGORY(accountLog, "korvel.account")
