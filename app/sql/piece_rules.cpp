/*
 * Follows a piece of SQL word by word and mark by mark, to know whether the next semicolon ends it
 * or belongs to a body. Each word goes to the rules of the current stage, or for SQL Server to one
 * set of rules, and these move the stage and open or close blocks on a stack. Many rules compare
 * with the word or mark just before, so everything has to be fed in order. The stage, the stack
 * and the flags last until a restart.
 */
#include "sql/piece_rules.h"

#include "sql/keyword.h"

#include <algorithm>
#include <utility>

PieceRules::PieceRules(const Dialect &dialect)
    : m_dialect(dialect)
{ }

// Assigns a fresh object, so a new field is reset by its own initializer and needs no line here.
void PieceRules::restart()
{
    *this = PieceRules(m_dialect);
}

void PieceRules::word(std::string_view keyword)
{
    // Behind these stands a name or a variable, whatever it is called.
    if (isOneOf(m_previous, {".", "@", "#", "$"})) {
        // In t.end the END is only a name, so it is recorded as a value and opens or closes
        // nothing.
        other();
        return;
    }
    m_complete = false;
    if (isSqlServerType(m_dialect)) {
        sqlServerWord(keyword);
    } else {
        switch (m_stage) {
        case Stage::First:
            firstWord(keyword);
            break;
        case Stage::Header:
            headerWord(keyword);
            break;
        case Stage::SecondWord:
            secondWord(keyword);
            break;
        case Stage::TriggerHead:
        case Stage::EventHead:
        case Stage::RoutineHead:
            mySqlHeadWord(keyword);
            break;
        case Stage::Settings:
            // Behind this FOR the real statement begins, as in SET STATEMENT a=1 FOR SELECT. A FOR
            // in parentheses belongs to an expression.
            if (keyword == "FOR" && m_parentheses == 0)
                m_stage = Stage::First;
            break;
        case Stage::Copy:
            m_copies |= keyword == "STDIN" && m_previous == "FROM" && m_parentheses == 0;
            break;
        case Stage::Body:
            if (isPostgresFamilyType(m_dialect))
                postgresBodyWord(keyword);
            else if (isMySqlType(m_dialect))
                mySqlBodyWord(keyword);
            else if (isSqliteType(m_dialect))
                m_complete = keyword == "END" && m_previous == ";";
            break;
        case Stage::Plain:
            // INSERT ... WITH FUNCTION ... SELECT, CREATE VIEW ... AS WITH FUNCTION ...
            if (isOracleType(m_dialect) && keyword == "WITH")
                m_stage = Stage::SecondWord;
            break;
        }
    }
    // Comes last, because the rules above still need the word before this one.
    m_previous = keyword;
}

void PieceRules::mark(char mark)
{
    // This also happens for ";", so for SQLite endsAtSemicolon() has to be asked before that mark
    // is given here.
    m_complete = false;
    // Has to run while m_previous still says BEGIN. With a ";" behind it, BEGIN stays a
    // transaction and no block opens.
    if (mark != ';')
        openBehindBegin();
    if (mark == '>' && m_previous == ">" && isMySqlType(m_dialect))
        mark = ':'; // a label is <<name>> in the mode for Oracle
    // "again:" leaves the count at 1. In geometry::Parse the first colon adds 1 and the second
    // takes it back.
    if (mark == ':' && isSqlServerType(m_dialect)) // "type::method" is no label
        m_labels += m_previous == ":" ? -1 : 1;
    if (mark == '(') {
        ++m_parentheses;
    } else if (mark == ')') {
        // A stray ")" must not make the count negative, or the tests for 0 would fail from there
        // on.
        m_parentheses = std::max(m_parentheses - 1, 0);
    } else if (mark == ';') {
        m_handler = false;
        if (isSqlServerType(m_dialect)) // none can stand inside parentheses
            m_parentheses = 0;
    }
    m_previous.assign(1, mark);
}

void PieceRules::other()
{
    m_complete = false;
    // The text between the dollars arrives here as one value, and after it no other is expected.
    m_takesDollarText = false;
    openBehindBegin();
    // Keywords come in upper case, so the small letter can't be taken for one.
    m_previous.assign(1, 'a');
}

