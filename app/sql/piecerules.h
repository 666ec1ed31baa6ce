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
    void restart();

private:
    enum class Stage { First, Header, SecondWord, Body, Copy, Plain };

    void firstWord(std::string_view keyword);
    void headerWord(std::string_view keyword);
    void postgresBodyWord(std::string_view keyword);
    void mySqlBodyWord(std::string_view keyword);
    void sqlServerWord(std::string_view keyword);
    bool beginsStatement() const;
    void open(char block);
    void close();

    Dialect m_dialect;
    Stage m_stage = Stage::First;
    std::string m_previous; // keyword or mark; "a" for names and values
    std::string m_blocks; // open ones, innermost last: 'B' for BEGIN, 'C' for CASE
    char m_closed = 0; // the block that the word before closed
    int m_parentheses = 0;
    bool m_copies = false;
    bool m_handler = false; // in the head of a handler, whose BEGIN follows its conditions
    bool m_complete = false; // the END of a SQLite trigger stands before
    bool m_toLine = false; // only a client line ends the piece
};
