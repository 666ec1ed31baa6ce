/*
 * Reads named byte strings for tests from a text file with lines of three fields, split at |: the
 * name, the bytes and one that is not used here.
 */
#include "testing/oracle/oracle_bytes.h"

#include <QFile>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

static QByteArray bytesOf(const QString &notation)
{
    // Quoted text stands for its UTF-8 bytes, and two hex digits in capitals for one byte, which
    // *n repeats: FF*3 "ab" gives FF FF FF 61 62. Anything between is skipped.
    static const QRegularExpression piece(uR"re("([^"]*)"|([0-9A-F]{2})(?:\*(\d+))?)re"_s);
    QByteArray bytes;
    auto pieces = piece.globalMatch(notation);
    while (pieces.hasNext()) {
        const QRegularExpressionMatch match = pieces.next();
        if (match.hasCaptured(1)) {
            bytes += match.captured(1).toUtf8();
            continue;
        }
        const int times = match.hasCaptured(3) ? match.captured(3).toInt() : 1;
        bytes += QByteArray::fromHex(match.captured(2).toLatin1()).repeated(times);
    }
    return bytes;
}

QByteArray oracleBytes(const char *name)
{
    QFile file(QStringLiteral(KORVEL_TESTING_FOLDER "/data/oracle_bytes.txt"));
    if (!file.open(QIODevice::ReadOnly))
        qFatal("%s", qPrintable(file.errorString()));
    while (!file.atEnd()) {
        const QStringList fields = QString::fromUtf8(file.readLine()).split(QLatin1Char('|'));
        if (fields.size() == 3 && fields[0].trimmed() == QLatin1String(name))
            return bytesOf(fields[1]);
    }
    qFatal("No bytes are called %s", name);
}
