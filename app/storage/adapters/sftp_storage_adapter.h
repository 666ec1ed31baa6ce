/*
 * Declares the adapter that keeps files on an SSH server over SFTP, with connect() to be called
 * before the other operations. The private methods are the steps of an upload, which share the
 * names worked out once in a Place.
 */
#pragma once

#include "ssh/route/sftp_client.h"
#include "storage/adapters/storage_adapter.h"

// Files on an SSH server. Whoever opens the session has chosen the server and logged in.
class SftpStorageAdapter : public StorageAdapter
{
public:
    void connect(const StorageLink &link) override;
    void keepAlive() override;
    FolderListing listFolder(const QString &path) override;
    void createFolder(const QString &path) override;
    void deletePath(const RemoteEntry &entry) override;
    void upload(const QString &path, QIODevice &from, const QString &id,
                TransferProgress &progress) override;
    SourceChange download(const QString &path, QIODevice &to, TransferProgress &progress) override;
    void cleanUpAfter(const QString &path, const QString &id) override;

private:
    struct Place;
    // Defined in the source file, ahead of its uses, because its return type is deduced from the
    // body.
    template <typename Work> auto run(const QString &step, Work work);
    void followLinks(const QString &folder, QList<RemoteEntry> &entries);
    void write(const QByteArray &path, const std::optional<SftpAttributes> &before, QIODevice &from,
               TransferProgress &progress);
    Place placeOf(const QString &path, const QString &id);
    bool writeAside(const Place &place, QIODevice &from, TransferProgress &progress);
    void putInPlace(const Place &place);
    void replace(const Place &place);
    bool putBack(const Place &place);
    void removeQuietly(const QByteArray &path);

    StorageLink m_link;
    // Null until connect() has succeeded; run() then reports that there is no connection.
    std::unique_ptr<SftpClient> m_client;
    // Holds Place::folder, with its closing slash, and is kept when connect() is called again.
    QSet<QByteArray> m_dropBoxes; // folders that take no part files
};
