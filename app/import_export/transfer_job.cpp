/*
 * Runs one import or export at a time for a session. The public calls build a work object and pass
 * through begin(), which resets the state of the run, then run(), which turns the result or the
 * error of the work into m_end, then finish(), which reports it. Meanwhile a timer calls look(),
 * which carries figures and log lines from the shared TransferNotes into the meter and the list
 * model. m_running is the gate between runs: begin() sets it and finish() clears it.
 */
#include "import_export/transfer_job.h"

#include "flow/flow.h"
#include "import_export/borrowed_session.h"
#include "import_export/csv_import.h"
#include "import_export/database_dump.h"
#include "import_export/script_import.h"
#include "import_export/table_export.h"
#include "platform/typed_path.h"
#include "sessions/workspace_parts.h"
#include "sql/names.h"
#include "ui/file_paths.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

static constexpr std::chrono::milliseconds lookPause{100};

TransferJob::TransferJob(DatabaseSession &session, WorkspaceParts &parts, UiHolders &ui)
    : QObject(&session)
    , m_session(session)
    , m_parts(parts)
    , m_ui(ui)
{
    m_timer.setInterval(lookPause);
    connect(&m_timer, &QTimer::timeout, this, &TransferJob::look);
}

TransferJob::~TransferJob()
{
    // Nothing waits here for the work to stop. It has its own share of the notes and the token, so
    // it can still wind down when this object is gone.
    m_cancel.cancel();
}

bool TransferJob::takesCopyData() const
{
    return m_session.profile().engine.row().takesCopyData;
}

QString TransferJob::waitingNote() const
{
    if (!m_running || !m_session.hasOpenTransaction())
        return {};
    const QString note = u"This tab has changes that are not committed. "_s;
    return note
        + (m_isExport ? u"They are not in this file."_s : u"The server may be waiting for them."_s);
}

void TransferJob::lookAtTable(const QString &database, const QString &schema, const QString &table)
{
    if (m_session.adapter() && !m_running)
        startFlow("Looking at a table failed", askAboutTable(database, {schema, table}));
}

// The arguments are taken by value, as in run() and writeFile(): a coroutine goes on after the
// strings of its caller are gone. After an error m_canRollBack keeps the value it had.
QCoro::Task<void> TransferJob::askAboutTable(QString database, TableName table)
{
    const QPointer<DatabaseAdapter> adapter = m_session.adapter();
    if (adapter->row().isFile)
        database.clear();
    // The :: is needed, since the member canRollBack() would otherwise hide the free function.
    const auto work = [dialect = adapter->dialect(), table](EngineSession &session) {
        return ::canRollBack(session, dialect, table);
    };
    try {
        m_canRollBack = co_await whileAlive(this, adapter->runExclusive(database, work));
        Q_EMIT changed();
    } catch (const EngineError &) {
        // The import itself will tell.
    }
}

QString TransferJob::firstRows(const QString &schema, const QString &table) const
{
    const Dialect dialect = m_session.dialect();
    return buildLimitedSelect(dialect, u"*", 100, qualifyName(dialect, schema, table))
        + QLatin1Char(';');
}

// Needs an adapter, and has to come after begin(): before it, m_notes and m_cancel are still those
// of the last run, whose token may be cancelled.
TransferTask TransferJob::task(const QString &path) const
{
    const DatabaseAdapter &adapter = *m_session.adapter();
    return {adapter.row(), adapter.catalog(), m_notes, m_cancel, path};
}

void TransferJob::importRows(const QString &path, const QString &database, const QString &schema,
                             const QString &table, bool hasHeader, const QString &conflict)
{
    // A word that is not in this table, such as "append", ends up as CsvImport::Fail through the
    // default of value() below.
    static const QHash<QString, CsvImport::Conflict> conflicts{{u"ignore"_s, CsvImport::Ignore},
                                                               {u"update"_s, CsvImport::Update},
                                                               {u"replace"_s, CsvImport::Replace}};
    if (!begin(false, table))
        return;
    const CsvImport import{task(typedPath(path.trimmed())),
                           {schema, table},
                           hasHeader,
                           conflicts.value(conflict, CsvImport::Fail)};
    startFlow("An import failed", run(database, import));
}

