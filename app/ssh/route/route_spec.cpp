/*
 * Turns route settings into a checked route, or into the text that says what is wrong with them.
 * makeRouteSpec and makeProxyRouteSpec call small helpers, which throw RouteRefused at the first
 * bad value; both catch it, so the caller gets either a spec or a text. No connection is opened
 * and no key file is read here.
 */
#include "ssh/route/route_spec.h"

#include "store/profiles/profile_records.h"

#include <stdexcept>

using namespace Qt::StringLiterals;

// Ends the making of a route with the text for the user.
struct RouteRefused
{
    QString text;
};

static quint16 checkedPort(int port)
{
    // Checked before the cast, which would turn 65558 into 22.
    if (port < 1 || port > 65535)
        throw RouteRefused{u"Invalid port number (1-65535)"_s};
    return quint16(port);
}

// The brackets around an IPv6 address part it from a port, which has a field of its own.
static QString bareHost(const QString &typed)
{
    const QString host = typed.trimmed();
    // [::1] becomes ::1. Empty brackets leave an empty host, which the callers refuse.
    const bool isInBrackets = host.startsWith(u'[') && host.endsWith(u']');
    return isInBrackets ? host.sliced(1, host.size() - 2) : host;
}

static HopLogin makeLogin(const SshLoginSettings &settings, const QList<SshKeyRecord> &savedKeys)
{
    HopLogin login;
    if (settings.usesPassword()) {
        login.password = settings.password;
        return login;
    }
    login.method = HopLogin::Key;
    if (!settings.passphrase.isEmpty())
        login.passphrases << settings.passphrase;
    if (!settings.usesSavedKey()) {
        login.keyFile = settings.privateKeyPath.trimmed();
        if (login.keyFile.isEmpty())
            throw RouteRefused{u"Private key file path is required"_s};
        return login;
    }
    const auto key
        = std::find_if(savedKeys.cbegin(), savedKeys.cend(), [&](const SshKeyRecord &record) {
              // An unset id must not match a record that has none either.
              return !record.id.isEmpty() && record.id == settings.privateKeyId;
          });
    if (key == savedKeys.cend())
        throw RouteRefused{u"Selected SSH key not found"_s};
    login.keyText = key->privateKey.toUtf8();
    if (login.keyText.trimmed().isEmpty())
        throw RouteRefused{u"Private key is empty"_s};
    // Comes after a typed passphrase, which is therefore tried first.
    if (!key->passphrase.isEmpty())
        login.passphrases << key->passphrase;
    return login;
}

static RouteHop makeHop(const SshLoginSettings &settings, const QList<SshKeyRecord> &savedKeys,
                        const char *missingText)
{
    const QString host = bareHost(settings.host);
    const QString user = settings.username.trimmed();
    if (host.isEmpty() || user.isEmpty())
        throw RouteRefused{QString::fromLatin1(missingText)};
    // The braces are evaluated from left to right, so a bad port is reported before trouble with
    // the log-in.
    return {host, checkedPort(settings.port), user, makeLogin(settings, savedKeys)};
}

static ProxySpec makeProxy(const ProxySettings &settings)
{
    ProxySpec proxy;
    const QString type = settings.type.toLower();
    if (type == "http"_L1)
        proxy.type = ProxySpec::Http;
    else if (type != "socks5"_L1)
        throw RouteRefused{u"Unsupported proxy type: "_s + settings.type};
    proxy.host = bareHost(settings.host);
    if (proxy.host.isEmpty())
        throw RouteRefused{u"Proxy Host is required when proxy is enabled"_s};
    proxy.port = checkedPort(settings.port);
    // An empty name means no log-in, so blanks alone must not count as one; blanks in the password
    // may matter and stay.
    proxy.user = settings.username.trimmed();
    proxy.password = settings.password;
    return proxy;
}

MadeRouteSpec makeRouteSpec(const RouteSettings &settings, const QList<SshKeyRecord> &savedKeys)
{
    try {
        RouteSpec route;
        // The jump host goes first, since hops lists the servers in the order they are reached.
        // Its mistakes are therefore also reported before the server's.
        if (settings.useJumpHost) {
            route.hops << makeHop(settings.jump, savedKeys,
                                  "Jump Host and Jump Username are required");
        }
        route.hops << makeHop(settings.server, savedKeys, "SSH host and username are required");
        if (settings.useProxy)
            route.proxy = makeProxy(settings.proxy);
        return {route, {}};
    } catch (const RouteRefused &refused) {
        return {{}, refused.text};
    }
}

MadeRouteSpec makeProxyRouteSpec(const RouteSettings &settings)
{
    try {
        RouteSpec route;
        // useProxy is not asked; hops stays empty, which stands for the proxy alone.
        route.proxy = makeProxy(settings.proxy);
        return {route, {}};
    } catch (const RouteRefused &refused) {
        return {{}, refused.text};
    }
}
