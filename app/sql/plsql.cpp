/*
 * Wraps a statement, as a text literal, in a block that raises unlisted errors again.
 */
#include "sql/plsql.h"

#include "sql/literals.h"

#include <QStringBuilder>

using namespace Qt::StringLiterals;

QString tolerantBlock(const QString &statement, const QList<int> &errors)
{
    QStringList codes;
    // SQLCODE is negative for these errors: 942 is written as -942.
    for (const int error : errors)
        codes.append(QString::number(-error));
    return u"BEGIN\n  EXECUTE IMMEDIATE "_s % textLiteral({EngineId::Oracle}, statement)
        % u";\nEXCEPTION\n  WHEN OTHERS THEN\n    IF SQLCODE NOT IN (" % codes.join(u", ")
        % u") THEN RAISE; END IF;\nEND;";
}
