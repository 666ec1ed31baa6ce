#include "sessions/database_names.h"

#include "flow/flow.h"

#include <QFileInfo>

DatabaseNames::DatabaseNames(DatabaseSession &session)
    : QObject(&session)
    , m_session(session)
{
    connect(&session, &DatabaseSession::statusChanged, this, [this] {
        if (m_session.status() == DatabaseSession::Connected)
            refreshSchema();
    });
    if (session.status() == DatabaseSession::Connected)
        refreshSchema();
}

bool DatabaseNames::hasServerLevel() const
{
    return !m_session.profile().engine.isFile();
}

void DatabaseNames::refreshSchema()
{
    startFlow("Loading the databases failed", load());
}

void DatabaseNames::addCreated(const QString &name)
{
    if (!m_created.contains(name))
        m_created.append(name);
    refreshSchema();
}

void DatabaseNames::set(QStringList names, QString errorText)
{
    m_names = std::move(names);
    m_errorText = std::move(errorText);
    Q_EMIT changed();
}

static QStringList namesIn(const ResultTable &table, bool sorted)
{
    QStringList names;
    for (qint64 row = 0; row < table.rowCount(); ++row)
        names.append(table.cell(row, 0).toText());
    if (sorted)
        names.sort(Qt::CaseInsensitive);
    return names;
}

QCoro::Task<void> DatabaseNames::load()
{
    DatabaseAdapter *adapter = m_session.adapter();
    if (!adapter)
        co_return;
    if (!hasServerLevel()) {
        set({QFileInfo(m_session.profile().database).fileName()}, {});
        co_return;
    }
    const ConnectionSettings &profile = m_session.profile();
    const QString only = profile.allDatabases ? QString() : profile.database.trimmed();
    if (!only.isEmpty() && m_created.isEmpty()) {
        set({only}, {});
        co_return;
    }
    const bool isMySql = isMySqlType(adapter->dialect());
    const QString statement = isMySql
        ? QStringLiteral("SHOW DATABASES")
        : QStringLiteral("SELECT datname FROM pg_database WHERE datistemplate = false "
                         "ORDER BY datname;");
    try {
        const auto table = co_await whileAlive(this, adapter->queryIn(QString(), statement));
        QStringList names = namesIn(*table, isMySql);
        if (!only.isEmpty()) {
            // What was created here may be dropped again, by anybody.
            names.removeIf([this, &only](const QString &name) {
                return name == only || !m_created.contains(name, Qt::CaseInsensitive);
            });
            names.prepend(only);
        }
        set(names, {});
    } catch (const EngineError &error) {
        set(only.isEmpty() ? QStringList() : QStringList(only), error.message);
    }
}
