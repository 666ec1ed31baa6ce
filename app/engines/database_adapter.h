#pragma once

#include "engines/batch_reader.h"
#include "engines/edit_source.h"
#include "engines/engine_catalog.h"
#include "engines/engine_ddl.h"
#include "engines/engine_type.h"
#include "engines/row_writer.h"
#include "engines/session_thread.h"
#include "sql/statement.h"

struct RunOptions
{
    qint64 rowLimit = 0; // for each result; 0: none
    qint64 byteLimit = 0; // likewise, of values; the rows behind it are read and dropped
    bool lastTableOnly = false; // a new statement drops the tables of those before it
    std::chrono::seconds timeout{0}; // from the start of the step; 0: none
    CancelToken cancel;
    // All or nothing, where the engine can take back every statement of the script.
    bool undoesOnFailure = false;
    // For scripts that define a table: the session gets the modes that they are written for, and
    // its own ones back.
    bool definesTable = false;
    // Likewise for rows of ours: a value that does not fit is an error.
    bool writesRows = false;
    // Called once, before the first statement that may write. Its EngineError ends the run there.
    std::function<void(const EngineCatalog &, EngineSession &)> checkBeforeWriting;
    // The script is one of explainSql(): what leads out of a plan mode at its end is sent at the
    // end of the same step, whatever came of the rest.
    bool explains = false;
    // The user has not asked for the script: the session ends where it began, and the open
    // transaction outlives a failure and a Cancel.
    bool isUnasked = false;
    std::shared_future<void> behind = {}; // the script waits a moment for it
    // Where run() and explain() do so: the session goes there first, in the same step, so that
    // nothing comes in between. Empty: where it stands.
    QString database = {};
};

// What one statement of a script came to. A statement with several results has several of them.
struct StatementOutcome
{
    int statement = -1; // its number in the script; -1: the run failed before the first
    qsizetype start = 0; // its place in the script
    qsizetype length = 0;
    Dialect dialect; // as which its text was read
    std::shared_ptr<const ResultTable> table; // none for a statement without columns
    qint64 count = -1; // rows in the table, or rows affected; -1: the server names none
    bool moreRows = false; // a limit cut the result
    std::optional<EngineError> error; // ends the run: only in the last outcome
    QString warning; // the server's, although it did what it was told
    bool isUndone = false; // together with an error: nothing of the script stays
    bool isKept = false; // by a commit behind the script, of what the server had left open
    bool isPlan = false; // the statement did not run: the table tells how it would
    QString database; // after the statement
    TransactionState transaction = TransactionState::None; // likewise
    qint64 milliseconds = 0;
};

// The outcome that stands for a script: of its last statement the last result with rows, since a
// CALL ends with one that has none.
StatementOutcome shownOutcome(const QList<StatementOutcome> &outcomes);

// What an engine adds to the plain run of a script. Called on the session's thread, maybe after the
// adapter is gone: it knows nothing but its row.
class EngineRules
{
public:
    virtual ~EngineRules() = default;

    // Before a statement is sent. False leaves it out; an EngineError refuses it.
    virtual bool prepare(EngineSession &session, QStringView statement,
                         const StatementInfo &info) const;
    // Before a script runs: whether it may need that no session but its own uses a database.
    virtual bool wantsFreeDatabases(QStringView script) const;
    // Sets the session's modes for a script that defines a table. Returns what puts them back.
    virtual QStringList prepareDefinition(EngineSession &session) const;
    // The same for rows, where the server would else store what comes closest to a wrong value.
    virtual QStringList prepareRows(EngineSession &session) const;
    // The same for a script that must not harm the open transaction, where its failure would.
    virtual QStringList prepareSparing(EngineSession &session) const;
    // The same for a plan. Where the server runs functions to make one, what they change is refused
    // or taken back.
    virtual QStringList prepareExplain(EngineSession &session, QStringView script) const;
    // Whether the end of the session undoes the statement together with the open transaction.
    virtual bool isUndoneWithTransaction(const StatementInfo &info) const;
    // Whether the first statement of the text asks what the one before it left behind, so that
    // nothing of ours may run in between.
    virtual bool isReadBack(const Dialect &dialect, QStringView rest) const;
    // Asks the catalogue for a database of that name.
    virtual bool hasDatabase(EngineSession &session, const QString &name) const;
    // Asked before a CREATE DATABASE runs: the new database in which its script goes on. None for
    // one that is there already, and for a copy: it holds what the next statements would change.
    std::optional<QString> databaseToEnter(EngineSession &session, const Dialect &dialect,
                                           QStringView statement) const;
    // Whether a script can go on behind its refused CREATE DATABASE, since there is one of that
    // name.
    virtual bool isDatabaseThere(EngineSession &session, const QString &name,
                                 const EngineError &error) const;
    // What the server has to say against a statement that it carried out; empty: nothing. Not asked
    // before a read back.
    virtual QString warning(EngineSession &session, QStringView statement,
                            const StatementInfo &info) const;
    // Whether only the editor's session knows which table a name in the statement means.
    virtual bool readsSourcesInEditor() const { return false; }
    // Asks the catalogue for the one table behind the result of the statement; none for a join.
    virtual std::optional<SourceTable>
    sourceTable(EngineSession &session, const ResultTable &result, QStringView statement) const = 0;
};

