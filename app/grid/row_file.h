#pragma once

#include "grid/cell_order.h"
#include "sql/dialect.h"

#include <QIODevice>

enum class RowFileFormat { Csv, Json, Sql };

struct RowFileOptions
{
    RowFileFormat format = RowFileFormat::Csv;
    char delimiter = ','; // CSV alone, as is the next
    QList<int> floats = {}; // columns of four-byte numbers that come as doubles
    bool hasHeaders = true; // of INSERTs a comment
    Dialect dialect;
    // Of the INSERTs, as is all below.
    QString table = QStringLiteral("exported_table");
    QString clause = {}; // stands before VALUES, with a blank behind it
    int rowsInInsert = 1;
    bool endsBatches = false; // a GO line behind each
};

// Writes rows as one file, which may come table by table: begin(), add() for each, finish(). Each
// tells whether it went well; errorText() says why not. For a worker: files may be slow.
class RowFileWriter
{
public:
    RowFileWriter(QIODevice &device, RowFileOptions options);

    bool begin(const QList<ResultColumn> &columns);
    bool add(const ShownCells &cells, const RowOrder &rows, const std::atomic_bool &stop);
    bool finish();
    QString errorText() const { return m_errorText; }

private:
    bool refuse(int column, const CellView &cell);
    bool addCsvRow(const ShownCells &cells, qint64 row);
    bool addJsonRow(const ShownCells &cells, qint64 row);
    bool addInsert(const ShownCells &cells, qint64 row);
    void endInsert();
    void addCsvField(const CellView &cell);
    bool flush();

    QIODevice &m_device;
    const RowFileOptions m_options;
    QStringList m_names; // of the columns; each once where readers need that
    QStringList m_types; // of the columns, where literals need them
    std::vector<std::string> m_keys; // the names as JSON has them
    std::string m_insert; // the beginning of each INSERT
    int m_insertRows = 0; // of the open one
    size_t m_insertBytes = 0;
    std::string m_buffer;
    std::string m_space;
    qint64 m_rows = 0;
    QString m_errorText;
};
