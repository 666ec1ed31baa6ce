#pragma once

#include "engines/database_adapter.h"

#include <QTemporaryDir>

// One database server or file under test, as the scenarios that hold for all engines see it.
class TestEngine
{
public:
    // A new empty database of "postgresql", "mariadb", "sqlite", "mssql" or "oracle".
    explicit TestEngine(const QString &type);

    bool isFile() const { return m_login.port == 0; }
    const ServerLogin &login() const { return m_login; }
    QString database() const { return m_login.database; }

    std::unique_ptr<DatabaseAdapter> connect() const { return connect(m_login); }
    std::unique_ptr<DatabaseAdapter> connect(const ServerLogin &login) const;

    // What is really stored, read by the engine's own client: "\t" between columns, a line a row.
    QString look(const QString &sql) const { return look(sql, m_login.database); }
    QString look(const QString &sql, const QString &database) const;
    // Of PostgreSQL: an ordinary role of its own, with what follows the GRANT and names it as %1.
    ServerLogin loginOfRole(const QString &rights) const;
    // Another empty database of the same server or folder.
    QString anotherDatabase();

private:
    const QString m_type;
    QTemporaryDir m_folder;
    ServerLogin m_login;
};

// The rows of a table in one text: "|" between cells, "/" between rows.
QString rowsOf(const ResultTable &table);
// The same of the last outcome; its error's text or its count where there are no rows.
QString rowsOf(const QList<StatementOutcome> &outcomes);