// A database server or file as the rest of the program sees it. It has two sessions: the editor's,
// whose database and transaction are the user's, and a service session for everything else. Lives
// on the UI thread. Operations raise EngineError at the co_await, but for run() and runIn(), which
// put it into the last outcome. They may outlast the adapter: then they end with an error too.
class DatabaseAdapter : public QObject
{
    Q_OBJECT

public:
    static constexpr std::chrono::seconds catalogTimeout{120};

    ~DatabaseAdapter() override;

    const EngineRow &row() const { return m_row; }
    QString engineType() const;
    QString defaultDatabase() const;
    Dialect dialect() const; // of the editor's session
    // Of the service session, which no SET of the user reaches.
    Dialect serviceDialect() const;
    QString serverVersion() const;
    QString currentDatabase() const;
    TransactionState transactionState() const;
    qint64 sessionNumber() const; // by which the server knows the editor's session
    bool isConnected() const;
    bool isMarked() const; // the editor's session holds settings or temporary tables of the user's
    bool isBusy() const; // something runs or waits in one of the sessions

    QCoro::Task<void> connect(ServerLogin login, CancelToken cancel);
    QCoro::Task<void> connect(ServerLogin login)
    {
        return connect(std::move(login), CancelToken());
    }
    QCoro::Task<void> disconnect();

    // In the editor's session.
    QCoro::Task<QList<StatementOutcome>> run(QString script, RunOptions options);
    QCoro::Task<QList<StatementOutcome>> run(QString script)
    {
        return run(std::move(script), RunOptions());
    }
    // Tells the plan by a script of explainSql(). No statement that it explains runs, also when the
    // link is lost half-way.
    QCoro::Task<QList<StatementOutcome>> explain(QString script, RunOptions options);
    QCoro::Task<std::shared_ptr<const ResultTable>> query(QString script, CancelToken cancel);
    QCoro::Task<std::shared_ptr<const ResultTable>> query(QString script)
    {
        return query(std::move(script), CancelToken());
    }
    QCoro::Task<qint64> execute(QString script, CancelToken cancel);
    QCoro::Task<qint64> execute(QString script)
    {
        return execute(std::move(script), CancelToken());
    }
    QCoro::Task<void> useDatabase(QString name, CancelToken cancel);
    QCoro::Task<void> useDatabase(QString name)
    {
        return useDatabase(std::move(name), CancelToken());
    }
    // Takes both sessions out of a database that they stand in, to the first of the others that
    // lets them in. An open transaction there is an error, and nothing is sent.
    QCoro::Task<void> leaveDatabase(QString name, QStringList others);
    void setAutoCommit(bool autoCommit); // false: run() opens a transaction before what may write

    // In the service session, on the named database; an empty name stays where the session is.
    QCoro::Task<QList<StatementOutcome>> runIn(QString database, QString script,
                                               RunOptions options);
    QCoro::Task<QList<StatementOutcome>> runIn(QString database, QString script)
    {
        return runIn(std::move(database), std::move(script), RunOptions());
    }
    QCoro::Task<std::shared_ptr<const ResultTable>> queryIn(QString database, QString script,
                                                            CancelToken cancel);
    QCoro::Task<std::shared_ptr<const ResultTable>> queryIn(QString database, QString script)
    {
        return queryIn(std::move(database), std::move(script), CancelToken());
    }
    QCoro::Task<qint64> executeIn(QString database, QString script, CancelToken cancel);
    QCoro::Task<qint64> executeIn(QString database, QString script)
    {
        return executeIn(std::move(database), std::move(script), CancelToken());
    }
    QCoro::Task<std::unique_ptr<BatchReader>> readRows(QString database, QString statement,
                                                       CancelToken cancel);
    QCoro::Task<std::unique_ptr<BatchReader>> readRows(QString database, QString statement)
    {
        return readRows(std::move(database), std::move(statement), CancelToken());
    }
    // Where the rows of an outcome come from, and by which key one is found again.
    QCoro::Task<EditSource> editSource(StatementOutcome outcome, QString statement);
    // Writes single rows in one step of the editor's session: all of them or, where the table can
    // be rolled back, none.
    QCoro::Task<RowsOutcome> changeRows(EditSource source, QList<RowChange> changes,
                                        RowWriteOptions options);

