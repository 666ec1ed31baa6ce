#pragma once

#include "engines/engine_session.h"

struct EngineRow;
struct pg_conn;
struct pg_result;
struct pg_cancel;

// A session of PostgreSQL and the engines that speak its protocol.
class PostgresSession : public EngineSession
{
public:
    explicit PostgresSession(const EngineRow &row);
    ~PostgresSession() override;

    void useDatabase(const QString &name) override;
    bool movesByConnecting() const override { return true; }
    bool isOpen() const override { return m_link != nullptr; }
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
    void restoreEncoding() { setEncoding(m_encoding); }
    void setEncoding(const QByteArray &encoding);
    void runBytes(const Statement &statement, ResultSink &sink);
    bool runInParts(QByteArrayView sql, ResultSink &sink);
    void sendData(Reading &reading);
    qint64 copyRows(const InsertTarget &target, const ResultTable &rows);
    void prepareInsert(const InsertTarget &target);
    qint64 insertEachRow(const InsertTarget &target, const ResultTable &rows);
    void command(const char *sql);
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

    const EngineRow &m_row;
    ServerLogin m_login;
    Link m_link;
    QByteArray m_encoding; // in which the server reads and writes texts
    QByteArray m_scriptEncoding; // likewise for statements that come as bytes
    bool m_copiesRows = true; // until the server refuses it
    bool m_sawFarewell = false; // the server said that it ends the session
    ResultSink *m_sink = nullptr; // of the statement whose results are read

    std::mutex m_linkMutex; // guards what other threads take: the two below
    std::shared_ptr<pg_cancel> m_cancel;
    int m_socket = -1;
};
