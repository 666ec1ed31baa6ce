/*
 * Keeps the facts about each engine in one constant table and answers questions about an engine
 * from its row. An EngineType is an index into that table together with a name; the last row
 * serves names that match no engine. The functions for SSL modes build on each other: the engine's
 * list is split, the modes for "off" are taken out, and a given mode is fitted into what is left.
 * On top of that sslModeInUse() settles what a connection uses, for linkSecurityOf() to translate,
 * and sslModeToStore() settles what a profile keeps.
 */
#include "engines/engine_type.h"

#include "engines/mysql/mysql_adapter.h"
#include "engines/oracle/oracle_adapter.h"
#include "engines/postgres/postgres_adapter.h"
#include "engines/sqlite/sqlite_adapter.h"
#include "engines/sqlserver/sqlserver_adapter.h"
#include "platform/app_environment.h"

using namespace Qt::StringLiterals;

// Gives each adapter class a plain function whose address is a constant, as the constexpr table
// needs it. The row goes along, so that MySQL and MariaDB can share a class and still differ in
// their data.
template <class Adapter> static std::unique_ptr<DatabaseAdapter> create(const EngineRow &row)
{
    return std::make_unique<Adapter>(row);
}

// Exactly one space between the names: sslModesForEngine() splits there, and a second space would
// add an empty mode. The names are the engine's own spelling, which sslModeWhileOn() translates
// between.
static constexpr char postgresSslModes[] = "disable allow prefer require verify-ca verify-full";
static constexpr char mySqlSslModes[] = "disabled preferred required verify_ca verify_identity";

// By EngineType::Id.
static constexpr EngineRow catalogue[] = {
    {.name = "MySQL",
     .port = 3306,
     .formDatabase = "mysql",
     .sslModes = mySqlSslModes,
     .picture = "mysql_dark.svg",
     .badgeColor = 0xFF00758F,
     .cardColor = 0xFFFFAB40,
     .create = create<MySqlAdapter>,
     .engineType = "mysql"},
    {.name = "PostgreSQL",
     .port = 5432,
     .sslModes = postgresSslModes,
     .picture = "postgresql_dark.svg",
     .badgeColor = 0xFF336791,
     .cardColor = 0xFF2196F3,
     .create = create<PostgresAdapter>,
     .defaultDatabase = "postgres",
     .uuidHelpers = true,
     .undoesDdl = true},
    {.name = "MongoDB",
     .port = 27017,
     .databaseLabel = "Database",
     .allDatabases = false,
     .cardColor = 0xFF4CAF50},
    {.name = "Redis",
     .port = 6379,
     .databaseLabel = "Database",
     .allDatabases = false,
     .cardColor = 0xFFF44336},
    {.name = "SQLite",
     .databaseLabel = "Database",
     .allDatabases = false,
     .managedCloudSsl = false,
     .picture = "sqlite.svg",
     .badgeColor = 0xFF003B57,
     .cardColor = 0xFF9E9E9E,
     .create = create<SqliteAdapter>,
     .engineType = "sqlite",
     .isFile = true,
     .undoesDdl = true},
    {.name = "MariaDB",
     .port = 3306,
     .formDatabase = "mysql",
     .sslModes = mySqlSslModes,
     .picture = "mariadb_dark.svg",
     .badgeColor = 0xFF003545,
     .cardColor = 0xFF009688,
     .create = create<MySqlAdapter>,
     .engineType = "mysql"},
    {.name = "MSSQL",
     .port = 1433,
     .formDatabase = "master",
     .sslModes = "disabled required",
     .alwaysEncryptedHosts
     = ".rds.amazonaws.com .database.windows.net .database.azure.com .sql.goog",
     .note
     = "For SQL Server Express / Named Instance, use the specific active TCP port number (not "
       "the instance name) and ensure TCP/IP is enabled in SQL Server Configuration Manager.",
     .managedCloudSsl = false,
     .picture = "microsoft-sql-server_dark.svg",
     .badgeColor = 0xFFCC292B,
     .cardColor = 0xFF3F51B5,
     .create = create<SqlServerAdapter>,
     .engineType = "mssql",
     .defaultDatabase = "master",
     .undoesDdl = true,
     // One COMMIT behind two of BEGIN would leave all open.
     .transaction = {.begin = "BEGIN TRANSACTION",
                     .commit = "WHILE @@TRANCOUNT > 0 COMMIT TRANSACTION",
                     .rollback = "ROLLBACK TRANSACTION",
                     .savepoint = "SAVE TRANSACTION korvel_rows",
                     .release = nullptr,
                     .rollbackToSavepoint = "ROLLBACK TRANSACTION korvel_rows"}},
    {.name = "CockroachDB",
     .port = 26257,
     .formDatabase = "defaultdb",
     .sslModes = postgresSslModes,
     .picture = "cockroachdb_dark.svg",
     .badgeColor = 0xFF32825A,
     .cardColor = 0xFF8BC34A,
     .create = create<CockroachAdapter>,
     .engineType = "cockroachdb",
     .defaultDatabase = "defaultdb",
     .uuidHelpers = true,
     .skipsReplicationRole = true,
     .keepsSubqueryOrder = false},
    {.name = "YugabyteDB",
     .port = 5433,
     .formDatabase = "yugabyte",
     .sslModes = postgresSslModes,
     .picture = "yugabytedb-logo.svg",
     .badgeColor = 0xFFFF6E42,
     .cardColor = 0xFF00BCD4,
     .create = create<YugabyteAdapter>,
     .engineType = "yugabytedb",
     .defaultDatabase = "yugabyte",
     .uuidHelpers = true},
    {.name = "Amazon Aurora PostgreSQL",
     .port = 5432,
     .sslModes = postgresSslModes,
     .picture = "postgresql_dark.svg",
     .badgeColor = 0xFFFF9900,
     .cardColor = 0xFF448AFF,
     .create = create<AuroraPostgresAdapter>,
     .defaultDatabase = "postgres",
     .uuidHelpers = true,
     .undoesDdl = true},
    {.name = "Amazon Aurora MySQL",
     .port = 3306,
     .formDatabase = "mysql",
     .sslModes = mySqlSslModes,
     .picture = "mysql_dark.svg",
     .badgeColor = 0xFFFF9900,
     .cardColor = 0xFFFF9800,
     .create = create<AuroraMySqlAdapter>,
     .engineType = "mysql"},
    {.name = "AWS Redshift",
     .port = 5439,
     .formDatabase = "dev",
     .sslModes = postgresSslModes,
     .picture = "amazon-redshift.png",
     .badgeColor = 0xFF8C4FFF,
     .cardColor = 0xFF673AB7,
     .create = create<RedshiftAdapter>,
     .defaultDatabase = "dev",
     .takesCopyData = false,
     .transaction = {.savepoint = nullptr},
     .keepsSubqueryOrder = false},
    {.name = "Oracle",
     .port = 1521,
     .formDatabase = "orcl",
     .databaseLabel = "Service Name / SID",
     .sslModes = "require verify-ca verify-full",
     .allDatabases = false,
     .picture = "oracle_dark.svg",
     .badgeColor = 0xFFF80000,
     .cardColor = 0xFFEA1C24,
     .create = create<OracleAdapter>,
     .engineType = "oracle",
     .defaultDatabase = "orcl",
     .namesService = true,
     .transaction = {.begin = nullptr, .release = nullptr}},
    {.name = "", .databaseLabel = "Database", .allDatabases = false},
};
// The id is the index, and one more row follows for Unknown. This catches a missing row, but not
// two in the wrong order: a new engine needs its row at the place of its id.
static_assert(std::size(catalogue) == EngineType::Unknown + 1);

