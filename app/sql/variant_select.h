#pragma once

#include <QList>
#include <QString>

// Clients of SQL Server get a sql_variant without its type, and some of them not at all: the server
// has to make texts of them.

// For the list of a SELECT. The column keeps its name, which comes quoted.
QString variantAsText(const QString &name);

// The same rows, with a text in each column that is marked as a sql_variant. All columns are called
// otherwise. Empty where the SELECT has a form that cannot stand inside another one.
QString selectVariantsAsTexts(QStringView select, const QList<bool> &areVariants);