    // Runs straight-line blocking code as one step of the service session and returns what it
    // returns. The code may outlive the adapter, so it owns what it uses.
    template <typename Work>
    QCoro::Task<std::invoke_result_t<Work, EngineSession &>>
    runExclusive(QString database, Work work, std::chrono::seconds timeout, CancelToken cancel)
    {
        return serviceSession().run(std::move(work),
                                    {std::move(database), timeout, std::move(cancel)});
    }
    template <typename Work>
    QCoro::Task<std::invoke_result_t<Work, EngineSession &>>
    runExclusive(QString database, Work work, std::chrono::seconds timeout = catalogTimeout)
    {
        return runExclusive(std::move(database), std::move(work), timeout, CancelToken());
    }

    // For such code: what the engine does in its own way.
    std::shared_ptr<const EngineRules> rules() const { return m_rules; }
    std::shared_ptr<const EngineCatalog> catalog() const { return m_catalog; }
    std::shared_ptr<const EngineDdl> ddlReader() const { return m_ddl; }

    // Reads the catalogue in one such step, on the named database:
    //
    //     const auto read = [schema](const EngineCatalog &catalog, EngineSession &session) {
    //         return catalog.foreignKeys(session, {schema});
    //     };
    //     const QList<ForeignKeyColumn> keys = co_await adapter->readCatalog(database, read);
    template <typename Read>
    QCoro::Task<std::invoke_result_t<Read, const EngineCatalog &, EngineSession &>>
    readCatalog(QString database, Read read, CancelToken cancel)
    {
        if (!m_catalog->readsWhereItStands())
            database.clear();
        auto work = [catalog = m_catalog, read = std::move(read)](EngineSession &session) mutable {
            return read(*catalog, session);
        };
        return runExclusive(std::move(database), std::move(work), catalogTimeout,
                            std::move(cancel));
    }
    template <typename Read>
    QCoro::Task<std::invoke_result_t<Read, const EngineCatalog &, EngineSession &>>
    readCatalog(QString database, Read read)
    {
        return readCatalog(std::move(database), std::move(read), CancelToken());
    }
    // On SQLite the names of database and schema make no difference.
    QCoro::Task<QStringList> listDatabases();
    QCoro::Task<QStringList> listSchemas(QString database);
    QCoro::Task<QStringList> listTables(QString database, QString schema);
    // Of a table or view, in its order.
    QCoro::Task<QList<ColumnSummary>> listColumns(QString database, QString schema, QString table);
    // May take as long as it needs: cancel it when nobody waits any more.
    QCoro::Task<DdlText> ddl(QString database, DdlScope scope, CancelToken cancel);

Q_SIGNALS:
    // The editor's database, transaction or connection changed.
    void stateChanged();

protected:
    DatabaseAdapter(const EngineRow &row, SessionThread::SessionFactory session,
                    std::shared_ptr<const EngineRules> rules,
                    std::shared_ptr<const EngineCatalog> catalog,
                    std::shared_ptr<const EngineDdl> ddl);

private:
    SessionThread &serviceSession();
    QCoro::Task<QList<StatementOutcome>> runScript(SessionThread &session, QString database,
                                                   QString script, RunOptions options,
                                                   bool keepRows = true);
    QString databaseOf(const ServerLogin &login) const;
    void leaveForeignDatabase();

    const EngineRow &m_row;
    const std::shared_ptr<const EngineRules> m_rules;
    const std::shared_ptr<const EngineCatalog> m_catalog;
    const std::shared_ptr<const EngineDdl> m_ddl;
    SessionThread m_editor;
    SessionThread m_service;
    ServerLogin m_login; // of the last connect
    bool m_autoCommit = true;
    QTimer m_untilIdle; // for the service session
};

// The session of an engine whose client library is loaded at the first use. Its plugin exports
// `EngineSession *makeSession(const EngineRow &row)`.
std::shared_ptr<EngineSession> sessionFromPlugin(const char *plugin, const EngineRow &row);

// A disconnected adapter; none for an engine without sessions.
std::unique_ptr<DatabaseAdapter> createDatabaseAdapter(QStringView type);