const EngineRow &EngineType::row() const
{
    return catalogue[m_id];
}

EngineType::EngineType(Id id)
    : m_id(id)
    , m_text(QString::fromLatin1(catalogue[id].name))
{ }

EngineType EngineType::fromText(const QString &text)
{
    // A profile that names no engine counts as PostgreSQL, not as Unknown.
    if (text.isEmpty())
        return PostgreSql;
    for (int id = 0; id < Unknown; ++id) {
        // The whole name has to match, in upper or lower case: "postgresql" is found, "postgres"
        // is not and becomes Unknown.
        if (text.compare(QLatin1String(catalogue[id].name), Qt::CaseInsensitive) == 0)
            return Id(id);
    }
    // The name is kept as it was given, while everything else comes from the row of Unknown.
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
    // The current engine stays visible even when its variable hides it, and nothing is hidden
    // before the environment is loaded.
    if (candidate == current || !environment.isLoaded())
        return true;
    // "Amazon Aurora MySQL" is looked up as SHOW_AMAZON_AURORA_MYSQL.
    QString key = u"SHOW_"_s + candidate.text().toUpper();
    key.replace(QLatin1Char(' '), QLatin1Char('_')).replace(QLatin1Char('-'), QLatin1Char('_'));
    const std::optional<QString> value = environment.value(key);
    // Without the variable the engine is shown. Once it is set, only "true" in any case of letters
    // shows it; "1" or "yes" hides it.
    return !value || value->toLower() == "true"_L1;
}

int defaultPortForEngine(const EngineType &engine)
{
    return engine.row().port;
}

QString defaultDatabaseForEngine(const EngineType &engine)
{
    // This is formDatabase, not the defaultDatabase of the same row. The two are set
    // independently: PostgreSQL has only the second, "postgres", and MySQL only the first,
    // "mysql".
    return QString::fromLatin1(engine.row().formDatabase);
}

QString databaseFieldLabel(const EngineType &engine)
{
    return QString::fromLatin1(engine.row().databaseLabel);
}

bool offersAllDatabases(const EngineType &engine)
{
    return engine.row().allDatabases;
}

