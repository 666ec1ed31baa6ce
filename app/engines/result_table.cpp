/*
 * Gathers rows column by column in reusable buffers and copies each finished chunk into compact
 * slices, in memory that the table owns. endRow() and take() start that copy through storeChunk(),
 * which appends one slice for each column; cell() goes the other way, from row number to chunk,
 * slice and place. A chunk ends by its row count or by its bytes, so chunks can differ in length.
 * The finished table is handed out shared and const, and on Linux its large blocks may serve a
 * later table.
 */
#include "engines/result_table.h"

#include "engines/cell_text.h"

#include <QCoreApplication>
#include <QThreadPool>

#include <bit>
#include <mutex>

#ifdef Q_OS_LINUX
#include <sys/mman.h>
#endif

static constexpr size_t hugePage = 2 << 20;
static constexpr size_t largestBlock = 8 << 20;
static constexpr size_t smallestBlock = 4 << 10;

// Above this, giving the memory back takes long enough to be felt in the window.
static constexpr qint64 largeTable = 4 << 20;

#ifdef Q_OS_LINUX
// The large blocks of tables that are gone. Finding and clearing new huge pages can take as long as
// reading the rows, so the next table begins with these. The system may take them at any time.
class IdleBlocks
{
public:
    static char *take()
    {
        const std::lock_guard lock(s_mutex);
        if (s_blocks.empty())
            return nullptr;
        char *const block = s_blocks.back();
        s_blocks.pop_back();
        return block;
    }

    // False when there are enough.
    static bool keep(char *block)
    {
        const std::lock_guard lock(s_mutex);
        // MADV_FREE keeps the addresses mapped while the system may drop the pages, so a block
        // that is taken again holds old bytes or zeros. With 16 blocks of 8 MB, at most 128 MB
        // wait here.
        if (s_blocks.size() >= mostBlocks || madvise(block, largestBlock, MADV_FREE) != 0)
            return false;
        s_blocks.push_back(block);
        return true;
    }

private:
    static constexpr size_t mostBlocks = 16;

    // Tables can be deleted on a pool thread while another thread fills a new one, so both
    // directions take this lock.
    static inline std::mutex s_mutex;
    static inline std::vector<char *> s_blocks;
};
#endif

// Memory that is handed out piece by piece and given back as a whole. Small results begin with a
// small block; large ones take huge pages, since page faults cost as much as the database.
class ResultTable::Blocks
{
public:
    Blocks() = default;
    Q_DISABLE_COPY_MOVE(Blocks)

    ~Blocks()
    {
        for (const Block &block : m_blocks)
            release(block);
    }

    // The memory comes uncleared and may hold bytes of an earlier table, so the caller has to
    // write whatever is read later.
    template <typename T> T *allocate(size_t count)
    {
        // Sizes are rounded up to a multiple of 8, so that a quint64 array can follow a byte
        // array: 13 bytes take 16.
        const size_t size = (count * sizeof(T) + 7) & ~size_t(7);
        if (size_t(m_end - m_free) < size)
            addBlock(size);
        T *place = reinterpret_cast<T *>(m_free);
        m_free += size;
        return place;
    }

    qint64 size() const { return m_size; }

private:
    struct Block
    {
        char *start;
        size_t size;
        bool mapped;
    };

    // What is left of the block before stays unused, since m_free and m_end describe just the
    // newest one.
    void addBlock(size_t atLeast)
    {
        // Each usual block is about as large as all before it together: 4 KB, 8 KB, 16 KB and so
        // on up to 8 MB. A single request above that gets a block of its own size.
        const size_t usual
            = std::clamp(std::bit_ceil(size_t(m_size) + 1), smallestBlock, largestBlock);
        const Block block = take(std::max(usual, atLeast));
        m_blocks.push_back(block);
        m_size += qint64(block.size);
        m_free = block.start;
        m_end = block.start + block.size;
    }

