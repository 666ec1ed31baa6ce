/*
 * Runs an engine's work on two sessions: the editor's, which holds the user's database and
 * transaction, and a service session for the tree and for reading rows, opened when first needed.
 * Scripts go through runScript(), which hands a ScriptRun to one of the sessions and collects the
 * outcomes in a shared log; small coroutines then reduce these to a table, a count or a plan.
 * Catalogue reads and row changes run as functions on a session's thread. The rules, catalogue and
 * DDL objects supply what differs between engines.
 */
#include "engines/database_adapter.h"

#include "engines/script_run.h"
#include "engines/way_back.h"
#include "platform/plugin.h"
#include "sql/script.h"

using namespace Qt::StringLiterals;

// Gives null for an engine whose row has no function to create an adapter.
std::unique_ptr<DatabaseAdapter> createDatabaseAdapter(QStringView type)
{
    const EngineType engine = EngineType::fromText(type.toString());
    const EngineRow &row = engine.row();
    return row.create ? row.create(row) : nullptr;
}

std::shared_ptr<EngineSession> sessionFromPlugin(const char *plugin, const EngineRow &row)
{
    EngineSession *(*make)(const EngineRow &) = nullptr;
    // A missing or broken client library is reported as a failed connection, so that callers have
    // one type of error to handle.
    try {
        make = fromPlugin<EngineSession *(const EngineRow &)>(plugin, "makeSession");
    } catch (const std::runtime_error &error) {
        throw EngineError(EngineError::ConnectFailed,
                          u"The client library for %1 cannot be loaded: %2"_s.arg(
                              QString::fromLatin1(row.name), QString::fromLocal8Bit(error.what())));
    }
    return std::shared_ptr<EngineSession>(make(row));
}

// The answers from here on are the plain case: nothing to prepare, nothing to free, nothing to
// warn of.
bool EngineRules::prepare(EngineSession &, QStringView, const StatementInfo &) const
{
    return true;
}

QStringList EngineRules::prepareDefinition(EngineSession &) const
{
    return {};
}

QStringList EngineRules::prepareRows(EngineSession &) const
{
    return {};
}

QStringList EngineRules::prepareSparing(EngineSession &) const
{
    return {};
}

// A plan is prepared like a sparing read unless an engine says otherwise.
QStringList EngineRules::prepareExplain(EngineSession &session, QStringView) const
{
    return prepareSparing(session);
}

bool EngineRules::wantsFreeDatabases(QStringView) const
{
    return false;
}

// Many engines commit by themselves before all other kinds.
bool EngineRules::isUndoneWithTransaction(const StatementInfo &info) const
{
    static const QStringList plainVerbs{u"SELECT"_s, u"INSERT"_s, u"UPDATE"_s, u"DELETE"_s,
                                        u"REPLACE"_s};
    return plainVerbs.contains(info.verb);
}

bool EngineRules::isReadBack(const Dialect &, QStringView) const
{
    return false;
}

bool EngineRules::hasDatabase(EngineSession &, const QString &) const
{
    return false;
}

std::optional<QString> EngineRules::databaseToEnter(EngineSession &session, const Dialect &dialect,
                                                    QStringView statement) const
{
    const std::optional<QString> created = extractCreatedDatabaseName(dialect, statement);
    // A copy does not lead into the new database, nor does a statement that creates none.
    if (!created || copiedDatabaseName(dialect, statement))
        return {};
    // CREATE DATABASE IF NOT EXISTS succeeds on an existing database too, which is then not
    // entered. The search for the word is coarse, but a false hit costs no more than one question
    // to the server.
    const bool mayBeThere = statement.contains("EXISTS"_L1, Qt::CaseInsensitive);
    return mayBeThere && hasDatabase(session, *created) ? std::nullopt : created;
}

QString EngineRules::warning(EngineSession &, QStringView, const StatementInfo &) const
{
    return {};
}

bool EngineRules::isDatabaseThere(EngineSession &, const QString &, const EngineError &) const
{
    return false;
}

