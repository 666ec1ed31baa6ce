/*
 * Each of the two classes hands one named script to a ServerScript member, and its instance() goes
 * through ServerSandbox::shared, so nothing starts before the first caller asks.
 */
#include "file_servers.h"

#include "server_sandbox.h"
#include "test_certificates.h"

using namespace Qt::StringLiterals;

FtpServers &FtpServers::instance()
{
    return ServerSandbox::shared<FtpServers>([] { return new FtpServers; });
}

// Key and certificate in one file, as vsftpd wants them.
static QString certificateFile()
{
    // Static, so that the file outlasts this call: the script gets only its path and may read it
    // later.
    static const QTemporaryDir folder;
    QFile file(folder.filePath(u"ftp.pem"_s));
    const TestCertificates &certificates = TestCertificates::instance();
    if (!file.open(QFile::WriteOnly)
        || file.write(certificates.serverKey() + certificates.serverCertificate()) <= 0)
        throw std::runtime_error(file.errorString().toStdString());
    return file.fileName();
}

FtpServers::FtpServers()
    : m_script(u"ftp-servers"_s, ServerScript::Root, {ServerScript::packages(), certificateFile()},
               5)
{ }

S3Server &S3Server::instance()
{
    return ServerSandbox::shared<S3Server>([] { return new S3Server; });
}

S3Server::S3Server()
    : m_script(u"s3-server"_s, ServerScript::Own, {}, 1)
{ }