    static Block take(size_t size)
    {
#ifdef Q_OS_LINUX
        if (size >= largestBlock) {
            // One huge page more than needed, so that the block can begin where such a page does.
            size = (size + hugePage - 1) & ~(hugePage - 1);
            if (char *const idle = size == largestBlock ? IdleBlocks::take() : nullptr)
                return {idle, size, true};
            void *area = mmap(nullptr, size + hugePage, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
            if (area == MAP_FAILED)
                throw std::bad_alloc();
            char *const first = static_cast<char *>(area);
            // If the area begins 0.5 MB past a huge page boundary, 1.5 MB are cut off in front and
            // 0.5 MB behind. If it begins on one, the whole spare page goes from the end, so the
            // second munmap() has a length above zero in either case.
            const size_t before
                = (hugePage - reinterpret_cast<quintptr>(first) % hugePage) % hugePage;
            if (before > 0)
                munmap(first, before);
            munmap(first + before + size, hugePage - before);
            // This is a hint whose result does not matter: with ordinary pages the block works as
            // well.
            madvise(first + before, size, MADV_HUGEPAGE);
            return {first + before, size, true};
        }
#endif
        return {static_cast<char *>(::operator new(size)), size, false};
    }

    static void release(const Block &block)
    {
#ifdef Q_OS_LINUX
        if (block.mapped) {
            // Just blocks of exactly the usual large size can be kept, because IdleBlocks stores
            // no sizes. Those made larger for a big request go back to the system.
            if (block.size != largestBlock || !IdleBlocks::keep(block.start))
                munmap(block.start, block.size);
            return;
        }
#endif
        ::operator delete(block.start);
    }

    std::vector<Block> m_blocks;
    char *m_free = nullptr;
    char *m_end = nullptr;
    qint64 m_size = 0;
};

// One column of one chunk, in the smallest form that its cells allow.
struct ResultTable::Slice
{
    // Truths take one byte a cell, Numbers eight, Texts four besides their bytes, and Mixed nine,
    // the kind included. AllNull needs no memory from the blocks.
    enum Form : quint8 { AllNull, Truths, Numbers, Texts, Mixed };

