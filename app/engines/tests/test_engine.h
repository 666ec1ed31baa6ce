#pragma once

#include "engines/database_adapter.h"

#include <QTemporaryDir>

// One database server or file under test, as the scenarios that hold for all engines see it.
class TestEngine
{
public:
    // A new empty database of "postgresql", "mariadb" or "sqlite".
    explicit TestEngine(const QString &type);

    bool isFile() const { return m_settings.port == 0; }
    const ConnectSettings &settings() const { return m_settings; }
    QString database() const { return m_settings.database; }

    std::unique_ptr<DatabaseAdapter> connect() const { return connect(m_settings); }
    std::unique_ptr<DatabaseAdapter> connect(const ConnectSettings &settings) const;

    // What is really stored, read by the engine's own client: "\t" between columns, a line a row.
    QString look(const QString &sql) const { return look(sql, m_settings.database); }
    QString look(const QString &sql, const QString &database) const;
    // Another empty database of the same server or folder.
    QString anotherDatabase();

private:
    const QString m_type;
    QTemporaryDir m_folder;
    ConnectSettings m_settings;
};

// The rows of a table in one text: "|" between cells, "/" between rows.
QString rowsOf(const ResultTable &table);
// The same of the last outcome; its error's text or its count where there are no rows.
QString rowsOf(const QList<StatementOutcome> &outcomes);
