#pragma once

#include "engines/table_definition.h"

// One column as a form holds it.
struct ColumnDraft
{
    QString existingName; // in the database; empty: a new column
    QString sourceName; // the column that a new one copies
    bool copiesRows = false;
    QString nameWhenEmpty = QStringLiteral("column_name");

    QString name;
    QString type; // with its parameter
    bool isPrimaryKey = false;
    bool notNull = false;
    bool unique = false;
    bool autoIncrement = false;
    bool uuidDefault = false;
    // A text whose flag is off is only kept for its return.
    bool hasDefault = false;
    QString defaultValue;
    bool hasCheck = false;
    QString checkExpression;
    bool isForeignKey = false;
    QString referencedSchema; // empty: that of the table
    QString referencedTable;
    QString referencedColumn;
    QString onDeleteAction = QStringLiteral("NO ACTION");
    bool isRemoved = false; // it goes with Save, and can be taken back until then

    // As the script writes it.
    QString writtenName() const;
    QString writtenDefault() const;
    bool hasReference() const
    {
        return isForeignKey && !referencedTable.isEmpty() && !referencedColumn.isEmpty();
    }
    bool defaultsToNull() const
    {
        return hasDefault && defaultValue.trimmed().toUpper() == QLatin1String("NULL");
    }

    bool operator==(const ColumnDraft &) const = default;
};

// A table as the forms hold it: one that stands, or a new one.
struct TableDraft
{
    QString schema;
    QString existingName; // in the database; empty: a new table
    QString name;
    QString comment;
    QList<ColumnDraft> columns;

    QString writtenName() const;

    bool operator==(const TableDraft &) const = default;
};

// The form on a table that nobody has edited yet.
TableDraft draftOf(const Dialect &dialect, const TableDefinition &table);

// What the user had edited on one state of the table, on another. Half done by the draft's own
// script, a new name stands for a column that has it by now; else it is somebody else's.
TableDraft movedDraft(const Dialect &dialect, const TableDraft &edited,
                      const TableDefinition &before, const TableDefinition &now, bool isHalfDone);
