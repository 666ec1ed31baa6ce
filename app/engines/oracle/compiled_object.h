#pragma once

#include <QString>

#include <optional>

// What a statement compiles. The server keeps it also when its text is wrong, and tells the errors
// only to those who ask.
struct CompiledObject
{
    QString schema; // empty: not named
    QString name; // as the catalogue has it
    QString type; // "PACKAGE BODY"
    bool withBody = false; // of the package or type, which has errors of its own

    // None for statements that compile nothing.
    static std::optional<CompiledObject> fromText(QStringView statement);
};
