/*
 * Converts connection settings from and to the JSON of a stored profile, and compares two of them.
 * Reading accepts older keys, a host and port joined in one text, and a connect descriptor in
 * place of a database name. Writing produces the newer keys and also fills the joined form. File
 * databases take a path of their own in both directions: they have no server, port or user, and
 * their file stands under "host".
 */
#include "store/profiles/connection_settings.h"

#include "sql/connect_descriptor.h"

using namespace Qt::StringLiterals;

// What older profiles called a value is read where the newer key is missing.
static QString textOf(const QJsonObject &profile, QLatin1StringView key,
                      QLatin1StringView olderKey = {})
{
    const QJsonValue value = profile.value(key);
    // Only a missing or null value leads to the older key. An empty "dbName" stays empty even if
    // "database" has a text.
    if (value.isUndefined() || value.isNull())
        return olderKey.isEmpty() ? u""_s : textOf(profile, olderKey);
    // By way of the variant a number becomes text too: 5432 is read as "5432".
    return value.toVariant().toString();
}

// Unlike the older key in textOf(), the replacement is also taken for an empty text.
static QString textOr(const QJsonObject &profile, QLatin1StringView key, const QString &absent)
{
    const QString text = textOf(profile, key);
    return text.isEmpty() ? absent : text;
}

// A "dbPort" that is there decides alone. Without it "db1:5433" under "host" gives 5433, and if
// that part yields 0, the default of the engine is taken.
static int portOf(const QJsonObject &profile, const EngineType &engine)
{
    QJsonValue value = profile.value("dbPort"_L1);
    if (value.isUndefined() || value.isNull()) {
        const QString address = textOf(profile, "host"_L1);
        if (const int port = portFromText(address.section(u':', 1, 1)))
            return port;
        return defaultPortForEngine(engine);
    }
    if (value.isString())
        return portFromText(value.toString());
    const qint64 port = value.toInteger();
    // A number outside the range becomes 0: 70000 is not cut to 16 bits, which would name another
    // port.
    return port >= 1 && port <= 65535 ? int(port) : 0;
}

void ConnectionSettings::readConnectDescriptor()
{
    if (!engine.row().namesService)
        return;
    // Skips what stands before the first bracket. Without a bracket indexOf() answers -1, and
    // mid() then passes on the whole text.
    const auto descriptor = ConnectDescriptor::fromText(database.mid(database.indexOf(u'(')));
    if (!descriptor)
        return;
    // Parts that the descriptor leaves out do not overwrite what the profile said.
    if (!descriptor->host.isEmpty())
        host = descriptor->host;
    if (!descriptor->port.isEmpty())
        port = portFromText(descriptor->port);
    // One with a SID stays as it is: the session finds it there.
    if (!descriptor->service.isEmpty())
        database = descriptor->service;
    // The descriptor can turn TLS on but never off.
    useSSL |= descriptor->usesTls;
}

ConnectionSettings ConnectionSettings::fromMap(const QJsonObject &profile)
{
    ConnectionSettings settings;
    settings.id = textOf(profile, "id"_L1);
    settings.name = textOf(profile, "name"_L1);
    settings.engine = EngineType::fromText(textOf(profile, "type"_L1));
    settings.folderId = textOf(profile, "folder_id"_L1);

    if (settings.engine.isFile()) {
        settings.database = textOr(profile, "host"_L1, textOf(profile, "dbName"_L1, "database"_L1));
    } else {
        // An empty "dbHost" counts as given. Only if it is no text is the host cut from "host",
        // where "db1:5433" gives "db1".
        settings.host = profile.value("dbHost"_L1).isString()
            ? textOf(profile, "dbHost"_L1)
            : textOf(profile, "host"_L1).section(u':', 0, 0);
        settings.port = portOf(profile, settings.engine);
        settings.database = textOf(profile, "dbName"_L1, "database"_L1);
        // A stored true is dropped for an engine that does not offer this.
        settings.allDatabases
            = offersAllDatabases(settings.engine) && profile.value("allDatabases"_L1).toBool();
        settings.username = textOf(profile, "dbUsername"_L1, "username"_L1);
        settings.password = textOf(profile, "dbPassword"_L1, "password"_L1);
    }

    settings.useSSL = profile.value("useSSL"_L1).toBool();
    // Here and in the next line an empty value keeps the default that the new settings object came
    // with.
    settings.sslMode = textOr(profile, "sslMode"_L1, settings.sslMode);
    settings.caCertSource = textOr(profile, "sslCaCertSource"_L1, settings.caCertSource);
    settings.caCertId = textOf(profile, "sslCaCertId"_L1);
    settings.caCertPath = textOf(profile, "sslCaCertPath"_L1);

    settings.useSSH = profile.value("useSSH"_L1).toBool();
    settings.route = RouteSettings::fromConnection(profile);
    settings.linkedSshClientId = textOf(profile, "linkedSshClientId"_L1);

    // Has to come last, because it replaces host, port, database and useSSL, which the lines above
    // would otherwise set again.
    settings.readConnectDescriptor();
    return settings;
}

