#include "sync/cloud_time.h"

#include <QDateTime>
#include <QRegularExpression>

std::optional<qint64> cloudMoment(const QString &text)
{
    // QDateTime knows no microseconds, and two writes of one row may be that close.
    static const QRegularExpression form(
        QStringLiteral("^(\\d{4}-\\d{2}-\\d{2})[T ](\\d{2}:\\d{2}:\\d{2})(?:\\.(\\d{1,9}))?"
                       "(?:Z|([+-])(\\d{2})(?::?(\\d{2}))?)?$"));
    const QRegularExpressionMatch found = form.match(text);
    if (!found.hasMatch())
        return std::nullopt;
    const QDateTime second(QDate::fromString(found.captured(1), Qt::ISODate),
                           QTime::fromString(found.captured(2), Qt::ISODate), Qt::UTC);
    if (!second.isValid())
        return std::nullopt;
    const qint64 fraction = found.captured(3).leftJustified(6, QLatin1Char('0'), true).toLongLong();
    qint64 offset = found.captured(5).toLongLong() * 3600 + found.captured(6).toLongLong() * 60;
    if (found.captured(4) == QLatin1String("-"))
        offset = -offset;
    return (second.toSecsSinceEpoch() - offset) * 1'000'000 + fraction;
}

bool isSameMoment(const QString &one, const QString &other)
{
    if (one == other)
        return !one.isEmpty();
    const std::optional<qint64> moment = cloudMoment(one);
    return moment && moment == cloudMoment(other);
}
