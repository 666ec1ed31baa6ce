#pragma once

#include "sql/value.h"

#include <QList>
#include <QString>

#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

// The table column that a result column comes from, as names or as the client's numbers: what the
// client tells without asking the server. Empty for an expression.
struct ColumnOrigin
{
    QString database;
    QString schema;
    QString table;
    QString column;
    quint32 tableNumber = 0;
    int columnNumber = 0;

    bool isEmpty() const { return table.isEmpty() && tableNumber == 0; }
    bool operator==(const ColumnOrigin &) const = default;
};

struct ResultColumn
{
    QString name; // as the server sent it; two columns may share a name
    QString typeName; // empty where the client cannot tell without asking
    ValueKind kind = ValueKind::Text; // cells of SQLite may differ from it
    ColumnOrigin origin;
};

// A look at one cell without a copy, valid as long as its table.
struct CellView
{
    ValueKind kind = ValueKind::Null;
    qint64 integer = 0; // Bool, Int
    double real = 0; // Double
    std::string_view bytes; // the rest

    bool isNull() const { return kind == ValueKind::Null; }
    SqlValue toValue() const;
    // For names and other facts that we asked for: servers give some of them as bytes. Values that
    // belong to the user are read with cellText().
    QString toText() const;
};

// The rows of one statement, stored column by column in little more than their bytes. Never
// changes, so that any thread may read it.
class ResultTable
{
public:
    ~ResultTable();
    Q_DISABLE_COPY_MOVE(ResultTable)

    const QList<ResultColumn> &columns() const { return m_columns; }
    // The column of that name: the exact one first, then the first that differs only in case; -1.
    int column(QStringView name) const;
    qint64 rowCount() const { return m_rowCount; }
    CellView cell(qint64 row, int column) const;
    // What the table takes from memory, for those who keep many.
    qint64 memorySize() const;

private:
    friend class ResultTableBuilder;
    class Blocks;
    struct Slice;

    explicit ResultTable(QList<ResultColumn> columns);

    QList<ResultColumn> m_columns;
    qint64 m_rowCount = 0;
    std::vector<qint64> m_chunkStarts; // the first row of each chunk
    std::vector<Slice> m_slices; // chunk by chunk, one for each column
    std::unique_ptr<Blocks> m_blocks;
};

// Writes a ResultTable: for each row one value in every column, in any order, then endRow().
// A row that was not ended is left out.
class ResultTableBuilder
{
public:
    explicit ResultTableBuilder(QList<ResultColumn> columns);
    ~ResultTableBuilder();
    Q_DISABLE_COPY_MOVE(ResultTableBuilder)

    void addNull(int column) { m_gathered[column].kinds[m_row] = 0; }

    void addBool(int column, bool value) { addNumber(column, ValueKind::Bool, value, 1); }

    void addInt(int column, qint64 value)
    {
        addNumber(column, ValueKind::Int, quint64(value), sizeof value);
    }

    void addDouble(int column, double value)
    {
        quint64 bits;
        memcpy(&bits, &value, sizeof bits);
        addNumber(column, ValueKind::Double, bits, sizeof bits);
    }

    // Decimal, Text, Bytes, Date, Time and DateTime.
    void addBytes(int column, ValueKind kind, std::string_view bytes)
    {
        if (char *space = addSpace(column, kind, bytes.size()); !bytes.empty())
            memcpy(space, bytes.data(), bytes.size());
    }

    // The same, for a value that is decoded into its place: the caller fills all of the space.
    char *addSpace(int column, ValueKind kind, size_t size)
    {
        Gathered &gathered = m_gathered[column];
        if (gathered.capacity - gathered.used < size) [[unlikely]]
            grow(gathered, size);
        gathered.kinds[m_row] = quint8(kind);
        gathered.cells[m_row] = quint64(gathered.used) << 32 | quint64(size);
        char *space = gathered.bytes.get() + gathered.used;
        gathered.used += size;
        m_chunkBytes += size;
        return space;
    }

    void endRow()
    {
        if (++m_row == chunkRows || m_chunkBytes >= chunkByteLimit) [[unlikely]]
            storeChunk();
    }

    qint64 rowCount() const { return m_storedRows + m_row; }
    qint64 byteCount() const { return m_storedBytes + qint64(m_chunkBytes); } // of the values

    // Everything written so far; the builder begins anew with the same columns.
    std::shared_ptr<const ResultTable> take();

    static constexpr int chunkRows = 4096;

private:
    static constexpr size_t chunkByteLimit = 8 << 20;

    // One column of the rows at hand, in buffers that every chunk uses again.
    struct Gathered
    {
        std::unique_ptr<quint8[]> kinds;
        std::unique_ptr<quint64[]> cells; // the number, or offset and length in bytes
        std::unique_ptr<char[]> bytes;
        size_t used = 0;
        size_t capacity = 0;
    };

    void addNumber(int column, ValueKind kind, quint64 bits, size_t size)
    {
        Gathered &gathered = m_gathered[column];
        gathered.kinds[m_row] = quint8(kind);
        gathered.cells[m_row] = bits;
        m_chunkBytes += size;
    }

    static void grow(Gathered &gathered, size_t size);
    void storeChunk();
    ResultTable::Slice storedCells(const Gathered &gathered);
    const char *storedBytes(Gathered &gathered);

    std::vector<Gathered> m_gathered;
    int m_row = 0;
    size_t m_chunkBytes = 0;
    qint64 m_storedRows = 0;
    qint64 m_storedBytes = 0;
    std::unique_ptr<ResultTable> m_table;
};
