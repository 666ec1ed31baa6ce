/*
 * Handles what SQL*Plus, rather than the server, makes of an Oracle script. A table sorts commands
 * by what becomes of them, and SqlPlusScript::follow() turns each line into an instruction for
 * whoever runs the script. It also remembers the mark of variables and whether commands for the
 * client were seen. hasVariable() depends on both, so lines must be followed in script order,
 * before the statements behind them are checked. The free functions turn EXECUTE into a block,
 * keep literals whole in scripts for the client, and word the messages.
 */
#include "sql/sqlplus.h"

#include "sql/code_reader.h"
#include "sql/statement.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace {

// follow() evaluates Followed commands, answers Refused ones with Unknown, and the other two with
// Nothing.
enum class Use { PassedOver, Followed, Executed, Refused };

struct CommandWord
{
    std::string_view word;
    // "EXEC" and "EXECUT" both mean EXECUTE, "EXE" does not.
    size_t shortest; // letters of it that say enough
    Use use = Use::PassedOver;
};

} // namespace

static constexpr CommandWord commandWords[] = {
    {"REMARK", 3},
    {"PROMPT", 3},
    {"SET", 3, Use::Followed},
    {"EXECUTE", 4, Use::Executed},
    {"SPOOL", 3},
    {"SHOW", 3},
    {"COLUMN", 3},
    {"WHENEVER", 8, Use::Followed},
    {"EXIT", 4, Use::Followed},
    {"QUIT", 4, Use::Followed},
    {"DEFINE", 3}, // where the variable is used, the script is refused
    {"UNDEFINE", 5},
    {"ATTRIBUTE", 4},
    {"BREAK", 3},
    {"BTITLE", 3},
    {"CLEAR", 2},
    {"COMPUTE", 4},
    {"DESCRIBE", 4},
    {"HELP", 4},
    {"HISTORY", 4},
    {"LIST", 1},
    {"PAUSE", 3},
    {"PRINT", 3},
    {"REPFOOTER", 4},
    {"REPHEADER", 4},
    {"STORE", 5},
    {"TIMING", 4},
    {"TTITLE", 3},
    {"ACCEPT", 3, Use::Refused},
    {"APPEND", 1, Use::Refused},
    {"ARCHIVE", 7, Use::Refused},
    {"CHANGE", 1, Use::Refused},
    {"CONNECT", 4, Use::Refused},
    {"COPY", 4, Use::Refused},
    {"DEL", 3, Use::Refused},
    {"DISCONNECT", 4, Use::Refused},
    {"EDIT", 2, Use::Refused},
    {"GET", 3, Use::Refused},
    {"HOST", 2, Use::Refused},
    {"INPUT", 1, Use::Refused},
    {"PASSWORD", 5, Use::Refused},
    {"RECOVER", 7, Use::Refused},
    {"RUN", 1, Use::Refused},
    {"SAVE", 3, Use::Refused},
    {"SHUTDOWN", 8, Use::Refused},
    {"START", 3, Use::Refused},
    {"STARTUP", 7, Use::Refused},
    {"VARIABLE", 3, Use::Refused},
    {"XQUERY", 6, Use::Refused},
};

// The first match in the table wins. Letters are compared exactly, so the word must be in upper
// case. An empty word matches nothing, as each `shortest` is at least 1.
static const CommandWord *commandOf(std::string_view word)
{
    const auto *const found = std::find_if(
        std::begin(commandWords), std::end(commandWords), [word](const CommandWord &command) {
            return word.size() >= command.shortest && command.word.starts_with(word);
        });
    return found == std::end(commandWords) ? nullptr : found;
}

bool isSqlPlusCommand(std::string_view word)
{
    return commandOf(word) != nullptr;
}

bool isSqlBehindSet(std::string_view word)
{
    return isOneOf(word, {"ROLE", "TRANSACTION", "CONSTRAINT", "CONSTRAINTS"});
}

// A "-" at the end of a line of a command leads on to the next one.
static QString joinedLines(QString command)
{
    static const QRegularExpression join(u"-(\\r\\n|\\r|\\n)"_s);
    return command.replace(join, u" "_s);
}

