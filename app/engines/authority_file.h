#pragma once

#include "engines/engine_session.h"

#include <QTemporaryFile>

// The authorities that a server's certificate is checked against, as the file that client libraries
// want: the profile's own, else those of the system. Removed with the object.
class AuthorityFile
{
public:
    // Throws an EngineError when the profile names a file that does not exist.
    explicit AuthorityFile(const ServerLogin &login);

    const QByteArray &path() const { return m_path; }

private:
    QTemporaryFile m_file;
    QByteArray m_path;
};
