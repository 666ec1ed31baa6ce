#pragma once

#include "designer/table_script.h"

// The flags of a column, in the order in which forms show them.
enum class ColumnFlag {
    PrimaryKey,
    NotNull,
    Unique,
    AutoIncrement,
    Uuid,
    ForeignKey,
    Default,
    Check
};

// What a flag looks like on one column.
struct FlagState
{
    bool isOn = false;
    bool isEnabled = true;
    QString hint; // its tool tip, which also says why it is disabled
};

// The rules between the fields of a column: which flags it can have, and what one does to others.
class ColumnEdits
{
public:
    // `table` is empty for a new one.
    ColumnEdits(const DesignedServer &server, const TableDefinition &table, TableDraft &draft)
        : m_server(server)
        , m_table(table)
        , m_draft(draft)
    { }

    FlagState flag(const ColumnDraft &column, ColumnFlag flag) const;
    void setFlag(ColumnDraft &column, ColumnFlag flag, bool isOn);
    // The entries of the type picker. The marked one stands for the type that the column has:
    // picking it changes nothing.
    QStringList typeChoices(const ColumnDraft &column) const;
    QString markedType(const ColumnDraft &column) const;
    void pickType(ColumnDraft &column, const QString &type);
    void setParameter(ColumnDraft &column, const QString &parameter);
    // After every edit: what another field has made impossible.
    void settle();

private:
    const ColumnDefinition *definitionOf(const ColumnDraft &column) const;
    bool canCount(const ColumnDraft &column) const;
    QString keyWithOthers(const ColumnDraft &column, ColumnFlag flag) const;

    const DesignedServer &m_server;
    const TableDefinition &m_table;
    TableDraft &m_draft;
};
