#pragma once

#include <QTemporaryDir>

// Certificates for test servers: one authority that signed the server's certificate for "localhost"
// and "db.test", and one that signed nothing. Made once for a test program.
class TestCertificates
{
public:
    static const TestCertificates &instance();

    QString authorityFile() const { return m_folder.filePath(QStringLiteral("ca.pem")); }
    QString foreignAuthorityFile() const { return m_folder.filePath(QStringLiteral("other.pem")); }
    QByteArray serverCertificate() const { return read(QStringLiteral("server.pem")); }
    QByteArray serverKey() const { return read(QStringLiteral("server.key")); }

private:
    TestCertificates();
    QByteArray read(const QString &name) const;
    void make(const QString &name, const QString &subject, const QStringList &options) const;

    QTemporaryDir m_folder;
};
