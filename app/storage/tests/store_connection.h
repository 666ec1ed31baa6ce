/*
 * Gives tests a profile for a local server of each protocol and a connection to it that reads as
 * plain calls. testStore turns the name of a test row into the fields of a StorageHost, and
 * testFolder picks a fresh path on that host. StoreConnection hands each step to its StorageThread
 * and waits for the result, so the next line of a test runs after the step has ended. What a step
 * throws comes back as a StorageError, and failureOf turns that into a text to compare.
 */
#pragma once

#include "ssh/tests/route_fixture.h"
#include "storage/adapters/remote_names.h"
#include "storage/storage_connector.h"
#include "testing/awaited.h"
#include "testing/file_servers.h"

#include <QBuffer>

// The stores that tests speak to, by the names of their rows.
inline StorageHost testStore(const QString &name, quint16 port = 0)
{
    StorageHost host;
    host.id = host.displayName = name;
    // The name decides by its prefix and by words inside it, so a renamed row can end up at
    // another server. "FTPS explicit" holds neither NLST nor MLSD, for example, and so gets the
    // List server plus the FtpSecurity field below. A name that matches nothing is plain FTP with
    // List.
    if (name.startsWith("S3")) {
        const bool byPath = name == "S3 by path";
        host.protocol = byPath ? StorageHost::s3Compatible : StorageHost::amazonS3;
        // Port 0 stands for the shared server's own port; another number wins and lets a test aim
        // the same profile elsewhere.
        port = port ? port : S3Server::instance().port();
        host.fields = {{"Access Key ID", S3Server::accessKey()},
                       {"Secret Access Key", S3Server::secretKey()},
                       {"Endpoint URL", QString("http://localhost:%1").arg(port)},
                       {"Bucket Name", S3Server::bucket()}};
        return host;
    }
    host.fields = {{"Address", "127.0.0.1"},
                   {"Username", ServerScript::password().isEmpty() ? "" : "tester"},
                   {"Password", ServerScript::password()}};
    if (name.startsWith("SFTP")) {
        host.protocol = StorageHost::sftp;
        const auto server
            = name == "SFTP with small pieces" ? SshServers::Interactive : SshServers::Password;
        port = port ? port : SshServers::instance().port(server);
    } else {
        host.protocol = StorageHost::ftp;
        const auto server = name == "FTPS implicit" ? FtpServers::Implicit
            : name.contains("NLST")                 ? FtpServers::Names
            : name.contains("MLSD")                 ? FtpServers::Mlsd
                                                    : FtpServers::List;
        port = port ? port : FtpServers::instance().port(server);
        if (name == "FTPS explicit")
            host.fields["FtpSecurity"] = "Explicit FTPS (FTPES)";
        if (name == "FTPS implicit")
            host.fields["FtpSecurity"] = "Implicit FTPS";
    }
    host.fields["Port"] = QString::number(port);
    return host;
}

// A new folder of the store to work in: the servers' own folder, or a prefix of the bucket.
inline QString testFolder(const StorageHost &host)
{
    // One counter serves the whole test program, so no two calls in a run return the same name.
    // The path is only made up here; the caller still has to create the folder. S3 gets "test1/"
    // with its slash, the others the servers' folder followed by "/test1".
    static int count = 0;
    const QString name = QString("test%1").arg(++count);
    if (host.isS3())
        return name + '/';
    return (host.isSftp() ? SshServers::instance().filesFolder()
                          : FtpServers::instance().filesFolder())
        + '/' + name;
}

// As if the user had trusted the key of SshServers::Password at that port before.
inline void trustSshServer(KnownHostDao &knownHosts, quint16 port)
{
    const auto print = [](const char *hash) {
        // The fingerprint is the second field of the line when split at spaces. The md5 one is
        // stored without its "MD5:" prefix, the sha256 one just as it stands.
        const QString line
            = SshServers::instance().hostKeyFingerprint(SshServers::Password, "ed25519", hash);
        return line.section(' ', 1, 1);
    };
    knownHosts.insert({.host = "127.0.0.1",
                       .port = port,
                       .fingerprint = print("md5").remove("MD5:"),
                       .fingerprintSha256 = print("sha256"),
                       .keyType = "ssh-ed25519"});
}

// One connection to a store, used as straight-line code.
class StoreConnection
{
public:
    explicit StoreConnection(const StorageHost &host, const StoragePatience &patience = {})
        : m_thread(host, storageRoute(host, {}, {}), &m_fixture.verifier, patience)
    { }

    StorageThread &thread() { return m_thread; }

    // The step runs on another thread and may outlive the caller, so the wrappers below capture
    // their arguments by value.
    template <typename Step> auto run(Step step)
    {
        auto task = m_thread.run(std::move(step));
        return awaited(std::move(task));
    }

    QList<RemoteEntry> list(const QString &folder)
    {
        return run([folder](StorageAdapter &store) { return store.listFolder(folder); });
    }
    RemoteEntry entry(const QString &folder, const QString &name)
    {
        // Takes the first entry of that name. A missing name gives a default entry and no error,
        // so the caller has to look at a field to tell.
        for (const RemoteEntry &entry : list(folder)) {
            if (entry.name == name)
                return entry;
        }
        return {};
    }
    void createFolder(const QString &path)
    {
        run([path](StorageAdapter &store) { store.createFolder(path); });
    }
    void createFolderIfMissing(const QString &path)
    {
        run([path](StorageAdapter &store) { store.createFolderIfMissing(path); });
    }
    void remove(const RemoteEntry &entry)
    {
        run([entry](StorageAdapter &store) { store.deletePath(entry); });
    }
    void upload(const QString &path, const QByteArray &content, const QString &id = "12345678-a")
    {
        run([path, content, id](StorageAdapter &store) {
            // The buffer is made inside the step, so it lives on the thread that reads it.
            QBuffer buffer;
            buffer.setData(content);
            buffer.open(QIODevice::ReadOnly);
            TransferProgress progress;
            store.upload(path, buffer, id, progress);
            // Also checks the progress count: if 5 bytes are sent but 3 are counted, the step
            // fails with "counted 3 bytes".
            if (progress.bytes != content.size())
                throw StorageError(QString("counted %1 bytes").arg(progress.bytes));
        });
    }
    QByteArray download(const QString &path)
    {
        return run([path](StorageAdapter &store) {
            QBuffer buffer;
            buffer.open(QIODevice::WriteOnly);
            TransferProgress progress;
            store.download(path, buffer, progress);
            return buffer.data();
        });
    }

private:
    // Must stay above m_thread: members are built in this order and destroyed in reverse, and the
    // thread is given a pointer to the verifier in here.
    RouteFixture m_fixture;
    StorageThread m_thread;
};

// The text with which the work fails.
template <typename Work> QString failureOf(Work work)
{
    // An empty text means that the work succeeded. Other exceptions pass through, but those
    // derived from std::exception that a step throws have already become a StorageError in
    // StorageThread::run.
    try {
        work();
    } catch (const StorageError &error) {
        return error.text();
    }
    return {};
}
