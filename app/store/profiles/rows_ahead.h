#pragma once

#include "store/file/local_store.h"
#include "store/profiles/profile_records.h"
#include "store/vault/encryption_service.h"

// Some rows of a table; without a count all from the first one on.
struct RowRange
{
    qint64 first = 0;
    qint64 count = -1;
};

// All rows of a table, of which some may be read before they are asked for: to open thousands at
// once takes longer than a window may stand still.
template <typename Record> class RowsAhead
{
public:
    using Read = LoadedRows<Record> (*)(SqliteDatabase &, const EncryptionService &, RowRange);

    RowsAhead(LocalStore &store, const EncryptionService &encryption, Read read)
        : m_store(store)
        , m_encryption(encryption)
        , m_read(read)
    { }

    // Reads some of what the next load() answers. False when more calls would help no further.
    bool readSome()
    {
        constexpr qint64 rowsAtOnce = 200;
        try {
            const SqliteDatabase::Writes writes = m_store.database().writes();
            if (!m_ahead)
                m_ahead = Ahead{writes, {}};
            if (!m_encryption.isLoaded() || m_ahead->writes != writes)
                return false;
            LoadedRows<Record> &known = m_ahead->rows;
            const qint64 knownCount = known.rows.size() + known.unreadableCount;
            const LoadedRows<Record> more
                = m_read(m_store.database(), m_encryption, {knownCount, rowsAtOnce});
            known.rows += more.rows;
            known.unreadableCount += more.unreadableCount;
            m_ahead->isWhole = more.rows.size() + more.unreadableCount < rowsAtOnce;
            return !m_ahead->isWhole;
        } catch (const StoreError &) {
            return false; // load() meets the same, and tells
        }
    }

    LoadedRows<Record> load()
    {
        m_encryption.requireKey();
        const std::optional<Ahead> ahead = std::exchange(m_ahead, {});
        if (ahead && ahead->isWhole && ahead->writes == m_store.database().writes())
            return ahead->rows;
        return m_read(m_store.database(), m_encryption, {});
    }

private:
    struct Ahead
    {
        SqliteDatabase::Writes writes; // before the first row was read
        LoadedRows<Record> rows;
        bool isWhole = false;
    };

    LocalStore &m_store;
    const EncryptionService &m_encryption;
    const Read m_read;
    std::optional<Ahead> m_ahead;
};
