#pragma once

#include <QString>

// Where a connection is dialled, which behind a tunnel is not the server's own name.
struct DialAddress
{
    QString host;
    quint16 port = 0;
};
