/*
 * Turns the texts of timestamps into microseconds since 1970 and compares them. A TimeReader walks
 * through the text once, and a part that does not fit spoils it for good, so that cloudMoment()
 * needs to ask only at the end. The two comparisons rest on cloudMoment(), except for equal texts,
 * which are not read.
 */
#include "sync/cloud_time.h"

#include <QDateTime>

// Reads the digits of a part, and what stands behind them.
class TimeReader
{
public:
    explicit TimeReader(QStringView text)
        : m_rest(text)
    { }

    int number(int digits)
    {
        int value = 0;
        for (int place = 0; place < digits; ++place) {
            // This looks at m_isGood too, so an earlier failure is not overwritten by a later
            // digit.
            m_isGood = startsWithDigit();
            if (!m_isGood)
                return 0;
            value = 10 * value + m_rest.front().digitValue();
            m_rest = m_rest.sliced(1);
        }
        return value;
    }
    bool startsWithDigit() const
    {
        return m_isGood && !m_rest.isEmpty() && m_rest.front().isDigit();
    }
    bool skip(QStringView signs)
    {
        if (m_rest.isEmpty() || !signs.contains(m_rest.front()))
            return false;
        m_rest = m_rest.sliced(1);
        return true;
    }
    void expect(QStringView signs) { m_isGood = skip(signs) && m_isGood; }
    bool isAtEnd() const { return m_isGood && m_rest.isEmpty(); }

private:
    QStringView m_rest;
    bool m_isGood = true;
};

// QDateTime knows no microseconds, and two writes of one row may be that close.
std::optional<qint64> cloudMoment(const QString &text)
{
    TimeReader reader(text);
    const int year = reader.number(4);
    reader.expect(u"-");
    const int month = reader.number(2);
    reader.expect(u"-");
    const QDate date(year, month, reader.number(2));
    reader.expect(u"T ");
    const int hour = reader.number(2);
    reader.expect(u":");
    const int minute = reader.number(2);
    reader.expect(u":");
    const QTime time(hour, minute, reader.number(2));
    qint64 microseconds = 0;
    if (reader.skip(u".")) {
        // ".25" gives 200000 + 50000. Behind the sixth digit the unit is 0: further digits are
        // read but add nothing.
        for (int unit = 100'000; reader.startsWithDigit(); unit /= 10)
            microseconds += unit * reader.number(1);
    }
    qint64 offset = 0;
    const bool isBehind = reader.skip(u"-");
    if (isBehind || reader.skip(u"+")) {
        offset = reader.number(2) * 3600;
        reader.skip(u":");
        // "+02", "+0200" and "+02:00" all give 7200 seconds.
        if (reader.startsWithDigit())
            offset += reader.number(2) * 60;
    } else {
        reader.skip(u"Z");
    }
    if (!reader.isAtEnd() || !date.isValid() || !time.isValid())
        return std::nullopt;
    // Clocks ahead of UTC are set back: 12:00+02:00 is 10:00 in UTC, and 12:00-05:00 is 17:00.
    const qint64 seconds = (date.toJulianDay() - QDate(1970, 1, 1).toJulianDay()) * 86'400
        + time.msecsSinceStartOfDay() / 1000 - (isBehind ? -offset : offset);
    return seconds * 1'000'000 + microseconds;
}

bool isSameMoment(const QString &one, const QString &other)
{
    if (one == other)
        return !one.isEmpty();
    const std::optional<qint64> moment = cloudMoment(one);
    return moment && moment == cloudMoment(other);
}

bool isBefore(const QString &one, const QString &other)
{
    if (one == other)
        return false;
    const std::optional<qint64> moment = cloudMoment(one);
    // An empty optional sorts below every value. So a first text that is no time has to be ruled
    // out, while a second one makes the comparison false by itself.
    return moment && moment < cloudMoment(other);
}
