/*
 * Brings a transport to a logged-in session in four round trips: protocol, data types, user name,
 * password proof. The server's answer to the first fixes the field version and flags in
 * m_agreement, by which later messages are written and read, so negotiate() has to come before
 * logIn(). run() returns the agreement as it stands at the end, for the session to go on from.
 */
#include "engines/oracle/auth_flow.h"

#include "engines/oracle/field_version.h"
#include "engines/oracle/login_messages.h"
#include "engines/oracle/oracle_error.h"
#include "engines/oracle/oracle_transport.h"
#include "engines/oracle/password_proof.h"

using namespace Qt::StringLiterals;

// Servers from this version on want to know where a request ends. One that hides its version is
// taken for new.
static constexpr int firstWithEnds = 23;

// 0 is nobody's number.
TtcCall OracleAgreement::nextCall()
{
    const quint8 sequence = nextSequence++;
    // The counter is one byte: after 255 it wraps to 0, and the next call gets 1 instead.
    if (nextSequence == 0)
        nextSequence = 1;
    return {sequence, fieldVersion};
}

OracleAgreement AuthFlow::run(const QString &user, const QString &password)
{
    // Starts afresh, sequence included. logIn() takes the numbers 1 and 2, so the agreement handed
    // back goes on at 3.
    m_agreement = {.fieldVersion = FieldVersion::Newest};
    negotiate();
    logIn(user, password);
    return m_agreement;
}

void AuthFlow::negotiate()
{
    TtcWriteBuffer out;
    writeProtocolRequest(out);
    m_transport.send(out.takeBytes(), 0);
    TtcReadBuffer protocol(m_transport, TtcReadBuffer::mostOfLogin);
    const ProtocolAnswer answer = readProtocolAnswer(protocol);
    const std::optional<int> version = answer.serverMajorVersion();
    if (version)
        m_agreement.serverVersion = QString::number(*version);
    if (version.value_or(firstWithEnds) >= firstWithEnds)
        m_agreement.dataFlags = OracleTransport::endOfRequest;
    if (answer.fieldVersion >= 0 && answer.fieldVersion < FieldVersion::Oldest) {
        throw oracleError(EngineError::ConnectFailed, OracleCode::ServerTooOld,
                          u"This server is older than release 12.1. Releases from 12.1 on are "
                          "served."_s);
    }
    // The lower of both sides counts: a server that answers 8 brings 24 down to 8, while a
    // negative answer leaves Newest standing.
    if (answer.fieldVersion >= 0)
        m_agreement.fieldVersion = std::min(m_agreement.fieldVersion, answer.fieldVersion);
    // Told to the transport before marksEnds() is asked, for the data types below and for both
    // login answers.
    if (m_agreement.fieldVersion < FieldVersion::MarkedEnds)
        m_transport.expectNoMarks();

    writeDataTypes(out, m_agreement.fieldVersion, m_transport.marksEnds());
    m_transport.send(out.takeBytes(), m_agreement.dataFlags);
    TtcReadBuffer dataTypes(m_transport, TtcReadBuffer::mostOfLogin);
    readDataTypesAnswer(dataTypes);
}

void AuthFlow::logIn(const QString &user, const QString &password)
{
    const auto receive = [this](LoginStep step) {
        TtcReadBuffer in(m_transport, TtcReadBuffer::mostOfLogin);
        return readLoginAnswer(in, step, m_agreement.fieldVersion, m_transport.marksEnds());
    };
    TtcWriteBuffer out;
    writeFirstLogin(out, m_agreement.nextCall(), user);
    m_transport.send(out.takeBytes(), 0);
    const LoginAnswer challenge = receive(LoginStep::First);

    // Kept until the end of the login: it goes into the second request and also checks the
    // response that the server sends back.
    const PasswordProof proof(PasswordVerifier::fromPairs(challenge.pairs, challenge.verifierType),
                              password);
    writeSecondLogin(out, m_agreement.nextCall(), user, proof, challenge.verifierType);
    m_transport.send(out.takeBytes(),
                     m_transport.knowsFastLogin() ? OracleTransport::endOfRequest : 0);
    const LoginAnswer end = receive(LoginStep::Second);

    const QString serverProof = end.pairs.value(u"AUTH_SVR_RESPONSE"_s);
    const bool isProven
        = serverProof.isEmpty() ? end.hasStatus : proof.acceptsServer(serverProof.toLatin1());
    if (!isProven) {
        throw oracleError(EngineError::ConnectFailed, OracleCode::LoginFailed,
                          u"The server did not prove that it knows this account"_s);
    }
}
