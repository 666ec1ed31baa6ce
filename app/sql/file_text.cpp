/*
 * Takes the byte-order mark off the start of a file and decodes UTF-16 to UTF-8; m_isKnown marks
 * that the encoding is settled, after which chunks go straight through.
 */
#include "sql/file_text.h"

static const QByteArray utf8Mark("\xef\xbb\xbf");
static const QByteArray littleMark("\xff\xfe");
static const QByteArray bigMark("\xfe\xff");

QByteArrayView FileText::take(QByteArrayView chunk, bool last)
{
    if (!m_isKnown) {
        m_head.append(chunk);
        const bool mayBeMark = utf8Mark.startsWith(m_head) || littleMark.startsWith(m_head)
            || bigMark.startsWith(m_head);
        // The bytes so far could still grow into a mark: after EF BB the third byte decides, so
        // nothing is given out yet.
        if (mayBeMark && !last && m_head != utf8Mark && m_head.size() < utf8Mark.size())
            return {};
        m_isKnown = true;
        if (m_head.startsWith(utf8Mark))
            return QByteArrayView(m_head).sliced(utf8Mark.size());
        if (!m_head.startsWith(littleMark) && !m_head.startsWith(bigMark))
            return m_head;
        m_decoder = QStringDecoder(m_head.startsWith(littleMark) ? QStringDecoder::Utf16LE
                                                                 : QStringDecoder::Utf16BE);
        chunk = QByteArrayView(m_head).sliced(littleMark.size());
    }
    if (!m_decoder.isValid())
        return chunk;
    QString text = m_open + QString(m_decoder(chunk));
    m_open.clear();
    // A high surrogate waits for its other half in the next chunk, since the stateless encoder
    // could not join them.
    if (!text.isEmpty() && text.back().isHighSurrogate() && !last) {
        m_open = text.back();
        text.chop(1);
    }
    m_text = m_encoder(text);
    return m_text;
}
