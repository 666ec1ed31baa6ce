/*
 * Keeps what one session must remember between its requests: the login and database, the state of
 * the transaction, what was agreed with the server and the cursors still to be closed. The session
 * counts as open exactly while m_transport holds a link. That pointer can be reached from other
 * threads, so m_linkMutex guards it.
 */
#pragma once

#include "engines/engine_session.h"

#include <memory>

class OracleAnswerReader;
class OracleTransport;
struct OracleAgreement;
struct TtcAnswer;
struct TtcCall;
class TtcWriteBuffer;

// A session of an Oracle database over its own protocol, without a client library.
class OracleSession : public EngineSession
{
public:
    OracleSession();
    // Defined out of line, as destroying the unique_ptr members needs the complete types, which
    // are only declared above.
    ~OracleSession() override;

    void useDatabase(const QString &name) override;
    bool movesByConnecting() const override { return true; }
    // Tests the pointer alone, so it stays true for a link that the server has dropped until the
    // pointer is reset.
    bool isOpen() const override { return m_transport != nullptr; }
    bool isLinkAlive() override;

protected:
    void open(const ServerLogin &login, const QString &database) override;
    void runStatement(const Statement &statement, ResultSink &sink) override;
    qint64 writeRows(const InsertTarget &target, const ResultTable &rows) override;
    SessionState readState() const override;
    void closeLink() override;
    void stop() override;
    void sever() override;

private:
    struct Text
    {
        QString sql;
        bool isPlainRead = false;
        bool countsRows = false; // the server's number of rows means something
    };

    std::unique_ptr<OracleTransport> dial(const DialAddress &address);
    void runText(const Text &text, ResultSink &sink, bool canBeInterrupted);
    void runInterruptible(const Text &text, ResultSink &sink);
    QStringList typesOf(const InsertTarget &target);
    // The templates are only declared here; their definitions must be visible wherever they are
    // called.
    template <typename Write>
    void readAnswer(const Text &text, ResultSink &sink, OracleAnswerReader &reader, quint32 &cursor,
                    Write begin);
    template <typename Write> TtcAnswer ask(Write write, OracleAnswerReader &reader);
    EngineError errorOf(const Text &text, const TtcAnswer &answer) const;
    TransactionState askForTransaction();
    std::shared_ptr<const ResultTable> askInPassing(const QString &question);
    void takeLink(std::unique_ptr<OracleTransport> transport);

    ServerLogin m_login;
    QString m_database;
    TransactionState m_transaction = TransactionState::None;
    std::unique_ptr<OracleAgreement> m_agreement;
    QList<quint32> m_readCursors; // that the next request closes

    std::mutex m_linkMutex; // guards the pointer against the other threads
    std::unique_ptr<OracleTransport> m_transport;
};