DatabaseAdapter::DatabaseAdapter(const EngineRow &row, SessionThread::SessionFactory session,
                                 std::shared_ptr<const EngineRules> rules,
                                 std::shared_ptr<const EngineCatalog> catalog,
                                 std::shared_ptr<const EngineDdl> ddl)
    : m_row(row)
    , m_rules(std::move(rules))
    , m_catalog(std::move(catalog))
    , m_ddl(std::move(ddl))
    , m_editor(session)
    , m_service(session)
{
    QObject::connect(&m_editor, &SessionThread::stateChanged, this, &DatabaseAdapter::stateChanged);
    // Less than the five seconds for which a server waits until a database is free.
    m_untilIdle.setInterval(3000);
    // Each change of state starts the three seconds afresh, so the timer fires once the service
    // session has been quiet for that long.
    QObject::connect(&m_service, &SessionThread::stateChanged, &m_untilIdle,
                     qOverload<>(&QTimer::start));
    QObject::connect(&m_untilIdle, &QTimer::timeout, this, &DatabaseAdapter::leaveForeignDatabase);
}

// Whoever looks into other databases in the tree must not keep the rest of the world from copying
// or dropping them.
void DatabaseAdapter::leaveForeignDatabase()
{
    // The timer is still running and asks again after another three seconds.
    if (m_service.isBusy())
        return;
    m_untilIdle.stop();
    // The statement is a sample: the answer tells whether sessions of this engine stand in the way
    // of dropping a database at all. If not, the service session may stay where it is.
    const bool keepsItBusy = m_rules->wantsFreeDatabases(u"DROP DATABASE"_s);
    if (keepsItBusy && m_service.state().database != currentDatabase())
        m_service.release(currentDatabase());
}

DatabaseAdapter::~DatabaseAdapter() = default;

QString DatabaseAdapter::engineType() const
{
    return QString::fromLatin1(m_row.engineType);
}

QString DatabaseAdapter::defaultDatabase() const
{
    return QString::fromLatin1(m_row.defaultDatabase);
}

// Until the server has told, the engine's usual reading holds.
static Dialect dialectOf(const EngineRow &row, const SessionState &state)
{
    const Dialect usual = row.dialect();
    return state.serverVersion.isEmpty() ? usual : state.dialect(usual.engine);
}

Dialect DatabaseAdapter::dialect() const
{
    return dialectOf(m_row, m_editor.state());
}

Dialect DatabaseAdapter::serviceDialect() const
{
    return dialectOf(m_row, m_service.state());
}

QString DatabaseAdapter::serverVersion() const
{
    return m_editor.state().serverVersion;
}

QString DatabaseAdapter::currentDatabase() const
{
    return m_editor.state().database;
}

TransactionState DatabaseAdapter::transactionState() const
{
    return m_editor.state().transaction;
}

qint64 DatabaseAdapter::sessionNumber() const
{
    return m_editor.state().number;
}

bool DatabaseAdapter::isConnected() const
{
    return m_editor.isConnected();
}

bool DatabaseAdapter::isMarked() const
{
    return m_editor.isMarked();
}

bool DatabaseAdapter::isBusy() const
{
    return m_editor.isBusy() || m_service.isBusy();
}

QCoro::Task<void> DatabaseAdapter::connect(ServerLogin login, CancelToken cancel)
{
    // The name is settled before the login is stored, so that both sessions start in the same
    // database.
    login.database = databaseOf(login);
    m_login = login;
    // A service session from an earlier login must not live on. The next call of serviceSession()
    // opens one with the new login.
    m_service.close();
    return m_editor.connectTo(std::move(login), std::move(cancel));
}

// Both tasks are under way when they get here, as QCoro starts a task when it is called. Awaiting
// them in turn takes as long as the slower one.
static QCoro::Task<void> bothOf(QCoro::Task<void> first, QCoro::Task<void> second)
{
    co_await std::move(first);
    co_await std::move(second);
}

QCoro::Task<void> DatabaseAdapter::disconnect()
{
    return bothOf(m_editor.close(), m_service.close());
}

