#pragma once

#include <QLoggingCategory>

// No text of a ticket belongs in it, and no key of the attachment store.
Q_DECLARE_LOGGING_CATEGORY(supportLog)