void PieceRules::firstWord(std::string_view keyword)
{
    const bool isOracle = isOracleType(m_dialect);
    if (isOracle && m_previous == "<") // the name in <<name>> BEGIN
        return;
    // EXPLAIN QUERY PLAN CREATE TRIGGER has a body too.
    if (isSqliteType(m_dialect) && isOneOf(keyword, {"EXPLAIN", "QUERY", "PLAN"}))
        return;
    if (isMySqlType(m_dialect)) {
        mySqlFirstWord(keyword);
        return;
    }
    if (keyword == "CREATE")
        m_stage = Stage::Header;
    else if (keyword == "COPY" && isPostgresFamilyType(m_dialect))
        m_stage = Stage::Copy;
    else if (isOracle && isOneOf(keyword, {"BEGIN", "DECLARE"}))
        m_stage = Stage::Body;
    else if (isOracle && keyword == "WITH") // WITH FUNCTION ... SELECT
        m_stage = Stage::SecondWord;
    else
        m_stage = Stage::Plain;
}

// Of what only two words tell, all of it Oracle's.
void PieceRules::secondWord(std::string_view keyword)
{
    m_isForeign = (m_previous == "JAVA" && keyword == "SOURCE")
        || (m_previous == "MLE" && keyword == "MODULE");
    // CREATE TYPE BODY holds statements, CREATE TYPE t does not. WITH FUNCTION declares a routine,
    // while WITH x is a plain query.
    const bool hasBody = m_isForeign || (m_previous == "TYPE" && keyword == "BODY")
        || (m_previous == "WITH" && isOneOf(keyword, {"FUNCTION", "PROCEDURE"}));
    m_stage = hasBody ? Stage::Body : Stage::Plain;
}

void PieceRules::headerWord(std::string_view keyword)
{
    if (m_previous == "=") // DEFINER = name
        return;
    // These words stand before the kind of object, so the stage stays and the next word decides:
    // CREATE OR REPLACE TRIGGER is settled at TRIGGER.
    if (isOneOf(keyword,
                {"OR", "REPLACE", "TEMP", "TEMPORARY", "EDITIONABLE", "NONEDITIONABLE", "DEFINER",
                 "AGGREGATE"}))
        return;
    if (isOracleType(m_dialect)
        && isOneOf(keyword, {"AND", "RESOLVE", "COMPILE", "NOFORCE"})) // CREATE ... JAVA
        return;
    if (isOracleType(m_dialect) && isOneOf(keyword, {"TYPE", "JAVA", "MLE"})) {
        m_stage = Stage::SecondWord;
        return;
    }
    bool hasBody = false;
    switch (m_dialect.engine) {
    case EngineId::MySql:
        m_stage = keyword == "TRIGGER"                               ? Stage::TriggerHead
            : keyword == "EVENT"                                     ? Stage::EventHead
            : isOneOf(keyword, {"PROCEDURE", "FUNCTION", "LIBRARY"}) ? Stage::RoutineHead
                                                                     : Stage::Plain;
        // Its routines stand between declarations, and nothing tells its own END from theirs.
        if (keyword == "PACKAGE")
            open('B');
        // The block opened for a package is not closed in the Plain stage, so no semicolon ends
        // the piece before restart().
        return;
    case EngineId::Sqlite:
        hasBody = keyword == "TRIGGER";
        break;
    case EngineId::Oracle:
        hasBody = isOneOf(keyword, {"PROCEDURE", "FUNCTION", "TRIGGER", "PACKAGE"});
        break;
    default:
        hasBody = isOneOf(keyword, {"PROCEDURE", "FUNCTION"});
    }
    m_stage = hasBody ? Stage::Body : Stage::Plain;
}

void PieceRules::postgresBodyWord(std::string_view keyword)
{
    // A body given as a text needs no counting. Only BEGIN ATOMIC opens a block, and from then on
    // each CASE needs its own END before the body's END can count.
    if (m_blocks.empty()) {
        if (keyword == "ATOMIC" && m_previous == "BEGIN")
            open('B');
        return;
    }
    if (m_previous == "AS") // a column may be called so
        return;
    if (keyword == "CASE")
        open('C');
    else if (keyword == "END")
        close();
}

static bool opensMySqlBlock(std::string_view keyword)
{
    return isOneOf(keyword, {"BEGIN", "IF", "CASE", "LOOP", "WHILE", "REPEAT", "FOR"});
}

// BEGIN alone opens a transaction. With anything behind it, it opens a block.
void PieceRules::openBehindBegin()
{
    // Every caller asks before m_previous changes, since only the thing behind BEGIN shows which
    // kind it is.
    if (!isMySqlType(m_dialect) || m_stage != Stage::First || m_previous != "BEGIN")
        return;
    m_stage = Stage::Body;
    open('B');
}