QStringList sslModesForEngine(const EngineType &engine)
{
    // split() returns at least one entry whatever the text, so the list is not empty.
    return QString::fromLatin1(engine.row().sslModes).split(QLatin1Char(' '));
}

QStringList sslModesWhileOn(const EngineType &engine)
{
    QStringList modes = sslModesForEngine(engine);
    // A lone mode stays whatever it is called, so that one is left to choose. Of "disabled
    // required" only "required" remains; PostgreSQL keeps five of its six, "allow" and "prefer"
    // among them.
    if (modes.size() > 1) {
        modes.removeAll(u"disable"_s);
        modes.removeAll(u"disabled"_s);
    }
    return modes;
}

// Finds the nearest mode that the engine knows, in this order: the same name, the same check in
// the other spelling, plain encryption, the first of the list. This matters when a profile changes
// its engine or still says "disable" while SSL is on.
QString sslModeWhileOn(const EngineType &engine, const QString &mode)
{
    const QStringList modes = sslModesWhileOn(engine);
    if (modes.contains(mode))
        return mode;
    // Read in both directions: "verify-full" becomes "verify_identity" for MySQL, and "verify_ca"
    // becomes "verify-ca" for PostgreSQL. Without these pairs a check of the certificate would
    // fall to mere encryption below.
    static constexpr const char *equals[][2]
        = {{"verify-ca", "verify_ca"}, {"verify-full", "verify_identity"}};
    for (const auto &[one, other] : equals) {
        if (mode == QLatin1String(one) && modes.contains(QLatin1String(other)))
            return QString::fromLatin1(other);
        if (mode == QLatin1String(other) && modes.contains(QLatin1String(one)))
            return QString::fromLatin1(one);
    }
    // "require" and "required" need no pair above, since this loop finds whichever the engine has.
    // "prefer" also ends here when MySQL is asked, and becomes "required".
    for (const QString &plain : {u"require"_s, u"required"_s}) {
        if (modes.contains(plain))
            return plain;
    }
    return modes.first();
}

QString sslModeInUse(const EngineType &engine, const QString &host, bool useSSL,
                     const QString &mode)
{
    // With SSL on, the host plays no part.
    if (useSSL)
        return sslModeWhileOn(engine, mode);
    // With SSL off, only an engine that lists such hosts goes on, and in the table that is MSSQL
    // alone. For PostgreSQL a stored "require" therefore has no effect while SSL is off.
    const char *const hosts = engine.row().alwaysEncryptedHosts;
    if (!hosts)
        return {};
    const QStringList endings = QString::fromLatin1(hosts).split(QLatin1Char(' '));
    const bool isAlways
        = std::any_of(endings.begin(), endings.end(), [&host](const QString &ending) {
              // Looked for anywhere in the host, in any case of letters.
              return host.trimmed().contains(ending, Qt::CaseInsensitive);
          });
    const bool isAsked = mode == "require"_L1 || mode == "required"_L1;
    // For MSSQL with SSL off, a listed host turns "disabled" into "required", and a stored
    // "required" does the same on any host. Otherwise the empty mode stands for a link without
    // encryption.
    return isAlways || isAsked ? sslModeWhileOn(engine, mode) : QString();
}

LinkSecurity linkSecurityOf(const QString &modeInUse)
{
    // Both spellings of a mode lead to the same level. The empty key takes what sslModeInUse()
    // returns when SSL is not in use.
    static const QHash<QString, LinkSecurity> modes{
        {QString(), LinkSecurity::Plain},
        {u"disable"_s, LinkSecurity::Plain},
        {u"disabled"_s, LinkSecurity::Plain},
        {u"allow"_s, LinkSecurity::Preferred},
        {u"prefer"_s, LinkSecurity::Preferred},
        {u"preferred"_s, LinkSecurity::Preferred},
        {u"require"_s, LinkSecurity::Encrypted},
        {u"required"_s, LinkSecurity::Encrypted},
        {u"verify-ca"_s, LinkSecurity::KnownAuthority},
        {u"verify_ca"_s, LinkSecurity::KnownAuthority},
        {u"verify-full"_s, LinkSecurity::KnownName},
        {u"verify_identity"_s, LinkSecurity::KnownName},
    };
    // One that was forgotten here asks for too much, not for nothing.
    return modes.value(modeInUse, LinkSecurity::KnownName);
}

// Where several modes are left, the choice is kept while SSL is off: PostgreSQL with "verify-full"
// stores it and has it again when SSL is turned on.
QString sslModeToStore(const EngineType &engine, bool useSSL, const QString &mode)
{
    const QStringList modes = sslModesForEngine(engine);
    // True for "disabled required", a mere switch between two. Off then has to be stored as
    // "disabled", because sslModeInUse() takes a stored "required" as a wish for encryption even
    // with SSL off. The mode for "off" must stand first in such a list, since first() picks it.
    const bool hasOne = modes.size() == 2 && sslModesWhileOn(engine).size() == 1;
    return !useSSL && hasOne ? modes.first() : sslModeWhileOn(engine, mode);
}