void TransferJob::exportRows(const QString &path, const QString &askedFor, const QString &database,
                             const QString &schema, const QString &table, const QString &format,
                             const QString &delimiter, bool hasHeaders)
{
    // Captures copies, because writeFile() may call this only after a question was answered, when
    // the references of the caller no longer hold.
    const auto makeWork = [=, this](const QString &file) -> Work {
        // Of the delimiter only the first character counts, and an empty one means a comma: "||"
        // gives '|'.
        return TableExport{task(file),
                           {schema, table},
                           format == "sql"_L1,
                           delimiter.isEmpty() ? ',' : delimiter.front().toLatin1(),
                           hasHeaders};
    };
    startFlow("An export failed", writeFile(path, askedFor, table, database, makeWork));
}

void TransferJob::importScript(const QString &path, const QString &database, const QString &schema,
                               const QString &table)
{
    // The place is the narrowest name there is: the table, else the schema, else the database. If
    // all are empty, begin() takes the name of the session.
    if (!begin(false, table.isEmpty() ? (schema.isEmpty() ? database : schema) : table))
        return;
    const ScriptImport import{task(typedPath(path.trimmed())), m_session.adapter()->rules(), schema,
                              table};
    startFlow("An import failed", run(database, import));
}

void TransferJob::exportDatabase(const QString &path, const QString &askedFor,
                                 const QString &database, const QString &schema, bool withObjects,
                                 bool withRows)
{
    // m_place is read when this is called, not when it is made. By then begin() has set it for
    // this run.
    const auto makeWork = [=, this](const QString &file) -> Work {
        return DatabaseDump{
            task(file), m_session.adapter()->ddlReader(), m_place, schema, withObjects, withRows};
    };
    startFlow("An export failed",
              writeFile(path, askedFor, schema.isEmpty() ? database : schema, database, makeWork));
}

// The work is made once it is sure that the file may be written.
QCoro::Task<void> TransferJob::writeFile(QString path, QString askedFor, QString place,
                                         QString database,
                                         std::function<Work(const QString &path)> makeWork)
{
    // Tidied before the comparison with askedFor, so that what is compared is the path that will
    // be written.
    path = typedPath(path.trimmed());
    // Looked at before the question, so that nobody is asked about a file while another run is on.
    // begin() looks again, since a run may have started while the question was open.
    if (m_running)
        co_return;
    if (path != askedFor) {
        const bool mayWrite
            = co_await whileAlive(this, mayReplaceFile(&m_ui.dialogs, &m_ui.translator, path));
        if (!mayWrite)
            co_return;
    }
    if (!begin(true, place))
        co_return;
    Work work = makeWork(path);
    co_await run(std::move(database), std::move(work));
}

void TransferJob::cancel()
{
    // This is only a request: m_running stays true until the work has come back and finish() is
    // through. The signal lets isCancelling() show at once.
    m_cancel.cancel();
    Q_EMIT changed();
}

// False when there is nothing to run on, or something runs.
bool TransferJob::begin(bool isExport, const QString &place)
{
    if (m_running)
        return false;
    if (!m_session.adapter()) {
        m_ui.snackBar.show(notConnectedError().message, SnackBar::Danger);
        return false;
    }
    // New notes and a new token instead of cleared ones: whatever still shares the old ones can
    // neither write into this log nor be confused with this run.
    m_notes = std::make_shared<TransferNotes>();
    // The sign tells the meter what it measures: -1 stands for an import, 0 or more for the size
    // of an exported file.
    m_notes->setBytes(isExport ? 0 : -1);
    m_cancel = CancelToken();
    m_meter = TransferMeter();
    // Has to be emptied together with the notes, because look() takes its row count for the number
    // of lines already fetched.
    m_log.setStringList({});
    m_isExport = isExport;
    m_place = place.isEmpty() ? m_session.name() : place; // a file has no other name
    m_end = {};
    m_endText.clear();
    m_running = true;
    m_clock.start();
    m_timer.start();
    Q_EMIT changed();
    return true;
}

