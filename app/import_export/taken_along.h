#pragma once

#include "engines/database_adapter.h"

// What the server drops with a table by a CASCADE, although no statement names it.
struct TakenAlong
{
    TableName relation; // itself, or the table whose foreign key goes
    QString text; // for people
};

// `table`: without a name, all of its schema. Empty where a CASCADE takes nothing else.
QList<TakenAlong> takenAlongWith(EngineSession &session, const EngineRow &row,
                                 const TableName &table);

// All of them in one line; empty without any.
QString textOf(const QList<TakenAlong> &objects);
