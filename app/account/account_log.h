#pragma once

#include <QLoggingCategory>

// No code, token, setup key or e-mail address belongs in it.
Q_DECLARE_LOGGING_CATEGORY(accountLog)
