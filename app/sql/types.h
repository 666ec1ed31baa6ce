#pragma once

#include "sql/dialect.h"

#include <QString>
#include <QStringList>

// The column types that the designer offers, each with its default parameter.
const QStringList &columnTypesForEngine(const Dialect &dialect);

// Their base names, each once.
QStringList columnTypeChoices(const Dialect &dialect);

// The choice that stands for a live column's type; empty when none does. It only marks the entry of
// a picker: the column keeps its own type, whose length or sign the choice does not have.
QString columnTypeChoiceFor(const Dialect &dialect, QStringView type);

bool typeTakesParameter(const Dialect &dialect, QStringView baseName);
QString defaultTypeParameter(const Dialect &dialect, QStringView baseName);

// "10,2" of "decimal(10,2) unsigned".
QString typeParameterOf(QStringView type);

// The type with another parameter, or without one when it is blank. What stands behind the
// parentheses stays: "TIMESTAMP(6) WITH TIME ZONE" keeps its time zone.
QString withTypeParameter(QStringView type, QStringView parameter);

// "Precision", "Size", "Values" or "Length".
QString typeParameterLabel(QStringView baseName);

QString normalizeTypeName(const Dialect &dialect, QStringView type);

// Whether two texts name the same type: blanks, letter case and synonyms make no difference, the
// values of an enum or set do.
bool typesEquivalent(QStringView one, QStringView other);

// A column of Oracle's catalogue, for its type as a statement writes it.
struct OracleColumnType
{
    QString name;
    std::optional<int> bytes;
    std::optional<int> precision;
    std::optional<int> scale;
    std::optional<int> characters;
    bool countsCharacters = false; // its length is meant in characters
};
QString oracleTypeText(const OracleColumnType &type);

// An Oracle type for one that was written for another engine.
QString oracleTypeFor(QStringView type);
