/*
 * Puts bound values into a statement as SQL literals, so that it can run without binds.
 * withOracleValues goes through the code of the statement and fills its places in order; literalOf
 * picks by type number how the bytes of a value are read back into text. The readers expect the
 * binary forms that the value functions of oracle_messages.cpp write.
 */
#include "oracle_binds.h"

#include "testing/servers/sqlite_databases.h"

#include <QHash>
#include <QRegularExpression>
#include <QtEndian>

#include <bit>

using namespace Qt::StringLiterals;

static QString quoted(const QString &text)
{
    return QLatin1Char('\'') + QString(text).replace(QLatin1Char('\''), "''"_L1)
        + QLatin1Char('\'');
}

// Digits to the base of 100 behind an exponent; all bits are turned round below 0.
static QString numberText(const QByteArray &value)
{
    const auto first = quint8(value[0]);
    const bool isNegative = !(first & 0x80);
    // The top bit of the first byte is the sign, and the rest counts the pairs of digits before
    // the point, from 0xC0 on. C2 02 18 has two such pairs, 01 and 23, and gives 0123; 3E 60 66 is
    // below 0 and gives -05.
    const int whole = (isNegative ? 0xFF - first : first) - 0xC0;
    QString digits;
    for (const char byte : value.sliced(1)) {
        const int digit = isNegative ? 101 - quint8(byte) : quint8(byte) - 1;
        if (digit >= 0) // the end of a negative number is none
            digits += QString::number(digit).rightJustified(2, QLatin1Char('0'));
    }
    // Zero is the single byte 0x80, with no digits behind it.
    if (digits.isEmpty())
        return u"0"_s;
    const QString sign = isNegative ? u"-"_s : QString();
    // Pairs of zeros at the end are not sent, so they are filled up: C2 02 gives 0100. With digits
    // behind the point, C1 02 33 gives 0.0150e2, which is 1.5.
    if (digits.size() <= 2 * whole)
        return sign + digits.leftJustified(2 * whole, QLatin1Char('0'));
    return sign + u"0.%1e%2"_s.arg(digits, QString::number(2 * whole));
}

static QString timeText(const QByteArray &value)
{
    // Century and year are stored with 100 added, hours, minutes and seconds with 1: the bytes 120
    // and 124 are 2024.
    const auto part = [&value](int place, int origin) {
        return QString::number(quint8(value[place]) - origin).rightJustified(2, QLatin1Char('0'));
    };
    QString text = part(0, 100) + part(1, 100) + u'-' + part(2, 0) + u'-' + part(3, 0) + u' '
        + part(4, 1) + u':' + part(5, 1) + u':' + part(6, 1);
    if (value.size() >= 11) {
        const auto nanoseconds = qFromBigEndian<quint32>(value.constData() + 7);
        text += u'.' + QString::number(nanoseconds).rightJustified(9, QLatin1Char('0'));
    }
    return text;
}

static QString doubleText(const QByteArray &value)
{
    // From 0 up only the sign bit is turned round, below 0 all the bits are. 17 digits are enough
    // to keep a double exact.
    constexpr quint64 sign = quint64(1) << 63;
    const auto bits = qFromBigEndian<quint64>(value.constData());
    return QString::number(std::bit_cast<double>(bits & sign ? bits ^ sign : ~bits), 'g', 17);
}

static QString textOf(const QByteArray &value, bool isNational)
{
    if (!isNational)
        return QString::fromUtf8(value);
    QString text;
    for (qsizetype i = 0; i + 1 < value.size(); i += 2)
        text += QChar(qFromBigEndian<quint16>(value.constData() + i));
    return text;
}

static QString literalOf(const OracleVariable &variable, const QByteArray &value)
{
    // Oracle takes an empty text for a null, so no bytes mean NULL for every type.
    if (value.isEmpty())
        return u"NULL"_s;
    switch (variable.type) {
    case 1:
    case 8:
    case 96:
        return quoted(textOf(value, variable.isNational));
    case 2:
    case 3:
        return numberText(value);
    case 12:
    case 180:
    case 231:
        return quoted(timeText(value));
    case 23:
    case 24:
        return u"x'%1'"_s.arg(QLatin1String(value.toHex()));
    case 101:
        return doubleText(value);
    default:
        throw OracleFault(u"a bound value of type %1"_s.arg(variable.type));
    }
}

QString withOracleValues(const QString &sql, const QList<OracleVariable> &variables,
                         const QByteArrayList &values)
{
    static const QRegularExpression place(u":\\s*(\\w+)"_s);
    // Counts on through all the pieces. Places are filled by their order and not by name, so a
    // name that stands twice needs two values.
    qsizetype next = 0;
    const QString text
        = replacePieces(sql, [&](QString &result, const QString &piece, bool isCode) {
              qsizetype end = 0;
              for (auto found = place.globalMatch(piece); isCode && found.hasNext(); ++next) {
                  const QRegularExpressionMatch match = found.next();
                  if (next >= values.size())
                      throw OracleFault(u"no value is bound to "_s + match.captured());
                  result += piece.mid(end, match.capturedStart() - end);
                  result += literalOf(variables[next], values[next]);
                  end = match.capturedEnd();
              }
              result += piece.mid(end);
          });
    if (next != values.size())
        throw OracleFault(u"%1 values are bound to %2 places"_s.arg(values.size()).arg(next));
    return text;
}
