#pragma once

#include "tds_tokens.h"
#include "testing/servers/sqlite_databases.h"

// What the batches of one session do in the SQLite files of a TdsServer: a few words of SQL Server
// are turned into SQLite's, and its catalogue `sys` is filled from that of the files.
class TdsBatches
{
public:
    // `catalogueRows` gives the SQL that fills what SQLite's own catalogue lacks in `sys`.
    TdsBatches(SqliteDatabases &databases, const QString &database,
               std::function<QString()> catalogueRows);

    // Asked often while a batch runs: true ends it.
    void setInterrupted(std::function<bool()> isInterrupted);
    // Gets each answer as SQLite gives it.
    void setWitness(std::function<void(const SqliteAnswers::Answer &)> witness);

    TdsTokens run(const QString &batch); // the whole answer

    QString database() const { return m_database; }
    QByteArray transaction() const { return m_transaction; } // its number of 8 bytes
    QString firstError() const { return m_firstError; } // of the last batch; empty: none

private:
    void useDatabase(const QString &name);
    QString describe(const QString &batch);
    void fillCatalogue();
    QVariant evaluate(const QString &expression);

    // These take the text from the statement on and return what is left behind it. `end` is that of
    // the statement.
    std::optional<QString> runOwnWord(const QString &text);
    std::optional<QString> runControlWord(const QString &text, qsizetype end);
    QString runSqlite(const QString &text);

    // These take one statement. The end of an unfinished one has still to be told to the client.
    enum class Ran { Not, Unfinished, Finished };
    Ran runTransactionWord(const QString &text);
    Ran runSessionWord(const QString &text);
    Ran runDefinition(const QString &text);
    Ran goTo(const QString &database);
    Ran truncate(const QString &table);
    Ran runQuietly(const QString &sql);
    Ran refuse(int number, const QString &text);

    void add(const SqliteAnswers::Answer &answer);
    void fail(int number, const QString &text, int line = 0);
    void fail(const SqliteAnswers::Answer &answer);
    void finish(qint64 count = -1);
    void begin();
    void endTransaction(int kind);
    void dropDatabase(const QString &name);
    void pause(qint64 milliseconds);
    QVariant global(const QString &name) const;

    SqliteDatabases &m_databases;
    const std::function<QString()> m_catalogueRows;
    QString m_database;
    std::shared_ptr<void> m_presence; // in it
    std::unique_ptr<SqliteAnswers> m_answers;
    std::function<bool()> m_isInterrupted;
    std::function<void(const SqliteAnswers::Answer &)> m_witness;

    QByteArray m_transaction = QByteArray(8, '\0');
    quint64 m_transactions = 0;
    int m_depth = 0; // of nested transactions
    qint64 m_rowCount = 0;
    bool m_isImplicit = false;
    bool m_abortsAtErrors = false; // XACT_ABORT
    bool m_showsPlan = false;

    // Of the batch that runs.
    TdsTokens m_tokens;
    QString m_firstError;
    int m_lastError = 0;
    int m_line = 1; // where the statement begins
    bool m_ends = false;
    bool m_heldCondition = false; // of the last IF
};
