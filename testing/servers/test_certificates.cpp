/*
 * Makes the certificates by running the openssl program, once, when instance() is first called.
 * The constructor writes a key and a certificate per name into one temporary folder; the accessors
 * only build paths or read files there. The folder goes when the static object is destroyed.
 */
#include "test_certificates.h"

#include <QProcess>

using namespace Qt::StringLiterals;

const TestCertificates &TestCertificates::instance()
{
    static const TestCertificates certificates;
    return certificates;
}

TestCertificates::TestCertificates()
{
    const QStringList authority{u"-addext"_s, u"keyUsage=critical,keyCertSign,cRLSign"_s};
    // The authority comes before the server, whose options name ca.pem and ca.key as the signer.
    // Without "-CA", as here, a certificate signs itself.
    make(u"ca"_s, u"/CN=KORVEL test authority"_s, authority);
    make(u"other"_s, u"/CN=KORVEL foreign authority"_s, authority);
    make(u"server"_s, u"/CN=KORVEL test server"_s,
         {u"-CA"_s, authorityFile(), u"-CAkey"_s, m_folder.filePath(u"ca.key"_s), u"-addext"_s,
          u"basicConstraints=critical,CA:FALSE"_s, u"-addext"_s,
          u"subjectAltName=DNS:localhost,DNS:db.test"_s});
}

QByteArray TestCertificates::read(const QString &name) const
{
    QFile file(m_folder.filePath(name));
    // A file that cannot be opened gives an empty array.
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

void TestCertificates::make(const QString &name, const QString &subject,
                            const QStringList &options) const
{
    QProcess openssl;
    // Puts openssl's error output into what readAll() returns, so the exception below can quote
    // it.
    openssl.setProcessChannelMode(QProcess::MergedChannels);
    openssl.start(u"openssl"_s,
                  QStringList{u"req"_s, u"-x509"_s, u"-newkey"_s, u"ec"_s, u"-pkeyopt"_s,
                              u"ec_paramgen_curve:P-256"_s, u"-nodes"_s, u"-days"_s, u"2"_s,
                              u"-subj"_s, subject, u"-keyout"_s,
                              m_folder.filePath(name + u".key"_s), u"-out"_s,
                              m_folder.filePath(name + u".pem"_s)}
                      + options);
    if (!openssl.waitForFinished() || openssl.exitCode() != 0)
        throw std::runtime_error("openssl: " + openssl.readAll().toStdString());
}
