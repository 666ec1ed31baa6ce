#pragma once

#include <QMetaType>
#include <QStringList>

class AppEnvironment;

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
    bool isSqlite() const { return m_id == Sqlite; }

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
QString
defaultDatabaseForEngine(const EngineType &engine); // fills the form; sessions have their own
QString databaseFieldLabel(const EngineType &engine);
bool offersAllDatabases(const EngineType &engine);
quint32 engineCardColor(const EngineType &engine); // ARGB

// Everything that a profile of the engine may have stored as its mode.
QStringList sslModesForEngine(const EngineType &engine);
// What the user chooses from while SSL is on: "off" is no choice where there is another.
QStringList sslModesWhileOn(const EngineType &engine);
// The mode that holds while SSL is on, for a mode that may come from another engine: the one of
// equal strength, else plain encryption.
QString sslModeWhileOn(const EngineType &engine, const QString &mode);
