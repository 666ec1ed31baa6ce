#pragma once

#include "engines/engine_session.h"
#include "flow/descriptor.h"

#include <atomic>

struct tds_dblib_dbprocess;

// A session of SQL Server by DB-Library, of which only the session's own thread may touch the link.
class SqlServerSession : public EngineSession
{
public:
    ~SqlServerSession() override;

    void useDatabase(const QString &name) override;
    bool isOpen() const override { return m_link != nullptr; }
    bool isLinkAlive() override;

protected:
    void open(const ServerLogin &login, const QString &database) override;
    void runStatement(const Statement &statement, ResultSink &sink) override;
    qint64 writeRows(const InsertTarget &target, const ResultTable &rows) override;
    SessionState readState() const override { return m_now; }
    void closeLink() override;
    void stop() override;
    void sever() override;

private:
    friend struct Messages;
    class RowInsert;

    struct Close
    {
        void operator()(tds_dblib_dbprocess *link) const;
    };
    using Link = std::unique_ptr<tds_dblib_dbprocess, Close>;

    // What the server and the library have said since the last statement was sent.
    struct Said
    {
        std::optional<EngineError> error; // the first one of the server's
        int line = 0; // in the text as sent; 0: unknown
        QString library;
        bool isLate = false; // it waited in vain
    };

    void probe(const DialAddress &address);
    Link dial(const ServerLogin &login, const QString &database);
    void prepare(tds_dblib_dbprocess *link);

    // The columns of a result that the server is to send with texts in place of some values.
    struct Cast
    {
        QString sql; // that gives them; empty: there is none
        QStringList names;
        QList<bool> areVariants;
    };
    Cast describe(QStringView select);
    Cast castOf(const Statement &statement, QStringView text);
    void runOnce(const Statement &statement, QStringView text, ResultSink &sink);

    bool send(tds_dblib_dbprocess *link, QStringView sql);
    bool waitForAnswer();
    void readResults(const Statement &statement, ResultSink &sink);
    bool readRows(ResultTableBuilder &rows, const Statement &statement, ResultSink &sink);
    bool mayEndEarly(const Statement &statement) const;
    void dropRest(const Statement &statement);
    void cancel();
    void throwError(QStringView sql);
    std::optional<std::pair<qint64, qint64>> askState(tds_dblib_dbprocess *link);
    void refreshState();
    void refreshDatabase();

    Link m_link;
    ServerLogin m_login;
    SessionState m_now;
    bool m_isImplicit = false; // each statement opens a transaction
    bool m_owesState = false; // it can have changed, but nobody has asked yet
    Said m_said;
    Cast m_cast; // of the statement that runs
    ResultSink *m_sink = nullptr; // likewise, while its answer is read

    std::atomic<bool> m_isStopped = false;
    bool m_isCancelled = false; // the server was told to end the statement
    bool m_hearsStop = false;
    const WakePipe m_wake; // ends the wait for the first answer

    std::mutex m_socketMutex; // guards what other threads take
    int m_socket = -1;
};
