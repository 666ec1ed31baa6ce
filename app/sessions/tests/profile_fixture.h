/*
 * Gives the connection tests ready profiles for the local test servers, plus the services that
 * connecting needs. A test starts from a PostgreSQL or MariaDB profile, lays a tunnel over it if
 * it wants one, and changes single fields to provoke a failure.
 */
#pragma once

#include "sessions/connect_profile.h"
#include "ssh/tests/route_fixture.h"
#include "testing/awaited.h"
#include "testing/mariadb_server.h"
#include "testing/postgres_server.h"

// What connecting takes from the program: saved keys and a user who trusts every host key.
struct ProfileFixture : RouteFixture
{
    SshKeyDao savedKeys{store, encryption};
    // Built from savedKeys, so it has to stay declared after it.
    ConnectServices services{savedKeys, service};
};

inline ConnectionSettings postgresProfile()
{
    const PostgresServer &server = PostgresServer::instance();
    ConnectionSettings profile;
    profile.name = QStringLiteral("Shop");
    profile.host = QStringLiteral("localhost");
    profile.port = server.port();
    profile.username = server.user();
    profile.password = server.password();
    return profile;
}

inline ConnectionSettings mariaDbProfile()
{
    const MariaDbServer &server = MariaDbServer::instance();
    ConnectionSettings profile = postgresProfile();
    // Name and host stay those of the PostgreSQL profile; engine, port and login are replaced.
    profile.engine = EngineType::MariaDb;
    profile.port = server.port();
    profile.username = server.user();
    profile.password = server.password();
    return profile;
}

inline SshLoginSettings sshLogin(SshServers::Server server)
{
    return {.host = QStringLiteral("127.0.0.1"),
            .port = SshServers::instance().port(server),
            .username = SshServers::user(),
            .password = SshServers::password()};
}

inline void useTunnel(ConnectionSettings &profile)
{
    // The profile's own host and port still name the database; this adds the SSH server in
    // between.
    profile.useSSH = true;
    profile.route.server = sshLogin(SshServers::Password);
}
