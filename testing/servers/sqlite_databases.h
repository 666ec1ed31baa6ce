#pragma once

#include <QMutex>
#include <QStringList>
#include <QTemporaryDir>
#include <QVariant>

#include <atomic>
#include <functional>
#include <memory>

struct sqlite3;
struct sqlite3_stmt;

// The databases behind a stand-in for a server that cannot be had here. Each is a folder, and each
// of its schemas a SQLite file there, attached under the schema's name: "dbo.orders" is found as it
// is written. Any thread may call.
class SqliteDatabases
{
public:
    // The schemas that every new database has. Names without a schema mean the first one.
    explicit SqliteDatabases(QStringList schemas);

    QString create(); // an empty one with a new name
    bool create(const QString &name); // false: there is one
    bool drop(const QString &name); // false: there is none
    bool rename(const QString &name, const QString &newName); // likewise
    bool createSchema(const QString &database, const QString &schema);
    bool dropSchema(const QString &database, const QString &schema);

    // Kept by who uses the database.
    std::shared_ptr<void> enter(const QString &name);
    bool isInUse(const QString &name) const;

    QStringList names() const;
    QStringList schemas(const QString &database) const; // none: there is no such database
    QString filePath(const QString &database, const QString &schema) const;

private:
    struct Database
    {
        QString name;
        QString folder;
        QStringList schemas;
        std::shared_ptr<void> presence = std::make_shared<int>();
    };
    Database *find(const QString &name); // ignores letter case
    const Database *find(const QString &name) const;
    QString pathOf(const Database &database, const QString &schema) const;

    const QStringList m_schemas;
    const QTemporaryDir m_folder;
    mutable QMutex m_mutex; // guards the rest
    QList<Database> m_databases;
    int m_made = 0;
};

// One session on them: runs SQL that SQLite understands and tells what came of it.
class SqliteAnswers
{
public:
    struct Column
    {
        QString name;
        QString type; // as its table declares it; empty for an expression
        bool isNullable = true;
        QString schema; // the table behind it; empty for an expression
        QString table;
        QString origin; // its name there
    };

    struct Answer
    {
        QList<Column> columns; // none: no rows can come
        QList<QVariantList> rows; // null, qlonglong, double, QString or QByteArray
        qint64 changed = 0;
        int error = 0; // an extended result code of SQLite; 0: none
        QString message;
        qsizetype errorPlace = -1; // in the text
        qsizetype length = 0; // of the text that was run: one statement
    };

    using Function = std::function<QVariant(const QVariantList &arguments)>;

    SqliteAnswers(const SqliteDatabases &databases, const QString &database);
    ~SqliteAnswers();
    Q_DISABLE_COPY_MOVE(SqliteAnswers)

    // A function that the server has and SQLite lacks, with any number of arguments.
    void addFunction(const char *name, Function function);
    // Compares bytes, and ignores trailing blanks.
    void addCollation(const char *name);
    // Another file beside the schemas, in memory and of this session alone.
    void attachMemory(const QString &name);
    void attachSchema(const QString &schema);
    void detach(const QString &schema);

    // Asked often while a statement runs or waits for a lock, which it does without end. True ends
    // it with the error SQLITE_INTERRUPT.
    void setInterrupted(std::function<bool()> isInterrupted);
    // What stands for "@name" in statements.
    void setVariable(const QString &name, const QVariant &value);

    // The first statement of the text; errors are in the answer.
    Answer run(const QString &sql);
    // Columns of the first statement, which does not run.
    Answer describe(const QString &sql);
    bool isInTransaction() const;

private:
    struct Close
    {
        void operator()(sqlite3 *handle) const;
    };
    struct AddedFunction;

    sqlite3_stmt *prepare(const QByteArray &sql, Answer &answer);
    void fail(const QByteArray &sql, Answer &answer) const;
    QList<Column> columnsOf(sqlite3_stmt *statement) const;

    const SqliteDatabases &m_databases;
    const QString m_database;
    QByteArray m_mainName; // SQLite keeps the pointer
    std::unique_ptr<sqlite3, Close> m_handle;
    std::vector<std::unique_ptr<AddedFunction>> m_functions;
    std::function<bool()> m_isInterrupted;
    QVariantMap m_variables;
};

// Turns the SQL of a server into SQLite's: takes each piece of a text, which is either code without
// any quote or one quoted text, name or comment, and adds to the result what stands for it.
using SqlPieceReplacer = std::function<void(QString &result, const QString &piece, bool isCode)>;
QString replacePieces(const QString &sql, const SqlPieceReplacer &replace);
