#pragma once

#include <QByteArray>
#include <QHash>
#include <QString>

class PasswordProof;
class TtcReadBuffer;
class TtcWriteBuffer;
struct TtcCall;

// The messages with which a session begins, in the order in which they are sent.

void writeProtocolRequest(TtcWriteBuffer &out);

struct ProtocolAnswer
{
    QString banner;
    int fieldVersion = -1; // -1: not told

    // None where the banner names no number.
    std::optional<int> serverMajorVersion() const;
};
ProtocolAnswer readProtocolAnswer(TtcReadBuffer &in);

void writeDataTypes(TtcWriteBuffer &out, int fieldVersion, bool marksEnds);
void readDataTypesAnswer(TtcReadBuffer &in);

void writeFirstLogin(TtcWriteBuffer &out, const TtcCall &call, const QString &user);
void writeSecondLogin(TtcWriteBuffer &out, const TtcCall &call, const QString &user,
                      const PasswordProof &proof, int verifierType);

struct LoginAnswer
{
    QHash<QString, QString> pairs;
    int verifierType = 0x4815;
    bool hasStatus = false; // the server has said yes in so many words
};
enum class LoginStep { First, Second };
// Throws what the server says against the login.
LoginAnswer readLoginAnswer(TtcReadBuffer &in, LoginStep step, int fieldVersion, bool marksEnds);

// Lets texts of the session show times as this machine does.
QString timeZoneStatement(int secondsFromUtc);