QString DatabaseAdapter::databaseOf(const ServerLogin &login) const
{
    return login.database.isEmpty() ? defaultDatabase() : login.database;
}

// A database in memory exists for one handle only, so the editor's serves both.
SessionThread &DatabaseAdapter::serviceSession()
{
    if (m_row.isFile && isMemoryDatabase(m_login.database))
        return m_editor;
    // Connects on first use, and not before the editor's session stands, so that a login that
    // fails there is not tried a second time here.
    if (m_editor.isConnected() && !m_service.isConnected())
        m_service.connectLater(m_login);
    return m_service;
}

// The functions below own what they need: the adapter may be gone when they go on.

static QCoro::Task<QList<StatementOutcome>> outcomesOf(QCoro::Task<void> step,
                                                       std::shared_ptr<OutcomeLog> log)
{
    try {
        co_await std::move(step);
    } catch (const EngineError &error) {
        co_return log->takeFailed(error);
    } catch (const std::exception &error) {
        co_return log->takeFailed(
            EngineError(EngineError::Server, QString::fromUtf8(error.what())));
    }
    co_return log->take();
}

// The counterpart of outcomesOf(): raises the error again for callers who want a single result. A
// script without statements gives an empty outcome.
static StatementOutcome lastOf(QList<StatementOutcome> outcomes)
{
    if (outcomes.isEmpty())
        return {};
    if (outcomes.last().error)
        throw EngineError(*outcomes.last().error);
    return outcomes.takeLast();
}

// One statement can leave several outcomes, such as a table followed by a count. Going backwards
// through those of the last statement finds its last table; an earlier statement's table is not
// shown, as the loop ends where the statement changes.
StatementOutcome shownOutcome(const QList<StatementOutcome> &outcomes)
{
    if (outcomes.isEmpty())
        return {};
    const StatementOutcome &last = outcomes.last();
    for (auto outcome = outcomes.crbegin();
         outcome != outcomes.crend() && outcome->statement == last.statement; ++outcome) {
        if (outcome->table) {
            StatementOutcome shown = *outcome;
            // The statement may have moved the session after this table, so the database comes
            // from its final outcome.
            shown.database = last.database;
            return shown;
        }
    }
    return last;
}

static QCoro::Task<std::shared_ptr<const ResultTable>>
lastTableOf(QCoro::Task<QList<StatementOutcome>> run)
{
    const QList<StatementOutcome> outcomes = co_await std::move(run);
    if (!outcomes.isEmpty() && outcomes.last().error)
        throw EngineError(*outcomes.last().error);
    const StatementOutcome shown = shownOutcome(outcomes);
    // Callers get an empty table rather than null when the script returned none.
    co_return shown.table ? shown.table : ResultTableBuilder({}).take();
}

static QCoro::Task<qint64> lastCountOf(QCoro::Task<QList<StatementOutcome>> run)
{
    const StatementOutcome last = lastOf(co_await std::move(run));
    // A negative count becomes 0, so the sum of changed rows is not spoilt for callers.
    co_return std::max(qint64(0), last.count);
}

static QStringList databasesFreedFor(const Dialect &dialect, const QString &script)
{
    QStringList names;
    for (const SqlPiece &piece : splitScript(dialect, script))
        names += databasesToLeave(dialect, QStringView(script).sliced(piece.start, piece.length));
    return names;
}

QCoro::Task<QList<StatementOutcome>> DatabaseAdapter::runScript(SessionThread &session,
                                                                QString database, QString script,
                                                                RunOptions options, bool keepRows)
{
    // Shared by the run on the session's thread and by outcomesOf(), which reads it when the step
    // has ended.
    const auto log = std::make_shared<OutcomeLog>();
    StepOptions step{
        .timeout = options.timeout, .cancel = options.cancel, .returns = options.isUnasked};
    // An empty name sets nothing, and the session stays in the database where it is.
    if (!database.isEmpty())
        step.database = std::move(database);
    // Compared by address, since serviceSession() may hand out the editor's session for a database
    // in memory. That one then counts as the user's.
    const bool isUsers = &session == &m_editor;
    if (isUsers && m_rules->wantsFreeDatabases(script)) {
        // The function holds copies of the dialect and the script, because the script itself is
        // moved into the ScriptRun below and the function is called later.
        step.freedDatabases
            = [dialect = dialect(), script] { return databasesFreedFor(dialect, script); };
    }
    // The user's choice of manual commit holds for the editor's session. Work on the service
    // session commits by itself, since nobody would end a transaction there.
    const bool autoCommit = m_autoCommit || !isUsers;
    return outcomesOf(session.run(ScriptRun{m_row, m_rules, m_catalog, std::move(script),
                                            std::move(options), autoCommit, isUsers, keepRows, log},
                                  std::move(step)),
                      log);
}

