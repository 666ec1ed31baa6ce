#include "engines/postgres/postgres_version.h"

#include <QRegularExpression>

int catalogueVersion(const EngineSession &session)
{
    static const QRegularExpression numbers(QStringLiteral("^(\\d+)(?:\\.(\\d+))?"));
    const QRegularExpressionMatch match = numbers.match(session.state().serverVersion);
    if (!match.hasMatch())
        return std::numeric_limits<int>::max();
    return match.captured(1).toInt() * 100 + match.captured(2).toInt();
}

QString forServer(const EngineSession &session, QString statement)
{
    struct Newcomer
    {
        int since;
        QRegularExpression name;
        QString before;
    };
    static const QList<Newcomer> newcomers{
        {902, QRegularExpression(QStringLiteral("\\b(\\w+)\\.pid\\b")),
         QStringLiteral("\\1.procpid")},
        {1000, QRegularExpression(QStringLiteral("\\b\\w+\\.attidentity\\b")),
         QStringLiteral("''::text")},
        {1100, QRegularExpression(QStringLiteral("\\b\\w+\\.conparentid\\b")),
         QStringLiteral("0::oid")},
        {1100, QRegularExpression(QStringLiteral("\\b(\\w+)\\.indnkeyatts\\b")),
         QStringLiteral("\\1.indnatts")},
        {1100, QRegularExpression(QStringLiteral("\\b(\\w+)\\.prokind\\b")),
         QStringLiteral("(CASE WHEN \\1.proisagg THEN 'a' WHEN \\1.proiswindow THEN 'w' "
                        "ELSE 'f' END)")},
        {1200, QRegularExpression(QStringLiteral("\\b\\w+\\.attgenerated\\b")),
         QStringLiteral("''::text")},
        // An object's number was no column like others.
        {1200, QRegularExpression(QStringLiteral("\\b(\\w+)\\.\\*")),
         QStringLiteral("\\1.oid, \\1.*")},
    };
    const int version = catalogueVersion(session);
    for (const Newcomer &newcomer : newcomers) {
        if (version < newcomer.since)
            statement.replace(newcomer.name, newcomer.before);
    }
    return statement;
}
