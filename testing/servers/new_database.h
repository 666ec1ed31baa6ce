#pragma once

#include <QString>

// How to log in to a new database on a test server. Sessions and saved profiles name it alike.
template <typename Settings, typename Server> Settings newDatabaseOn(Server &server)
{
    Settings settings;
    settings.host = QStringLiteral("127.0.0.1");
    settings.port = server.port();
    settings.username = server.user();
    settings.password = server.password();
    settings.database = server.createDatabase();
    return settings;
}
