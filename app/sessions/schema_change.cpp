/*
 * Carries out what a form asks for and turns the outcomes into a result, a note and signals. The
 * public calls wrap their work in a function and hand it to start(), which drops it while another
 * runs; perform() then calls it with the adapter and a new cancel token. Once the work is back,
 * changed() goes out before succeeded() or failed(), so a slot of those two reads the new state.
 */
#include "sessions/schema_change.h"

#include "engines/database_admin.h"
#include "flow/flow.h"
#include "sessions/run_effects.h"
#include "sessions/workspace_parts.h"
#include "sql/schema_statements.h"
#include "sql/script.h"

#include <QQmlEngine>

using namespace Qt::StringLiterals;

SchemaChange::~SchemaChange()
{
    // The work was given this token: a statement still running would otherwise go on with no form
    // left to hear of it.
    m_cancel.cancel();
}

static QString openChangesNote()
{
    return u"This tab has changes that are not committed. "
           "The server may be waiting for them."_s;
}

QString SchemaChange::waitingNote() const
{
    // The form's text runs in the service session, so locks of the tab's own open transaction can
    // hold it up.
    return m_running && m_session && m_session->hasOpenTransaction() ? openChangesNote()
                                                                     : QString();
}

// Oracle does not wait for the lock, but refuses the change at once.
static bool isLocked(const Dialect &dialect, const EngineError &error)
{
    constexpr int resourceBusy = 54;
    return isOracleType(dialect) && error.number == resourceBusy;
}

// What is no script has one outcome as well.
static QCoro::Task<QList<StatementOutcome>> outcomeOf(QCoro::Task<qint64> task)
{
    StatementOutcome outcome;
    try {
        // The number becomes the count in the result: three ended sessions arrive there as 3.
        outcome.count = co_await std::move(task);
    } catch (const EngineError &error) {
        outcome.error = error;
    }
    QList<StatementOutcome> outcomes;
    outcomes.append(outcome);
    co_return outcomes;
}

// perform() catches nothing: an EngineError that got through would skip the reset of m_running,
// and start() would drop all later calls.
static QCoro::Task<QList<StatementOutcome>> withFailure(QCoro::Task<QList<StatementOutcome>> script)
{
    QList<StatementOutcome> outcomes;
    try {
        outcomes = co_await std::move(script);
    } catch (const EngineError &error) {
        StatementOutcome outcome;
        outcome.error = error;
        outcomes.append(outcome);
    }
    co_return outcomes;
}

static QVariantMap databaseChange(const QString &oldName, const QString &newName)
{
    // An empty old name means created, an empty new one dropped, and two names mean renamed.
    return {{u"oldDatabase"_s, oldName}, {u"newDatabase"_s, newName}};
}

// What holds for the text of every form.
static RunOptions formOptions(RunOptions options, const CancelToken &cancel)
{
    options.cancel = cancel;
    options.undoesOnFailure = true;
    return options;
}

// A text that was edited by hand may have none left.
bool SchemaChange::hasStatement(const QString &sql)
{
    // Without a session the answer is yes, so that perform() gets its turn and reports the missing
    // connection.
    if (!m_session || !isCommentOnly(m_session->serviceDialect(), sql))
        return true;
    m_note = u"There is no statement to run."_s;
    Q_EMIT changed();
    return false;
}

void SchemaChange::run(const QString &sql, const QString &database)
{
    runScript(sql, database, {});
}

void SchemaChange::insertRow(const QString &sql, const QString &database)
{
    RunOptions options;
    options.writesRows = true;
    runScript(sql, database, options);
}

void SchemaChange::defineTable(const QString &sql, const QString &database, const Check &check)
{
    RunOptions options;
    options.definesTable = true;
    // Called later, in the middle of the run: what the check refers to must still exist by then.
    options.checkBeforeWriting = check;
    runScript(sql, database, options);
}

void SchemaChange::runScript(const QString &sql, const QString &database, const RunOptions &options)
{
    if (!hasStatement(sql))
        return;
    // perform() gets this text too, because the start of an outcome is a place in what was sent,
    // not in the text with the placeholder.
    const QString sent = withPassword(sql, m_password);
    start(sent, {}, [=](DatabaseAdapter &adapter, const CancelToken &cancel) {
        return adapter.runIn(database, sent, formOptions(options, cancel));
    });
}

void SchemaChange::alterDatabase(const QString &sql, const QString &name, const QString &newName)
{
    if (!hasStatement(sql))
        return;
    const QString home = m_session ? m_session->profile().database : QString();
    start(sql, newName == name ? QVariantMap() : databaseChange(name, newName),
          [=](DatabaseAdapter &adapter, const CancelToken &cancel) {
              return withFailure(
                  ::alterDatabase(adapter, name, newName, sql, home, formOptions({}, cancel)));
          });
}

