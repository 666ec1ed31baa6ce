/*
 * Adapts catalogue statements, written for recent servers, to the version that the session
 * reports. catalogueVersion() turns the version text into one comparable number, and forServer()
 * uses it to pick the textual replacements that apply.
 */
#include "engines/postgres/postgres_version.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

int catalogueVersion(const EngineSession &session)
{
    static const QRegularExpression numbers(u"^(\\d+)(?:\\.(\\d+))?"_s);
    const QRegularExpressionMatch match = numbers.match(session.state().serverVersion);
    // A version text that does not begin with a digit counts as the newest, so forServer() leaves
    // the statement as it is.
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
    // The patterns need the alias: "p.prokind" is replaced before 1100, a bare "prokind" is not. A
    // constant stands in the column's place, so later columns keep their positions.
    static const QList<Newcomer> newcomers{
        {902, QRegularExpression(u"\\b(\\w+)\\.pid\\b"_s), u"\\1.procpid"_s},
        {1000, QRegularExpression(u"\\b\\w+\\.attidentity\\b"_s), u"''::text"_s},
        {1100, QRegularExpression(u"\\b\\w+\\.conparentid\\b"_s), u"0::oid"_s},
        {1100, QRegularExpression(u"\\b(\\w+)\\.indnkeyatts\\b"_s), u"\\1.indnatts"_s},
        {1100, QRegularExpression(u"\\b(\\w+)\\.prokind\\b"_s),
         u"(CASE WHEN \\1.proisagg THEN 'a' WHEN \\1.proiswindow THEN 'w' "
         "ELSE 'f' END)"_s},
        {1200, QRegularExpression(u"\\b\\w+\\.attgenerated\\b"_s), u"''::text"_s},
        // An object's number was no column like others.
        {1200, QRegularExpression(u"\\b(\\w+)\\.\\*"_s), u"\\1.oid, \\1.*"_s},
    };
    const int version = catalogueVersion(session);
    for (const Newcomer &newcomer : newcomers) {
        if (version < newcomer.since)
            statement.replace(newcomer.name, newcomer.before);
    }
    return statement;
}
