/*
 * Gives a test program one shared group of FTP servers and one shared S3 server, each run by a
 * script that the constructor names.
 */
#include "file_servers.h"

#include "server_sandbox.h"
#include "test_certificates.h"

FtpServers &FtpServers::instance()
{
    return ServerSandbox::shared<FtpServers>([] { return new FtpServers; });
}

// Key and certificate in one file, as vsftpd wants them.
static QString certificateFile()
{
    // Static, so that the folder outlives this call and the returned path stays valid while the
    // servers run.
    static const QTemporaryDir folder;
    QFile file(folder.filePath(QStringLiteral("ftp.pem")));
    const TestCertificates &certificates = TestCertificates::instance();
    // write() answers -1 on failure and 0 when there is nothing to write; both end here.
    if (!file.open(QFile::WriteOnly)
        || file.write(certificates.serverKey() + certificates.serverCertificate()) <= 0)
        throw std::runtime_error(file.errorString().toStdString());
    return file.fileName();
}

FtpServers::FtpServers()
    : m_script(QStringLiteral("ftp-servers"), ServerScript::Root,
               {ServerScript::packages(), certificateFile()}, 4)
{ }

S3Server &S3Server::instance()
{
    return ServerSandbox::shared<S3Server>([] { return new S3Server; });
}

S3Server::S3Server()
    : m_script(QStringLiteral("s3-server"), ServerScript::Own, {}, 1)
{ }
