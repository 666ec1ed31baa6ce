#pragma once

#include "platform/desktop/keychain_secret_store.h"
#include "store/store_holders.h"
#include "testing/fixtures/standins.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

#include <QDir>
#include <QGuiApplication>
#include <QProcess>

#include <functional>

// For walks that prepare the folders which the program finds.
#define WALK_MAIN(Walk) \
    int main(int argc, char *argv[]) \
    { \
        QCoreApplication::setApplicationName("korvel"); \
        QGuiApplication application(argc, argv); \
        Walk walk; \
        return QTest::qExec(&walk, argc, argv); \
    }

// A server or file with a profile for it, and a second client that sees what is really stored.
struct Place
{
    QString address() const
    {
        return profile.engine.isFile() ? profile.database
                                       : QString("%1:%2").arg(profile.host).arg(profile.port);
    }

    // What the second client sees in the profile's database, or in another one of the server.
    QString witness(const QString &sql, const QString &database = {}) const
    {
        return client(sql, database.isEmpty() ? profile.database : database);
    }

    ConnectionSettings profile;
    std::function<QString(const QString &sql, const QString &database)> client;
};

template <typename Server> Place placeOn(Server &server, const char *engine)
{
    Place place;
    place.profile = newDatabaseOn<ConnectionSettings>(server);
    place.profile.name = QString("%1 shop").arg(engine);
    place.profile.engine = EngineType::fromText(engine);
    place.client = [&server](const QString &sql, const QString &database) {
        return server.query(sql, database).trimmed();
    };
    return place;
}

inline Place placeInFile()
{
    Place place;
    place.profile.name = "SQLite shop";
    place.profile.engine = EngineType::Sqlite;
    place.profile.database = QDir::home().filePath("shop.db");
    place.client = [](const QString &sql, const QString &file) {
        QProcess client;
        client.start("sqlite3", {"-bail", "-cmd", ".timeout 0", file, sql});
        client.waitForFinished();
        return QString::fromUtf8(client.readAllStandardOutput() + client.readAllStandardError())
            .trimmed();
    };
    return place;
}

// Into the store of the program that starts next.
inline bool saveProfile(const ConnectionSettings &profile)
{
    KeychainSecretStore secrets;
    StandInPreferences preferences;
    StoreHolders store(LocalStore::standardFolder(), &secrets, preferences);
    QCoro::waitFor(store.vault.refresh());
    return store.connections.saveConnection({profile}).result.isOk();
}
