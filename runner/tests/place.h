#pragma once

#include "platform/desktop/keychain_secret_store.h"
#include "store/store_holders.h"
#include "testing/mariadb_server.h"
#include "testing/new_database.h"
#include "testing/postgres_server.h"
#include "testing/standins.h"

#include <QDir>
#include <QProcess>

#include <functional>

// A server or file with a profile for it, and a second client that sees what is really stored.
struct Place
{
    QString address() const
    {
        return profile.engine.isFile() ? profile.database
                                       : QString("%1:%2").arg(profile.host).arg(profile.port);
    }

    ConnectionSettings profile;
    std::function<QString(const QString &sql)> witness;
};

template <typename Server> Place placeOn(Server &server, const char *engine)
{
    Place place;
    place.profile = newDatabaseOn<ConnectionSettings>(server);
    place.profile.name = QString("%1 shop").arg(engine);
    place.profile.engine = EngineType::fromText(engine);
    place.witness = [&server, database = place.profile.database](const QString &sql) {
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
    place.witness = [file = place.profile.database](const QString &sql) {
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
