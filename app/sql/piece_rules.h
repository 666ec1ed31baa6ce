#pragma once

#include "sql/dialect.h"

#include <string>
#include <string_view>

// Tells from the words and marks of a piece whether a ";" ends it: bodies of triggers and routines
// hold statements of their own.
class PieceRules
{
public:
    explicit PieceRules(const Dialect &dialect);

    void word(std::string_view keyword); // in upper case
    void mark(char mark);
    void other(); // a number, a text, a quoted name

    bool endsAtSemicolon() const;
    // False once nothing but marks can matter up to the end of the piece.
    bool readsWords() const;
    bool copiesFromStdin() const { return m_copies; }
    // Up to a line with "/" the piece is written in another language.
    bool holdsForeignCode() const { return m_isForeign; }
    // MySQL has its routines in JavaScript between $$ and $$. Elsewhere that is a name there.
    bool takesDollarText() const { return m_takesDollarText; }
    void restart();

private:
    enum class Stage {
        First,
        Header,
        SecondWord,
        Settings, // of SET STATEMENT, up to the statement that they are for
        TriggerHead,
        EventHead,
        RoutineHead, // up to the first statement of the body
        Body,
        Copy,
        Plain
    };

    void firstWord(std::string_view keyword);
    void secondWord(std::string_view keyword);
    void headerWord(std::string_view keyword);
    void postgresBodyWord(std::string_view keyword);
    void openBehindBegin();
    void mySqlFirstWord(std::string_view keyword);
    void mySqlHeadWord(std::string_view keyword);
    void mySqlBodyWord(std::string_view keyword);
    void sqlServerWord(std::string_view keyword);
    bool opensHandler(std::string_view keyword) const;
    bool beginsStatement() const;
    void open(char block);
    void close();

    Dialect m_dialect;
    Stage m_stage = Stage::First;
    std::string m_previous; // keyword or mark; "a" for names and values
    // Open ones, innermost last: 'B' holds statements, 'R' is a REPEAT, 'U' one at its UNTIL, 'C' a
    // CASE among values.
    std::string m_blocks;
    char m_closed = 0; // the block that the word before closed
    int m_parentheses = 0;
    bool m_copies = false;
    bool m_isForeign = false;
    bool m_isScript = false; // a routine of MySQL in another language than SQL
    bool m_takesDollarText = false;
    bool m_declares = false; // behind the AS or IS of a routine, in the mode for Oracle
    bool m_returns = false; // the head of a function has told its type
    bool m_handler = false; // in the head of a handler, whose BEGIN follows its conditions
    bool m_isDeclaration = false; // the open block is a handler's, and declarations go on behind it
    bool m_complete = false; // the END of a SQLite trigger stands before
    int m_labels = 0; // of SQL Server
    bool m_toLine = false; // only a client line ends the piece
};
