#pragma once

#include "import_export/transfer_meter.h"
#include "import_export/transfer_task.h"
#include "sessions/database_session.h"

#include <QStringListModel>

class WorkspaceParts;
struct UiHolders;

// One import or export of a tab with its progress, its log and its end. Belongs to the session, so
// that it outlives the page which started it.
class TransferJob : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("TransferJobs makes them")
    Q_PROPERTY(bool running READ isRunning NOTIFY changed)
    Q_PROPERTY(bool cancelling READ isCancelling NOTIFY changed)
    Q_PROPERTY(double fraction READ fraction NOTIFY changed)
    Q_PROPERTY(QString progressText READ progressText NOTIFY changed)
    Q_PROPERTY(QString waitingNote READ waitingNote NOTIFY changed)
    Q_PROPERTY(QAbstractItemModel *log READ log CONSTANT)
    Q_PROPERTY(int logSize READ logSize NOTIFY changed)
    Q_PROPERTY(QString endText READ endText NOTIFY changed)
    Q_PROPERTY(bool hasFailed READ hasFailed NOTIFY changed)
    Q_PROPERTY(bool takesCopyData READ takesCopyData CONSTANT)
    Q_PROPERTY(bool canRollBack READ canRollBack NOTIFY changed)

public:
    TransferJob(DatabaseSession &session, WorkspaceParts &parts, UiHolders &ui);
    ~TransferJob() override;

    bool isRunning() const { return m_running; }
    bool isCancelling() const { return m_running && m_cancel.isCancelled(); }
    bool isExport() const { return m_isExport; }
    QString place() const { return m_place; } // what is filled or written out
    double fraction() const { return m_running ? m_meter.fraction() : -1; }
    QString progressText() const { return m_running ? m_meter.text() : QString(); }
    // What the run may be waiting for, when the tab itself can hold it up.
    QString waitingNote() const;
    QAbstractItemModel *log() { return &m_log; }
    int logSize() const { return m_log.rowCount(); }
    QString endText() const { return m_endText; } // empty until a run has ended
    bool hasFailed() const { return m_end.kind == TransferEnd::Failure; }
    bool takesCopyData() const; // COPY ... FROM STDIN in scripts

    // Whether a failed row takes those before it back; true until lookAtTable() knows better.
    bool canRollBack() const { return m_canRollBack; }
    Q_INVOKABLE void lookAtTable(const QString &database, const QString &schema,
                                 const QString &table);
    // A statement that shows the first rows of a table.
    Q_INVOKABLE QString firstRows(const QString &schema, const QString &table) const;

    // Without a table the whole script runs, else only its rows go there.
    Q_INVOKABLE void importScript(const QString &path, const QString &database,
                                  const QString &schema, const QString &table = {});
    // `conflict` is "append", "ignore", "update" or "replace".
    Q_INVOKABLE void importRows(const QString &path, const QString &database, const QString &schema,
                                const QString &table, bool hasHeader, const QString &conflict);
    // `askedFor` is the path that the system's dialog has already asked about.
    Q_INVOKABLE void exportDatabase(const QString &path, const QString &askedFor,
                                    const QString &database, const QString &schema,
                                    bool withObjects, bool withRows);
    // `format` is "csv" or "sql".
    Q_INVOKABLE void exportRows(const QString &path, const QString &askedFor,
                                const QString &database, const QString &schema,
                                const QString &table, const QString &format,
                                const QString &delimiter, bool hasHeaders);
    Q_INVOKABLE void cancel();

Q_SIGNALS:
    void changed();
    void ended(bool succeeded);

private:
    using Work = std::function<TransferEnd(EngineSession &)>;

    bool begin(bool isExport, const QString &place);
    QCoro::Task<void> askAboutTable(QString database, TableName table);
    TransferTask task(const QString &path) const;
    QCoro::Task<void> run(QString database, Work work);
    QCoro::Task<void> writeFile(QString path, QString askedFor, QString place, QString database,
                                std::function<Work(const QString &path)> makeWork);
    void look();
    void finish();

    DatabaseSession &m_session;
    WorkspaceParts &m_parts;
    UiHolders &m_ui;
    std::shared_ptr<TransferNotes> m_notes = std::make_shared<TransferNotes>();
    CancelToken m_cancel;
    TransferMeter m_meter;
    QStringListModel m_log;
    QTimer m_timer;
    QElapsedTimer m_clock;
    QString m_place;
    TransferEnd m_end;
    QString m_endText;
    bool m_canRollBack = true;
    bool m_isExport = false;
    bool m_running = false;
};
