#pragma once

#include "sql/dialect.h"

#include <QList>
#include <QString>

// Blocks of Oracle's own language around one statement. In a script "/" follows each.

// Runs the statement and takes these errors for success.
QString tolerantBlock(const QString &statement, const QList<int> &errors);
