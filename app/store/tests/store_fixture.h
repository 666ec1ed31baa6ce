#pragma once

#include "store/file/local_store.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encryption_service.h"

#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

// The key of the examples: 00 01 … 1f, start vector f0 f1 … ff.
inline DeviceKey testKey()
{
    DeviceKey key;
    for (int i = 0; i < DeviceKey::keySize; ++i)
        key.key.append(char(i));
    for (int i = 0; i < DeviceKey::ivSize; ++i)
        key.iv.append(char(0xf0 + i));
    return key;
}

inline DeviceKey otherKey()
{
    return {QByteArray(DeviceKey::keySize, 'k'), QByteArray(DeviceKey::ivSize, 'i')};
}

// Runs a tool of the system as the judge of our own work.
inline QByteArray runTool(const QString &program, const QStringList &arguments,
                          const QByteArray &input = {})
{
    QProcess process;
    process.start(program, arguments);
    process.write(input);
    process.closeWriteChannel();
    if (!process.waitForFinished() || process.exitCode() != 0)
        qFatal("%s failed: %s", qPrintable(program), process.readAllStandardError().constData());
    return process.readAllStandardOutput();
}

// A value as earlier versions wrote it.
inline QByteArray oldValue(const QByteArray &text, const DeviceKey &key = testKey())
{
    const int count = 16 - int(text.size() % 16);
    return runTool("openssl", {"enc", "-aes-256-ctr", "-K", key.key.toHex(), "-iv", key.iv.toHex()},
                   text + QByteArray(count, char(count)))
        .toBase64();
}

// A store in a folder of its own, with the key in memory.
struct StoreFixture
{
    StoreFixture() { encryption.setKeyMaterial(testKey()); }

    QByteArray fileBytes() const
    {
        QFile file(store.filePath());
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    QTemporaryDir folder;
    LocalStore store{folder.path()};
    EncryptionService encryption;
    ProfileRepositories repositories{store, encryption};
};
