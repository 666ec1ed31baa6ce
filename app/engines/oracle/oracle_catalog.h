#pragma once

#include "engines/engine_catalog.h"

std::shared_ptr<const EngineCatalog> oracleCatalog();

// Adds the primary key of the table, and its unique ones.
void readOracleKeys(EngineSession &session, TableDefinition &table);

// How the table's columns are numbered that have numbers of their own, by name, as a statement says
// it: "BY DEFAULT ON NULL".
QHash<QString, QString> identityKinds(EngineSession &session, const TableName &table);

// Which rows of all_tab_cols are columns that somebody made, invisible ones too.
extern const char ownColumns[];

// Texts that the catalogue keeps in columns of type LONG, which no statement reads otherwise: each
// row of the query as VARCHAR2, of at most 4,000 bytes, in the order of the columns.
QString readLongs(const QString &query, const QStringList &columns);
