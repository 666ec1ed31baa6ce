#pragma once

#include <QByteArray>
#include <QHash>
#include <QList>
#include <QSet>

#include <libssh/libssh.h>

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>

// What an SFTP server answered in place of doing what it was asked, or how its connection ended.
class SftpError : public std::runtime_error
{
public:
    // Numbers of the protocol.
    enum Code {
        EndOfFile = 1,
        NoSuchFile = 2,
        PermissionDenied = 3,
        Failure = 4,
        ConnectionLost = 7,
        Unsupported = 8
    };

    SftpError(int code, const QByteArray &text)
        : std::runtime_error(text.toStdString())
        , code(code)
    { }
    // The server knows the request and will not do it, whoever asks again.
    bool isRefusal() const { return code == PermissionDenied || code == Unsupported; }

    const int code;
};

struct SftpAttributes
{
    quint64 size = 0;
    std::optional<quint32> mode; // type and permissions
    std::optional<quint32> modified; // seconds since 1970
    struct Owner
    {
        quint32 user;
        quint32 group;
    };
    std::optional<Owner> owner;

    bool isFolder() const { return type() == 0040000; }
    bool isLink() const { return type() == 0120000; }
    // A pipe, socket or device.
    bool isSpecial() const { return !isFolder() && !isLink() && type() != 0100000 && type() != 0; }

private:
    quint32 type() const { return mode.value_or(0) & 0170000; }
};

struct SftpEntry
{
    QByteArray name;
    SftpAttributes attributes;
};

// Files on an SSH server: SFTP version 3 over one channel, with as many requests in flight as make
// it fast. libssh's own client waits for the answer to each write. Used by one thread, which blocks
// in it; whoever ends the session ends every blocked call. All operations throw SftpError.
class SftpClient
{
public:
    SftpClient(ssh_session session, std::chrono::seconds patience);
    ~SftpClient();
    SftpClient(const SftpClient &) = delete;
    SftpClient &operator=(const SftpClient &) = delete;

    // How long the server may be silent from now on.
    void setPatience(std::chrono::seconds patience);
    // Answers what the server asks while nobody uses the client.
    void keepAlive();

    // All entries of a folder, "." and ".." among them, as the server lists them. Once there are
    // more than `most` it asks for no further ones.
    QList<SftpEntry> list(const QByteArray &folder, qsizetype most);
    // Of what a link leads to; none where there is nothing.
    std::optional<SftpAttributes> attributes(const QByteArray &path);
    QList<std::optional<SftpAttributes>> attributes(const QList<QByteArray> &paths);
    std::optional<SftpAttributes> ownAttributes(const QByteArray &path); // of a link itself
    QByteArray realPath(const QByteArray &path);

    void makeFolder(const QByteArray &path);
    void removeFolder(const QByteArray &path);
    void removeFile(const QByteArray &path);
    // Waits for no answer. What is asked next finds the file gone, unless the server keeps it.
    void removeFileIfThere(const QByteArray &path);
    bool renamesOverFiles() const { return m_renamesOverFiles; }
    void rename(const QByteArray &from, const QByteArray &to);

    // Writes a whole file, and gives it mode and owner of the file that it is to replace, as far as
    // the server lets us. `read` fills the buffer and returns how much it gave, 0 at the end;
    // `written` is told how many bytes the server has taken. What they throw ends the transfer.
    using Read = std::function<qint64(char *to, qint64 most)>;
    using Written = std::function<void(qint64 bytes)>;
    void write(const QByteArray &path, const std::optional<SftpAttributes> &before,
               const Read &read, const Written &written);
    // Reads a whole file and hands it on piece by piece. Answers what the file was before and
    // behind that, where the server tells it: others may write into it meanwhile.
    struct States
    {
        std::optional<SftpAttributes> before;
        std::optional<SftpAttributes> after;
    };
    States read(const QByteArray &path, const std::function<void(const char *, qint64)> &take);

private:
    class Request;
    struct Reply
    {
        quint8 type = 0;
        QByteArray body; // may lie in the input buffer: valid until the next reply is received
    };

    quint32 send(Request &request);
    Reply receive(quint32 id);
    void expectStatus(quint32 id);
    std::optional<SftpAttributes> receiveState(quint32 id);
    QByteArray receiveHandle(quint32 id);
    void closeHandle(const QByteArray &handle);
    void forget(quint32 id);

    std::pair<quint32, Reply> nextReply();
    void fillInput(qsizetype bytes);
    [[noreturn]] void failWithLoss(bool timedOut) const;
    void negotiate();

    const ssh_session m_session;
    const ssh_channel m_channel;
    std::chrono::seconds m_patience{};
    quint32 m_lastId = 0;
    QHash<quint32, Reply> m_early; // replies that came before somebody waited for them
    QSet<quint32> m_forgotten; // requests whose reply interests nobody any more

    std::unique_ptr<char[]> m_input;
    qsizetype m_capacity = 0;
    qsizetype m_begin = 0;
    qsizetype m_end = 0;

    bool m_hasBegun = false; // the server has spoken SFTP
    quint32 m_pieceSize = 32 * 1024;
    bool m_renamesOverFiles = false;
};
