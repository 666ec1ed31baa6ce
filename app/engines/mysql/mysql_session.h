#pragma once

#include "engines/engine_session.h"
#include "sql/dialect.h"

struct st_mysql;
struct st_mysql_res;
class MySqlLinkGuard;

// A session of MySQL, MariaDB and Aurora MySQL.
class MySqlSession : public EngineSession
{
public:
    ~MySqlSession() override;

    void useDatabase(const QString &name) override;
    void beginTransaction(const QString &statement) override;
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
        void operator()(st_mysql *link) const;
    };
    using Link = std::unique_ptr<st_mysql, Close>;
    class BatchInsert;
    class RowInsert;
    class BulkInsert;
    class TextInsert;

    static constexpr qint64 everyServerTakes = 1'000'000; // bytes at once

    std::unique_ptr<RowInsert> insertInto(const InsertTarget &target, const ResultTable &rows);
    void refuseOtherWarnings();
    Link dial(const ServerLogin &login, const QString &database);
    int waitFor(st_mysql *link, int events);
    bool isWelcome(MySqlLinkGuard &guard, int socket);
    void limitSelects(const Statement &statement, const ResultSink &sink);
    QByteArray ask(QByteArrayView question);
    void refuseTooLong(qint64 size);
    void learnChanges(const Statement &statement);
    void askForChanges();
    bool hearVariables();
    unsigned serverStatus() const;
    bool isInTransaction() const;
    void endManualMode(const Statement &statement);
    void noteVariable(const QByteArray &name, const QByteArray &value);
    void speakUtf8();
    void keepLetters();
    void send(QByteArrayView sql);
    void readResults(const Statement &statement, ResultSink &sink);
    void readRows(st_mysql_res *result, ResultTableBuilder &rows, ResultSink &sink);
    void refreshStatus();
    EngineError lastError() const;
    Dialect dialect() const;

    Link m_link;
    qint64 m_selectLimit = 0; // sql_select_limit as we last set it; 0: the user's own holds
    QByteArray m_ownSelectLimit; // the user's own, as we last found it
    bool m_mayOwnSelectLimit = false; // a statement spoke of it
    bool m_tellsChanges = false; // the server says what a statement did to the session
    bool m_mayHaveChanged = false; // else: since it was asked
    QString m_database; // else: as it has answered
    bool m_mayHoldTables = false; // by LOCK TABLES
    bool m_isManual = false; // autocommit is off for a transaction of ours
    int m_warnings = 0; // of the user's statement: the list outlasts what we ask behind it
    QByteArray m_resultSet; // the character set in which the server answers
    bool m_isForeign = false; // the server reads or answers in another character set than UTF-8
    bool m_mayLoseLetters = false; // it takes texts into a character set that lacks some
    bool m_hasAnsiQuotes = false; // told by MySQL
    qint64 m_longestStatement = 0; // that the server takes; 0: not asked yet

    // Guards what other threads take, the three below: while they ask the server to stop, the link
    // may be cut and closed.
    std::mutex m_linkMutex;
    ServerLogin m_login;
    unsigned long m_threadId = 0;
    int m_socket = -1;
};
