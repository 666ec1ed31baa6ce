#include "sql/connect_descriptor.h"

#include <QRegularExpression>

static QString valueOf(QStringView text, QLatin1StringView key)
{
    const QRegularExpression pattern(key + QStringLiteral(R"(\s*=\s*([^)\s]+))"),
                                     QRegularExpression::CaseInsensitiveOption);
    return pattern.match(text.toString())
        .captured(1)
        .remove(QLatin1Char('"'))
        .remove(QLatin1Char('\''));
}

ConnectDescriptor ConnectDescriptor::partsOf(QStringView text)
{
    return {.host = valueOf(text, QLatin1String("HOST")),
            .port = valueOf(text, QLatin1String("PORT")),
            .service = valueOf(text, QLatin1String("SERVICE_NAME")),
            .sid = valueOf(text, QLatin1String(R"(\bSID)")),
            .usesTls = valueOf(text, QLatin1String("PROTOCOL"))
                           .compare(QLatin1String("tcps"), Qt::CaseInsensitive)
                == 0};
}

std::optional<ConnectDescriptor> ConnectDescriptor::fromText(QStringView text)
{
    const QStringView trimmed = text.trimmed();
    if (!trimmed.startsWith(QLatin1Char('('))
        || !trimmed.contains(QLatin1String("description"), Qt::CaseInsensitive))
        return std::nullopt;
    return partsOf(trimmed);
}

QString ConnectDescriptor::text() const
{
    const QString target = service.isEmpty() ? QStringLiteral("SID=") + sid
                                             : QStringLiteral("SERVICE_NAME=") + service;
    return QStringLiteral(
               "(DESCRIPTION=(ADDRESS=(PROTOCOL=%1)(HOST=%2)(PORT=%3))(CONNECT_DATA=(%4)))")
        .arg(usesTls ? QStringLiteral("TCPS") : QStringLiteral("TCP"), host, portOrUsual(), target);
}

static QString shortForm(const QString &database, bool showsPort)
{
    const auto descriptor = ConnectDescriptor::fromText(database);
    if (!descriptor)
        return database;
    if (!descriptor->service.isEmpty())
        return descriptor->service;
    if (descriptor->host.isEmpty())
        return QStringLiteral("TNS Connection");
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
