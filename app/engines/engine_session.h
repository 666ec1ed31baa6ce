#pragma once

#include "engines/engine_error.h"
#include "engines/engine_type.h"
#include "engines/result_table.h"
#include "platform/dial_address.h"
#include "sql/dialect.h"

#include <QDeadlineTimer>
#include <QStringView>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

// How a server is reached and who asks. SQLite reads the database alone: it is the file's path.
struct ServerLogin
{
    QString host; // the server's own name, which its certificate must bear
    quint16 port = 0;
    QString database;
    QString username;
    QString password;
    LinkSecurity security = LinkSecurity::Plain;
    std::optional<QString> caCertPath;
    std::optional<QString> caCertText;
    // Where to dial instead of host and port. Called before every connect, on a thread of the
    // session (a second one while a statement is stopped); may wait, and throw a std::runtime_error
    // with the text for the user.
    std::function<DialAddress()> route;
};

enum class TransactionState { None, Open, Failed };

// What the client knows of its session without asking the server.
struct SessionState
{
    QString database;
    TransactionState transaction = TransactionState::None;
    bool backslashEscapes = false;
    bool ansiQuotes = false; // told by MySQL and MariaDB alone
    QString serverVersion;
    qint64 number = 0; // by which the server knows the session
    int warnings = 0; // of the last statement; told by MySQL and MariaDB alone
    bool isMarked = false; // it holds settings or temporary tables of the user's

    // How the session reads SQL by now.
    Dialect dialect(EngineId engine) const { return {engine, backslashEscapes, ansiQuotes}; }

    bool operator==(const SessionState &) const = default;
};

// One result of a statement. A CALL may have several.
struct StatementResult
{
    std::shared_ptr<const ResultTable> table; // none for a result without columns
    qint64 count = -1; // rows in the table, or rows affected; -1: the server names none
    bool moreRows = false; // a limit cut the table
};

// Takes the results of one statement from an engine:
//
//     ResultTableBuilder &rows = sink.beginTable(columns);
//     while (fetch()) {
//         if (!sink.wantsRow())
//             continue; // or stop reading, where the statement only reads
//         rows.addInt(0, ...);
//         rows.endRow();
//     }
//     sink.endTable();
class ResultSink
{
public:
    struct Limits
    {
        qint64 rows = 0; // for each result; 0: none
        qint64 bytes = 0; // likewise, of values
        bool keepRows = true; // false: rows are counted and dropped
    };
    using BatchConsumer = std::function<void(std::shared_ptr<const ResultTable>)>;

    ResultSink() = default;
    explicit ResultSink(Limits limits)
        : m_limits(limits)
    { }
    // Hands the rows on in tables of some thousand, the first one perhaps empty, and keeps none.
    // The consumer may block; it gets the table with the columns before the first row is fetched.
    explicit ResultSink(BatchConsumer consumer)
        : m_consumer(std::move(consumer))
    { }

    const Limits &limits() const { return m_limits; }

    ResultTableBuilder &beginTable(QList<ResultColumn> columns);

    // Asked before each row: false when the row is to be dropped.
    bool wantsRow()
    {
        if (m_builder->rowCount() < m_rowStop && m_builder->byteCount() < m_byteStop) [[likely]]
            return true;
        return wantsRowAtStop();
    }

    void endTable();
    void dropTable() { m_builder.reset(); } // with all rows so far
    // A result without columns.
    void addCount(qint64 affectedRows);
    // What the server sends beside the results, against a statement that it carries out.
    void addWarning(const QString &text);
    // The first of them and how many there are; empty without any.
    QString warning() const;

    const QList<StatementResult> &results() const { return m_results; }

private:
    bool wantsRowAtStop();

    Limits m_limits;
    BatchConsumer m_consumer;
    QList<StatementResult> m_results;
    std::unique_ptr<ResultTableBuilder> m_builder;
    qint64 m_rowStop = 0;
    qint64 m_byteStop = 0;
    qint64 m_droppedRows = 0;
    QString m_firstWarning;
    qint64 m_warnings = 0;
};

enum class InsertMode { Append, Ignore, Update };

// Where insertRows() writes, and what it does with rows that are there already.
struct InsertTarget
{
    QString schema;
    QString table;
    QStringList columns; // for each column of the rows its name in the table
    QStringList key; // by which a row is found again; empty: none
    InsertMode mode = InsertMode::Append;
    bool canRollBack = true; // false for MyISAM and its like: rows before a refused one stay
};

