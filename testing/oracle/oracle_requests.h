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

    int peek(); // at the next byte
    int byte(const char *field);
    void byte(const char *field, int expected);
    void zeros(const char *field, int count);
    QByteArray raw(const char *field, qsizetype size);
    void raw(const char *field, const QByteArray &expected);
    quint64 number(const char *field, int mostDigits = 4);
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
    int version = 0; // of the packets, that the client speaks at most
    QString service; // or SID
    QString protocol, host;
};
// A whole packet. `nextPart` gives the connect data that it has no room for.
OracleConnect readOracleConnect(const QByteArray &packet,
                                const std::function<QByteArray()> &nextPart);

// What older drivers ask for before the protocol. False: the message is another one.
bool readOracleServices(OracleRequest &request);
void readOracleProtocol(OracleRequest &request);

// How a client wants to be spoken to.
struct OracleForms
{
    int fieldVersion = 0; // the newest that both know
    // As drivers wrote it before release 23: some texts have no length of their own, and the scale
    // of a column has one.
    bool isOlder = false;
    bool marksEnds = false; // wants a mark at the end of each answer
};
OracleForms readOracleDataTypes(OracleRequest &request, int fieldVersion, bool canMarkEnds);

// The user.
QString readOraclePhaseOne(OracleRequest &request, int &sequence, const OracleForms &forms);

struct OraclePhaseTwo
{
    QByteArray sessionKey, speedyKey, password; // in hex digits
};
OraclePhaseTwo readOraclePhaseTwo(OracleRequest &request, int &sequence, const OracleForms &forms,
                                  const QString &user, int verifier);

// How a client describes a value that it binds, or the form in which it wants a column.
struct OracleVariable
{
    int type = 0;
    bool isNational = false;
    quint32 size = 0;
    bool wantsSize = false; // of a LOB, in front of its locator
};

// What a client asks for, and what travels in front.
struct OracleCall
{
    enum Kind { Execute, Fetch, Define, Commit, Rollback, Ping, Logoff, LobRead, LobLength };

    Kind kind = Execute;
    QList<quint32> closed;
    bool isQuery = false;
    quint32 cursor = 0; // 0: a new statement
    QString sql;
    int rows = 0; // wanted at once
    bool commits = false; // when it has succeeded
    QList<OracleVariable> variables; // that are bound or defined; none: as they were
    QList<QByteArrayList> bound; // values for each time that the statement runs
    QByteArray locator; // of a LOB
    quint64 start = 0; // in it, from 1
    quint64 amount = 0;
};

// What is known of a cursor that a client names.
struct OracleKnownCursor
{
    QString sql;
    QList<OracleVariable> bound;
};

// Raises the sequence number for each function; 0: any may come.
OracleCall readOracleCall(OracleRequest &request, int &sequence, const OracleForms &forms,
                          const std::function<OracleKnownCursor(quint32 cursor)> &cursorOf);

bool isOracleQuery(const QString &sql);
