#pragma once

#include "engines/engine_error.h"

#include <QByteArrayView>
#include <QFile>

// Why an import cannot go on, though no server has refused anything: what the user reads.
EngineError refusal(const QString &text);

// The file of an import, read chunk by chunk. Raises an EngineError with what the user reads when
// there is nothing to read.
class ImportFile
{
public:
    explicit ImportFile(const QString &path);

    // The next chunk, valid until the next call; empty only at the end.
    QByteArrayView read();
    bool atEnd() const { return m_position >= m_size; }
    qint64 position() const { return m_position; }
    qint64 size() const { return m_size; }

private:
    QFile m_file;
    QByteArray m_chunk;
    qint64 m_size = 0;
    qint64 m_position = 0;
};
