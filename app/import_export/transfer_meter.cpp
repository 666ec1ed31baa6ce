/*
 * Turns the figures of a run into a fraction and a line of progress. note() keeps samples in a
 * short window, and text() takes speed and remaining time from the difference between its oldest
 * and newest. Negative bytes mean an import, measured in bytes of its file; otherwise it is an
 * export, measured in rows.
 */
#include "import_export/transfer_meter.h"

#include <QLocale>

using namespace Qt::StringLiterals;

static constexpr qint64 rateMilliseconds = 5000;
static constexpr qint64 patienceMilliseconds = 3000; // before a guess is worth something
static constexpr qint64 stillMilliseconds = 1000; // without a step on, a guess is worth nothing

static QString countText(qint64 number)
{
    static const QLocale english(QLocale::English);
    return english.toString(number);
}

QString rowsText(qint64 count)
{
    return countText(count) + (count == 1 ? u" row"_s : u" rows"_s);
}

struct SizeUnit
{
    double bytes;
    const char *name;
    int decimals;
};

// Anything below 1 MB is told in KB, so 300 bytes read "0 KB". Below 10 MB there is one decimal:
// "5.0 MB", but "500 MB".
static SizeUnit unitFor(double bytes)
{
    constexpr double step = 1024;
    if (bytes >= step * step * step)
        return {step * step * step, "GB", 1};
    if (bytes >= step * step)
        return {step * step, "MB", bytes < 10 * step * step ? 1 : 0};
    return {step, "KB", 0};
}

static QString sizeIn(const SizeUnit &unit, double bytes)
{
    return QString::number(bytes / unit.bytes, 'f', unit.decimals);
}

static QString sizeText(double bytes)
{
    const SizeUnit unit = unitFor(bytes);
    return sizeIn(unit, bytes) + QLatin1Char(' ') + QLatin1String(unit.name);
}

static QString restText(double seconds)
{
    // Rounded up, so that 0.2 seconds read "1 s left" and not 0. Minutes are rounded up as well:
    // 61 seconds give (61 + 59) / 60 = 2. From an hour on they are cut: 5430 seconds are "1 h 30
    // min left".
    const auto whole = qint64(std::ceil(seconds));
    if (whole < 60)
        return u"%1 s left"_s.arg(whole);
    if (whole < 3600)
        return u"%1 min left"_s.arg((whole + 59) / 60);
    return u"%1 h %2 min left"_s.arg(whole / 3600).arg(whole % 3600 / 60);
}

void TransferMeter::note(qint64 time, const TransferFigures &figures)
{
    if (figures.done != m_figures.done)
        m_lastStep = time;
    m_figures = figures;
    const bool isImport = figures.bytes < 0;
    if (figures.done == 0)
        m_samples.clear(); // what comes before the first step tells nothing of the next ones
    m_samples.push_back({time, figures.done, isImport ? figures.done : figures.bytes});
    // The oldest sample goes only when the second is itself five seconds old, so the window does
    // not shrink below that span once it has reached it. With samples every 100 ms, the one at 0
    // goes at 5100.
    while (m_samples.size() > 2 && time - m_samples[1].time >= rateMilliseconds)
        m_samples.pop_front();
}

double TransferMeter::fraction() const
{
    if (m_figures.total <= 0)
        return -1;
    // Clamped because the total of an export is an estimate that done may pass.
    return std::clamp(double(m_figures.done) / double(m_figures.total), 0.0, 1.0);
}

QString TransferMeter::text() const
{
    const TransferFigures &figures = m_figures;
    QStringList parts;
    if (figures.checked > 0) {
        const SizeUnit unit = unitFor(double(figures.total));
        return u"Checking %1 of %2 %3"_s.arg(sizeIn(unit, double(figures.checked)),
                                             sizeIn(unit, double(figures.total)),
                                             QLatin1String(unit.name));
    }
    if (figures.bytes < 0) {
        const SizeUnit unit = unitFor(double(figures.total));
        parts.append(u"%1 of %2 %3"_s.arg(sizeIn(unit, double(figures.done)),
                                          sizeIn(unit, double(figures.total)),
                                          QLatin1String(unit.name)));
        if (figures.rows > 0)
            parts.append(rowsText(figures.rows));
    } else {
        // Once done reaches the estimate, the estimate is dropped: 200 of 1000 gives "200 of about
        // 1,000 rows", 1200 of 1000 just "1,200 rows".
        const QString beginning
            = figures.total > figures.done ? countText(figures.done) + u" of about "_s : QString();
        parts.append(beginning + rowsText(std::max(figures.done, figures.total)));
        parts.append(sizeText(double(figures.bytes)));
    }

    if (m_samples.empty())
        return parts.join(u" · "_s);
    // While nothing moves, speed and remaining time would mislead. A statement that has run for
    // three seconds is named instead, with its time: 75000 ms are "1:15".
    const bool isStill = m_samples.back().time - m_lastStep >= stillMilliseconds;
    if (isStill && !figures.statement.isEmpty() && figures.statementTime >= patienceMilliseconds) {
        const qint64 seconds = figures.statementTime / 1000;
        parts.append(
            u"%1 … %2:%3"_s.arg(figures.statement, QString::number(seconds / 60),
                                QString::number(seconds % 60).rightJustified(2, QLatin1Char('0'))));
        return parts.join(u" · "_s);
    }
    if (isStill || m_samples.back().time - m_samples.front().time < patienceMilliseconds)
        return parts.join(u" · "_s);
    const double seconds = double(m_samples.back().time - m_samples.front().time) / 1000;
    const double bytes = double(m_samples.back().bytes - m_samples.front().bytes);
    const double done = double(m_samples.back().done - m_samples.front().done);
    if (seconds > 0 && bytes > 0)
        parts.append(sizeText(bytes / seconds) + u"/s"_s);
    // With 300 left and 100 done in 5 seconds, this is 300 * 5 / 100 = 15 seconds.
    if (seconds > 0 && done > 0 && figures.total > figures.done)
        parts.append(restText(double(figures.total - figures.done) * seconds / done));
    return parts.join(u" · "_s);
}