QCoro::Task<void> TransferJob::run(QString database, Work work)
{
    // begin() has made sure of the adapter, and the callers do not wait between that check and
    // this line.
    const QPointer<DatabaseAdapter> adapter = m_session.adapter();
    if (adapter->row().isFile) // the session is its file, whatever the tree calls it
        database.clear();
    // An end that the work returns is taken as it is, while an EngineError is made into one below.
    // Either way finish() follows, without which m_running would stay true.
    try {
        m_end = co_await whileAlive(this,
                                    adapter->runExclusive(std::move(database), std::move(work),
                                                          std::chrono::seconds(0), m_cancel));
    } catch (const EngineError &error) {
        const QString what = m_isExport ? u"Export failed: "_s : u"Import failed: "_s;
        // An export only reads: there is no statement that may have been carried out.
        const bool isLostExport = m_isExport && error.kind == EngineError::LinkLost;
        m_end = {.kind = TransferEnd::Failure,
                 .text = what
                     + (isLostExport ? u"Connection lost. No file was written."_s : error.message)};
        if (error.kind == EngineError::Cancelled) {
            // A script can hang on its way into another database, behind much that it has done.
            const bool hasRun = m_notes->figures().done > 0;
            m_end = {.kind = TransferEnd::Cancelled,
                     .text = m_isExport ? u"Cancelled. No file was written."_s
                         : hasRun       ? u"Cancelled. What was committed before it stays done."_s
                                        : u"Cancelled. Nothing was imported."_s};
        }
    }
    finish();
}

void TransferJob::finish()
{
    // Done after a failed or cancelled import too, since part of it may have been committed.
    if (!m_isExport) {
        m_notes->log(u"Refreshing schemas..."_s);
        m_parts.databasesOf(&m_session)->refreshSchema();
    }
    QStringList lines;
    if (!m_end.key.isEmpty())
        lines.append(m_ui.translator.translate(m_end.key, m_end.values));
    if (!m_end.text.isEmpty())
        lines.append(m_end.text);
    m_endText = lines.join(QLatin1Char('\n'));
    // Split again because m_end.text may itself hold several lines, and each needs its own row in
    // the log.
    for (const QString &line : m_endText.split(QLatin1Char('\n')))
        m_notes->logEnd(line);
    // The last look has to come after logEnd(): with the timer stopped, nothing else would bring
    // those lines into m_log.
    look();
    m_timer.stop();
    // Cleared before the signals go out, so that whoever hears ended() can begin the next run.
    m_running = false;
    m_ui.snackBar.show(m_endText,
                       m_end.kind == TransferEnd::Success       ? SnackBar::Success
                           : m_end.kind == TransferEnd::Failure ? SnackBar::Danger
                                                                : SnackBar::Plain);
    Q_EMIT changed();
    // Incomplete counts as not succeeded here, although the snack bar shows it plainly, as it does
    // a cancelled run.
    Q_EMIT ended(m_end.kind == TransferEnd::Success);
}

void TransferJob::look()
{
    m_meter.note(m_clock.elapsed(), m_notes->figures());
    const auto changes = m_notes->takeChanges();
    const int known = m_log.rowCount();
    const int added = changes.isEmpty() ? 0 : changes.last().first + 1 - known;
    if (added > 0)
        m_log.insertRows(known, added);
    for (const auto &[line, text] : changes)
        m_log.setData(m_log.index(line), text);
    Q_EMIT changed();
}
