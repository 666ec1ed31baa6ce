#pragma once

#include "engines/catalog.h"
#include "engines/result_table.h"
#include "flow/cancel_token.h"
#include "import_export/import_file.h"
#include "import_export/transfer_notes.h"
#include "sql/csv.h"
#include "sql/typed_values.h"

#include <optional>

// Rows on their way from a CSV file into a table.
struct CsvBatch
{
    std::shared_ptr<const ResultTable> rows;
    QList<qint64> lines; // where the rows stand in the file
    qint64 position = 0; // of the file, up to which it was read
};

// Reads a CSV file as rows of a table, with the values that its columns take. It asks no server, so
// that it can go on while the rows before are sent.
class CsvRows
{
public:
    CsvRows(const Dialect &dialect, const QString &table, const QList<ColumnSummary> &columns,
            ImportFile &file, bool hasHeader, TransferNotes &notes, const CancelToken &cancel);

    // Empty at the end of the file. Raises an EngineError with what the user reads.
    std::optional<CsvBatch> next();

    // Those that the file fills; known with the first rows.
    const QStringList &columns() const { return m_names; }
    // Lines of bare delimiters mean nothing at the end.
    qsizetype emptyLinesAtEnd() const { return m_emptyLines.size(); }

private:
    // A column of the table that the file fills.
    struct Filled
    {
        int field; // where its value stands in a record
        ColumnTypeClass type;
        bool isGeometry = false;
        bool takesEmpty = false; // although it is no text
        bool isWholeNumber = false; // MariaDB takes longer to read one than to store it
    };

    bool readRecord();
    void chooseColumns();
    void readHeader();
    void matchByPlace();
    void fill(const ColumnSummary &column, int field);
    int columnNamed(const QString &name) const;
    void holdRecord();
    bool addRow();
    void checkSurplus() const;
    void addValue(int column, const CsvReader::Field &field);
    bool addNumber(int column, std::string_view text);
    void addBits(int column, std::string_view text);

    const Dialect m_dialect;
    const QString m_table; // as the user reads it
    const QList<ColumnSummary> m_columns; // of the table
    ImportFile &m_file;
    const bool m_hasHeader;
    TransferNotes &m_notes;
    const CancelToken m_cancel;
    CsvReader m_reader;
    QStringList m_names; // of the columns below
    std::vector<Filled> m_filled;
    std::vector<bool> m_known; // for each field whether it belongs to a column
    bool m_holdsRecord = false; // the reader's one is not among the rows yet
    QList<qint64> m_emptyLines; // that come before it
    std::optional<ResultTableBuilder> m_batch;
    QList<qint64> m_lines; // of the rows in the batch
};
