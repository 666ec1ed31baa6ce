#pragma once

#include "engines/engine_session.h"

struct pg_conn;
struct pg_result;
struct pg_cancel;

// A session of PostgreSQL and the engines that speak its protocol.
class PostgresSession : public EngineSession
{
public:
    // Where a limit around an ordered SELECT may return other rows than the first, a row limit
    // stops the statement instead.
    explicit PostgresSession(bool keepsSubqueryOrder = true);
    ~PostgresSession() override;

    void useDatabase(const QString &name) override;
    bool isOpen() const override { return m_link != nullptr; }
    bool isLinkAlive() override;

protected:
    void open(const ServerLogin &login, const QString &database) override;
    void runStatement(const Statement &statement, ResultSink &sink) override;
    SessionState readState() const override;
    void closeLink() override;
    void stop() override;
    void sever() override;

private:
    struct Close
    {
        void operator()(pg_conn *link) const;
    };
    struct Clear
    {
        void operator()(pg_result *result) const;
    };
    using Link = std::unique_ptr<pg_conn, Close>;
    using Result = std::unique_ptr<pg_result, Clear>;
    struct Reading;

    Link dial(const std::map<QByteArray, QByteArray> &parameters, QDeadlineTimer &end);
    void setUp(pg_conn *link, const char *statement, const QDeadlineTimer &end);
    void restoreEncoding();
    void send(const QByteArray &sql);
    void readResults(Reading &reading);
    void takeResult(Reading &reading, pg_result *result);
    void skipResults();
    void beginTable(Reading &reading, const pg_result *result) const;
    static void addRow(const Reading &reading, const pg_result *result);
    EngineError errorOf(const pg_result *result) const;
    std::optional<EngineError> syntaxErrorOf(QStringView statement);
    EngineError lostLink(const QString &reason) const;
    void takeLink(Link link);

    const bool m_keepsSubqueryOrder;
    ServerLogin m_login;
    Link m_link;
    QByteArray m_encoding; // in which the server reads and writes texts
    bool m_sawFarewell = false; // the server said that it ends the session

    std::mutex m_linkMutex; // guards what other threads take: the two below
    std::shared_ptr<pg_cancel> m_cancel;
    int m_socket = -1;
};
