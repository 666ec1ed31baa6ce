#pragma once

#include <QString>

// "1 row", "3 rows". For things that get an s when there are several.
inline QString counted(qint64 count, const QString &thing)
{
    const QString text = QString::number(count) + QLatin1Char(' ') + thing;
    return count == 1 ? text : text + QLatin1Char('s');
}
