/*
 * Turns the outcomes of one run into the value that the results panel reads. The constructor does
 * the heavy work once: it works out the effects, picks the outcome to show, gathers the warnings
 * and finds where a failed statement begins. From then on the data is const and shared by copies;
 * the accessors read it, or answer with empty defaults when nothing has run.
 */
#include "sessions/query_result_state.h"

#include "sql/script.h"

using namespace Qt::StringLiterals;

// Where the statement begins for its reader: behind the comments above it.
static qsizetype placeOfCode(const Dialect &dialect, const QString &sql,
                             const StatementOutcome &outcome)
{
    // Without a statement to point at there is no place, and -1 keeps errorText from naming a
    // line.
    if (outcome.statement < 0)
        return -1;
    const QStringView text = QStringView(sql).mid(outcome.start, outcome.length);
    // The difference in size is what was stripped: start 10, length 30 and 22 characters left give
    // 10 + 30 - 22 = 18.
    return outcome.start + text.size() - stripLeadingComments(dialect, text).size();
}

// A run goes on inside a database that it makes, but the statement ran where it stood before.
static QString placeOfCreation(const QList<StatementOutcome> &outcomes, const RunStart &start)
{
    const int last = outcomes.last().statement;
    // One statement may have left several outcomes, so this goes back to the first that belongs to
    // another statement. A script of a single statement has none, and the start of the run counts.
    for (auto outcome = outcomes.crbegin(); outcome != outcomes.crend(); ++outcome) {
        if (outcome->statement != last)
            return outcome->database;
    }
    return start.database;
}

QueryResultState::QueryResultState(Dialect dialect, QString sql, QList<StatementOutcome> outcomes,
                                   qint64 milliseconds, RunStart start)
{
    auto data = std::make_shared<Data>();
    data->milliseconds = milliseconds;
    // Must come before the moves below, which hand sql and start over to data.
    data->effects = effectsOfRun(dialect, sql, outcomes, start.transaction);
    data->sql = std::move(sql);
    data->shown = shownOutcome(outcomes);
    const QStringView shown = QStringView(data->sql).sliced(data->shown.start, data->shown.length);
    if (!data->effects.createdDatabase.isEmpty()
        && extractCreatedDatabaseName(data->shown.dialect, shown) == data->effects.createdDatabase)
        data->shown.database = placeOfCreation(outcomes, start);
    data->start = std::move(start);
    QStringList warnings;
    for (const StatementOutcome &outcome : std::as_const(outcomes))
        warnings.append(outcome.warning);
    warnings.removeAll(QString());
    warnings.removeDuplicates(); // a script may insert thousands of rows
    data->warning = warnings.join(u'\n');
    if (!outcomes.isEmpty() && outcomes.last().error) {
        data->error = outcomes.last().error;
        data->errorPlace = placeOfCode(dialect, data->sql, outcomes.last());
        // Makes hasRows false after an error, whichever outcome was chosen to be shown.
        data->shown.table = nullptr;
    }
    m_data = std::move(data);
}

QueryResultState QueryResultState::withDatabaseRenamed(const QString &before,
                                                       const QString &now) const
{
    // Other copies share the old data, so a new one is made. As states compare by pointer, the
    // result does not equal the original. The state must hold a run.
    const auto data = std::make_shared<Data>(*m_data);
    for (QString *name : {&data->start.database, &data->shown.database}) {
        if (*name == before)
            *name = now;
    }
    QueryResultState renamed;
    renamed.m_data = data;
    return renamed;
}

PlaceInTab placeInTab(QStringView text, qsizetype position, PlaceInTab start)
{
    const QStringView before = text.left(position);
    const int breaks = int(before.count(u'\n'));
    // In "ab", a line break and "cd", position 4 has its last break at 2: column 4 - 2 - 1 = 1.
    // Without a break lastIndexOf gives -1, and the column is the position itself, moved by where
    // the text starts in its line.
    const int column = int(position - before.lastIndexOf(u'\n') - 1);
    return {start.line + breaks, breaks > 0 ? column : start.column + column};
}

bool QueryResultState::wasSent() const
{
    if (!failed())
        return true;
    // NotSupported counts as refused before sending, so something went out only if another
    // statement came first: index 0 gives false, index 1 true. With other errors index 0 is
    // enough.
    const bool isRefusedHere = error()->kind == EngineError::NotSupported;
    return m_data->shown.statement >= (isRefusedHere ? 1 : 0);
}

QString QueryResultState::errorText() const
{
    if (!failed())
        return {};
    const EngineError &error = *m_data->error;
    QStringList lines{error.message, error.detail, error.hint};
    // The server's position is exact and gives line and column; the beginning of the statement is
    // a substitute and gives the line alone. Places count from 0, people from 1.
    if (const qsizetype at = error.position >= 0 ? error.position : m_data->errorPlace; at >= 0) {
        const PlaceInTab place = placeInTab(m_data->sql, at, m_data->start.place);
        const QString line = u"Line %1"_s.arg(place.line + 1);
        lines.append(error.position >= 0 ? line + u", column %1"_s.arg(place.column + 1) : line);
    }
    if (const int kept = m_data->effects.keptChanges; kept > 0) {
        lines.append(kept == 1 ? u"The statement that wrote before it stays done."_s
                               : u"The %1 statements that wrote before it stay done."_s.arg(kept));
    }
    lines.removeAll(QString());
    return lines.join(u'\n');
}

const std::optional<EngineError> &QueryResultState::error() const
{
    // Static, because a reference is returned and must outlive the call.
    static const std::optional<EngineError> none;
    return m_data ? m_data->error : none;
}

std::shared_ptr<const ResultTable> QueryResultState::table() const
{
    return m_data ? m_data->shown.table : nullptr;
}

QString QueryResultState::statement() const
{
    return m_data ? m_data->sql.mid(m_data->shown.start, m_data->shown.length) : QString();
}

const RunEffects &QueryResultState::effects() const
{
    static const RunEffects none;
    return m_data ? m_data->effects : none;
}

const StatementOutcome &QueryResultState::outcome() const
{
    static const StatementOutcome none;
    return m_data ? m_data->shown : none;
}
