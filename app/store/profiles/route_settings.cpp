/*
 * Translates the SSH, jump host and proxy settings between a profile's JSON map and RouteSettings.
 * One table pairs each setting with its key in connections and in SSH clients, and reading and
 * writing both walk through it, so a setting added there goes both ways. The caller picks the
 * column of names with a member pointer. What differs between the two kinds beyond names, such as
 * defaults and unset key ids, lies in the four public methods.
 */
#include "store/profiles/route_settings.h"

#include <variant>

using namespace Qt::StringLiterals;

using RouteValue = std::variant<QString *, int *, bool *>;

// One setting: its two names and a function that answers a pointer into the settings it is given.
// The type of that pointer decides how the value is converted.
struct RouteKey
{
    const char *connection;
    const char *client;
    RouteValue (*value)(RouteSettings &);
    // Marks the id of a saved key, which when empty is written as null to connections and as empty
    // text to clients.
    bool isId = false;
};

// Only the server's keys differ between the columns, as in "sshHost" and "host". Each int here is
// a port, and readKeys relies on that: a number of another kind would need its own case there.
static const RouteKey routeKeys[] = {
    {"sshHost", "host", [](RouteSettings &r) -> RouteValue { return &r.server.host; }},
    {"sshPort", "port", [](RouteSettings &r) -> RouteValue { return &r.server.port; }},
    {"sshUsername", "username", [](RouteSettings &r) -> RouteValue { return &r.server.username; }},
    {"sshAuthMethod", "authMethod",
     [](RouteSettings &r) -> RouteValue { return &r.server.authMethod; }},
    {"sshPassword", "password", [](RouteSettings &r) -> RouteValue { return &r.server.password; }},
    {"sshPrivateKeySource", "privateKeySource",
     [](RouteSettings &r) -> RouteValue { return &r.server.privateKeySource; }},
    {"sshPrivateKeyPath", "privateKeyPath",
     [](RouteSettings &r) -> RouteValue { return &r.server.privateKeyPath; }},
    {"sshPrivateKeyId", "privateKeyId",
     [](RouteSettings &r) -> RouteValue { return &r.server.privateKeyId; }, true},
    {"sshPassphrase", "passphrase",
     [](RouteSettings &r) -> RouteValue { return &r.server.passphrase; }},

    {"useJumpHost", "useJumpHost", [](RouteSettings &r) -> RouteValue { return &r.useJumpHost; }},
    {"jumpHost", "jumpHost", [](RouteSettings &r) -> RouteValue { return &r.jump.host; }},
    {"jumpPort", "jumpPort", [](RouteSettings &r) -> RouteValue { return &r.jump.port; }},
    {"jumpUsername", "jumpUsername",
     [](RouteSettings &r) -> RouteValue { return &r.jump.username; }},
    {"jumpAuthMethod", "jumpAuthMethod",
     [](RouteSettings &r) -> RouteValue { return &r.jump.authMethod; }},
    {"jumpPassword", "jumpPassword",
     [](RouteSettings &r) -> RouteValue { return &r.jump.password; }},
    {"jumpPrivateKeySource", "jumpPrivateKeySource",
     [](RouteSettings &r) -> RouteValue { return &r.jump.privateKeySource; }},
    {"jumpPrivateKeyPath", "jumpPrivateKeyPath",
     [](RouteSettings &r) -> RouteValue { return &r.jump.privateKeyPath; }},
    {"jumpPrivateKeyId", "jumpPrivateKeyId",
     [](RouteSettings &r) -> RouteValue { return &r.jump.privateKeyId; }, true},
    {"jumpPassphrase", "jumpPassphrase",
     [](RouteSettings &r) -> RouteValue { return &r.jump.passphrase; }},

    {"useProxy", "useProxy", [](RouteSettings &r) -> RouteValue { return &r.useProxy; }},
    {"proxyType", "proxyType", [](RouteSettings &r) -> RouteValue { return &r.proxy.type; }},
    {"proxyHost", "proxyHost", [](RouteSettings &r) -> RouteValue { return &r.proxy.host; }},
    {"proxyPort", "proxyPort", [](RouteSettings &r) -> RouteValue { return &r.proxy.port; }},
    {"proxyUsername", "proxyUsername",
     [](RouteSettings &r) -> RouteValue { return &r.proxy.username; }},
    {"proxyPassword", "proxyPassword",
     [](RouteSettings &r) -> RouteValue { return &r.proxy.password; }},
};

