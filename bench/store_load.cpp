/*
 * Compares loading 5,000 profiles through ConnectionDao with a plain SQLite read of the same rows
 * from the same file. A fresh store in a temporary folder is filled first, then a second handle is
 * opened on its file, and the two reads take turns for 15 rounds. Each run is timed by a helper
 * that throws unless it returns the full number of rows, so a failed or partial read cannot pass
 * as a fast one. The medians of both lists give the ratio that is held against the limit of 3.
 */
#include "figure.h"

#include "store/file/local_store.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encryption_service.h"

#include <QElapsedTimer>
#include <QTemporaryDir>

#include <sqlite3.h>

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

static constexpr int profileCount = 5000;
static constexpr int rounds = 15;

// Fills every listed field, so that no profile is cheap to load because it is half empty. The
// number makes the texts differ: profile 7 has 7.example.com in each text field below.
static QJsonObject wholeProfile(int number)
{
    QJsonObject profile{{"name", QString("Profile %1").arg(number)},
                        {"type", "PostgreSQL"},
                        {"active", false},
                        {"folder_id", "0d3f1c52-7f8e-4d6b-9a51-3a2b7e9c4f10"}};
    for (const char *key : {"useSSL", "useOracleConnectionString", "useSSH", "useJumpHost",
                            "useProxy", "allDatabases"})
        profile[key] = true;
    for (const char *key : {"dbPort", "sshPort", "jumpPort", "proxyPort"})
        profile[key] = 5432;
    for (const char *key : {"host",
                            "dbHost",
                            "dbName",
                            "dbUsername",
                            "dbPassword",
                            "sslMode",
                            "sslCaCertSource",
                            "sslCaCertId",
                            "sslCaCertPath",
                            "sshHost",
                            "sshUsername",
                            "sshAuthMethod",
                            "sshPassword",
                            "sshPrivateKeyPath",
                            "sshPassphrase",
                            "sshPrivateKeySource",
                            "sshPrivateKeyId",
                            "jumpHost",
                            "jumpUsername",
                            "jumpAuthMethod",
                            "jumpPassword",
                            "jumpPrivateKeyPath",
                            "jumpPassphrase",
                            "jumpPrivateKeySource",
                            "jumpPrivateKeyId",
                            "proxyType",
                            "proxyHost",
                            "proxyUsername",
                            "proxyPassword",
                            "linkedSshClientId"})
        profile[key] = QString("%1.example.com").arg(number);
    return profile;
}

// The peer: the same rows through SQLite alone, every column copied out and kept.
static qsizetype readBare(sqlite3 *handle)
{
    // If the prepare fails, this stays null, the first step gives no row, and the count of 0 makes
    // milliseconds() throw.
    sqlite3_stmt *select = nullptr;
    sqlite3_prepare_v2(handle,
                       "SELECT id, name, type, color_value, is_active, folder_id, updated_at,"
                       " encrypted_details, sync_dirty, sync_deleted, sync_last_local_change_at,"
                       " sync_last_cloud_updated_at FROM connections_table WHERE sync_deleted = 0",
                       -1, &select, nullptr);
    std::vector<std::vector<std::string>> rows;
    while (sqlite3_step(select) == SQLITE_ROW) {
        std::vector<std::string> &row = rows.emplace_back();
        row.reserve(size_t(sqlite3_column_count(select)));
        for (int column = 0; column < sqlite3_column_count(select); ++column) {
            // The text is asked for before its length, because this call may convert the column,
            // and the length must be that of the converted text. SQLite keeps the pointer valid
            // only until the next step, hence the copy.
            const auto *text = reinterpret_cast<const char *>(sqlite3_column_text(select, column));
            // A NULL column gives a null pointer and a length of 0, and is kept as an empty
            // string.
            row.emplace_back(text ? text : "", size_t(sqlite3_column_bytes(select, column)));
        }
    }
    // Must come before sqlite3_close(), which refuses to close a handle with an open statement.
    sqlite3_finalize(select);
    return qsizetype(rows.size());
}

template <typename Read> static double milliseconds(Read read)
{
    QElapsedTimer timer;
    timer.start();
    if (read() != profileCount)
        throw std::runtime_error("not every profile was read");
    return double(timer.nsecsElapsed()) / 1e6;
}

// Takes a copy, since nth_element reorders it. It expects exactly as many values as there are
// rounds: of 15, place 7 has seven on either side.
static double median(std::vector<double> values)
{
    std::nth_element(values.begin(), values.begin() + rounds / 2, values.end());
    return values[rounds / 2];
}

static QList<Figure> measure()
{
    QTemporaryDir folder;
    LocalStore store(folder.path());
    EncryptionService encryption;
    // Set once, before the first insert, so that the profiles are written and read back under the
    // same key.
    encryption.setKeyMaterial(generateDeviceKeyMaterial());
    ConnectionDao connections(store, encryption);
    // One transaction around all inserts spares SQLite a commit for each profile.
    store.transaction([&connections] {
        for (int number = 0; number < profileCount; ++number)
            connections.insertConnection(wholeProfile(number));
    });

    sqlite3 *handle = nullptr;
    sqlite3_open(store.filePath().toUtf8().constData(), &handle);
    std::vector<double> ours;
    std::vector<double> bare;
    for (int round = 0; round < rounds; ++round) {
        // Both sides also free their rows within the measured time, since the results die before
        // the lambdas have returned.
        bare.push_back(milliseconds([handle] { return readBare(handle); }));
        ours.push_back(
            milliseconds([&connections] { return connections.loadAllDecrypted().rows.size(); }));
    }
    sqlite3_close(handle);
    return {{"Load 5,000 profiles, of a bare SQLite read", median(ours) / median(bare), "x", 3},
            {"Load 5,000 profiles", median(ours), "ms"}};
}

static const FigureSource source("store-load", measure);
