#pragma once

#include "store/file/local_store.h"
#include "store/profiles/profile_records.h"
#include "store/vault/encryption_service.h"

// All rows of a table, which a worker may have read before they are asked for: to open thousands of
// them takes longer than a window may stand still.
template <typename Record> class RowsAhead
{
public:
    using Read = LoadedRows<Record> (*)(SqliteDatabase &, const EncryptionService &);

    RowsAhead(LocalStore &store, const EncryptionService &encryption, Read read)
        : m_store(store)
        , m_encryption(encryption)
        , m_read(read)
    { }

    // Comes back when the next load() need not read, unless something is written until then.
    QCoro::Task<void> readAhead()
    {
        const auto read = [read = m_read, key = m_encryption.deviceKey()](SqliteDatabase &handle) {
            EncryptionService encryption;
            encryption.setKeyMaterial(key);
            return read(handle, encryption);
        };
        const SqliteDatabase::Writes before = m_store.database().writes();
        return keep(m_ahead, before, m_store.beside(read));
    }

    LoadedRows<Record> load()
    {
        m_encryption.requireKey();
        const std::optional<Ahead> ahead = std::exchange(*m_ahead, {});
        if (ahead && ahead->before == m_store.database().writes())
            return ahead->rows;
        return m_read(m_store.database(), m_encryption);
    }

private:
    struct Ahead
    {
        SqliteDatabase::Writes before;
        LoadedRows<Record> rows;
    };
    // The store may be gone when the worker is done.
    using Kept = std::shared_ptr<std::optional<Ahead>>;

    static QCoro::Task<void> keep(Kept ahead, SqliteDatabase::Writes before,
                                  QCoro::Task<LoadedRows<Record>> reading)
    {
        try {
            LoadedRows<Record> rows = co_await std::move(reading);
            *ahead = Ahead{before, std::move(rows)};
        } catch (const StoreError &) {
            ahead->reset(); // load() meets the same, and tells
        }
    }

    LocalStore &m_store;
    const EncryptionService &m_encryption;
    const Read m_read;
    const Kept m_ahead = std::make_shared<std::optional<Ahead>>();
};
