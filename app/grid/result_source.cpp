/*
 * Keeps, for the rows on the screen, the table they can be written to and the server they came
 * from. prepare() starts ask() unless an answer or a question is there already; ask() stores a
 * table or an error, lets the owner settle and then emits changed() and answered(). startAnew()
 * forgets the answer when other rows come, and an answer for rows that were replaced meanwhile is
 * dropped.
 */
#include "grid/result_source.h"

#include "flow/flow.h"
#include "flow/next_signal.h"
#include "sessions/database_session.h"

#include <QTimer>

using namespace Qt::StringLiterals;

ResultSource::ResultSource(QueryEditorState &editor, QueryTab &tab, ResultModel &model,
                           Settle settle)
    : m_editor(editor)
    , m_tab(tab)
    , m_model(model)
    , m_settle(std::move(settle))
    , m_server(currentServer())
{ }

QString ResultSource::currentServer() const
{
    const DatabaseSession &session = m_editor.session();
    // The next connect may lead elsewhere.
    if (session.settingsWait() && !session.adapter())
        return {};
    const ConnectionSettings &profile = session.profile();
    if (profile.engine.isFile())
        return profile.database;
    // Behind another SSH host the same host and port may be another machine.
    return u"%1 %2 %3"_s.arg(profile.host, QString::number(profile.port),
                             profile.useSSH ? profile.route.server.host : QString());
}

QString ResultSource::leadsElsewhere()
{
    return u"the connection leads elsewhere since these rows were read."_s;
}

QString ResultSource::readOnlyReason() const
{
    if (m_model.cells().table() && m_server != currentServer())
        return u"Read-only: "_s + leadsElsewhere();
    return m_table ? m_table->readOnlyReason : m_error;
}

void ResultSource::startAnew()
{
    m_table.reset();
    m_server = currentServer();
    m_error.clear();
}

void ResultSource::renameDatabase(const QString &before, const QString &now)
{
    if (m_table && m_table->database == before)
        m_table->database = now;
}

void ResultSource::prepare()
{
    if (!m_table && !m_asking && m_model.hasRows())
        startFlow("Asking for the table of a result failed", ask());
}

QCoro::Task<void> ResultSource::ask()
{
    // A loop, since the timer in askForAMoment() emits answered() too while the question is still
    // open, and another waiter may have asked anew.
    while (m_asking)
        co_await whileAlive(this, nextSignal(this, &ResultSource::answered));
    const std::shared_ptr<const ResultTable> rows = m_model.cells().table();
    // New rows that are still being sorted may come from another table.
    if (m_table || !m_model.hasRows() || m_tab.result().table() != rows
        || m_server != currentServer())
        co_return;
    m_asking = true;
    m_error.clear();
    std::optional<EditSource> table;
    QString error;
    try {
        table = co_await whileAlive(this, m_editor.results()->editSource(m_tab.result()));
    } catch (const EngineError &failure) {
        error = u"Read-only: the key could not be read. "_s + failure.message;
    }
    // This must fall before prepare() below, which does nothing while a question is open.
    m_asking = false;
    if (rows == m_model.cells().table()) {
        m_table = std::move(table);
        m_error = error; // no answer: the next try asks again
        if (m_table)
            co_await whileAlive(this, m_settle());
    } else {
        prepare(); // newer rows have come, and somebody may wait for theirs
    }
    Q_EMIT changed();
    Q_EMIT answered();
}

QCoro::Task<void> ResultSource::askForAMoment()
{
    constexpr std::chrono::milliseconds patience{500};
    prepare();
    // Shared with the timer, which may fire after this coroutine has ended.
    const auto isLate = std::make_shared<bool>(false);
    QTimer::singleShot(patience, this, [this, isLate] {
        *isLate = true;
        Q_EMIT answered();
    });
    while (m_asking && !*isLate)
        co_await whileAlive(this, nextSignal(this, &ResultSource::answered));
}
