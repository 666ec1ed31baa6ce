/*
 * Turns the numbers and the status of a transfer into the short texts of the list. Sizes and
 * speeds pick their unit by steps of 1024 and share one helper for rounding and spacing. The
 * functions keep no state, so they can be called in any order.
 */
#include "storage/transfers/transfer_texts.h"

using namespace Qt::StringLiterals;

static constexpr double kilo = 1024;
static constexpr double mega = kilo * 1024;
static constexpr double giga = mega * 1024;

static QString number(double value, int decimals, QLatin1StringView unit)
{
    return QString::number(value, 'f', decimals) + u' ' + unit;
}

QString formatBytes(qint64 bytes)
{
    const auto count = double(bytes);
    if (count < kilo)
        return number(count, 0, "B"_L1);
    // A limit belongs to the larger unit: 1023 gives "1023 B", 1024 gives "1.0 KB".
    if (count < mega)
        return number(count / kilo, 1, "KB"_L1);
    return count < giga ? number(count / mega, 1, "MB"_L1) : number(count / giga, 2, "GB"_L1);
}

QString formatTransferSpeed(double bytesPerSecond)
{
    // Speeds stop at MB/s, so 2 * giga reads "2048.0 MB/s".
    if (bytesPerSecond < kilo)
        return number(bytesPerSecond, 0, "B/s"_L1);
    return bytesPerSecond < mega ? number(bytesPerSecond / kilo, 1, "KB/s"_L1)
                                 : number(bytesPerSecond / mega, 1, "MB/s"_L1);
}

QString transferSizeText(const TransferItem &item)
{
    QString text = formatBytes(item.transferredBytes);
    if (item.totalBytes)
        text += " / "_L1 + formatBytes(*item.totalBytes);
    return text;
}

QString transferStatusText(const TransferItem &item)
{
    switch (item.status) {
    case TransferStatus::active:
        // A fraction of 0.256 gives "Active - 26%".
        return "Active - "_L1 + QString::number(100 * item.progressFraction(), 'f', 0) + u'%';
    case TransferStatus::completed:
        return u"Completed"_s;
    case TransferStatus::failed:
        return u"Failed"_s;
    case TransferStatus::cancelled:
        return u"Cancelled"_s;
    default:
        return u"Queued"_s;
    }
}
