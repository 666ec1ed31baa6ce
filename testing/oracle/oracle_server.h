#pragma once

#include "oracle_statements.h"
#include "testing/servers/client_threads.h"

#include <QMutex>

#include <atomic>
#include <optional>

// A stand-in for an Oracle server, which cannot be had here: its protocol in front, SQLite behind.
// What it writes is what the driver of the server's maker reads, which is among its tests. It is
// strict: any field of a request that is not as it should be goes to faults(), with the place up to
// which the message was read, and ends the link.
//
// Where the protocol leaves a choice, this one was made:
// - The login is the classical one: protocol, data types, AUTH_PHASE_ONE and _TWO, with the
//   sequence numbers 1 and 2 for the last two, whose heads are those of all calls.
// - Login answers end with message 9. A login fails by a break, and the error waits for the reset;
//   behind it the link ends.
// - Byte strings have one piece up to 252 bytes and chunks of 32767 from 253, whole but the last.
// - Data flags stand on the last packet of a message alone. It must hold nothing else.
// - Every new statement opens a cursor, also one that fails or returns no rows, and its answer
//   names it. Cursors may be closed once. One above 300 is a fault.
// - An answer with as many rows as were asked for ends with error 0, one with fewer with 1403: the
//   end of 50 rows is known by a second answer without any.
// - In the first row of a later fetch, the row header says which columns repeat the last row.
// - A break is answered by a break and a reset, awaits the client's reset, and error 1013 follows.
//   So is one that comes between two requests. What the client sends until then is dropped.
// - Rows with LOBs do not come with the first answer: the client may want them in another form.
// - Names are compared without regard to capitals, as SQLite does.
class OracleServer
{
public:
    enum Trouble {
        None,
        Refuse, // in place of ACCEPT
        Redirect, // likewise
        SilentConnect, // no answer to CONNECT
        LockedAccount, // error 28000 in the answer to AUTH_PHASE_ONE
        WrongProof, // AUTH_SVR_RESPONSE of somebody who does not know the password
        NoProof, // it is missing, which is allowed
        EmptyAnswer, // to AUTH_PHASE_TWO, and the link ends
        SilentLogin, // no answer to AUTH_PHASE_TWO
        ExpiringPassword // a warning within the answer
    };

    // How it meets those who connect from now on.
    struct Manner
    {
        int protocol = 319; // 314, 317: older servers
        int fieldVersion = 24; // with these 7, 13
        QString banner = QStringLiteral("Stand-in Release 23.0.0.0.0");
        int verifier = 0x4815; // or 0x0B92; others are of older accounts
        bool countsInVerifier = false; // the iterations stand in AUTH_VFR_DATA
        int sdu = 8192;
        int resends = 0; // before it accepts
        bool renewsTls = false; // with each of them
        int refusal = 12514; // why it does not accept
        bool endsByFlags = false; // of the last packet, in place of one with the end mark alone
        qsizetype cut = 0; // bytes in the first packet of each answer from AUTH_PHASE_ONE on
        bool sendsSingleBytes = false;
        bool addsNotes = false; // of every kind, to each answer, as shared servers do
        Trouble trouble = None;
        QString password = QStringLiteral("Ora 'pass\" ü");
    };

    // What it does for a statement when a test has told it.
    struct Step
    {
        enum Kind {
            Answer,
            Pause, // milliseconds, then the next step; ended by a break
            Silence, // until a break comes, which is answered
            Deaf, // the same, but the break is not answered
            Late, // until a break comes, but the next step is done already and is told first
            Break, // by the server: what follows is told behind a reset
            Raw, // messages of an answer as they are, without the end mark
            Cut // the link
        };

        Kind kind = Answer;
        OracleAnswer answer = {};
        int milliseconds = 0;
        QByteArray bytes = {};
    };

    // The one that a test program shares.
    static OracleServer &instance();

    OracleServer();
    ~OracleServer();
    Q_DISABLE_COPY_MOVE(OracleServer)

    quint16 port() const { return m_clients->port(); }
    QString user() const { return QStringLiteral("TESTER"); } // and the schema of that name
    QString password() const { return manner().password; }
    QString createDatabase() { return m_databases.create(); } // a service of that name

    // What a second client reads: "\t" between columns, a line for each row. The text may hold
    // several statements. Throws std::runtime_error with the server's text.
    QString query(const QString &sql, const QString &service = QStringLiteral("orcl"));

    void setManner(const Manner &manner);
    // From now on a statement that contains the text is answered so.
    void answer(const QString &text, QList<Step> steps);
    // `times`: after so many it does again what it did before, as one that has got over ORA-01466.
    void answer(const QString &text, const OracleAnswer &answer, int times = -1);
    // Run behind the filling of the `all_…` views, for what SQLite's own catalogue lacks.
    void setCatalogueRows(const QString &sql);

    struct Login
    {
        QString user, service, host;
        bool wasEncrypted = false;
    };
    QList<Login> logins() const; // refused ones too
    QStringList statements() const; // as they came
    QStringList faults() const; // what a client may not do
    QString lastFault() const { return faults().value(faults().size() - 1); }
    int breaks() const;
    int fetches() const;
    int openCursors() const; // of all links
    void forget(); // all that was told above, and the manner

private:
    friend class OracleLink;

    Manner manner() const;
    std::optional<QList<Step>> answerTo(const QString &statement);
    QString catalogueRows() const;

    SqliteDatabases m_databases;
    std::atomic<int> m_breaks = 0;
    std::atomic<int> m_fetches = 0;
    std::atomic<int> m_openCursors = 0;
    std::unique_ptr<ClientThreads> m_clients;

    mutable QMutex m_mutex; // guards the rest
    Manner m_manner;
    struct Told
    {
        QString text;
        QList<Step> steps;
        int times = -1; // without an end
    };
    QList<Told> m_answers;
    QString m_catalogueRows;
    QList<Login> m_logins;
    QStringList m_statements;
    QStringList m_faults;
};
