#pragma once

#include <QByteArray>
#include <QStringList>

#include <functional>
#include <stdexcept>

// What a client did against the protocol, with its place.
struct OracleFault : std::runtime_error
{
    explicit OracleFault(const QString &text)
        : std::runtime_error(text.toStdString())
    { }
};

// Reads one message of a client and compares each field with what belongs there. Any difference
// throws an OracleFault.
class OracleRequest
{
public:
    // `nextPart` gives what the next packet holds of the message.
    OracleRequest(const QString &name, std::function<QByteArray()> nextPart);

    int byte(const char *field);
    void byte(const char *field, int expected);
    void zeros(const char *field, int count);
    QByteArray raw(const char *field, qsizetype size);
    void raw(const char *field, const QByteArray &expected);
    quint32 number(const char *field, int mostDigits = 4);
    void expectNumber(const char *field, quint32 expected);
    QByteArray string(const char *field);
    void text(const char *field, const QByteArray &expected);
    // The value of the pair that must come next.
    QByteArray pair(const char *key, quint32 flags = 0);
    void rename(const QString &name) { m_name = name; }
    void end(); // nothing may be left

    [[noreturn]] void fail(const char *field, const QString &what) const;

private:
    QString m_name;
    std::function<QByteArray()> m_nextPart;
    QByteArray m_part;
    qsizetype m_place = 0; // in the part
    qsizetype m_before = 0; // bytes of earlier parts
};

struct OracleConnect
{
    QString service; // or SID
    QString protocol, host;
};
OracleConnect readOracleConnect(const QByteArray &packet); // whole

void readOracleProtocol(OracleRequest &request);
void readOracleDataTypes(OracleRequest &request, bool marksEnds);
// The user.
QString readOraclePhaseOne(OracleRequest &request, int sequence, int fieldVersion);

struct OraclePhaseTwo
{
    QByteArray sessionKey, speedyKey, password; // in hex digits
};
OraclePhaseTwo readOraclePhaseTwo(OracleRequest &request, int sequence, int fieldVersion,
                                  const QString &user, int verifier);

// An execute or a fetch, and what travels in front.
struct OracleCall
{
    QList<quint32> closed;
    bool isFetch = false;
    bool isQuery = false;
    quint32 cursor = 0; // 0: a new statement
    QString sql;
    int rows = 0; // wanted at once
};
// Raises the sequence number for each function.
OracleCall readOracleCall(OracleRequest &request, int &sequence, int fieldVersion,
                          const std::function<QString(quint32 cursor)> &statementOf);

bool isOracleQuery(const QString &sql);