// One server session, all of it blocking. An engine implements the virtual functions; they run on
// the session's own thread, but for stop() and sever().
class EngineSession
{
public:
    struct Statement
    {
        QStringView text = {}; // one statement, without its delimiter
        // It reads and does nothing else: with a row limit the engine may end it early.
        bool plainRead = false;
        // The next one asks what it left behind: nothing of ours may run in between.
        bool isReadBack = false;
        // The statement as a file has it, in whatever encoding: takes the place of the text.
        QByteArrayView bytes = {};
        // Texts of SQLite come as texts, even where their bytes are none that a person could read.
        bool keepsTexts = false;
        // Gives the data of a COPY ... FROM STDIN piece by piece; an empty one is the end.
        std::function<QByteArrayView()> data = {};
    };

    virtual ~EngineSession() = default;

    // Takes the place of the present connection, if there is one, only once the new one stands.
    void connectTo(const ServerLogin &login, const QString &database);
    // Throws an EngineError. Results that were complete before it are in the sink.
    void run(const Statement &statement, ResultSink &sink);
    // The last table of one statement, without limits; an empty one when it has no columns.
    std::shared_ptr<const ResultTable> query(const QString &statement);
    // The cells of the one row that a question is answered with. Throws when there is none, or one
    // of its cells is missing or NULL: the user's own settings may keep rows back.
    QStringList ask(const QString &question);
    // The rows affected by one statement; 0 when the server names none.
    qint64 execute(const QString &statement);

    // Opens one of ours by the engine's words for it. What its user has locked stays locked.
    virtual void beginTransaction(const QString &statement) { execute(statement); }

    // Writes all rows or none within the open transaction, and returns their number. An error names
    // its row.
    qint64 insertRows(const InsertTarget &target, const ResultTable &rows);

    // After an interruption: lets the step take back what it had begun.
    void goOnToCleanUp() { beginStep(); }

    virtual void useDatabase(const QString &name) = 0; // by connectTo() or run()
    // The same, unless an open transaction would be lost by it.
    void moveTo(const QString &database);
    // As it was after the last statement or connect; the database stays known when the link is
    // lost.
    const SessionState &state() const { return m_state; }
    // Stays until a new link takes the place of the present one.
    void setMarked(bool isMarked) { m_state.isMarked = isMarked; }
    bool hasState() const { return m_hasState; } // false before the first connect
    void close(); // never fails
    // The same, and whoever opens it again finds it in that database.
    void closeIn(const QString &database);

    // Whether useDatabase() means a new link, which lacks what the old one held.
    virtual bool movesByConnecting() const { return false; }

    virtual bool isOpen() const = 0;
    // Looks at the idle link without asking the server: false when a farewell or the end waits
    // there.
    virtual bool isLinkAlive() = 0;

protected:
    // Called through connectTo(), run() and close(). Neither of the first two may call the public
    // functions again.
    virtual void open(const ServerLogin &login, const QString &database) = 0;
    // When the server confirms that it ended the statement on demand, the error is Cancelled; when
    // the link broke, LinkLost.
    virtual void runStatement(const Statement &statement, ResultSink &sink) = 0;
    virtual qint64 writeRows(const InsertTarget &target, const ResultTable &rows);
    virtual SessionState readState() const = 0;
    virtual void closeLink() = 0;

    // For open(), which lets no library wait for the network: an interruption ends this wait, and
    // whatever else blocks on the socket until open() returns.
    enum class ConnectWait { Ready, TimedOut, Interrupted };
    ConnectWait waitWhileConnecting(int socket, short events, const QDeadlineTimer &end);

    // From any thread, while runStatement() runs: asks the server to end the statement, and returns
    // when the request can no longer reach a later one. May block.
    virtual void stop() = 0;
    // From any thread: cuts the link, so that the blocked call returns. Must not block.
    virtual void sever() = 0;

private:
    friend class SessionThread;
    friend class SessionWorker;

    enum class Phase { Idle, Connecting, Running };

    void perform(bool plainRead, const std::function<void()> &work);
    void refreshState();

    // A new step begins: what interrupted the last one no longer counts.
    void beginStep();
    // Ends the step with the given error: what runs is stopped, what would follow does not start.
    // True while connecting: nobody should wait for that, since it may be looking up a name.
    static bool interrupt(const std::shared_ptr<EngineSession> &session, const EngineError &reason);
    // How the step ends without its session: a library can be caught in a damaged answer for ever,
    // with the link cut. None while there is hope.
    std::optional<EngineError> lossOf() const;
    void enter(Phase phase);
    bool leave(); // true when the link had to be cut
    EngineError explain(const EngineError &error, bool severed) const;

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    Phase m_phase = Phase::Idle;
    quint64 m_entered = 0; // counts the phases, so that a late request knows its own
    quint64 m_stopping = 0; // the phase that a request to stop is on its way for
    bool m_isLeaving = false; // the phase is over but for requests that are still on their way
    bool m_severed = false;
    QDeadlineTimer m_patience; // behind that
    int m_connecting = -1; // the socket of the connect that is under way
    std::optional<EngineError> m_interruption;
    SessionState m_state;
    bool m_hasState = false;
};
