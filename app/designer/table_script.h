#pragma once

#include "designer/table_draft.h"

// Where a script will run, as far as its text depends on it.
struct DesignedServer
{
    Dialect dialect;
    bool makesUuids = true; // Redshift does not
    bool isMariaDb = false; // not its relative
    // SQLite only.
    bool checksForeignKeys = false;
    bool hasStatistics = false; // of the table, for the planner

    bool canMakeUuid(const QString &type) const
    {
        return makesUuids && canGenerateUuid(dialect, type);
    }
};

// What forms begin with: a table with its key, and a column that is added to one.
TableDraft newTableDraft(const DesignedServer &server, const QString &schema);
ColumnDraft newColumnDraft(const Dialect &dialect);

// What a script says that has nothing to do.
QString noChanges();

QString buildCreateTableSql(const DesignedServer &server, const TableDraft &draft);

// What brings the table to its draft, and changes nothing else.
QString buildModifyTableScript(const DesignedServer &server, const TableDefinition &table,
                               const TableDraft &draft);

// False for virtual tables and stored texts that are not understood: a script would lose something.
bool canModifyTable(const Dialect &dialect, const TableDefinition &table);