// A null text would be stored as null.
static QJsonValue text(const QString &text)
{
    return text.isNull() ? ""_L1 : QJsonValue(text);
}

static QJsonValue idOrNull(const QString &id)
{
    return id.isEmpty() ? QJsonValue(QJsonValue::Null) : QJsonValue(id);
}

QJsonObject ConnectionSettings::toMap() const
{
    const bool isFile = engine.isFile();
    // An empty host does not survive storing: it is read back as "localhost".
    const QString server = host.isEmpty() ? u"localhost"_s : host;
    const bool everyDatabase = allDatabases && offersAllDatabases(engine);
    QString stored = database; // beside "all databases" it says where to connect
    if (engine.row().namesService && stored.isEmpty())
        stored = defaultDatabaseForEngine(engine);

    // With an empty host and port 5432, "host" becomes "localhost:5432", "dbHost" "localhost" and
    // "dbPort" 5432. For a file "host" has the path, which fromMap() looks at first. The link to
    // an SSH client is written only while SSH is in use.
    QJsonObject map{
        {"id"_L1, text(id)},
        {"name"_L1, text(name)},
        {"type"_L1, engine.text()},
        {"folder_id"_L1, idOrNull(folderId)},
        // Readers that predate "dbHost" take both from here.
        {"host"_L1, isFile ? text(database) : QJsonValue(server + u':' + QString::number(port))},
        {"dbHost"_L1, isFile ? u""_s : server},
        {"dbPort"_L1, isFile ? 0 : port},
        {"dbName"_L1, text(stored)},
        {"dbUsername"_L1, isFile ? ""_L1 : text(username)},
        {"dbPassword"_L1, isFile ? ""_L1 : text(password)},
        {"useSSL"_L1, useSSL},
        {"useOracleConnectionString"_L1, false},
        {"sslMode"_L1, text(sslMode)},
        {"sslCaCertSource"_L1, text(caCertSource)},
        {"sslCaCertId"_L1, idOrNull(caCertId)},
        {"sslCaCertPath"_L1, text(caCertPath)},
        {"useSSH"_L1, useSSH},
        {"allDatabases"_L1, everyDatabase},
        {"active"_L1, false},
        {"linkedSshClientId"_L1, useSSH ? idOrNull(linkedSshClientId) : QJsonValue::Null},
    };
    // Adds to the finished map, since the route has keys of its own in the same object.
    route.writeToConnection(map);
    return map;
}

bool ConnectionSettings::connectsLike(const ConnectionSettings &other) const
{
    // Levels the fields that do not matter and compares the rest, so a field added to the settings
    // counts as a difference unless it is levelled here too.
    ConnectionSettings same = other;
    same.id = id;
    same.name = name;
    same.folderId = folderId;
    same.database = database;
    same.allDatabases = allDatabases;
    same.linkedSshClientId = linkedSshClientId;
    // The database was levelled above and is compared again for files alone. Two servers that
    // differ only in the database connect alike; two different files do not.
    return *this == same && (!engine.isFile() || database == other.database);
}
