#pragma once

#include "engines/result_table.h"

#include <QByteArray>

#include <deque>

struct sqlite3;
struct sqlite3_stmt;

// Writes rows one after another, several by each run of a prepared INSERT: to begin and to end a
// run takes SQLite as long as to write a row. Of a refused run some rows may stay, so a savepoint
// has to stand around all of it.
class GroupedInsert
{
public:
    // Makes the statement for lists of question marks: "(?, ?), (?, ?)".
    using TextOf = std::function<QByteArray(const QString &lists)>;

    GroupedInsert(sqlite3 *handle, int columns, int rowsAtOnce, const TextOf &textOf);

    bool isPrepared() const { return m_one && m_group; } // else the handle tells the error
    int columns() const { return int(m_columns); }

    void begin(); // forgets the rows of before

    // The next value of a row. `lasts`: its bytes stay where they are until they are written.
    void add(const CellView &value, bool lasts = true);
    // Whenever a row is whole, and with `isLast` behind the last one. False when a row was refused.
    bool write(bool isLast);
    qint64 count() const { return m_count; } // of rows that were written

private:
    using Prepared = std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt *)>;

    static Prepared prepare(sqlite3 *handle, const QByteArray &text);
    bool run(sqlite3_stmt *statement, const CellView *values, size_t count);

    sqlite3 *const m_handle;
    const size_t m_columns;
    const size_t m_groupSize; // in values
    const Prepared m_one;
    const Prepared m_group;
    std::vector<CellView> m_values;
    std::deque<std::string> m_texts; // of values that did not last
    qint64 m_count = 0;
};
