#pragma once

#include "store/profiles/route_settings.h"

#include <QByteArray>
#include <QList>
#include <QStringList>

#include <chrono>
#include <optional>

struct SshKeyRecord;

struct HopLogin
{
    enum Method { Password, Key } method = Password;
    QString password;
    QByteArray keyText;
    QString keyFile; // read when the route opens; used while keyText is empty
    QStringList passphrases; // tried in this order, then none
};

struct RouteHop
{
    QString host;
    quint16 port = 22;
    QString user;
    HopLogin login;
};

struct ProxySpec
{
    enum Type { Socks5, Http } type = Socks5;
    QString host;
    quint16 port = 1080;
    QString user; // empty: no log-in
    QString password;
};

// A route that was checked and can be opened as it stands.
struct RouteSpec
{
    std::optional<ProxySpec> proxy;
    QList<RouteHop> hops; // jump host, SSH server; empty: the proxy alone
    std::chrono::seconds stepLimit{15};
};

// A spec, or the text that tells the user what is wrong with the settings.
struct MadeRouteSpec
{
    RouteSpec spec;
    QString error; // empty: the route is good
};

// The route through the SSH server, with its jump host and proxy where they are switched on.
MadeRouteSpec makeRouteSpec(const RouteSettings &settings, const QList<SshKeyRecord> &savedKeys);

// The route through the proxy alone, for connections without an SSH tunnel.
MadeRouteSpec makeProxyRouteSpec(const RouteSettings &settings);

// Where a route stands while it opens, and where it failed.
struct RouteStep
{
    enum Kind { Connect, Proxy, Handshake, HostKey, Login, Forward } kind = Connect;
    int hop = 0; // place in RouteSpec::hops
};

struct RouteError
{
    enum Kind { Failed, Cancelled, HostKeyRefused, LoginRefused } kind = Failed;
    RouteStep step;
    QString message;
};
