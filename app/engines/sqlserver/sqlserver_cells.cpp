/*
 * Turns raw numbers and bytes into text without allocating: the text functions fill the caller's
 * space from the left and return a view of it, which lasts only as long as that space. A decimal
 * is built backwards from its last digit in a buffer of its own and then copied around the point.
 * Money goes the same way, as a decimal of scale 4. A datetime first becomes ticks of 100 ns,
 * which is what the calendar text works with.
 */
#include "engines/sqlserver/sqlserver_cells.h"

#include <chrono>
#include <cstring>

// With leading zeros, ending before `end`.
static char *putDigits(char *end, quint64 number, int count)
{
    for (; count > 0; --count, number /= 10)
        *--end = char('0' + number % 10);
    return end;
}

std::string_view decimalText(bool isNegative, std::span<const quint8> magnitude, int scale,
                             char *space)
{
    unsigned __int128 number = 0;
    for (const quint8 byte : magnitude)
        number = number << 8 | byte;
    char digits[40];
    char *begin = std::end(digits);
    // 64 bits at a time: dividing 128 of them is slow.
    constexpr quint64 chunk = 10'000'000'000'000'000'000u;
    // Each turn cuts off 19 digits with their zeros: 2 * 10^19 + 5 gives eighteen zeros and a 5,
    // and the 2 that is left goes through the loop below.
    while (number > ~quint64(0)) {
        begin = putDigits(begin, quint64(number % chunk), 19);
        number /= chunk;
    }
    for (auto rest = quint64(number); rest > 0; rest /= 10)
        *--begin = char('0' + rest % 10);
    // Leaves at least one digit before the point: 5 with scale 2 becomes 005 and then 0.05. Zero,
    // for which the loops above write nothing, gets its digit here too.
    while (std::end(digits) - begin <= scale) // "0.05"
        *--begin = '0';

    char *place = space;
    if (isNegative)
        *place++ = '-';
    const size_t whole = size_t(std::end(digits) - begin - scale);
    memcpy(place, begin, whole);
    place += whole;
    if (scale > 0) {
        *place++ = '.';
        memcpy(place, begin + whole, size_t(scale));
        place += scale;
    }
    return {space, size_t(place - space)};
}

std::string_view moneyText(qint64 tenThousandths, char *space)
{
    const bool isNegative = tenThousandths < 0;
    // Negating as unsigned also holds for the lowest qint64, which has no positive counterpart.
    const quint64 size = isNegative ? 0 - quint64(tenThousandths) : quint64(tenThousandths);
    quint8 magnitude[8];
    for (int i = 0; i < 8; ++i)
        magnitude[i] = quint8(size >> (56 - 8 * i));
    return decimalText(isNegative, magnitude, 4, space);
}

std::string_view uuidText(const quint8 *bytes, char *space)
{
    // The first three groups are numbers with their lowest byte first.
    static constexpr int order[]
        = {3, 2, 1, 0, -1, 5, 4, -1, 7, 6, -1, 8, 9, -1, 10, 11, 12, 13, 14, 15};
    static constexpr char digits[] = "0123456789ABCDEF";
    char *place = space;
    for (const int byte : order) {
        if (byte < 0) {
            *place++ = '-';
            continue;
        }
        *place++ = digits[bytes[byte] >> 4];
        *place++ = digits[bytes[byte] & 15];
    }
    return {space, size_t(place - space)};
}

static constexpr qint64 ticksPerSecond = 10'000'000;
static constexpr qint64 ticksPerMinute = 60 * ticksPerSecond;
static constexpr qint64 ticksPerDay = 24 * 60 * ticksPerMinute;

qint64 ticksOfDatetime(qint64 threeHundredths)
{
    // The 1 rounds to the nearest millisecond: 1, 2 and 3 become 11 / 3 = 3, 21 / 3 = 7 and 31 / 3
    // = 10.
    const qint64 milliseconds = (threeHundredths * 10 + 1) / 3;
    return milliseconds * (ticksPerSecond / 1000);
}

// Below 100.
static char *putTwo(char *place, unsigned number)
{
    place[0] = char('0' + number / 10);
    place[1] = char('0' + number % 10);
    return place + 2;
}

std::string_view calendarText(CalendarValue value, char *space)
{
    if (value.hasOffset) {
        value.ticks += value.offset * ticksPerMinute;
        // The day has to move before the ticks are wrapped: 23:30 with an offset of 60 is 24:30,
        // so one day more and 00:30.
        value.days += value.ticks < 0 ? -1 : value.ticks >= ticksPerDay ? 1 : 0;
        value.ticks = (value.ticks + ticksPerDay) % ticksPerDay;
    }
    char *place = space;
    const auto put = [&place](unsigned number) { place = putTwo(place, number); };
    if (value.hasDate) {
        using namespace std::chrono;
        const year_month_day date(sys_days(1900y / January / 1) + days(value.days));
        const auto year = unsigned(int(date.year()));
        put(year / 100);
        put(year % 100);
        *place++ = '-';
        put(unsigned(date.month()));
        *place++ = '-';
        put(unsigned(date.day()));
    }
    if (value.hasTime) {
        if (value.hasDate)
            *place++ = ' ';
        const auto seconds = unsigned(value.ticks / ticksPerSecond);
        put(seconds / 3600);
        *place++ = ':';
        put(seconds / 60 % 60);
        *place++ = ':';
        put(seconds % 60);
        if (value.digits > 0) {
            auto fraction = quint64(value.ticks % ticksPerSecond);
            // Cuts without rounding: 1234567 ticks with 3 digits lose four and leave 123.
            for (int digit = 7; digit > value.digits; --digit)
                fraction /= 10;
            *place++ = '.';
            place += value.digits;
            putDigits(place, fraction, value.digits);
        }
    }
    if (value.hasOffset) {
        const auto size = unsigned(std::abs(value.offset));
        *place++ = ' ';
        *place++ = value.offset < 0 ? '-' : '+';
        put(size / 60);
        *place++ = ':';
        put(size % 60);
    }
    return {space, size_t(place - space)};
}
