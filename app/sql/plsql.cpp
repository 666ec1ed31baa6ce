#include "sql/plsql.h"

#include "sql/literals.h"

#include <QRegularExpression>
#include <QStringBuilder>

using namespace Qt::StringLiterals;

// One of those that are free for such use.
static constexpr int otherRowCount = 20715;

QString tolerantBlock(const QString &statement, const QList<int> &errors)
{
    QStringList codes;
    for (const int error : errors)
        codes.append(QString::number(-error));
    return u"BEGIN\n  EXECUTE IMMEDIATE "_s % textLiteral({EngineId::Oracle}, statement)
        % u";\nEXCEPTION\n  WHEN OTHERS THEN\n    IF SQLCODE NOT IN (" % codes.join(u", ")
        % u") THEN RAISE; END IF;\nEND;";
}

QString singleRowBlock(const QString &change)
{
    return u"BEGIN\n"_s % change % u";\nIF SQL%ROWCOUNT <> 1 THEN RAISE_APPLICATION_ERROR(-"
        % QString::number(otherRowCount) % u", 'Rows: ' || SQL%ROWCOUNT); END IF;\nEND;";
}

std::optional<qint64> rowsOfRefusal(int error, const QString &message)
{
    static const QRegularExpression rows(u"\\bRows: (\\d+)"_s);
    const QRegularExpressionMatch match = rows.match(message);
    return error == otherRowCount && match.hasMatch()
        ? std::optional(match.capturedView(1).toLongLong())
        : std::nullopt;
}