    Form form = AllNull;
    ValueKind kind = ValueKind::Null; // of all cells that are not NULL, unless Mixed
    const quint8 *nulls = nullptr; // one bit a cell; none: no cell is NULL
    const quint8 *kinds = nullptr; // Mixed only
    const void *cells = nullptr; // a byte, a number, the end of the text, or as they were gathered
    const char *bytes = nullptr;
};

// Doubles travel as their bit pattern, so that all numbers fit the same quint64 array.
static CellView numberCell(ValueKind kind, quint64 bits)
{
    CellView cell{.kind = kind};
    if (kind == ValueKind::Double)
        cell.real = std::bit_cast<double>(bits);
    else
        cell.integer = qint64(bits);
    return cell;
}

// Kinds that are not listed here, Decimal among them, are kept as bytes, and their cells hold an
// offset and a length instead of a value.
static bool isNumber(ValueKind kind)
{
    return kind == ValueKind::Bool || kind == ValueKind::Int || kind == ValueKind::Double;
}

SqlValue CellView::toValue() const
{
    return {kind, integer, real, QByteArray(bytes.data(), qsizetype(bytes.size()))};
}

QString CellView::toText() const
{
    return kind == ValueKind::Bytes ? QString::fromUtf8(bytes.data(), qsizetype(bytes.size()))
                                    : cellText(*this);
}

ResultTable::ResultTable(QList<ResultColumn> columns)
    : m_columns(std::move(columns))
    , m_blocks(std::make_unique<Blocks>())
{ }

ResultTable::~ResultTable() = default;

int ResultTable::column(QStringView name) const
{
    // The exact pass runs over all columns first: with the columns "id" and "ID", the name "ID"
    // gives 1, not 0.
    for (const Qt::CaseSensitivity sensitivity : {Qt::CaseSensitive, Qt::CaseInsensitive}) {
        for (int i = 0; i < m_columns.size(); ++i) {
            if (name.compare(m_columns[i].name, sensitivity) == 0)
                return i;
        }
    }
    return -1;
}

qint64 ResultTable::memorySize() const
{
    return m_blocks->size();
}

// The check of the row also covers a table without chunks, for which m_chunkStarts.size() - 1
// would wrap around.
CellView ResultTable::cell(qint64 row, int column) const
{
    // A server may answer with less than it was asked for.
    if (row < 0 || row >= m_rowCount || column < 0 || column >= m_columns.size()) [[unlikely]]
        return {};
    // Chunks are full unless their cells are large, so the first guess is nearly always right.
    size_t chunk = std::min(size_t(row / ResultTableBuilder::chunkRows), m_chunkStarts.size() - 1);
    // No chunk has more than chunkRows rows, so the guess can be too early but not too late, and
    // the search may start from it. With chunks starting at 0, 1000 and 5096, row 1200 is guessed
    // in chunk 0; the first start above it is 5096, so it lies in chunk 1.
    if (chunk + 1 < m_chunkStarts.size() && m_chunkStarts[chunk + 1] <= row) {
        const auto next
            = std::upper_bound(m_chunkStarts.begin() + qsizetype(chunk), m_chunkStarts.end(), row);
        chunk = size_t(next - m_chunkStarts.begin()) - 1;
    }
    const Slice &slice = m_slices[chunk * size_t(m_columns.size()) + size_t(column)];
    const size_t place = size_t(row - m_chunkStarts[chunk]);
    // The null bit has to be tested before the cell is read, since the slot of a NULL holds no
    // meaningful number. Mixed slices have no such bits and are tested by kind below.
    if (slice.form == Slice::AllNull
        || (slice.nulls && (slice.nulls[place / 8] >> (place % 8) & 1)))
        return {};

    switch (slice.form) {
    case Slice::Truths:
        return numberCell(slice.kind, static_cast<const quint8 *>(slice.cells)[place]);
    case Slice::Numbers:
        return numberCell(slice.kind, static_cast<const quint64 *>(slice.cells)[place]);
    case Slice::Texts: {
        const auto *ends = static_cast<const quint32 *>(slice.cells);
        // A text begins where the one before it ends; the first begins at 0.
        const quint32 start = place == 0 ? 0 : ends[place - 1];
        return {.kind = slice.kind, .bytes = {slice.bytes + start, ends[place] - start}};
    }
    default: {
        const auto kind = ValueKind(slice.kinds[place]);
        const quint64 cell = static_cast<const quint64 *>(slice.cells)[place];
        if (kind == ValueKind::Null || isNumber(kind))
            return numberCell(kind, kind == ValueKind::Null ? 0 : cell);
        // The upper half is the offset within the bytes of this chunk and the lower half the
        // length, as addSpace() packed them.
        return {.kind = kind, .bytes = {slice.bytes + (cell >> 32), cell & 0xffffffff}};
    }
    }
}

ResultTableBuilder::ResultTableBuilder(QList<ResultColumn> columns)
    : m_gathered(size_t(columns.size()))
    , m_table(new ResultTable(std::move(columns)))
{
    // Left uninitialised: a small result touches only the first page of each.
    for (Gathered &gathered : m_gathered) {
        gathered.kinds.reset(new quint8[chunkRows]);
        gathered.cells.reset(new quint64[chunkRows]);
    }
}

ResultTableBuilder::~ResultTableBuilder() = default;

void ResultTableBuilder::grow(Gathered &gathered, size_t size)
{
    // Doubling keeps the copying low over many small values. With 1000 of 1024 bytes used, 100
    // more give 2048, while 5000 more give 6000.
    const size_t capacity = std::max({gathered.capacity * 2, gathered.used + size, size_t(1024)});
    std::unique_ptr<char[]> larger(new char[capacity]);
    if (gathered.used > 0)
        memcpy(larger.get(), gathered.bytes.get(), gathered.used);
    gathered.bytes = std::move(larger);
    gathered.capacity = capacity;
}

// Picks the form from the kinds that occur among the ended rows. It relies on one value in every
// column for each row, as kinds left unset would be read here.
ResultTable::Slice ResultTableBuilder::storedCells(const Gathered &gathered)
{
    const size_t rows = size_t(m_row);
    ResultTable::Blocks &blocks = *m_table->m_blocks;
    // One bit for each kind seen. NULL is kind 0, as addNull() writes it, and so has the lowest
    // bit.
    unsigned kindsSeen = 0;
    for (size_t row = 0; row < rows; ++row)
        kindsSeen |= 1u << gathered.kinds[row];
    const bool hasNulls = kindsSeen & 1;
    const unsigned valueKinds = kindsSeen & ~1u;

    ResultTable::Slice slice;
    if (valueKinds == 0)
        return slice;
    // With several kinds the gathered arrays are kept as they are, since each cell then needs its
    // own kind, and its offset if it has bytes.
    if (std::popcount(valueKinds) > 1) {
        slice.form = ResultTable::Slice::Mixed;
        auto *kinds = blocks.allocate<quint8>(rows);
        memcpy(kinds, gathered.kinds.get(), rows);
        slice.kinds = kinds;
        auto *cells = blocks.allocate<quint64>(rows);
        memcpy(cells, gathered.cells.get(), rows * sizeof *cells);
        slice.cells = cells;
        return slice;
    }
    // One bit is left, and its position is the number of the kind.
    slice.kind = ValueKind(std::countr_zero(valueKinds));
    if (hasNulls) {
        auto *nulls = blocks.allocate<quint8>((rows + 7) / 8);
        // The bits are set with "or" below, so old bytes in the block would turn values into NULL.
        memset(nulls, 0, (rows + 7) / 8);
        for (size_t row = 0; row < rows; ++row)
            nulls[row / 8] |= quint8((gathered.kinds[row] == 0) << (row % 8));
        slice.nulls = nulls;
    }
    if (slice.kind == ValueKind::Bool) {
        slice.form = ResultTable::Slice::Truths;
        auto *cells = blocks.allocate<quint8>(rows);
        for (size_t row = 0; row < rows; ++row)
            cells[row] = quint8(gathered.cells[row]);
        slice.cells = cells;
    } else if (isNumber(slice.kind)) {
        slice.form = ResultTable::Slice::Numbers;
        auto *cells = blocks.allocate<quint64>(rows);
        memcpy(cells, gathered.cells.get(), rows * sizeof *cells);
        slice.cells = cells;
    } else {
        slice.form = ResultTable::Slice::Texts;
        auto *ends = blocks.allocate<quint32>(rows);
        quint32 end = 0;
        // Offsets can be dropped because the bytes were gathered in row order without gaps; the
        // cast keeps the length, the lower half. "ab", NULL, "cde" give the ends 2, 2, 5.
        for (size_t row = 0; row < rows; ++row) {
            if (gathered.kinds[row] != 0)
                end += quint32(gathered.cells[row]);
            ends[row] = end;
        }
        slice.cells = ends;
    }
    return slice;
}

const char *ResultTableBuilder::storedBytes(Gathered &gathered)
{
    if (gathered.used == 0)
        return nullptr;
    char *bytes = m_table->m_blocks->allocate<char>(gathered.used);
    memcpy(bytes, gathered.bytes.get(), gathered.used);
    // Offsets start from 0 again in the next chunk, matching the separate bytes pointer of each
    // slice.
    gathered.used = 0;
    // A single large cell must not hold its size for the rest of a long result.
    if (gathered.capacity > 2 * chunkByteLimit) {
        // The capacity is cleared with the buffer, so that the next value with bytes makes
        // addSpace() call grow().
        gathered.bytes.reset();
        gathered.capacity = 0;
    }
    return bytes;
}

void ResultTableBuilder::storeChunk()
{
    if (m_row == 0)
        return;
    // The slices must be added in column order, one for each column even if all its cells are
    // NULL, because cell() computes their index from chunk and column.
    for (Gathered &gathered : m_gathered) {
        ResultTable::Slice slice = storedCells(gathered);
        slice.bytes = storedBytes(gathered);
        m_table->m_slices.push_back(slice);
    }
    // The start is the number of rows stored before this chunk, so it is noted before the sum
    // grows.
    m_table->m_chunkStarts.push_back(m_storedRows);
    m_storedRows += m_row;
    m_storedBytes += qint64(m_chunkBytes);
    m_table->m_rowCount = m_storedRows;
    m_row = 0;
    m_chunkBytes = 0;
}

// Deleter of the shared table, run by whoever drops the last reference. Large tables go to a pool
// thread; without an application object the deletion happens at once.
static void giveBack(const ResultTable *table)
{
    QThreadPool *pool
        = table->memorySize() > largeTable && qApp ? QThreadPool::globalInstance() : nullptr;
    if (pool)
        pool->start([table] { delete table; });
    else
        delete table;
}

std::shared_ptr<const ResultTable> ResultTableBuilder::take()
{
    // Rows of the unfinished chunk would be missing from the table otherwise.
    storeChunk();
    QList<ResultColumn> columns = m_table->columns();
    std::shared_ptr<const ResultTable> table(m_table.release(), giveBack);
    // The table handed out must not change any more, so the builder goes on with a new one and
    // keeps its gathering buffers.
    m_table.reset(new ResultTable(std::move(columns)));
    m_storedRows = 0;
    m_storedBytes = 0;
    return table;
}
