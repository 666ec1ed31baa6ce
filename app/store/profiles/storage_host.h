#pragma once

#include "engines/storage_kind.h"
#include "store/file/sync_columns.h"

#include <QDateTime>
#include <QMap>

// One saved file store. Stored maps name some fields in several ways: the readers know all of them.
struct StorageHost
{
    QString id;
    QString protocol; // the name of its StorageKind, or what a newer version stored
    QString displayName;
    QString folderId;
    QMap<QString, QString> fields;
    QDateTime createdAt;
    QString updatedAt; // as stored: a cloud time carries microseconds
    SyncColumns sync;

    static constexpr QLatin1StringView amazonS3 = StorageKind::amazonS3;
    static constexpr QLatin1StringView s3Compatible = StorageKind::s3Compatible;
    static constexpr QLatin1StringView sftp = StorageKind::sftp;
    static constexpr QLatin1StringView ftp = StorageKind::ftp;

    bool speaks(StorageProtocol wanted) const
    {
        const StorageKind *kind = storageKind(protocol);
        return kind && kind->protocol == wanted;
    }
    bool isS3() const { return speaks(StorageProtocol::S3); }
    bool isS3Compatible() const { return isS3() && protocol != amazonS3; }
    bool isSftp() const { return speaks(StorageProtocol::Sftp); }
    bool isFtp() const { return speaks(StorageProtocol::Ftp); }

    // The trimmed value under the first of the field's names that has one, else the default.
    QString field(const QString &name, const QString &absent = {}) const;
    // The same for passwords and keys, in which blanks count.
    QString secret(const QString &name) const;
    // Removes the field's other names, which might win over this one at the next reading.
    void setField(const QString &name, const QString &value);

    QString readAccessKeyId() const { return field(QStringLiteral("Access Key ID")); }
    QString readSecretAccessKey() const { return secret(QStringLiteral("Secret Access Key")); }
    QString readEndpointUrl() const { return field(QStringLiteral("Endpoint URL")); }
    QString readRegion() const
    {
        return field(QStringLiteral("Region"), QStringLiteral("us-east-1"));
    }
    QString readBucketName() const { return field(QStringLiteral("Bucket Name")); }
    QString readAddress() const { return field(QStringLiteral("Address")); }
    QString readHostName() const { return field(QStringLiteral("Host Name")); }
    int readPort(int absent) const;
    QString readUsername() const { return field(QStringLiteral("Username")); }
    QString readPassword() const { return secret(QStringLiteral("Password")); }
    QString readFtpSecurity() const
    {
        return field(QStringLiteral("FtpSecurity"), QStringLiteral("Plain FTP"));
    }
    QString readAuthentication() const { return field(QStringLiteral("Authentication")); }
    QString readPassphrase() const { return secret(QStringLiteral("Passphrase")); }
    QString readKeyPath() const { return field(QStringLiteral("PasswordKeyPath")); }
    bool usesKeyAuth() const;

    // Where the profile points, in a few words.
    QString displayAddress() const;

    // What a workspace tab keeps as its profile.
    QJsonObject toMap() const;
    // What StorageHostDao stores.
    QJsonObject storedForm() const;
};

// The host name of Amazon S3 in a region.
QString amazonS3Host(const QString &region);

// "AWS S3", "SFTP": what a small badge shows of a protocol.
QString storageProtocolShortLabel(const QString &protocol);
