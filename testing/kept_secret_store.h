/*
 * Loads its entries from a file when it is made and saves the whole map after every write and
 * removal, so that a later process with the same folder finds them.
 */
#pragma once

#include "testing/memory_secret_store.h"

#include <QDataStream>
#include <QFile>

// A key store that outlives the process that uses it.
struct KeptSecretStore : MemorySecretStore
{
    explicit KeptSecretStore(const QString &folder)
        : file(folder + QStringLiteral("/entries"))
    {
        if (!file.open(QIODevice::ReadOnly))
            return;
        QDataStream stream(&file);
        stream >> entries;
        file.close();
    }

    void write(const QString &name, const QString &text, Answered answered) override
    {
        // The base changes the entries before it returns, even though the answer comes later, so
        // keep() saves the new state. A refused call saves the old one again.
        MemorySecretStore::write(name, text, answered);
        keep();
    }

    void remove(const QString &name, Answered answered) override
    {
        MemorySecretStore::remove(name, answered);
        keep();
    }

    void keep()
    {
        if (!file.open(QIODevice::WriteOnly))
            qFatal("%s cannot be written", qPrintable(file.fileName()));
        QDataStream stream(&file);
        stream << entries;
        file.close();
    }

    QFile file;
};