int portFromText(const QString &text)
{
    const QString digits = text.trimmed();
    // Only 0 to 9 pass, so "-22" and "2 2" give 0, while " 22 " was trimmed and gives 22.
    for (const QChar c : digits) {
        if (c < QLatin1Char('0') || c > QLatin1Char('9'))
            return 0;
    }
    // Answers 0 for empty text and for a number beyond 16 bits, such as "65536".
    return digits.toUShort();
}

static int storedPort(const QJsonValue &value)
{
    if (value.isString())
        return portFromText(value.toString());
    // Anything but a whole number becomes 0 here, for example true or 22.5.
    const qint64 port = value.toInteger();
    // The range is checked in 64 bits: cut to an int first, 4294967318 would pass as 22.
    return port >= 1 && port <= 65535 ? int(port) : 0;
}

// Missing values, null and empty texts leave the default that the settings begin with.
static RouteSettings readKeys(RouteSettings settings, const QJsonObject &profile,
                              const char *RouteKey::*name)
{
    for (const RouteKey &key : routeKeys) {
        const QJsonValue stored = profile.value(QLatin1String(key.*name));
        if (stored.isUndefined() || stored.isNull() || stored == QJsonValue(QString()))
            continue;
        // Points into this function's own copy, which is then returned, so the caller's defaults
        // stay as they are.
        const RouteValue value = key.value(settings);
        // A value of the wrong kind does not leave the default: a port stored as "abc" becomes 0
        // instead of 22, and a switch stored as text becomes false.
        if (const auto text = std::get_if<QString *>(&value))
            **text = stored.toString();
        else if (const auto port = std::get_if<int *>(&value))
            **port = storedPort(stored);
        else
            *std::get<bool *>(value) = stored.toBool();
    }
    return settings;
}

RouteSettings RouteSettings::fromConnection(const QJsonObject &profile)
{
    RouteSettings defaults;
    // A connection that names no source means a file, unlike the "saved" that the struct begins
    // with. A stored source still replaces this.
    defaults.server.privateKeySource = defaults.jump.privateKeySource = u"file"_s;
    return readKeys(defaults, profile, &RouteKey::connection);
}

// Clients written by other forms may name only a path.
static void useFileWhereOnlyAPathIs(SshLoginSettings &login, const QJsonValue &storedSource)
{
    // Looks at the stored source, because in the settings a default "saved" cannot be told from a
    // stored one. With a path and neither source nor id the login uses the file; with an id it
    // stays "saved".
    if (storedSource.toString().isEmpty() && login.privateKeyId.isEmpty()
        && !login.privateKeyPath.isEmpty())
        login.privateKeySource = u"file"_s;
}

RouteSettings RouteSettings::fromClient(const QJsonObject &profile)
{
    RouteSettings settings = readKeys({}, profile, &RouteKey::client);
    useFileWhereOnlyAPathIs(settings.server, profile.value("privateKeySource"_L1));
    useFileWhereOnlyAPathIs(settings.jump, profile.value("jumpPrivateKeySource"_L1));
    return settings;
}

// Takes the settings by value, since the table's functions need a changeable object to point into.
static void writeKeys(RouteSettings settings, QJsonObject &profile, const char *RouteKey::*name,
                      const QJsonValue &unsetId)
{
    for (const RouteKey &key : routeKeys) {
        const auto toJson = [&](const auto *value) { return QJsonValue(*value); };
        QJsonValue value = std::visit(toJson, key.value(settings));
        if (key.isId && value.toString().isEmpty())
            value = unsetId;
        // A null text would be stored as null.
        else if (value.isNull())
            value = ""_L1;
        // Replaces just the table's keys in the map. A port of 0 is written as 0 and read back as
        // 0, so a wrong entry does not turn into the default.
        profile.insert(QLatin1String(key.*name), value);
    }
}

void RouteSettings::writeToConnection(QJsonObject &profile) const
{
    // Credentials of the unused log-in method are kept here, unlike in writeToClient().
    writeKeys(*this, profile, &RouteKey::connection, QJsonValue::Null);
}

void RouteSettings::writeToClient(QJsonObject &profile) const
{
    // Emptying happens in a copy, so the route itself keeps both kinds of credentials.
    RouteSettings settings = *this;
    SshLoginSettings &login = settings.server;
    if (login.usesPassword()) {
        login.privateKeyPath.clear();
        login.privateKeyId.clear();
        login.passphrase.clear();
    } else {
        // With a key log-in either the id or the path stays, and the passphrase with it: for
        // "saved" the path goes, otherwise the id. The jump host's credentials are left alone.
        login.password.clear();
        (login.usesSavedKey() ? login.privateKeyPath : login.privateKeyId).clear();
    }
    // Emptied settings are written as well, so that they replace an older password or key in the
    // map.
    writeKeys(settings, profile, &RouteKey::client, ""_L1);
}
