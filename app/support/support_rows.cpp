/*
 * Keeps the newest answer to a question that can be asked again at any time. Each load() takes the
 * next number from m_latest, and follow() drops an answer whose number is not above m_settled.
 */
#include "support/support_rows.h"

#include "flow/flow.h"
#include "support/support_rules.h"

SupportRows::SupportRows(Read read, QObject *parent)
    : QObject(parent)
    , m_read(std::move(read))
{ }

void SupportRows::load()
{
    startFlow("Reading rows of the support failed", follow(++m_latest));
    Q_EMIT changed();
}

QCoro::Task<void> SupportRows::follow(int run)
{
    QJsonArray rows;
    std::optional<BackendError> error;
    try {
        rows = co_await whileAlive(this, m_read());
    } catch (const BackendError &failure) {
        error = failure;
    }
    // With runs 1 and 2 under way, an answer to 2 settles both, and 1 ends here if it comes later.
    // If 1 comes first, it is shown until 2 arrives.
    if (run <= m_settled)
        co_return;
    m_settled = run;
    m_errorText = error ? error->text() : QString();
    if (!error)
        m_rows = rows;
    Q_EMIT changed();
    if (error)
        Q_EMIT failed(*error);
}

void SupportRows::forget()
{
    m_settled = m_latest;
    m_rows = {};
    m_errorText.clear();
    Q_EMIT changed();
}

void SupportRows::replace(const QJsonObject &row)
{
    // Settles the runs under way, whose answers could bring the older row back.
    m_settled = m_latest;
    for (QJsonValueRef old : m_rows) {
        if (supportId(old.toObject()) == supportId(row))
            old = row;
    }
    Q_EMIT changed();
}

QJsonObject SupportRows::find(const QString &id) const
{
    for (const QJsonValue &row : m_rows) {
        if (supportId(row.toObject()) == id)
            return row.toObject();
    }
    return {};
}
