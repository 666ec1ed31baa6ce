#pragma once

#include "sql/dialect.h"

#include <QMetaType>
#include <QStringList>

#include <memory>

class AppEnvironment;
class DatabaseAdapter;

// How an engine is told where a transaction begins and ends. The savepoint stands around changes of
// ours within a transaction of the user's.
struct TransactionWords
{
    const char *begin = "BEGIN"; // none: the server opens transactions by itself
    const char *commit = "COMMIT";
    const char *rollback = "ROLLBACK";
    const char *savepoint = "SAVEPOINT korvel_rows"; // none: the engine has no savepoints
    const char *release = "RELEASE SAVEPOINT korvel_rows"; // none: savepoints need none
    const char *rollbackToSavepoint = "ROLLBACK TO SAVEPOINT korvel_rows";
};

// What a session asks of its link, each with all that stands in front of it.
enum class LinkSecurity {
    Plain,
    Preferred, // encrypted where the server can
    Encrypted,
    KnownAuthority, // the server's certificate comes from somebody whom the user trusts
    KnownName // and is for the host of the profile
};

// One engine and all that sets it apart. Whoever adds an engine fills in its row and adds a folder
// with its session and adapter. Other rooms ask for the dialect of its SQL; the few that need more
// of it use isOracleType() and its like, or ask for its EngineId.
struct EngineRow
{
    const char *name; // as profiles store it and the user reads it

    // What the form of a connection offers.
    int port = 0; // 0: it has none
    const char *formDatabase = "postgres"; // fills the field; sessions have their own
    const char *databaseLabel = "Database Name";
    const char *sslModes = "disabled"; // with blanks between them
    // Endings of hosts whose sessions are encrypted with SSL off too.
    const char *alwaysEncryptedHosts = nullptr; // none: SSL off means off everywhere
    const char *note = ""; // stands below the fields
    bool allDatabases = true; // a profile may stand for all of them
    bool managedCloudSsl = true; // SSL is turned on for the hosts of cloud providers

    // Its looks. Colours are 0xAARRGGBB.
    const char *picture = nullptr; // in app/ui/assets/images/database; none: there is only an icon
    quint32 badgeColor = 0xFF4E5DFF;
    quint32 cardColor = 0xFF2196F3;

    // Its sessions.
    std::unique_ptr<DatabaseAdapter> (*create)(const EngineRow &row) = nullptr; // none: not yet
    const char *engineType = "postgres"; // the id of its family, which names its dialect too
    const char *defaultDatabase = ""; // where a session goes that names none
    bool isFile = false; // no server: the database is the path of a file
    bool namesService = false; // the database is a service with a usual name
    bool uuidHelpers = false; // scripts may use UUID functions of extensions that are not there yet
    bool skipsReplicationRole = false; // a SET of session_replication_role is left out
    bool takesCopyData = true; // COPY ... FROM STDIN, where the engine has a COPY
    bool undoesDdl = false; // a rollback takes CREATE, ALTER and DROP back
    TransactionWords transaction;
    bool keepsSubqueryOrder = true; // a limit around an ordered SELECT returns its first rows

    // As its servers read SQL until a session has told.
    Dialect dialect() const { return *dialectFor(QString::fromLatin1(engineType)); }
};

// Whether an engine that keeps files was given none: its database lives as long as its session.
inline bool isMemoryDatabase(const QString &path)
{
    return path.isEmpty() || path == QLatin1String(":memory:");
}

// The engine of a connection. Profiles store its text; one that this program does not know is kept
// as it is.
class EngineType
{
public:
    enum Id {
        MySql,
        PostgreSql,
        MongoDb,
        Redis,
        Sqlite,
        MariaDb,
        SqlServer,
        CockroachDb,
        YugabyteDb,
        AuroraPostgreSql,
        AuroraMySql,
        Redshift,
        Oracle,
        Unknown
    };

    EngineType(Id id = PostgreSql);
    // In any letter case. An empty text is PostgreSQL, as in the oldest profiles.
    static EngineType fromText(const QString &text);

    Id id() const { return m_id; }
    QString text() const { return m_text; }
    const EngineRow &row() const;
    bool isFile() const { return row().isFile; }

    bool operator==(const EngineType &) const = default;

private:
    Id m_id;
    QString m_text;
};

// All engines in the order in which the user chooses among them.
QList<EngineType> allEngines();

// Whether the user may choose the candidate: a SHOW_ key of the environment can hide it, but never
// the engine that the profile has already.
bool isEngineShown(const EngineType &candidate, const EngineType &current,
                   const AppEnvironment &environment);

int defaultPortForEngine(const EngineType &engine); // 0: it has none
QString defaultDatabaseForEngine(const EngineType &engine); // fills the form
QString databaseFieldLabel(const EngineType &engine);
bool offersAllDatabases(const EngineType &engine);

// Everything that a profile of the engine may have stored as its mode.
QStringList sslModesForEngine(const EngineType &engine);
// What the user chooses from while SSL is on: "off" is no choice where there is another.
QStringList sslModesWhileOn(const EngineType &engine);
// The mode that holds while SSL is on, for a mode that may come from another engine: the one of
// equal strength, else plain encryption.
QString sslModeWhileOn(const EngineType &engine, const QString &mode);
// What a session does whose profile says so: empty when it needs no encryption.
QString sslModeInUse(const EngineType &engine, const QString &host, bool useSSL,
                     const QString &mode);
LinkSecurity linkSecurityOf(const QString &modeInUse);
// What a profile stores. Where there is but one mode while SSL is on, none is lost by "disabled".
QString sslModeToStore(const EngineType &engine, bool useSSL, const QString &mode);
