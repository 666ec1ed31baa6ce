#pragma once

#include <QLoggingCategory>

// Never a payload, nor the text of an error that may quote one.
Q_DECLARE_LOGGING_CATEGORY(syncLog)