// Blocks of MariaDB stand outside of routines too. A second word may have to tell: the first one
// can be a label.
void PieceRules::mySqlFirstWord(std::string_view keyword)
{
    if (m_previous == "<") // the name in <<name>>
        return;
    // The word behind BEGIN is already the first of the body, so it is also passed on: in BEGIN IF
    // the IF opens a second block.
    if (m_previous == "BEGIN" && keyword != "WORK") {
        openBehindBegin();
        mySqlBodyWord(keyword);
    } else if (m_previous == "SET" && keyword == "STATEMENT") {
        m_stage = Stage::Settings;
    } else if (!isOneOf(m_previous, {"", ":", "FOR"})) { // FOR stands behind SET STATEMENT
        // The first word of a plain statement leaves the stage at First, as it could be a label.
        // In "SELECT a" it is the second word that settles it.
        m_stage = Stage::Plain;
    } else if (isOneOf(keyword, {"CREATE", "ALTER"})) {
        m_stage = Stage::Header;
    } else if (keyword == "DECLARE") {
        m_stage = Stage::RoutineHead;
        // Semicolons now end declarations, not the piece, until BEGIN opens the block.
        m_declares = true;
    } else if (keyword != "BEGIN" && opensMySqlBlock(keyword)) {
        m_stage = Stage::Body;
        open(keyword == "REPEAT" ? 'R' : 'B');
    }
}

void PieceRules::mySqlHeadWord(std::string_view keyword)
{
    // In CREATE PROCEDURE IF NOT EXISTS p, the IF follows PROCEDURE and p follows EXISTS, so
    // neither is read as a start of the body.
    const bool isName = isOneOf(
        m_previous, {"PROCEDURE", "FUNCTION", "LIBRARY", "TRIGGER", "EVENT", "EXISTS", "ON"});
    if (m_parentheses > 0 || isName)
        return;
    // Triggers and events become RoutineHead only at EACH ROW or DO. Until then the INSERT of
    // BEFORE INSERT ON t must not pass for the body.
    const bool isRoutine = m_stage == Stage::RoutineHead;
    const bool opensHandler = this->opensHandler(keyword);
    if (keyword == "BEGIN" || opensHandler
        || (isRoutine && !m_declares && opensMySqlBlock(keyword))) {
        m_stage = Stage::Body;
        m_isDeclaration = opensHandler;
        m_handler = false;
        open(keyword == "REPEAT" ? 'R' : 'B');
    } else if (m_declares && keyword == "HANDLER") {
        m_handler = true;
    } else if (!isRoutine) {
        const bool isEnd = m_stage == Stage::EventHead ? keyword == "DO"
                                                       : keyword == "ROW" && m_previous == "EACH";
        if (isEnd)
            m_stage = Stage::RoutineHead;
    } else if (keyword == "RETURNS") {
        // In RETURNS INT RETURN 1 the RETURN is the body. Without RETURNS before it, RETURN names
        // the type and the head goes on.
        m_returns = true;
    } else if (m_previous == "LANGUAGE") {
        m_isScript = keyword != "SQL";
    } else if (m_isScript && keyword == "AS") {
        m_stage = Stage::Plain;
        m_takesDollarText = true;
    } else if (isOneOf(keyword, {"AS", "IS", "DECLARE"})) {
        m_declares = true;
    } else if (!m_declares) {
        // RETURNS SET('x', 'y') and CHARACTER SET are parts of a type, not a SET statement.
        const bool isType = keyword == "SET" && isOneOf(m_previous, {"RETURNS", "CHARACTER"});
        const bool isBody = (keyword == "RETURN" && m_returns)
            || isOneOf(keyword,
                       {"SELECT", "WITH", "VALUES", "SET", "INSERT", "UPDATE", "DELETE", "REPLACE",
                        "CALL", "DO", "SHOW", "EXECUTE", "SIGNAL", "CREATE", "ALTER", "DROP",
                        "TRUNCATE", "RENAME"});
        // A body of one statement opens no block, so the next semicolon ends the piece.
        if (isBody && !isType)
            m_stage = Stage::Plain;
    }
}

// What a handler does stands right behind the last of its conditions.
bool PieceRules::opensHandler(std::string_view keyword) const
{
    // The FOR of HANDLER FOR also looks like a loop, but HANDLER is not among the words that may
    // stand before. The "a" covers conditions given as a number or a text.
    return m_handler
        && (keyword == "BEGIN"
            || (opensMySqlBlock(keyword)
                && isOneOf(m_previous, {"FOUND", "SQLEXCEPTION", "SQLWARNING", ":", "a"})));
}

