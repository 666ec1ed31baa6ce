/*
 * Takes the first source that is given: a typed path is used in place, else the profile's text or
 * the system's authorities go into the temporary file.
 */
#include "engines/authority_file.h"

#include "platform/system_authorities.h"
#include "platform/typed_path.h"

using namespace Qt::StringLiterals;

AuthorityFile::AuthorityFile(const ServerLogin &login)
{
    if (const QString typed = login.caCertPath.value_or(QString()); !typed.isEmpty()) {
        const QString path = typedPath(typed);
        if (!QFile::exists(path)) {
            throw EngineError(EngineError::ConnectFailed,
                              u"CA Certificate file not found at path: "_s + path);
        }
        m_path = QFile::encodeName(path);
        return;
    }
    const QString text = login.caCertText.value_or(QString());
    const QByteArray pem = text.isEmpty() ? systemAuthorities() : text.toUtf8();
    // The client library opens the file by its name, so bytes still in the buffer would be missing
    // there.
    if (!m_file.open() || m_file.write(pem) != pem.size() || !m_file.flush())
        throw EngineError(EngineError::ConnectFailed, m_file.errorString());
    m_path = QFile::encodeName(m_file.fileName());
}
