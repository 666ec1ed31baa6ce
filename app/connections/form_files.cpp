#include "connections/form_files.h"

#include "platform/typed_path.h"
#include "ssh/route/private_key.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSslCertificate>

using namespace Qt::StringLiterals;

QString createDatabaseFile(const QString &path)
{
    const QFileInfo target(typedPath(path));
    if (target.exists())
        return {};
    if (!QDir().mkpath(target.absolutePath()))
        return u"The folder could not be created"_s;
    QFile file(target.filePath());
    // Never empties a file that somebody else has made since.
    if (!file.open(QIODevice::WriteOnly | QIODevice::NewOnly) && !file.exists())
        return file.errorString();
    return {};
}

CertificateFile readCertificateFile(const QString &path)
{
    const auto [bytes, error] = readSmallFile(path);
    if (!error.isEmpty())
        return {{}, error};
    QList<QSslCertificate> certificates = QSslCertificate::fromData(bytes, QSsl::Pem);
    if (certificates.isEmpty())
        certificates = QSslCertificate::fromData(bytes, QSsl::Der);
    QString pem;
    for (const QSslCertificate &certificate : certificates)
        pem += QString::fromLatin1(certificate.toPem());
    if (pem.isEmpty())
        return {{}, u"The file holds no certificate"_s};
    return {pem, {}};
}
