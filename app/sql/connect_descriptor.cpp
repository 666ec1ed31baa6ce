/*
 * Reads host, port, service, SID and protocol out of an Oracle connect descriptor by pattern,
 * writes a descriptor from such parts, and shortens one for display. Text that is no descriptor
 * passes through the short forms unchanged.
 */
#include "sql/connect_descriptor.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// The key goes into the pattern unescaped, which lets partsOf pass \bSID. The first match counts,
// so of several addresses the first HOST is taken. A value ends at a blank or ")"; a missing key
// gives an empty string.
static QString valueOf(QStringView text, QLatin1StringView key)
{
    const QRegularExpression pattern(key + uR"(\s*=\s*([^)\s]+))"_s,
                                     QRegularExpression::CaseInsensitiveOption);
    return pattern.match(text.toString())
        .captured(1)
        .remove(QLatin1Char('"'))
        .remove(QLatin1Char('\''));
}

ConnectDescriptor ConnectDescriptor::partsOf(QStringView text)
{
    return {.host = valueOf(text, "HOST"_L1),
            .port = valueOf(text, "PORT"_L1),
            .service = valueOf(text, "SERVICE_NAME"_L1),
            .sid = valueOf(text, R"(\bSID)"_L1),
            .usesTls = valueOf(text, "PROTOCOL"_L1).compare("tcps"_L1, Qt::CaseInsensitive) == 0};
}

std::optional<ConnectDescriptor> ConnectDescriptor::fromText(QStringView text)
{
    const QStringView trimmed = text.trimmed();
    if (!trimmed.startsWith(QLatin1Char('('))
        || !trimmed.contains("description"_L1, Qt::CaseInsensitive))
        return std::nullopt;
    return partsOf(trimmed);
}

QString ConnectDescriptor::text() const
{
    const QString target = service.isEmpty() ? u"SID="_s + sid : u"SERVICE_NAME="_s + service;
    return u"(DESCRIPTION=(ADDRESS=(PROTOCOL=%1)(HOST=%2)(PORT=%3))(CONNECT_DATA=(%4)))"_s.arg(
        usesTls ? u"TCPS"_s : u"TCP"_s, host, portOrUsual(), target);
}

static QString shortForm(const QString &database, bool showsPort)
{
    const auto descriptor = ConnectDescriptor::fromText(database);
    if (!descriptor)
        return database;
    if (!descriptor->service.isEmpty())
        return descriptor->service;
    // Reached when only a SID or no target is named: host db1 with port 1522 gives "db1:1522", or
    // "db1" without the port.
    if (descriptor->host.isEmpty())
        return u"TNS Connection"_s;
    return showsPort ? descriptor->host + QLatin1Char(':') + descriptor->portOrUsual()
                     : descriptor->host;
}

QString connectionTarget(const QString &database)
{
    return shortForm(database, true);
}

QString databaseLabel(const QString &database)
{
    return shortForm(database, false);
}
