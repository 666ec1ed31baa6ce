/*
 * Reads the head of a CREATE or ALTER statement token by token to learn which stored object it
 * compiles. Running out of tokens before the name, or meeting another kind of object, gives none.
 */
#include "engines/oracle/compiled_object.h"

#include "sql/code_reader.h"

using namespace Qt::StringLiterals;

std::optional<CompiledObject> CompiledObject::fromText(QStringView statement)
{
    CodeReader<char16_t> code({EngineId::Oracle}, unitsOf(statement));
    if (!code.next() || !isOneOf(code.keyword(), {"CREATE", "ALTER"}))
        return std::nullopt;
    const bool alters = code.keyword() == "ALTER";
    if (!code.next())
        return std::nullopt;
    // CREATE OR REPLACE FORCE EDITIONABLE VIEW
    while (isOneOf(code.keyword(),
                   {"OR", "REPLACE", "NO", "FORCE", "NOFORCE", "EDITIONABLE", "NONEDITIONABLE",
                    "EDITIONING"})) {
        if (!code.next())
            return std::nullopt;
    }
    if (!isOneOf(code.keyword(), {"PROCEDURE", "FUNCTION", "PACKAGE", "TRIGGER", "TYPE", "VIEW"}))
        return std::nullopt;
    CompiledObject object{.type = toString(code.text()).toUpper()};
    if (!code.next())
        return std::nullopt;
    if (isOneOf(code.keyword(), {"BODY"})) {
        object.type += " BODY"_L1;
        if (!code.next())
            return std::nullopt;
    }
    // Three steps, over NOT and EXISTS, to land on the name.
    if (code.keyword() == "IF") { // IF NOT EXISTS
        for (int words = 0; words < 3; ++words) {
            if (!code.next())
                return std::nullopt;
        }
    }
    const auto name = [&code] {
        const QString text = toString(code.text());
        // Quotes keep the case: "Emp" becomes Emp, while a bare emp becomes EMP.
        return code.kind() == TokenKind::QuotedName ? text.sliced(1).chopped(1) : text.toUpper();
    };
    object.name = name();
    bool goesOn = code.next();
    if (goesOn && code.isMark('.') && code.next()) {
        // What was read first was the schema: for hr.p, name() now reads P, and HR moves over.
        object.schema = std::exchange(object.name, name());
        goesOn = code.next();
    }
    // ALTER PACKAGE p COMPILE DEBUG BODY
    const bool canHaveBody = object.type == "PACKAGE"_L1 || object.type == "TYPE"_L1;
    // ALTER PACKAGE p COMPILE takes in the body too, unless the word SPECIFICATION follows further
    // on. CREATE PACKAGE p compiles no body, and PACKAGE BODY is a type by itself.
    object.withBody = alters && canHaveBody;
    for (; goesOn && object.withBody; goesOn = code.next())
        object.withBody = code.keyword() != "SPECIFICATION";
    return object;
}
