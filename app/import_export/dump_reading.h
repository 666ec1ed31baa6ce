#pragma once

#include "import_export/database_dump.h"
#include "import_export/script_words.h"

// What a dump asks a server beside its objects, in the words of each engine: which tables have rows
// of their own, where sequences and counted columns stand, and which foreign keys are off.
class DumpReading
{
public:
    struct Tables
    {
        QList<TableName> names;
        QHash<QString, QString> shadows; // those of SQLite that come with a virtual one, each
                                         // with the statement that makes it
        qint64 estimatedRows = 0;
        QStringList missing; // what a SELECT from them does not give
    };

    DumpReading(const DatabaseDump &dump, const ScriptWords &words, EngineSession &session)
        : m_dump(dump)
        , m_words(words)
        , m_session(session)
    { }

    Tables tables() const;
    // The lines by which the next row gets the number that it would have got at home. What cannot
    // be told is added to the missing parts.
    QStringList counterLines(DdlText &ddl) const;
    // The same for a column that SQL Server counts. A table that never had a row begins with the
    // line's number, any other goes on behind it. `name`: as the script calls the table.
    QStringList identityLines(const TableName &table, const QString &name, bool hasRows) const;
    // Switch the foreign keys around rows without their tables, where no setting of the session
    // does.
    QStringList foreignKeyLines(const QStringList &schemas, bool on) const;

private:
    Dialect dialect() const { return m_session.state().dialect(m_dump.row.dialect().engine); }
    QString ownOfPostgres() const;
    Tables postgresTables() const;
    Tables mySqlTables() const;
    Tables sqliteTables() const;
    Tables oracleTables() const;
    QStringList postgresCounters() const;
    QStringList sqliteCounters() const;
    QStringList sqliteStatistics() const;
    QString mySqlSequence(const QString &name) const;
    std::optional<QStringList> sqlServerSequence(const SchemaObject &sequence) const;

    const DatabaseDump &m_dump;
    const ScriptWords &m_words;
    EngineSession &m_session;
};
