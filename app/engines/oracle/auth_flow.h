#pragma once

#include "engines/oracle/oracle_requests.h"

#include <QString>

class OracleTransport;

// What a session goes by, once it stands.
struct OracleAgreement
{
    int fieldVersion = 0;
    quint16 dataFlags = 0; // of its requests
    quint8 nextSequence = 1;
    QString serverVersion; // empty: not told

    TtcCall nextCall();
};

// Negotiates a new session and logs the user in, always in the order that every server knows.
// Throws an EngineError with the server's own words when it refuses.
class AuthFlow
{
public:
    explicit AuthFlow(OracleTransport &transport)
        : m_transport(transport)
    { }

    OracleAgreement run(const QString &user, const QString &password);

private:
    void negotiate();
    void logIn(const QString &user, const QString &password);

    OracleTransport &m_transport;
    OracleAgreement m_agreement;
};
