#include "import_export/import_file.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

static constexpr qint64 chunkSize = 1 << 20;

EngineError refusal(const QString &text)
{
    return EngineError(EngineError::NotSupported, text);
}

ImportFile::ImportFile(const QString &path)
    : m_file(path)
{
    const QFileInfo info(path);
    if (!info.exists())
        throw refusal(u"File not found: %1"_s.arg(path));
    if (info.isDir())
        throw refusal(u"%1 is a folder."_s.arg(path));
    // To open a pipe waits until somebody writes, and no Cancel ends that.
    if (!info.isFile())
        throw refusal(u"%1 is no ordinary file."_s.arg(path));
    if (!m_file.open(QFile::ReadOnly))
        throw refusal(u"%1 cannot be read: %2"_s.arg(path, m_file.errorString()));
    m_size = m_file.size();
    if (m_size == 0)
        throw refusal(u"%1 is empty."_s.arg(path));
    m_chunk.resize(chunkSize);
}

QByteArrayView ImportFile::read()
{
    const qint64 length = m_file.read(m_chunk.data(), std::min(chunkSize, m_size - m_position));
    if (length < 0) {
        throw refusal(u"%1 cannot be read: %2"_s.arg(m_file.fileName(), m_file.errorString()));
    }
    m_position += length;
    // Its last statement could lack its end, such as the WHERE of a DELETE.
    if (length == 0 || (atEnd() && m_file.size() != m_size)) {
        throw refusal(u"%1 has changed while it was read."_s.arg(m_file.fileName()));
    }
    return QByteArrayView(m_chunk).first(length);
}
