/*
 * Makes the certificates for TLS tests by running openssl once per test program: two authorities,
 * and a server certificate signed by the first of them. A test can thus check both a chain that
 * holds and an authority that did not sign it. Keys and certificates lie as .key and .pem files in
 * one folder, from which read() fetches them.
 */
#include "test_certificates.h"

#include <QProcess>

const TestCertificates &TestCertificates::instance()
{
    static const TestCertificates certificates;
    return certificates;
}

TestCertificates::TestCertificates()
{
    const QStringList authority{QStringLiteral("-addext"),
                                QStringLiteral("keyUsage=critical,keyCertSign,cRLSign")};
    // The authority comes first, because the server's certificate below is signed with ca.key. The
    // other one signs nothing here.
    make(QStringLiteral("ca"), QStringLiteral("/CN=KORVEL test authority"), authority);
    make(QStringLiteral("other"), QStringLiteral("/CN=KORVEL foreign authority"), authority);
    make(QStringLiteral("server"), QStringLiteral("/CN=KORVEL test server"),
         {QStringLiteral("-CA"), authorityFile(), QStringLiteral("-CAkey"),
          m_folder.filePath(QStringLiteral("ca.key")), QStringLiteral("-addext"),
          QStringLiteral("basicConstraints=critical,CA:FALSE"), QStringLiteral("-addext"),
          QStringLiteral("subjectAltName=DNS:localhost,DNS:db.test")});
}

// A file that cannot be opened gives an empty array, not an exception.
QByteArray TestCertificates::read(const QString &name) const
{
    QFile file(m_folder.filePath(name));
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// Writes name.key, without a passphrase because of -nodes, and name.pem, valid for two days.
// Without -CA among the options the certificate signs itself. Throws with openssl's own output
// when that fails.
void TestCertificates::make(const QString &name, const QString &subject,
                            const QStringList &options) const
{
    QProcess openssl;
    openssl.setProcessChannelMode(QProcess::MergedChannels);
    openssl.start(
        QStringLiteral("openssl"),
        QStringList{QStringLiteral("req"), QStringLiteral("-x509"), QStringLiteral("-newkey"),
                    QStringLiteral("ec"), QStringLiteral("-pkeyopt"),
                    QStringLiteral("ec_paramgen_curve:P-256"), QStringLiteral("-nodes"),
                    QStringLiteral("-days"), QStringLiteral("2"), QStringLiteral("-subj"), subject,
                    QStringLiteral("-keyout"), m_folder.filePath(name + QStringLiteral(".key")),
                    QStringLiteral("-out"), m_folder.filePath(name + QStringLiteral(".pem"))}
            + options);
    if (!openssl.waitForFinished() || openssl.exitCode() != 0)
        throw std::runtime_error("openssl: " + openssl.readAll().toStdString());
}
