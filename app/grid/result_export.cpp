/*
 * Writes rows of a result to a file on a worker and reports how that ended. setRows() takes a copy
 * of the cells and row numbers, start() checks the input and builds the options, and run() asks
 * about the path where needed, writes and sends the signals. m_stop ties them together: it exists
 * while an export runs, and cancel() sets it for the worker to see.
 */
#include "grid/result_export.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/typed_path.h"
#include "platform/whole_file.h"
#include "ui/counted.h"
#include "ui/dialog_service.h"
#include "ui/file_paths.h"
#include "ui/translator.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>
#include <QQmlEngine>
#include <QStandardPaths>

using namespace Qt::StringLiterals;

// What went wrong; empty when all went well, none when the user stopped it.
static std::optional<QString> writeFile(const QString &path, const RowFileOptions &options,
                                        const ShownCells &cells, const RowOrder &rows,
                                        const std::atomic_bool &stop)
{
    const QString folder = QFileInfo(path).absolutePath();
    if (!QDir().mkpath(folder))
        return u"%1 cannot be made."_s.arg(folder);
    // The file of before stays as it is until the new one is whole.
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        return file.errorString();
    RowFileWriter writer(file, options);
    // begin(), add() and finish() have to come in this order, and the first that fails ends the
    // chain.
    const bool isWritten = writer.begin(cells.table()->columns()) && writer.add(cells, rows, stop)
        && writer.finish();
    // Checked ahead of isWritten, so that a stop is not taken for an error. Leaving without a
    // commit makes QSaveFile drop what it wrote.
    if (stop)
        return std::nullopt;
    if (!isWritten)
        return writer.errorText();
    return commitWhole(file) ? QString() : file.errorString();
}

ResultExport::~ResultExport()
{
    cancel();
}

void ResultExport::cancel()
{
    // Just sets the flag; run() lets go of it and sends the signals once the worker has returned.
    if (m_stop)
        *m_stop = true;
}

QString ResultExport::freshPath(const QString &format)
{
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    if (folder.isEmpty())
        return {};
    return u"%1/korvel_export_%2.%3"_s.arg(
        folder, QString::number(QDateTime::currentMSecsSinceEpoch()), format);
}

QString ResultExport::withFormat(const QString &path, const QString &format)
{
    return path.trimmed().isEmpty() ? freshPath(format) : withExtension(path, format);
}

void ResultExport::setEditor(QueryEditorState *editor)
{
    m_editor = editor;
    // The dialect is a copy, so it remains when the editor goes away.
    if (editor)
        m_dialect = editor->dialect();
}

void ResultExport::setRows(ResultModel *rows)
{
    m_rows = rows;
    if (!rows) // the tab may be closed from elsewhere
        return;
    m_cells = rows->cells();
    const QList<quint32> &selected = rows->selectedRows();
    m_isAll = selected.isEmpty();
    m_exported.assign(selected.begin(), selected.end());
    // No selection means all rows of the table in its own order, 0, 1, 2 and so on, also those
    // that a search hides in the grid.
    if (m_isAll) {
        m_exported.resize(size_t(m_cells.rowCount()));
        std::iota(m_exported.begin(), m_exported.end(), 0);
    }
    m_editedRows = rows->editedRowCount();
}

QString ResultExport::countText(bool moreExist) const
{
    return counted(qint64(m_exported.size()), u"row"_s) + u" will be exported"_s
        + (m_isAll && moreExist ? u", more exist"_s : QString());
}

QString ResultExport::editsText() const
{
    if (m_editedRows == 0)
        return {};
    return m_editedRows == 1 ? u"Includes 1 edited row that is not applied."_s
                             : u"Includes %1 edited rows that are not applied."_s.arg(m_editedRows);
}

void ResultExport::start(const QString &path, const QString &askedFor, const QString &format,
                         const QString &delimiter, bool hasHeaders)
{
    if (isRunning())
        return;
    if (m_exported.empty()) {
        Q_EMIT failed(u"No data to export"_s);
        return;
    }
    if (path.trimmed().isEmpty()) {
        Q_EMIT failed(u"Please select or enter a save path"_s);
        return;
    }
    RowFileOptions options;
    // Any other word than these two gives CSV.
    options.format = format == "json"_L1 ? RowFileFormat::Json
        : format == "sql"_L1             ? RowFileFormat::Sql
                                         : RowFileFormat::Csv;
    options.delimiter = delimiter.isEmpty() ? ',' : delimiter.front().toLatin1();
    options.hasHeaders = hasHeaders;
    options.dialect = m_dialect;
    startFlow("Exporting rows failed", run(typedPath(path.trimmed()), askedFor, options));
}

QCoro::Task<void> ResultExport::run(QString path, QString askedFor, RowFileOptions options)
{
    // From here isRunning() is true, so start() turns down a second export even while the question
    // about the file is open.
    m_stop = std::make_shared<std::atomic_bool>(false);
    Q_EMIT changed();
    bool mayWrite = path == askedFor;
    if (!mayWrite) {
        QQmlEngine *engine = qmlEngine(this);
        auto *dialogs = engineObject<DialogService>(engine);
        const auto *texts = engineObject<Translator>(engine);
        mayWrite = co_await whileAlive(this, mayReplaceFile(dialogs, texts, path));
    }
    std::optional<QString> error;
    if (mayWrite) {
        // The worker gets copies and a share of the flag, so neither setRows() nor the end of this
        // object takes anything away from it.
        const auto write = [path, options, cells = m_cells, rows = m_exported, stop = m_stop] {
            return writeFile(path, options, cells, rows, *stop);
        };
        error = co_await whileAlive(this, onWorker(write));
    }
    // A write returns no text at all when stopped and an empty one when done. If it may not write,
    // the flag tells a cancel() during the question from a plain no, which sends nothing but
    // changed().
    const bool isStopped = mayWrite ? !error : m_stop->load();
    // Let go before the signals, so that a handler finds isRunning() false and may start the next
    // export.
    m_stop.reset();
    Q_EMIT changed();
    if (isStopped)
        Q_EMIT cancelled();
    else if (mayWrite && !error->isEmpty())
        Q_EMIT failed(u"Export failed: "_s + *error);
    else if (mayWrite)
        Q_EMIT finished(qint64(m_exported.size()), path);
}
