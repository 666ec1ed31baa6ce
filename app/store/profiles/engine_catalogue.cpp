#include "store/profiles/engine_catalogue.h"

#include "platform/app_environment.h"

enum class SslModes { Postgres, MySql, SqlServer, Oracle, None };

struct CatalogueRow
{
    const char *text;
    int port;
    const char *database;
    SslModes sslModes;
    const char *databaseLabel;
    bool allDatabases;
    quint32 cardColor;
};

static constexpr const char *namedDatabase = "Database Name";
static constexpr const char *plainDatabase = "Database";

// By EngineType::Id.
static constexpr CatalogueRow catalogue[] = {
    {"MySQL", 3306, "mysql", SslModes::MySql, namedDatabase, true, 0xFFFFAB40},
    {"PostgreSQL", 5432, "postgres", SslModes::Postgres, namedDatabase, true, 0xFF2196F3},
    {"MongoDB", 27017, "postgres", SslModes::None, plainDatabase, false, 0xFF4CAF50},
    {"Redis", 6379, "postgres", SslModes::None, plainDatabase, false, 0xFFF44336},
    {"SQLite", 0, "postgres", SslModes::None, plainDatabase, false, 0xFF9E9E9E},
    {"MariaDB", 3306, "mysql", SslModes::MySql, namedDatabase, true, 0xFF009688},
    {"MSSQL", 1433, "master", SslModes::SqlServer, namedDatabase, true, 0xFF3F51B5},
    {"CockroachDB", 26257, "defaultdb", SslModes::Postgres, namedDatabase, true, 0xFF8BC34A},
    {"YugabyteDB", 5433, "yugabyte", SslModes::Postgres, namedDatabase, true, 0xFF00BCD4},
    {"Amazon Aurora PostgreSQL", 5432, "postgres", SslModes::Postgres, namedDatabase, true,
     0xFF448AFF},
    {"Amazon Aurora MySQL", 3306, "mysql", SslModes::MySql, namedDatabase, true, 0xFFFF9800},
    {"AWS Redshift", 5439, "dev", SslModes::Postgres, namedDatabase, true, 0xFF673AB7},
    {"Oracle", 1521, "orcl", SslModes::Oracle, "Service Name / SID", false, 0xFFEA1C24},
    {"", 0, "postgres", SslModes::None, plainDatabase, false, 0xFF2196F3},
};
static_assert(std::size(catalogue) == EngineType::Unknown + 1);

static const CatalogueRow &rowOf(const EngineType &engine)
{
    return catalogue[engine.id()];
}

EngineType::EngineType(Id id)
    : m_id(id)
    , m_text(QString::fromLatin1(catalogue[id].text))
{ }

EngineType EngineType::fromText(const QString &text)
{
    if (text.isEmpty())
        return PostgreSql;
    for (int id = 0; id < Unknown; ++id) {
        if (text.compare(QLatin1String(catalogue[id].text), Qt::CaseInsensitive) == 0)
            return Id(id);
    }
    EngineType unknown(Unknown);
    unknown.m_text = text;
    return unknown;
}

QList<EngineType> allEngines()
{
    QList<EngineType> engines;
    for (int id = 0; id < EngineType::Unknown; ++id)
        engines.append(EngineType::Id(id));
    return engines;
}

bool isEngineShown(const EngineType &candidate, const EngineType &current,
                   const AppEnvironment &environment)
{
    if (candidate == current || !environment.isLoaded())
        return true;
    QString key = QStringLiteral("SHOW_") + candidate.text().toUpper();
    key.replace(QLatin1Char(' '), QLatin1Char('_')).replace(QLatin1Char('-'), QLatin1Char('_'));
    const std::optional<QString> value = environment.value(key);
    return !value || value->toLower() == QLatin1String("true");
}

int defaultPortForEngine(const EngineType &engine)
{
    return rowOf(engine).port;
}

QString defaultDatabaseForEngine(const EngineType &engine)
{
    return QString::fromLatin1(rowOf(engine).database);
}

QString databaseFieldLabel(const EngineType &engine)
{
    return QString::fromLatin1(rowOf(engine).databaseLabel);
}

bool offersAllDatabases(const EngineType &engine)
{
    return rowOf(engine).allDatabases;
}

quint32 engineCardColor(const EngineType &engine)
{
    return rowOf(engine).cardColor;
}

QStringList sslModesForEngine(const EngineType &engine)
{
    switch (rowOf(engine).sslModes) {
    case SslModes::Postgres:
        return {QStringLiteral("disable"),   QStringLiteral("allow"),
                QStringLiteral("prefer"),    QStringLiteral("require"),
                QStringLiteral("verify-ca"), QStringLiteral("verify-full")};
    case SslModes::MySql:
        return {QStringLiteral("disabled"), QStringLiteral("preferred"), QStringLiteral("required"),
                QStringLiteral("verify_ca"), QStringLiteral("verify_identity")};
    case SslModes::SqlServer:
        return {QStringLiteral("disabled"), QStringLiteral("required")};
    case SslModes::Oracle:
        return {QStringLiteral("require"), QStringLiteral("verify-ca"),
                QStringLiteral("verify-full")};
    case SslModes::None:
        break;
    }
    return {QStringLiteral("disabled")};
}

QStringList sslModesWhileOn(const EngineType &engine)
{
    QStringList modes = sslModesForEngine(engine);
    if (modes.size() > 1) {
        modes.removeAll(QStringLiteral("disable"));
        modes.removeAll(QStringLiteral("disabled"));
    }
    return modes;
}

QString sslModeWhileOn(const EngineType &engine, const QString &mode)
{
    const QStringList modes = sslModesWhileOn(engine);
    if (modes.contains(mode))
        return mode;
    static constexpr const char *equals[][2]
        = {{"verify-ca", "verify_ca"}, {"verify-full", "verify_identity"}};
    for (const auto &[one, other] : equals) {
        if (mode == QLatin1String(one) && modes.contains(QLatin1String(other)))
            return QString::fromLatin1(other);
        if (mode == QLatin1String(other) && modes.contains(QLatin1String(one)))
            return QString::fromLatin1(one);
    }
    for (const QString &plain : {QStringLiteral("require"), QStringLiteral("required")}) {
        if (modes.contains(plain))
            return plain;
    }
    return modes.first();
}
