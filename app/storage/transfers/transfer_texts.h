#pragma once

#include "storage/transfers/transfer_item.h"

// "512 B", "1.5 KB", "1.00 GB".
QString formatBytes(qint64 bytes);
QString formatTransferSpeed(double bytesPerSecond);
// "3.3 MB / 9.5 MB"; the second number only when the whole is known.
QString transferSizeText(const TransferItem &item);
QString transferStatusText(const TransferItem &item);
