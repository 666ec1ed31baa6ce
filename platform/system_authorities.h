#pragma once

#include <QSslCertificate>
#include <QSslConfiguration>

// The certificates of all whom the machine trusts to vouch for servers, as client libraries read
// them.
inline QByteArray systemAuthorities()
{
    QByteArray pem;
    for (const QSslCertificate &certificate : QSslConfiguration::systemCaCertificates())
        pem += certificate.toPem();
    return pem;
}
