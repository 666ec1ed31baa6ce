#pragma once

#include <QUrl>

// https alone keeps others on the way from reading and changing what travels. A user name in front
// of the host only makes an address look like another one.
inline bool isSafeAddress(const QUrl &address)
{
    return address.isValid() && address.scheme() == QLatin1String("https")
        && !address.host().isEmpty() && address.userInfo().isEmpty();
}

// For services that may also run on this very machine.
inline bool isSafeOrHere(const QUrl &address)
{
    const bool isHere = address.isValid() && address.scheme() == QLatin1String("http")
        && address.host() == QLatin1String("127.0.0.1") && address.userInfo().isEmpty();
    return isHere || isSafeAddress(address);
}
