#pragma once

#include "import_export/script_effect.h"
#include "import_export/script_import.h"

// What the server does with rows of the tables that a script fills, asked once for each.
class FilledTables
{
public:
    FilledTables(const ScriptImport &import, EngineSession &session)
        : m_import(import)
        , m_session(session)
    { }

    // `written`: as a statement names it. False for MyISAM and its like, and for views.
    bool canRollBack(const QString &written);
    // Whether INSERTs that were joined bring the same rows as each of them alone, also when the
    // server refuses one.
    bool takesLists(const QByteArray &inserts, const ScriptObjects &objects);
    // Any of them may have changed.
    void forget();

private:
    struct Additions
    {
        QList<ColumnSummary> columns;
        bool hasTriggers = false;
    };

    Dialect dialect() const { return m_session.state().dialect(m_import.row.dialect().engine); }
    bool addsTo(const QByteArray &inserts, const ScriptObjects &objects);
    bool hasTriggers(const TableName &table);

    const ScriptImport &m_import;
    EngineSession &m_session;
    QHash<QString, bool> m_canRollBack; // by the names as written
    QHash<QString, Additions> m_additions; // by ScriptObjects
};
