#pragma once

#include <QByteArrayView>
#include <QStringConverter>

// The text of a file in UTF-8, chunk by chunk. Only UTF-16 with a byte-order mark is turned into
// it; every other encoding passes as it is. The mark itself is taken away.
class FileText
{
public:
    // Valid until the next call, and no longer than the chunk.
    QByteArrayView take(QByteArrayView chunk, bool last);

private:
    QByteArray m_head; // until it tells the encoding
    QByteArray m_text;
    QStringDecoder m_decoder;
    QStringEncoder m_encoder{QStringEncoder::Utf8, QStringEncoder::Flag::Stateless};
    QString m_open; // the first half of a character that two chunks share
    bool m_isKnown = false;
};
