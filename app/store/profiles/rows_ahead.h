#pragma once

#include "store/file/local_store.h"
#include "store/file/row_reading.h"
#include "store/vault/encryption_service.h"

// How the rows of a table become records.
template <typename Record> struct RowSource
{
    const char *select; // up to the table's name; the last column is the rowid
    const char *failureText;
    Record (*read)(const SqliteStatement &, const EncryptionService &);
};

// All rows of a table, of which some may be read before they are asked for: to open thousands at
// once takes longer than a window may stand still.
template <typename Record> class RowsAhead
{
public:
    RowsAhead(LocalStore &store, const EncryptionService &encryption,
              const RowSource<Record> &source)
        : m_store(store)
        , m_encryption(encryption)
        , m_source(source)
    { }

    // Reads some of what the next load() answers. False when more calls would help no further.
    bool readSome()
    {
        constexpr qint64 rowsAtOnce = 200;
        try {
            const SqliteDatabase::Writes writes = m_store.database().writes();
            if (!m_ahead)
                m_ahead = Ahead{writes};
            if (!m_encryption.isLoaded() || m_ahead->writes != writes)
                return false;
            m_ahead->isWhole = readInto(*m_ahead, rowsAtOnce) < rowsAtOnce;
            return !m_ahead->isWhole;
        } catch (const StoreError &) {
            return false; // load() meets the same, and tells
        }
    }

    LoadedRows<Record> load()
    {
        const std::optional<Ahead> ahead = std::exchange(m_ahead, {});
        m_encryption.requireKey();
        if (ahead && ahead->isWhole && ahead->writes == m_store.database().writes())
            return ahead->rows;
        Ahead all;
        constexpr qint64 unlimited = -1;
        readInto(all, unlimited);
        return all.rows;
    }

private:
    struct Ahead
    {
        SqliteDatabase::Writes writes = {}; // before the first row was read
        LoadedRows<Record> rows = {};
        qint64 lastRowid = 0;
        bool isWhole = false;
    };

    // Answers how many there were. To skip rows by their count would read them all again.
    qint64 readInto(Ahead &ahead, qint64 most)
    {
        SqliteStatement rows = m_store.database().prepare(
            QByteArray(m_source.select)
            + " WHERE sync_deleted = 0 AND rowid > ? ORDER BY rowid LIMIT ?");
        rows.bind(ahead.lastRowid).bind(most);
        const LoadedRows<Record> more
            = readRows<Record>(rows, m_source.failureText, [&](const SqliteStatement &row) {
                  ahead.lastRowid = row.integer(row.columnCount() - 1);
                  return m_source.read(row, m_encryption);
              });
        ahead.rows.rows += more.rows;
        ahead.rows.unreadableCount += more.unreadableCount;
        return more.rows.size() + more.unreadableCount;
    }

    LocalStore &m_store;
    const EncryptionService &m_encryption;
    const RowSource<Record> m_source;
    std::optional<Ahead> m_ahead;
};