// Where the script wants databases free, the service session is released first, and the script
// gets that task as options.behind. The database is read for this before it is taken out of the
// options.
QCoro::Task<QList<StatementOutcome>> DatabaseAdapter::run(QString script, RunOptions options)
{
    if (m_rules->wantsFreeDatabases(script)) {
        // No script can drop the one that it runs in.
        options.behind
            = m_service.release(options.database.isEmpty() ? currentDatabase() : options.database);
    }
    QString database = std::exchange(options.database, {});
    return runScript(m_editor, std::move(database), std::move(script), std::move(options));
}

static QCoro::Task<QList<StatementOutcome>> planOf(QCoro::Task<QList<StatementOutcome>> run)
{
    QList<StatementOutcome> outcomes = co_await std::move(run);
    for (StatementOutcome &outcome : outcomes)
        outcome.isPlan = true;
    co_return outcomes;
}

QCoro::Task<QList<StatementOutcome>> DatabaseAdapter::explain(QString script, RunOptions options)
{
    options.explains = true;
    // runScript() is no coroutine: it copies the setting into the ScriptRun before it returns. So
    // the user's choice can be put back right after the call, while the plan is still being made.
    const bool autoCommit = std::exchange(m_autoCommit, true); // a plan opens no transaction
    QCoro::Task<QList<StatementOutcome>> run
        = runScript(m_editor, options.database, std::move(script), options);
    m_autoCommit = autoCommit;
    return planOf(std::move(run));
}

QCoro::Task<std::shared_ptr<const ResultTable>> DatabaseAdapter::query(QString script,
                                                                       CancelToken cancel)
{
    return lastTableOf(
        run(std::move(script), {.lastTableOnly = true, .cancel = std::move(cancel)}));
}

// The last argument says that rows need not be kept, as only the count is wanted.
QCoro::Task<qint64> DatabaseAdapter::execute(QString script, CancelToken cancel)
{
    return lastCountOf(
        runScript(m_editor, {}, std::move(script), {.cancel = std::move(cancel)}, false));
}

QCoro::Task<void> DatabaseAdapter::useDatabase(QString name, CancelToken cancel)
{
    // The work is empty: the move happens through the database named in the options.
    return m_editor.run([](EngineSession &) {},
                        {std::move(name), catalogTimeout, std::move(cancel)});
}

// Tries the others in turn until one takes the session. With a and b, where the server refuses a,
// the session ends up in b. If none is left, the last refusal is raised; without candidates it is
// the text below.
static void leave(EngineSession &session, const QString &name, const QStringList &others)
{
    // The session may have moved on since the work was queued, and then it stays where it is.
    if (session.state().database != name)
        return;
    EngineError refusal(EngineError::Server,
                        u"There is no other database that this login can use."_s);
    for (const QString &other : others) {
        try {
            session.moveTo(other);
            return;
        } catch (const EngineError &error) {
            // A refusal by the server concerns this one database. Other errors, such as a lost
            // connection, would meet the next one as well.
            if (error.kind != EngineError::Server)
                throw;
            refusal = error;
        }
    }
    throw EngineError(refusal);
}

