/*
 * Buffers the values of rows and hands them to SQLite through two prepared statements, one for a
 * full group of rows and one for a single row. After begin(), the caller adds the values of a row,
 * then calls write(), which runs the group statement once the buffer is full. The last call writes
 * a shorter remainder row by row. Bound bytes are not copied by the library, so they have to stay
 * in place until write() empties the buffers.
 */
#include "engines/sqlite/grouped_insert.h"

#include <sqlite3.h>

using namespace Qt::StringLiterals;

static constexpr int mostValues = 900; // in one run; old libraries take 999

static int rowsInGroup(int columns, int wanted)
{
    // With 7 columns and 200 rows wanted this gives 900 / 7 = 128 rows; above 900 columns the
    // quotient is 0 and one row remains. `columns` must not be 0, nor `wanted` below 1.
    return std::clamp(mostValues / columns, 1, wanted);
}

static QString lists(int columns, int rows)
{
    const QString one = u"(%1)"_s.arg(QStringList(columns, u"?"_s).join(", "_L1));
    return QStringList(rows, one).join(", "_L1);
}

// The caller takes back what a refused row leaves behind. Else the library would keep a copy of all
// pages that a run changes, in order to do so itself.
static QByteArray groupText(const GroupedInsert::TextOf &textOf, int columns, int rows)
{
    static const QByteArray start("INSERT INTO ");
    QByteArray text = textOf(lists(columns, rows));
    if (rows > 1 && text.startsWith(start))
        text.replace(0, start.size(), "INSERT OR FAIL INTO ");
    return text;
}

GroupedInsert::GroupedInsert(sqlite3 *handle, int columns, int rowsAtOnce, const TextOf &textOf)
    : m_handle(handle)
    , m_columns(size_t(columns))
    , m_groupSize(m_columns * size_t(rowsInGroup(columns, rowsAtOnce)))
    , m_one(prepare(handle, textOf(lists(columns, 1))))
    , m_group(prepare(handle, groupText(textOf, columns, rowsInGroup(columns, rowsAtOnce))))
{
    m_values.reserve(m_groupSize);
}

GroupedInsert::Prepared GroupedInsert::prepare(sqlite3 *handle, const QByteArray &text)
{
    sqlite3_stmt *prepared = nullptr;
    sqlite3_prepare_v2(handle, text.constData(), int(text.size()), &prepared, nullptr);
    return {prepared, sqlite3_finalize};
}

void GroupedInsert::begin()
{
    m_values.clear();
    m_texts.clear();
    m_count = 0;
}

void GroupedInsert::add(const CellView &value, bool lasts)
{
    m_values.push_back(value);
    // A deque leaves its elements where they are when it grows, so the views of earlier texts stay
    // valid; a vector would move them.
    if (!lasts)
        m_values.back().bytes = m_texts.emplace_back(value.bytes);
}

static int bind(sqlite3_stmt *statement, int place, const CellView &cell)
{
    // The library takes an address of nothing for NULL.
    const char *const bytes = cell.bytes.empty() ? "" : cell.bytes.data();
    switch (cell.kind) {
    case ValueKind::Null:
        return sqlite3_bind_null(statement, place);
    case ValueKind::Bool:
    case ValueKind::Int:
        return sqlite3_bind_int64(statement, place, cell.integer);
    case ValueKind::Double:
        return sqlite3_bind_double(statement, place, cell.real);
    case ValueKind::Bytes:
        return sqlite3_bind_blob64(statement, place, bytes, cell.bytes.size(), SQLITE_STATIC);
    default:
        return sqlite3_bind_text64(statement, place, bytes, cell.bytes.size(), SQLITE_STATIC,
                                   SQLITE_UTF8);
    }
}

bool GroupedInsert::run(sqlite3_stmt *statement, const CellView *values, size_t count)
{
    for (size_t i = 0; i < count; ++i) {
        // What is too long for the library would be written as NULL.
        if (bind(statement, int(i) + 1, values[i]) != SQLITE_OK)
            return false;
    }
    const bool isDone = sqlite3_step(statement) == SQLITE_DONE;
    // Rows that a refused group leaves behind are not counted.
    if (isDone)
        m_count += sqlite3_changes64(m_handle);
    // Without the reset the next bind on this statement would be refused.
    sqlite3_reset(statement);
    return isDone;
}

bool GroupedInsert::write(bool isLast)
{
    if (m_values.size() < m_groupSize && !isLast)
        return true;
    bool isDone = true;
    // With 3 columns and groups of 100 rows, 250 rows become two runs of 300 values and, at the
    // end, 50 single ones. With nothing left the loop does not run and the result is true.
    if (m_values.size() == m_groupSize) {
        isDone = run(m_group.get(), m_values.data(), m_groupSize);
    } else {
        for (size_t i = 0; i < m_values.size() && isDone; i += m_columns)
            isDone = run(m_one.get(), m_values.data() + i, m_columns);
    }
    m_values.clear();
    m_texts.clear();
    return isDone;
}