// BEGIN and END are names too: they count only where a statement begins.
void PieceRules::mySqlBodyWord(std::string_view keyword)
{
    // There is a block here: this stage is entered together with open() and left when the last one
    // closes. The reference must not be used after open() or close(), which change the string.
    char &block = m_blocks.back();
    if (keyword == "HANDLER") {
        m_handler = true;
    } else if (keyword == "UNTIL" && block == 'R') {
        // In UNTIL i > 5 END REPEAT the END follows a value, not a semicolon. The 'U' lets it
        // close the block all the same.
        block = 'U';
    } else if (keyword == "END") {
        if (block == 'C' || block == 'U' || beginsStatement())
            close();
        // After a handler's block in the declarations the head goes on, and the BEGIN of the
        // routine is still to come.
        if (m_blocks.empty())
            m_stage = std::exchange(m_isDeclaration, false) ? Stage::RoutineHead : Stage::Plain;
    } else if (opensHandler(keyword) || (opensMySqlBlock(keyword) && beginsStatement())) {
        // A CASE that begins a statement gets 'B', as it holds statements. The IF of END IF
        // follows END and so opens nothing.
        open(keyword == "REPEAT" ? 'R' : 'B');
        m_handler = false;
    } else if (keyword == "CASE" && m_previous != "END") {
        open('C');
    }
}

bool PieceRules::beginsStatement() const
{
    // Inside a CASE among values, THEN and ELSE lead to values: in THEN IF(x, 1, 2) the IF is a
    // function.
    return m_blocks.back() != 'C'
        && isOneOf(m_previous,
                   {";", ":", "BEGIN", "ATOMIC", "THEN", "ELSE", "DO", "LOOP", "REPEAT"});
}

void PieceRules::sqlServerWord(std::string_view keyword)
{
    const char closed = std::exchange(m_closed, char(0));
    const bool inHeader = m_stage == Stage::Header;
    // The header lasts only while its words follow each other: CREATE, OR and ALTER each set it
    // again, any other word ends it.
    m_stage = Stage::Plain;
    if (m_previous == "BEGIN"
        && isOneOf(keyword, {"TRAN", "TRANSACTION", "DISTRIBUTED", "DIALOG", "CONVERSATION"})) {
        // BEGIN has already opened a block by itself, and BEGIN TRAN takes it back.
        close();
    } else if (m_previous == "END" && keyword == "CONVERSATION") {
        // END CONVERSATION is a statement, so the block that its END closed is opened again.
        // Nothing comes back if none was open.
        if (closed)
            open(closed);
    } else if (isOneOf(keyword, {"BEGIN", "CASE"})) {
        open('B');
    } else if (keyword == "END") {
        close();
    } else if (isOneOf(keyword, {"DECLARE", "RETURN", "GOTO"})) {
        // Variables last only for their batch, and RETURN leaves it, so what follows must stay in
        // the same piece. Semicolons stop counting until restart().
        m_toLine = true;
    } else if (isOneOf(keyword, {"CREATE", "ALTER"}) || (inHeader && keyword == "OR")) {
        m_stage = Stage::Header;
    } else if (inHeader && isOneOf(keyword, {"PROC", "PROCEDURE", "FUNCTION", "TRIGGER"})) {
        m_toLine = true;
    }
}

void PieceRules::open(char block)
{
    m_blocks.push_back(block);
}

void PieceRules::close()
{
    // An END with nothing open is ignored, and m_closed keeps its value.
    if (m_blocks.empty())
        return;
    m_closed = m_blocks.back();
    m_blocks.pop_back();
}

bool PieceRules::endsAtSemicolon() const
{
    switch (m_dialect.engine) {
    case EngineId::MySql:
        return m_blocks.empty() && !(m_declares && m_stage == Stage::RoutineHead);
    case EngineId::SqlServer:
        return m_blocks.empty() && !m_toLine && m_labels == 0; // a GOTO may lead back
    case EngineId::Sqlite:
        // A SQLite body ends only if the last word was an END right behind a semicolon, so the END
        // of a CASE does not count.
        return m_stage != Stage::Body || m_complete;
    case EngineId::Oracle:
        // Nothing leaves the body stage for Oracle but restart(), so no semicolon ends such a
        // piece.
        return m_stage != Stage::Body;
    default:
        return m_blocks.empty() && m_parentheses == 0;
    }
}

bool PieceRules::readsWords() const
{
    if (isSqlServerType(m_dialect)) // what opens in parentheses is closed there too
        return m_parentheses == 0;
    if (m_stage == Stage::Body)
        return !isOracleType(m_dialect);
    // A script routine is already Plain at its AS, but words still matter until its text has
    // passed.
    return m_stage != Stage::Plain || m_takesDollarText;
}
