#pragma once

#include "engines/engine_catalog.h"

struct ErdTable
{
    QString schema;
    QString name;
    QList<ColumnSummary> columns; // empty when the role may see none

    bool operator==(const ErdTable &) const = default;
};

// Leads from a column of a foreign key to the one that it refers to, by their places in the model.
struct ErdRelation
{
    int fromTable = 0;
    int fromColumn = 0;
    int toTable = 0;
    int toColumn = 0;

    auto operator<=>(const ErdRelation &) const = default;
};

// The tables of a schema or database and what joins them.
struct ErdModel
{
    QList<ErdTable> tables;
    QList<ErdRelation> relations; // one for each pair of columns
    QString relationsError; // why there are none

    int placeOf(const ErdTable &table) const; // by its name; -1: it is not there

    bool operator==(const ErdModel &) const = default;
};

struct ErdScope
{
    QString database;
    QString schema; // empty: the whole database
};

// Four statements at most, but for SQLite. Raises the EngineError of what cannot be read; only
// refused foreign keys leave the tables without relations.
ErdModel readErdModel(const EngineCatalog &catalog, EngineSession &session, const ErdScope &scope);
