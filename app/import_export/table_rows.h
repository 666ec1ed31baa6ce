#pragma once

#include "grid/row_file.h"
#include "import_export/script_words.h"
#include "import_export/transfer_notes.h"

#include <QSaveFile>

// A file that an export writes: the one of before stays as it is until the new one is whole. Raises
// an EngineError with what the user reads.
class ExportFile
{
public:
    explicit ExportFile(const QString &path);

    QIODevice &device() { return m_file; }
    void write(const QString &text);
    void writeLines(const QStringList &lines);
    void commit();
    // What has gone wrong with the disk.
    [[noreturn]] void fail() const;

private:
    QSaveFile m_file;
};

// One table whose rows go into a file.
struct ExportedTable
{
    TableName table;
    QList<ColumnSummary> columns; // those that are written
    // Of one that comes with a virtual table, some rows in it or only later: what makes it.
    QString shadowText = {};
    // Of an Oracle table that is there already: how its own numbers come about, by column.
    QHash<QString, QString> numbering = {};

    // The catalogue hides tables and columns that this role may not read: the server refuses this.
    void refuseHidden(EngineSession &session, const Dialect &dialect) const;
    // All rows, with values that come back as they are. `only`: without those of its heirs.
    QString select(const Dialect &dialect, bool only) const;
    QStringList
    variants(const Dialect &dialect) const; // columns whose values have types of their own
    RowFileOptions insertOptions(const ScriptWords &words) const;
    void readNumbering(const ScriptWords &words, EngineSession &session,
                       const EngineCatalog &catalog);
    // The lines in front of the rows that leave the table with nothing else in it. `name`: as the
    // script calls it.
    QStringList makeRoom(const QString &name) const;
    // Some servers take numbers for a column that they count themselves only between these lines,
    // or count on behind them only then.
    QStringList takeNumbers(const ScriptWords &words, bool on) const;
};

// Reads the rows and writes them. Returns their number.
qint64 writeRows(EngineSession &session, const QString &select, ExportFile &file,
                 const RowFileOptions &options, TransferNotes &notes, const CancelToken &cancel,
                 const std::function<void(qint64)> &tell);