QCoro::Task<void> DatabaseAdapter::leaveDatabase(QString name, QStringList others)
{
    // Moving away would take the user's open transaction with it, so the user has to end it first.
    if (currentDatabase() == name && transactionState() != TransactionState::None) {
        throw EngineError(EngineError::TransactionOpen, u"Commit or roll back first."_s);
    }
    // Has to stand before the next statement, which moves the name into the work.
    m_editor.freeDatabase(name);
    const auto work = [name = std::move(name), others = std::move(others)](EngineSession &session) {
        leave(session, name, others);
    };
    const StepOptions options{.timeout = catalogTimeout};
    // Both sessions are started before either is awaited, so they leave at the same time.
    QCoro::Task<void> editor = m_editor.run(work, options);
    QCoro::Task<void> service = serviceSession().run(work, options);
    co_await std::move(editor);
    co_await std::move(service);
}

void DatabaseAdapter::setAutoCommit(bool autoCommit)
{
    m_autoCommit = autoCommit;
}

QCoro::Task<QList<StatementOutcome>> DatabaseAdapter::runIn(QString database, QString script,
                                                            RunOptions options)
{
    return runScript(serviceSession(), std::move(database), std::move(script), std::move(options));
}

QCoro::Task<std::shared_ptr<const ResultTable>>
DatabaseAdapter::queryIn(QString database, QString script, CancelToken cancel)
{
    return lastTableOf(
        runIn(std::move(database), std::move(script),
              {.lastTableOnly = true, .timeout = catalogTimeout, .cancel = std::move(cancel)}));
}

QCoro::Task<qint64> DatabaseAdapter::executeIn(QString database, QString script, CancelToken cancel)
{
    return lastCountOf(runScript(serviceSession(), std::move(database), std::move(script),
                                 {.cancel = std::move(cancel)}, false));
}

// Ends the channel whichever way the step goes. Without finish() the reader would wait for news
// forever.
static QCoro::Task<void> feed(std::shared_ptr<BatchChannel> channel, QCoro::Task<void> step)
{
    try {
        co_await std::move(step);
        channel->finish({});
    } catch (...) {
        channel->finish(std::current_exception());
    }
}

QCoro::Task<std::unique_ptr<BatchReader>>
DatabaseAdapter::readRows(QString database, QString statement, CancelToken cancel)
{
    // The statement gets the channel's token instead of the caller's, because that one is also
    // cancelled when the reader is destroyed.
    const auto channel = std::make_shared<BatchChannel>(cancel);
    const auto work = [channel, statement = std::move(statement)](EngineSession &session) {
        ResultSink sink([&channel](std::shared_ptr<const ResultTable> table) {
            // Blocks the session's thread until the reader has taken the table before, which
            // bounds the memory that a large result needs.
            channel->put(std::move(table));
        });
        session.run({.text = statement}, sink);
    };
    // Nobody awaits this task: it goes on by itself and reports through the channel, which it
    // shares with the reader and the work.
    feed(channel,
         serviceSession().run(work,
                              {.database = std::move(database), .cancel = channel->cancelToken()}));
    return BatchReader::open(channel);
}

// Oracle compares no values of these types, so that they find no row where a key is missing.
static void refuseLongColumns(EditSource &source)
{
    for (const ColumnSummary &column : std::as_const(source.tableColumns)) {
        const bool isLong = column.fullType == "LONG"_L1 || column.fullType == "LONG RAW"_L1;
        // A table with a real key is left alone, since its rows are found by the key and not by
        // comparing long values.
        if (isLong && !source.hasRealKey && !source.isReadOnly()) {
            source.readOnlyReason
                = u"Read-only: %1 has no key, and no row can be found by its column %2 (%3)."_s.arg(
                    source.table, column.name, column.fullType);
        }
    }
}