// "EXEC p(1);" loses its head and its trailing ";" and becomes "BEGIN p(1); END;". If the text
// contains "--", a line feed goes before the closing ";", which the comment would swallow
// otherwise. Continued lines are joined first, so that no "-" of the client reaches the server.
QString withoutExecute(const QString &statement)
{
    if (!statement.startsWith("EXEC"_L1, Qt::CaseInsensitive))
        return statement;
    // The \b keeps longer words, such as EXECUTIONS, from being taken for the command.
    static const QRegularExpression head(u"^EXEC(U|UT|UTE)?\\b"_s,
                                         QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression end(u"[;\\s]+$"_s);
    QString work = joinedLines(statement);
    if (!head.match(work).hasMatch())
        return statement;
    work.remove(head).remove(end);
    const auto close = work.contains("--"_L1) ? "\n; END;"_L1 : "; END;"_L1; // behind a comment
    return "BEGIN "_L1 + work.trimmed() + close;
}

QStringList sqlPlusHead()
{
    return {u"SET DEFINE OFF"_s, u"SET SQLBLANKLINES ON"_s};
}

// Whether the line feed between the two lines must leave the literal. It must if the first ends in
// ";" or "-", blanks aside, or if the next begins with "#" or holds only "/" or ".". A last line,
// with no line feed behind it, does not count as alone.
static bool isForSqlPlus(std::string_view line, std::string_view next, bool isLast)
{
    constexpr std::string_view blanks = " \t\r";
    const size_t end = line.find_last_not_of(blanks);
    if (end != line.npos && (line[end] == ';' || line[end] == '-'))
        return true;
    const size_t start = next.find_first_not_of(blanks);
    if (start == next.npos)
        return false;
    const bool isAlone = !isLast && next.find_last_not_of(blanks) == start;
    return next[start] == '#' || (isAlone && (next[start] == '/' || next[start] == '.'));
}

// From `start` on, each line feed must stand within a literal, as a quote is closed before it and
// opened behind it. 'a;' continued by 'b' on the next line becomes 'a;' || CHR(10) || and, on a
// new line, 'b'. The text is changed only at the end, because the view refers to it during the
// loop.
void keepLinesFromSqlPlus(std::string &sql, size_t start)
{
    const std::string_view text(sql);
    std::string kept;
    size_t taken = start;
    for (size_t line = start, end = text.find('\n', start); end != text.npos;) {
        const size_t next = text.find('\n', end + 1);
        if (isForSqlPlus(text.substr(line, end - line), text.substr(end + 1, next - end - 1),
                         next == text.npos)) {
            kept.append(text.substr(taken, end - taken)).append("' || CHR(10) ||\n'");
            taken = end + 1;
        }
        line = end + 1;
        end = next;
    }
    if (taken > start)
        sql.replace(start, taken - start, kept);
}

QString sqlPlusRefusal(QStringView piece, bool isCommand)
{
    if (isCommand) {
        static const QRegularExpression blank(u"\\s"_s);
        return u"%1 is a command of SQL*Plus that cannot be followed here."_s.arg(
            piece.toString().section(blank, 0, 0));
    }
    return u"The statement holds a variable of SQL*Plus (&name), which nobody fills in here. "
           "Put its value there, or SET DEFINE OFF in front of the statement."_s;
}

QString unrepeatedNote(QStringView statement)
{
    const StatementInfo info = statementInfo({EngineId::Oracle}, statement);
    if (info.role != StatementRole::Write || info.changesSchema)
        return {};
    return u"The statement in front of this \"/\" ran once. SQL*Plus would run it again."_s;
}

SqlPlusCommand SqlPlusScript::follow(QStringView line)
{
    // This comes before m_isForClient is set, so a "/" alone does not turn an "&" within texts
    // into a variable.
    if (line.startsWith(u'/'))
        return {SqlPlusCommand::Repeat};
    static const QRegularExpression blanks(u"[\\s;]+"_s);
    m_isForClient = true;
    const QStringList words
        = joinedLines(line.toString()).toUpper().split(blanks, Qt::SkipEmptyParts);
    const CommandWord *const command = commandOf(words.value(0).toStdString());
    // A line without words finds no command either and is Unknown.
    if (!command || command->use == Use::Refused) // such as @file
        return {SqlPlusCommand::Unknown};
    if (command->use != Use::Followed)
        return {};
    const bool rollsBack = words.contains("ROLLBACK"_L1);
    if (command->word == "SET")
        return set(words);
    if (command->word != "WHENEVER")
        return {SqlPlusCommand::Exit, rollsBack};
    if (words.value(1) == "OSERROR"_L1)
        return {};
    if (words.value(1) == "SQLERROR"_L1 && words.value(2) == "EXIT"_L1)
        return {SqlPlusCommand::StopOnError, rollsBack};
    // CONTINUE with COMMIT or ROLLBACK would end the transaction at an error, which changes what
    // is kept, so it is Unknown.
    const bool onlyGoesOn = words.value(1) == "SQLERROR"_L1 && words.value(2) == "CONTINUE"_L1
        && !rollsBack && !words.contains("COMMIT"_L1);
    return {onlyGoesOn ? SqlPlusCommand::GoOnAfterError : SqlPlusCommand::Unknown};
}

// Most settings are about how results are printed. These change what a statement is.
SqlPlusCommand SqlPlusScript::set(const QStringList &words)
{
    // One SET may hold several settings, so each word but the last is tried as a name with the
    // next as its value. In "SET ECHO OFF DEFINE OFF" this reaches DEFINE without knowing ECHO.
    for (qsizetype i = 1; i + 1 < words.size(); ++i) {
        const QString &name = words[i];
        const QString &value = words[i + 1];
        const auto is = [&name](QLatin1StringView whole, qsizetype shortest) {
            return name.size() >= shortest && whole.startsWith(name);
        };
        const bool isOff = value == "OFF"_L1;
        if (is("DEFINE"_L1, 3) || is("SCAN"_L1, 4)) {
            const bool isMark = value.size() == 1 || value.size() == 3; // quoted
            // OFF is tested first, because its three letters would pass for a quoted mark. '^' in
            // quotes has size 3 and gives index 1, a bare ^ gives index 0, and ON falls back to
            // "&".
            m_mark = isOff ? QChar() : isMark ? value[value.size() / 2] : QChar(u'&');
        } else if ((is("ESCAPE"_L1, 3) || is("CMDSEP"_L1, 4)) && !isOff) {
            return {SqlPlusCommand::Unknown};
        } else if (is("SQLTERMINATOR"_L1, 4) && value != "ON"_L1) {
            return {SqlPlusCommand::Unknown};
        } else if (is("EXITCOMMIT"_L1, 5) && isOff) { // nothing would be kept
            return {SqlPlusCommand::Unknown};
        }
    }
    return {};
}

template <class Unit>
static bool hasVariable(std::basic_string_view<Unit> statement, Unit mark, bool isInTexts)
{
    // A null mark means that variables are off. Without the mark in the text, no tokens need to be
    // read.
    if (mark == Unit(0) || statement.find(mark) == statement.npos)
        return false;
    // The mark counts only before a letter, a digit, "_" or a second mark: "&name" and "&&1" are
    // variables, "a & b" is not. Setting the bit 0x20 makes capital letters small.
    const auto isNamed = [&](size_t place) {
        const Unit next = place + 1 < statement.size() ? statement[place + 1] : Unit(0);
        return next == mark || next == '_' || (next >= '0' && next <= '9')
            || ((next | 0x20) >= 'a' && (next | 0x20) <= 'z');
    };
    CodeReader<Unit> code({EngineId::Oracle}, statement);
    while (code.next()) {
        const bool isText = code.kind() == TokenKind::Text || code.kind() == TokenKind::QuotedName;
        // Marks in texts and quoted names count only once the script has shown a command for the
        // client.
        if (isText && !isInTexts)
            continue;
        const size_t end = code.end();
        // A mark found beyond the end of this token is left to the token that holds it.
        for (size_t at = statement.find(mark, code.start()); at < end;
             at = statement.find(mark, at + 1)) {
            if (isNamed(at))
                return true;
        }
    }
    return false;
}

bool SqlPlusScript::hasVariable(QStringView statement) const
{
    return ::hasVariable(unitsOf(statement), char16_t(m_mark.unicode()), m_isForClient);
}

bool SqlPlusScript::hasVariable(QByteArrayView statement) const
{
    return ::hasVariable(unitsOf(statement), m_mark.toLatin1(), m_isForClient);
}