void SchemaChange::dropDatabase(const QString &name)
{
    const QString home = m_session ? m_session->profile().database : QString();
    start({}, databaseChange(name, {}), [=](DatabaseAdapter &adapter, const CancelToken &cancel) {
        return outcomeOf(::dropDatabase(adapter, name, home, cancel));
    });
}

void SchemaChange::disconnectSessions(const QString &name)
{
    start({}, {}, [=](DatabaseAdapter &adapter, const CancelToken &cancel) {
        return outcomeOf(::disconnectSessions(adapter, name, cancel));
    });
}

void SchemaChange::start(const QString &sql, const QVariantMap &result, Work work)
{
    // A QCoro task runs at once up to its first wait, so m_running is already set when a second
    // call comes right behind.
    if (!m_running)
        startFlow("Running a statement of a form failed", perform(sql, result, std::move(work)));
}

void SchemaChange::cancel()
{
    // Only a request: m_running stays true until the outcomes are there. Outside of a run it does
    // not touch the next one, which gets its own token.
    m_cancel.cancel();
    Q_EMIT changed();
}

// What the server says, with everything that helps to understand it.
static QString textOf(const EngineError &error)
{
    if (error.mayHaveRun)
        return u"The link was lost. The statement may have been carried out."_s;
    // Empty parts go, so a message with a hint but no detail gives two lines and no gap.
    QStringList lines{error.message, error.detail, error.hint};
    lines.removeAll(QString());
    return lines.join(QLatin1Char('\n'));
}

// The arguments come by value, since references of the caller would be gone after the first wait.
QCoro::Task<void> SchemaChange::perform(QString sql, QVariantMap result, Work work)
{
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    QList<StatementOutcome> outcomes;
    StatementOutcome failure;
    if (!adapter) {
        failure.error = notConnectedError();
        outcomes.append(failure);
    } else {
        // Read before the wait, as the session may be gone behind it.
        const Dialect dialect = m_session->serviceDialect();
        m_cancel = CancelToken();
        m_note.clear();
        m_running = true;
        Q_EMIT changed();
        outcomes = co_await whileAlive(this, work(*adapter, m_cancel));
        m_running = false;
        const RunEffects effects = effectsOfRun(dialect, sql, outcomes, TransactionState::None);
        m_result = std::move(result);
        if (!effects.createdDatabase.isEmpty())
            m_result = databaseChange({}, effects.createdDatabase);
        if (!outcomes.isEmpty())
            m_result.insert(u"count"_s, outcomes.last().count);
        Q_EMIT changed();
        const bool isOpen
            = !outcomes.isEmpty() && outcomes.last().error && outcomes.last().error->mayHaveRun;
        // With an empty text, as for a drop, there is nothing to read the effects from, and after
        // a lost link nobody knows: both count as a change.
        if ((effects.changedSchema || sql.isEmpty() || isOpen) && m_session)
            engineObject<WorkspaceParts>(qmlEngine(this))->databasesOf(m_session)->refreshSchema();
    }
    if (outcomes.isEmpty() || !outcomes.last().error) {
        Q_EMIT succeeded();
        co_return;
    }

    EngineError error = *outcomes.last().error;
    // The hint of the server gives way to the one thing that the user can do here: end the
    // transaction of this tab.
    if (m_session && isLocked(m_session->serviceDialect(), error)
        && m_session->hasOpenTransaction())
        error.hint = openChangesNote();
    if (!error.mayHaveRun && m_session)
        noteRest(sql, outcomes);
    // A cancelled statement is no failure to report, unless it may have run all the same.
    if (error.kind != EngineError::Cancelled || error.mayHaveRun)
        Q_EMIT failed(textOf(error), error.mayHaveRun);
}

void SchemaChange::noteRest(const QString &sql, const QList<StatementOutcome> &outcomes)
{
    const StatementOutcome &last = outcomes.last();
    // Statements count from 0, so the number of the failed one is also how many were done before
    // it. If the second of three fails, it is 1 and the note says "1 of 3 statements is done".
    if (last.statement <= 0 || last.isUndone)
        return;
    int count = 0;
    for (const SqlPiece &piece : splitScript(m_session->serviceDialect(), sql))
        count += piece.kind == PieceKind::Comment ? 0 : 1;
    m_note = u"%1 of %2 statements %3 done. The rest is below."_s.arg(last.statement)
                 .arg(count)
                 .arg(last.statement == 1 ? u"is"_s : u"are"_s);
    Q_EMIT changed();
    // Begins with the failed statement itself. The form shows this text, so the password is taken
    // out again.
    Q_EMIT restLeft(withoutPassword(sql.mid(last.start), m_password));
}
