#pragma once

#include "oracle_messages.h"
#include "testing/servers/sqlite_databases.h"

#include <optional>

// Many rows, made ready to be sent before a clock starts.
class OracleReadyRows
{
public:
    OracleReadyRows(const QList<OracleColumn> &columns, int count,
                    const std::function<QVariantList(int row)> &valuesOf);

    qsizetype size() const { return m_ends.size(); }
    QByteArray messages(qsizetype first, qsizetype end) const;

private:
    QByteArray m_messages;
    QList<qsizetype> m_ends; // of each row
};

// What came of a statement on an OracleServer.
struct OracleAnswer
{
    QList<OracleColumn> columns = {}; // none: no rows can come
    QList<QVariantList> rows = {}; // in the form of oracleValue()
    std::shared_ptr<const OracleReadyRows> readyRows = {}; // in their place
    qint64 changed = 0;
    int error = 0; // an ORA number. With columns, it comes behind the last row
    QString message = {}; // without the number
    int errorPlace = -1; // in bytes of the statement
    QByteArrayList returned = {}; // cells for the variables of a block; null: it only reads one
    QList<OracleAnswer> results = {}; // rows that a block returns by itself
};

// What the statements of one session do in the SQLite files of an OracleServer: a few words of
// Oracle are turned into SQLite's, and the `all_…` views are tables filled from its catalogue.
class OracleStatements
{
public:
    OracleStatements(SqliteDatabases &databases, const QString &service,
                     const QString &catalogueRows);

    // Asked often while a statement runs: true ends it.
    void setInterrupted(std::function<bool()> isInterrupted);
    OracleAnswer run(const QString &statement);
    bool isInTransaction() const { return m_answers.isInTransaction(); }
    // The statements of a text in the words of SQLite.
    static QString translated(const QString &sql);
    // Whether only the test can answer it: most blocks, a package of the server, MODIFY.
    static bool isBeyondSqlite(const QString &statement);

private:
    OracleAnswer runBlock(const QString &text);
    std::optional<OracleAnswer> runOwnWord(const QString &statement);
    OracleAnswer runSqlite(const QString &statement, const QString &original);
    void addFunctions();
    void fillCatalogue();

    SqliteDatabases &m_databases;
    const QString m_service;
    const QString m_catalogueRows;
    SqliteAnswers m_answers;
    QVariant m_clientInfo;
};
