/*
 * Keeps one server session and carries out the calls of StorageAdapter as curl requests. By their
 * signatures, the private helpers set up a request with its path and TLS settings, run it and hand
 * back an Ending, so that a caller can look at a failed request before it gives up through fail().
 * What holds for the whole session, such as the link, the connection and the sets of commands and
 * folders, stays in members between the calls.
 */
#pragma once

#include "storage/adapters/curl_request.h"
#include "storage/adapters/ftp_listing.h"

#include <QSet>

// An FTP server, with or without TLS. All requests share one control connection.
class FtpStorageAdapter : public StorageAdapter
{
public:
    explicit FtpStorageAdapter(const StorageHost &host);

    void connect(const StorageLink &link) override;
    void keepAlive() override;
    FolderListing listFolder(const QString &path) override;
    bool hasFile(const QString &path) override;
    void createFolder(const QString &path) override;
    void createFolderIfMissing(const QString &path) override;
    void deletePath(const RemoteEntry &entry) override;
    void upload(const QString &path, QIODevice &from, const QString &id,
                TransferProgress &progress) override;
    SourceChange download(const QString &path, QIODevice &to, TransferProgress &progress) override;
    void cleanUpAfter(const QString &path, const QString &id) override;

private:
    struct Place;
    // How a request ended.
    struct Ending
    {
        // A fresh Ending counts as a success until a code is stored here.
        CURLcode code = CURLE_OK;
        long status = 0;
        QByteArray replies; // all lines that the server said meanwhile
        QString text; // of the failure

        // Asks only for curl's own result; the status and the replies play no part in it.
        bool isOk() const { return code == CURLE_OK; }
        bool isRefusal() const;
    };

    void prepare(CurlRequest &request, const QString &path) const;
    void prepareTls(CurlRequest &request) const;
    Ending run(CurlRequest &request) const;
    Ending command(const QByteArrayList &commands);
    static QByteArray lastReply(const Ending &ending);
    static bool isLost(const Ending &ending);
    // Control never comes back from here, so callers need no return value or other branch behind
    // it.
    [[noreturn]] void fail(const QString &text, const Ending &ending) const;

    FtpListing readFolder(const QString &folder);
    void addMissingNames(const QString &folder, QList<FtpItem> &items);
    Ending list(const QString &folder, const char *command, QByteArray &text);
    Ending enter(const QString &folder);
    std::optional<FileState> stateOf(const QString &path);
    void learnKind(const QString &path, RemoteEntry &entry);
    std::optional<FtpItem> look(const QString &path);
    Place placeOf(const QString &path);
    Ending store(const QString &path, QIODevice &from, TransferProgress &progress);
    void waitForTicket(const CurlRequest &request);
    Ending rename(const QString &from, const QString &to);
    Ending putInPlace(const QString &part, const QString &path);
    bool putBack(const QString &path);
    bool storeAside(const Place &place, QIODevice &from, const QString &id,
                    TransferProgress &progress);

    struct Trust;

    const StorageHost m_host;
    // Declared behind m_host and therefore initialized after it; keep this order if the one is
    // built from the other.
    const QByteArray m_urlStart;
    StorageLink m_link;
    std::shared_ptr<Trust> m_trust;
    // An upper limit and no minimum: curl expects it combined by "or" with a minimum version in
    // the same option.
    long m_newestTls = CURL_SSLVERSION_MAX_TLSv1_2;
    bool m_getsTickets = true;
    // Declared behind m_trust, so it is destroyed first, while the adapter still holds its share
    // of the trust.
    std::unique_ptr<CurlConnection> m_connection;
    QSet<QByteArray> m_unknownCommands; // to list with
    QSet<QString> m_dropBoxes; // folders that take no part files
};