QCoro::Task<EditSource> DatabaseAdapter::editSource(StatementOutcome outcome, QString statement)
{
    // A SQLite file that the editor has attached is known to its session alone. That one stays
    // where the user has put it.
    const QString database = outcome.database;
    const bool readsInEditor = (m_row.isFile || m_rules->readsSourcesInEditor())
        && (database.isEmpty() || database == currentDatabase());
    SessionThread &session = readsInEditor ? m_editor : serviceSession();
    const auto work = [rules = m_rules, catalog = m_catalog, outcome = std::move(outcome),
                       statement = std::move(statement)](EngineSession &session) {
        // The user may have changed the database between the run and this step. The same table
        // name could mean another table there.
        if (!outcome.database.isEmpty() && outcome.database != session.state().database) {
            throw EngineError(EngineError::Server, u"The session has gone to another database."_s);
        }
        // These checks need no question to the server, so they come first. A plan or a statement
        // that is no plain read has no rows to write back.
        if (outcome.isPlan
            || statementInfo(outcome.dialect, statement).role != StatementRole::PlainRead)
            return readOnlySource(noPlainReadReason());
        const std::optional<SourceTable> found
            = outcome.table ? rules->sourceTable(session, *outcome.table, statement) : std::nullopt;
        if (!found)
            return readOnlySource(noSingleTableReason());
        // Of something that is no table, such as a view, the columns are not read.
        if (!found->isTable)
            return editSourceOf(*found, {});
        EditSource source = editSourceOf(
            *found, catalog->columns(session, {{found->schema, found->table}}).value(0));
        if (isOracleType(outcome.dialect))
            refuseLongColumns(source);
        return source;
    };
    StepOptions options{.timeout = catalogTimeout};
    // The service session goes to the outcome's database. The editor's gets no name and so is not
    // moved.
    if (!readsInEditor)
        options.database = database;
    return session.run(work, std::move(options));
}

QCoro::Task<RowsOutcome> DatabaseAdapter::changeRows(EditSource source, QList<RowChange> changes,
                                                     RowWriteOptions options)
{
    StepOptions step{.timeout = options.timeout, .cancel = options.cancel, .returns = true};
    // The database is named just for engines that read a catalogue from within its own database.
    // For others the editor's session is not moved.
    if (m_catalog->readsWhereItStands())
        step.database = source.database;
    return m_editor.run(
        [rules = m_rules, writer = RowWriter(m_row, std::move(source), options.autoCommit),
         changes = std::move(changes)](EngineSession &session) {
            // A named object, so that it lives until the rows are written and ends on errors too.
            const WayBack ownModes(session, rules->prepareRows(session));
            return writer.write(session, changes);
        },
        std::move(step));
}

QCoro::Task<QStringList> DatabaseAdapter::listDatabases()
{
    return readCatalog({}, [](const EngineCatalog &catalog, EngineSession &session) {
        return catalog.databases(session);
    });
}

QCoro::Task<QStringList> DatabaseAdapter::listSchemas(QString database)
{
    return readCatalog(database, [database](const EngineCatalog &catalog, EngineSession &session) {
        return catalog.schemas(session, database);
    });
}

QCoro::Task<QStringList> DatabaseAdapter::listTables(QString database, QString schema)
{
    const auto read = [schema](const EngineCatalog &catalog, EngineSession &session) {
        QStringList names;
        // Asks for tables alone, so views are left out of the names.
        for (const SchemaObject &table : catalog.objects(session, {schema}, {ObjectKind::Table}))
            names.append(table.name);
        return names;
    };
    return readCatalog(std::move(database), read);
}

QCoro::Task<QList<ColumnSummary>> DatabaseAdapter::listColumns(QString database, QString schema,
                                                               QString table)
{
    const auto read = [schema, table](const EngineCatalog &catalog, EngineSession &session) {
        // The catalogue gives one list of columns for each table asked for, and here that is one.
        return catalog.columns(session, {{schema, table}}).first();
    };
    return readCatalog(std::move(database), read);
}

QCoro::Task<DdlText> DatabaseAdapter::ddl(QString database, DdlScope scope, CancelToken cancel)
{
    if (m_row.isFile)
        database.clear(); // the session is its file, whatever the tree calls it
    // Holds the DDL object by itself, so that the read can go on after the adapter is gone.
    auto read = [ddl = m_ddl, scope = std::move(scope)](EngineSession &session) {
        return ddl->read(session, scope);
    };
    return runExclusive(std::move(database), std::move(read), std::chrono::seconds(0),
                        std::move(cancel));
}
