#pragma once

#include "sql/dialect.h"

#include <QList>
#include <QString>

#include <optional>

// Blocks of Oracle's own language around one statement. In a script "/" follows each.

// Runs the statement and takes these errors for success.
QString tolerantBlock(const QString &statement, const QList<int> &errors);

// Runs a change and refuses it unless it meets one row, for servers that do not say how many it
// was.
QString singleRowBlock(const QString &change);
// How many rows that refusal speaks of; none: it is another error.
std::optional<qint64> rowsOfRefusal(int error, const QString &message);
