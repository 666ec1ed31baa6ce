#include "sessions/schema_change.h"

#include "flow/flow.h"
#include "sessions/run_effects.h"
#include "sessions/workspace_parts.h"
#include "sql/script.h"

#include <QQmlEngine>

SchemaChange::~SchemaChange()
{
    m_cancel.cancel();
}

QString SchemaChange::waitingNote() const
{
    return m_running && m_session && m_session->hasOpenTransaction()
        ? QStringLiteral("This tab has changes that are not committed. "
                         "The server may be waiting for them.")
        : QString();
}

void SchemaChange::run(const QString &sql, const QString &database)
{
    if (!m_running)
        startFlow("Running a statement of a form failed", perform(sql, database));
}

void SchemaChange::cancel()
{
    m_cancel.cancel();
    Q_EMIT changed();
}

// What the server says, with everything that helps to understand it.
static QString textOf(const EngineError &error)
{
    if (error.mayHaveRun)
        return QStringLiteral("The link was lost. The statement may have been carried out.");
    QStringList lines{error.message, error.detail, error.hint};
    lines.removeAll(QString());
    return lines.join(QLatin1Char('\n'));
}

QCoro::Task<void> SchemaChange::perform(QString sql, QString database)
{
    const QPointer<DatabaseAdapter> adapter = m_session ? m_session->adapter() : nullptr;
    QList<StatementOutcome> outcomes;
    StatementOutcome failure;
    if (!adapter) {
        failure.error = notConnectedError();
        outcomes.append(failure);
    } else {
        const Dialect dialect = m_session->dialect();
        if (isCommentOnly(dialect, sql))
            co_return;
        m_cancel = CancelToken();
        m_note.clear();
        m_running = true;
        Q_EMIT changed();
        RunOptions options;
        options.cancel = m_cancel;
        options.undoesOnFailure = true;
        outcomes = co_await whileAlive(this, adapter->runIn(database, sql, options));
        m_running = false;
        Q_EMIT changed();
        const RunEffects effects = effectsOfRun(dialect, sql, outcomes, TransactionState::None);
        if (effects.changedSchema && m_session)
            engineObject<WorkspaceParts>(qmlEngine(this))->databasesOf(m_session)->refreshSchema();
    }
    if (outcomes.isEmpty() || !outcomes.last().error) {
        Q_EMIT succeeded();
        co_return;
    }

    const EngineError error = *outcomes.last().error;
    if (error.kind == EngineError::Cancelled && !error.mayHaveRun)
        co_return;
    if (!error.mayHaveRun)
        noteRest(sql, outcomes);
    Q_EMIT failed(textOf(error), error.mayHaveRun);
}

void SchemaChange::noteRest(const QString &sql, const QList<StatementOutcome> &outcomes)
{
    const StatementOutcome &last = outcomes.last();
    if (last.statement <= 0 || last.isUndone)
        return;
    int count = 0;
    for (const SqlPiece &piece : splitScript(m_session->dialect(), sql))
        count += piece.kind == PieceKind::Comment ? 0 : 1;
    m_note = QStringLiteral("%1 of %2 statements %3 done. The rest is below.")
                 .arg(last.statement)
                 .arg(count)
                 .arg(last.statement == 1 ? QStringLiteral("is") : QStringLiteral("are"));
    Q_EMIT changed();
    Q_EMIT restLeft(sql.mid(last.start));
}
