#pragma once

#include <QtGlobal>

#include <span>
#include <string_view>

// Values of SQL Server as the text that all engines share, with all digits that their type has.
// Each function writes into the space, which has to have cellSpace letters, and returns what it
// wrote.

constexpr size_t cellSpace = 64;

// The magnitude has its highest byte first.
constexpr int mostMagnitude = 16;
constexpr int mostDigits = 38;
std::string_view decimalText(bool isNegative, std::span<const quint8> magnitude, int scale,
                             char *space);
std::string_view moneyText(qint64 tenThousandths, char *space);
constexpr int uuidSize = 16;
std::string_view uuidText(const quint8 *bytes, char *space);

struct CalendarValue
{
    bool hasDate = false;
    bool hasTime = false;
    bool hasOffset = false;
    qint64 days = 0; // from 1900
    qint64 ticks = 0; // of 100 ns from midnight
    int digits = 0; // behind the seconds
    int offset = 0; // minutes; days and ticks are in UTC then
};
std::string_view calendarText(CalendarValue value, char *space);
// From the 300ths of a second of a datetime, which end in .000, .003 and .007.
qint64 ticksOfDatetime(qint64 threeHundredths);
