/*
 * Reads sqlcmd's ":on error" lines; simplified() and toLower() make ":On  Error EXIT" match, too.
 */
#include "sql/sqlcmd.h"

using namespace Qt::StringLiterals;

std::optional<bool> stopsAtErrors(QStringView command)
{
    const QString words = command.toString().simplified().toLower();
    if (words == ":on error exit"_L1)
        return true;
    if (words == ":on error ignore"_L1)
        return false;
    return std::nullopt;
}
