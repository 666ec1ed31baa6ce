/*
 * Reads an import script from beginning to end without sending a statement, and either gathers
 * what it finds in a ScriptLook or throws a refusal that names the trouble. look() takes pieces
 * from the splitter and lets readMore() feed it the next part of the file when none is ready.
 * take() then sends a piece through the checks for client commands and encodings, and on to
 * noteFilled() for rows or noteEffect() for other statements. Pieces must be taken in script
 * order, because settings, keys, triggers and objects met earlier decide how later statements are
 * read and judged.
 */
#include "import_export/script_look.h"

#include "engines/engine_error.h"
#include "import_export/client_command.h"
#include "import_export/import_file.h"
#include "sql/blanks.h"
#include "sql/code_reader.h"
#include "sql/file_text.h"
#include "sql/inserts.h"
#include "sql/names.h"
#include "sql/script.h"
#include "sql/sqlcmd.h"
#include "sql/sqlplus.h"

#include <QByteArrayMatcher>

using namespace Qt::StringLiterals;

// Where the server takes none.
static QString copyRefusal()
{
    return u"This SQL dump file contains 'COPY FROM stdin' statements. Please export "
           "your PostgreSQL dump using the '--inserts' flag (e.g., pg_dump "
           "--inserts) to ensure compatibility with KORVEL."_s;
}

// Files that are often taken for scripts, and scripts that their maker wrote for another server.
static void checkHead(QByteArrayView head, const Dialect &dialect)
{
    if (head.startsWith("PGDMP")) {
        throw refusal(u"This is an archive for pg_restore, not a SQL script. Dump the "
                      "database again as plain text."_s);
    }
    // The last but one mark is written as two literals because a hex escape runs on as long as hex
    // digits follow: joined, the 7 would be swallowed by it.
    for (const QByteArrayView packed :
         {QByteArrayView("\x1f\x8b"), QByteArrayView("PK\x03\x04"), QByteArrayView("BZh"),
          QByteArrayView("\xfd"
                         "7zXZ"),
          QByteArrayView("\x28\xb5\x2f\xfd")}) {
        if (head.startsWith(packed))
            throw refusal(u"This file is packed. Unpack it first."_s);
    }
    // Only the first 400 bytes are searched, or fewer if the first read is shorter. The makers put
    // their mark near the top, though not always at the very first byte, and the same words
    // further down may just be data.
    const QByteArray start = head.first(std::min(head.size(), qsizetype(400))).toByteArray();
    struct Maker
    {
        const char *mark;
        const char *name;
        bool fits;
    };
    const Maker makers[] = {
        {"-- PostgreSQL database", "PostgreSQL", isPostgresFamilyType(dialect)},
        {"-- MySQL dump", "MySQL", isMySqlType(dialect)},
        {"-- MariaDB dump", "MariaDB", isMySqlType(dialect)},
        {"PRAGMA foreign_keys=OFF;", "SQLite", isSqliteType(dialect)},
    };
    for (const Maker &maker : makers) {
        // A mark alone is no reason to refuse: it must belong to a family that the connection is
        // not of. So a MariaDB dump passes on a MySQL connection and is stopped on a PostgreSQL
        // one.
        if (!maker.fits && start.contains(maker.mark)) {
            throw refusal(u"This script was written for %1."_s.arg(QLatin1String(maker.name)));
        }
    }
}

// A line that its client reads too late, because the statement in front of it has no end: what
// follows would run out of the bodies of routines. -1: there is none.
static qsizetype lateDelimiterIn(const Dialect &dialect, QByteArrayView statement)
{
    static const QByteArrayMatcher large("\nDELIMITER ");
    static const QByteArrayMatcher small("\ndelimiter ");
    // A plain byte search comes first, so that a long statement without the word at the beginning
    // of a later line is not read token by token.
    if (large.indexIn(statement) < 0 && small.indexIn(statement) < 0)
        return -1;
    CodeReader<char> code(dialect, unitsOf(statement));
    while (code.next()) {
        // The byte search also hits lines inside quoted texts, so the tokens decide. The test for
        // 0 must stay in front, as the one behind it looks at the byte before the word.
        if (code.keyword() != "DELIMITER" || code.start() == 0
            || statement[code.start() - 1] != '\n')
            continue;
        const QByteArrayView rest = statement.sliced(code.end());
        // The mark is the rest of the line: "DELIMITER //" and a line feed give "//", and trimming
        // drops a carriage return. With no line feed behind it indexOf() gives -1, which becomes
        // 0, so the mark is empty and matches nothing.
        const QByteArrayView mark
            = rest.first(std::max(rest.indexOf('\n'), qsizetype(0))).trimmed();
        // Only usual marks count, since a column may bear this name too: "delimiter int," in a
        // line of a CREATE TABLE gives "int," and is passed over.
        if (isOneOf(unitsOf(mark), {"//", "$$", ";;", "|", "||", "$", "/"}))
            return code.start();
    }
    return -1;
}

// Where the server's own client finds a command of its own in a statement, and would do something
// else than to send it; -1: nowhere.
static qsizetype commandIn(const Dialect &dialect, const SqlPiece &piece, QByteArrayView statement)
{
    // 0 stands for the beginning of the piece: all of it is a command that cannot be followed. A
    // command that clientCommand() knows gives -1 and is no obstacle.
    if (piece.kind == PieceKind::ClientCommand)
        return clientCommand(statement).kind == ClientCommand::Unknown ? 0 : -1;
    // For the other servers the splitter's finding is the answer. MySQL and SQLite get a further
    // look at the first words here if the splitter found nothing.
    if (piece.command >= 0 || !(isMySqlType(dialect) || isSqliteType(dialect)))
        return piece.command;
    CodeReader<char> code(dialect, unitsOf(statement));
    if (!code.next())
        return -1;
    const qsizetype start = code.start();
    if (isSqliteType(dialect))
        return code.isMark('.') ? start : -1;
    if (code.keyword() == "USE") { // "USE shop DROP TABLE t" would name it all
        // The first next() steps onto the name, the second looks for anything behind it. "USE
        // shop" ends there and is fine; with "DROP" behind it the whole statement is reported from
        // USE on.
        code.next();
        return code.next() ? start : -1;
    }
    // The keyword has to be judged before next() moves the reader on. A command word with ":"
    // behind it is a label of a block and goes on to the search for a late DELIMITER.
    const bool isCommand = isMySqlCommand(code.keyword());
    const bool isLabel = code.next() && code.isMark(':');
    return isCommand && !isLabel ? start : lateDelimiterIn(dialect, statement);
}

// Whether it lies in a schema, and not where its table does, such as an index.
static bool hasSchema(const NamedObject &object)
{
    // A name with "#" in front is a temporary table of SQL Server, which lives in tempdb whatever
    // schema is chosen, so a missing schema does no harm there.
    return !object.name.startsWith(u'#')
        && isOneOf(unitsOf(object.type), {"FUNCTION", "PROCEDURE", "TABLE", "TRIGGER", "TYPE"});
}

// Foreign keys, or all triggers with them, by whatever the server has for it.
static bool switchesChecks(QByteArrayView statement)
{
    // Settings are short; the limit spares big statements the copy in small letters. The value is
    // not looked at, so switching the checks on again counts as well as switching them off.
    constexpr qsizetype longest = 1000;
    if (statement.size() > longest)
        return false;
    const QByteArray text = statement.toByteArray().toLower();
    return text.contains("foreign_key_checks") || text.contains("session_replication_role")
        || text.contains("disable trigger");
}

// A table, a lock or the like, and rows behind it: a ";" is missing.
static bool hidesRows(const Dialect &dialect, QByteArrayView statement)
{
    CodeReader<char> code(dialect, unitsOf(statement));
    // Behind CREATE the second word decides, else the first. CREATE TRIGGER or CREATE PROCEDURE
    // must not get further than this, because an INSERT in their bodies is quite in order.
    const bool isMade = code.next() && code.keyword() == "CREATE" && code.next();
    if (!isOneOf(code.keyword(),
                 isMade ? std::initializer_list<std::string_view>{"INDEX", "TABLE"}
                        : std::initializer_list<std::string_view>{"ALTER", "BEGIN", "COMMIT",
                                                                  "DELETE", "DROP", "LOCK", "START",
                                                                  "TRUNCATE", "UNLOCK"}))
        return false;
    int depth = 0;
    while (code.next()) {
        // Only words outside of parentheses count, and INTO must follow, as REPLACE is also the
        // name of a function. "DROP TABLE t INSERT INTO t VALUES (1)" is found at its INSERT.
        depth += int(code.isMark('(')) - int(code.isMark(')'));
        if (depth == 0 && isOneOf(code.keyword(), {"INSERT", "REPLACE"}) && code.next()
            && code.keyword() == "INTO")
            return true;
    }
    return false;
}

// Of SQL Server, which needs no ";": rows or a setting, and something else behind them.
static bool isCrowded(const Dialect &dialect, QByteArrayView statement)
{
    if (!isSqlServerType(dialect))
        return hidesRows(dialect, statement);
    CodeReader<char> code(dialect, unitsOf(statement));
    if (!code.next() || !isOneOf(code.keyword(), {"INSERT", "SET"}))
        return false;
    int depth = 0;
    // An INSERT may take its rows from a SELECT or EXEC, so these begin another statement only
    // behind VALUES. "INSERT INTO t SELECT 1" is one statement, "INSERT INTO t VALUES (1) SELECT
    // 2" is two. A SET has no such rows, so for it they count from the start.
    bool hasValues = code.keyword() == "SET";
    while (code.next()) {
        depth += int(code.isMark('(')) - int(code.isMark(')'));
        if (depth > 0)
            continue;
        hasValues |= code.keyword() == "VALUES";
        if (isOneOf(code.keyword(),
                    {"INSERT", "SET", "UPDATE", "DELETE", "MERGE", "CREATE", "ALTER", "DROP",
                     "TRUNCATE"})
            || (hasValues && isOneOf(code.keyword(), {"EXEC", "EXECUTE", "SELECT"})))
            return true;
    }
    return false;
}

// The encoding of the texts to come, where the second half of a letter may look like a backslash;
// empty for all others, none where the statement says nothing of it.
static std::optional<QByteArray> deceptiveEncoding(const Dialect &dialect, QByteArrayView statement)
{
    CodeReader<char> code(dialect, unitsOf(statement));
    if (!code.next() || code.keyword() != "SET")
        return {};
    const QByteArray text = statement.toByteArray().toLower();
    // None and empty differ for the caller: a SET of something else leaves the known encoding in
    // force, while "SET NAMES utf8mb4" ends it. Names of collations such as gbk_chinese_ci are
    // found too, since a part of the text is enough.
    if (!text.contains("names") && !text.contains("character") && !text.contains("charset"))
        return {};
    for (const char *name : {"big5", "cp932", "gb18030", "gbk", "sjis"}) {
        if (text.contains(name))
            return name;
    }
    return QByteArray();
}

// Walks letter by letter, as a backslash counts only as the second byte of a letter. In sjis the
// bytes 95 5C are one letter and give true, but B1 5C is a kana of one byte and a real backslash,
// so false. In gbk that same pair is one letter and gives true.
static bool hasDeceptiveLetter(const QByteArray &encoding, QByteArrayView statement)
{
    if (!statement.contains('\\'))
        return false;
    const bool hasKana = encoding == "sjis" || encoding == "cp932"; // letters of one byte
    for (qsizetype at = 0; at + 1 < statement.size(); ++at) {
        const auto byte = uchar(statement[at]);
        if (byte <= 0x80 || (hasKana && byte >= 0xa1 && byte <= 0xdf))
            continue;
        // The step onto the second byte is taken even if it is no backslash; otherwise that byte
        // could pass for the first of the next letter and shift all that follows. The loop's bound
        // keeps this index inside the statement.
        if (statement[++at] == '\\')
            return true;
    }
    return false;
}

// INSERT INTO sqlite_schema(...) VALUES('table','name', ...)
static QString listedTable(const Dialect &dialect, QByteArrayView insert)
{
    CodeReader<char> code(dialect, unitsOf(insert));
    int texts = 0;
    while (code.next()) {
        // Texts are counted, not values: the first is the type, the second the name. With fewer
        // than two texts the result is a null string.
        if (code.kind() == TokenKind::Text && ++texts == 2)
            return unquotedName(toString(code.text()));
    }
    return {};
}

// That rows without names of columns fill, where the servers' own dumps have such rows.
static QStringList columnsOf(const Dialect &dialect, QByteArrayView createTable)
{
    if (isSqlServerType(dialect) || isOracleType(dialect))
        return {};
    CodeReader<char> code(dialect, unitsOf(createTable));
    QStringList names;
    int depth = 0;
    bool isFirst = false; // in its line
    while (code.next()) {
        if (isFirst) {
            // The columns are those of another table, so no list can be given from this statement.
            if (code.keyword() == "LIKE")
                return {};
            // A key or constraint leaves an empty entry instead of a name. It keeps its place in
            // the list, so that last() in the branch below means the definition being read and not
            // the column before it; the empty ones go at the end.
            names.append(isOneOf(code.keyword(),
                                 {"CHECK", "CONSTRAINT", "EXCLUDE", "FOREIGN", "FULLTEXT", "INDEX",
                                  "KEY", "PRIMARY", "SPATIAL", "UNIQUE"})
                             ? QString()
                             : toString(code.text()));
        } else if (isSqliteType(dialect) && depth == 1 && code.keyword() == "AS") {
            // Rows without names of columns have no value for such a column. last() has an entry
            // here, because depth 1 is reached only by the parenthesis whose next token is
            // appended. An AS deeper down, as in CHECK (CAST(a AS INT) > 0), is not meant.
            names.last().clear(); // the server computes it
        }
        depth += code.isMark('(') ? 1 : code.isMark(')') ? -1 : 0;
        if (depth == 0 && code.isMark(')'))
            break;
        // Only a comma at depth 1 begins a definition. "(id INT, price DECIMAL(10,2), PRIMARY KEY
        // (id))" gives id, price and an empty entry; the comma in "10,2" is at depth 2 and does
        // not count.
        isFirst = depth == 1 && (code.isMark(',') || (code.isMark('(') && names.isEmpty()));
    }
    names.removeAll(QString());
    return names;
}

// How the session will read on behind a statement that says so.
static Dialect behind(const Dialect &start, Dialect dialect, QByteArrayView statement)
{
    constexpr qsizetype longest = 1000;
    // Rows may hold the names of these settings as mere data, so statements that begin with "I",
    // as INSERT does, change nothing, nor do long ones.
    if (statement.size() > longest || statement.startsWith('I'))
        return dialect;
    const QByteArray text = statement.toByteArray().toLower();
    if (isPostgresFamilyType(dialect)) {
        if (text.contains("standard_conforming_strings")) {
            // The setting and the flag are opposites: with standard_conforming_strings off, a
            // backslash in a plain text begins an escape.
            dialect.backslashEscapes
                = text.contains("off") || text.contains("false") || text.trimmed().endsWith('0');
        }
    } else if (isMySqlType(dialect) && text.contains("sql_mode")) {
        if (text.contains("=@old") || text.contains("= @old"))
            return start; // back to what it was
        // The last mention is the one that is set: in "SET @OLD_SQL_MODE=@@SQL_MODE,
        // SQL_MODE='ANSI'" the search starts at the third. A new mode replaces the old one as a
        // whole, so both flags are set anew, and one that is not named is off again. "ansi" covers
        // ANSI as well as ANSI_QUOTES.
        const qsizetype value = text.lastIndexOf("sql_mode");
        dialect.backslashEscapes = text.indexOf("no_backslash_escapes", value) < 0;
        dialect.ansiQuotes = text.indexOf("ansi", value) >= 0;
    }
    return dialect;
}

namespace {

// One look through a script from its beginning to its end.
class ScriptReading
{
public:
    // The row and the notes are kept as references and must outlive this object. The dialect is
    // kept twice: m_dialect stays as the session starts, m_reading changes with the script.
    ScriptReading(const QString &path, const EngineRow &row, const Dialect &dialect,
                  const QString &place, TransferNotes &notes, const CancelToken &cancel)
        : m_row(row)
        , m_dialect(dialect)
        , m_notes(notes)
        , m_cancel(cancel)
        , m_file(path)
        , m_splitter(dialect)
        , m_reading(dialect)
        , m_objects(place)
    {
        notes.setTotal(m_file.size());
    }

    ScriptLook look()
    {
        for (;;) {
            // m_reading is handed over anew for each piece, because the statement just taken may
            // have changed where the next text ends. All pieces at hand are used up before more of
            // the file is read.
            if (const std::optional<SqlPiece> piece = m_splitter.next(m_reading))
                take(*piece);
            else if (!readMore())
                return m_look;
            // What stands behind an EXIT is neither read nor checked, so nothing there can lead to
            // a refusal.
            if (m_isOver)
                return m_look;
        }
    }

private:
    bool readMore();
    void take(const SqlPiece &piece);
    void followSqlPlus(const SqlPiece &piece, QByteArrayView text, qint64 line);
    void checkEncoding(QByteArrayView statement, qint64 line) const;
    void noteFilled(QByteArrayView statement, const FilledTable &filled, qint64 line);
    void noteEffect(const StatementEffect &effect, qint64 line, qint64 end);
    void noteNames(const StatementEffect &effect, qint64 line);
    bool mayStray(const StatementEffect &effect) const;
    bool isOwn(const StatementEffect &effect) const;

    const EngineRow &m_row;
    const Dialect m_dialect;
    TransferNotes &m_notes;
    const CancelToken m_cancel;
    ImportFile m_file;
    FileText m_text;
    SqlScriptSplitter m_splitter;
    Dialect m_reading; // as the session will read what comes
    QByteArray m_deceptive; // the encoding of the texts to come, see deceptiveEncoding()
    // Names as bytes, just as the script writes them, so that the many further INSERTs into a
    // table are recognised without a full analysis.
    QSet<QByteArray> m_tables;
    QSet<QString> m_filled; // the same by ScriptObjects
    QHash<QString, QStringList> m_columns; // likewise
    ScriptObjects m_objects;
    bool m_hasKeys = false; // foreign ones
    bool m_hasTriggers = false;
    ScriptLook m_look;
    SqlPlusScript m_sqlPlus;
    bool m_isOver = false; // at an EXIT, behind which nothing runs
    bool m_isFirst = true;
    // The line that the next chunk begins in, counted from 1.
    qint64 m_lines = 1;
    // Kept from the COPY statement until the end of the file, where its data may turn out to be
    // cut off.
    qint64 m_copyLine = 0;
    qint64 m_batch = 0; // where it begins, of SQL Server
};

// Gives false only at the end of the file. By then look() has asked the splitter for a last piece
// in vain, so a COPY still open can get no more rows.
bool ScriptReading::readMore()
{
    if (m_file.atEnd()) {
        // Half a row would pass for a whole one.
        if (m_splitter.isCutOff()) {
            throw refusal(u"The data of the COPY in line %1 has no end. The file may be cut "
                          "off; else write \\. in a line behind the last row."_s.arg(m_copyLine));
        }
        return false;
    }
    if (m_cancel.isCancelled())
        throw EngineError(EngineError::Cancelled);
    const QByteArrayView bytes = m_file.read();
    if (std::exchange(m_isFirst, false))
        checkHead(bytes, m_dialect);
    const QByteArrayView chunk = m_text.take(bytes, m_file.atEnd());
    // The search runs on what m_text hands out, not on the raw bytes, where UTF-16 has a 0 byte in
    // each plain Latin letter.
    if (const qsizetype zero = chunk.indexOf('\0'); zero >= 0) {
        throw refusal(u"Line %1 holds a 0 byte: this is no SQL script."_s.arg(
            m_lines + std::count(chunk.begin(), chunk.begin() + zero, '\n')));
    }
    m_lines += countLineFeeds({chunk.data(), size_t(chunk.size())});
    m_splitter.add(chunk, m_file.atEnd());
    m_notes.setChecked(m_file.position());
    return true;
}

// The order counts. Client commands and bad encodings are refused before a statement is analysed,
// and m_reading changes last, so that a statement is judged by the settings it was itself read
// under.
void ScriptReading::take(const SqlPiece &piece)
{
    if (piece.kind == PieceKind::Comment || piece.kind == PieceKind::CopyData)
        return;
    const QByteArrayView statement = m_splitter.text(piece);
    const qint64 line = m_splitter.line(piece);
    if (isOracleType(m_dialect)) {
        followSqlPlus(piece, statement, line);
        if (piece.kind == PieceKind::ClientCommand)
            return;
    }
    if (isSqlServerType(m_dialect)) {
        const bool isCommand = piece.kind == PieceKind::ClientCommand;
        if (isCommand && isGoLine(unitsOf(statement))) {
            // The batch in front of the GO line is noted by the offset where it begins, so m_batch
            // must not yet have moved on.
            m_look.repeatedBatches.insert(m_batch);
            return;
        }
        if (isCommand && !piece.goesOn && stopsAtErrors(QString::fromUtf8(statement)))
            return;
        // A piece that goes on belongs to the batch already begun, which keeps its first offset.
        if (!piece.goesOn)
            m_batch = piece.start;
    }
    if (const qsizetype command = commandIn(m_reading, piece, statement); command >= 0) {
        const QByteArrayView text = statement.sliced(command);
        throw refusal(u"Line %1: %2 is a command of the server's own command-line "
                      "client that cannot be followed here."_s
                          .arg(line + countLineFeeds(unitsOf(statement.first(command))))
                          .arg(toString(unitsOf(text.first(std::min(text.size(), qsizetype(100)))))
                                   .simplified()
                                   .section(u' ', 0, 0)));
    }
    if (piece.kind == PieceKind::CopyFromStdin) {
        if (!m_row.takesCopyData)
            throw refusal(copyRefusal());
        m_copyLine = line;
    }
    checkEncoding(statement, line);
    if (m_look.crowdedLine == 0 && isCrowded(m_reading, statement))
        m_look.crowdedLine = line;
    // Rows leave here, so they never reach behind(), and noteFilled() decides whether a full
    // analysis is worth its time.
    if (const std::optional<FilledTable> filled = filledTable(m_reading, statement)) {
        noteFilled(statement, *filled, line);
        return;
    }
    if (piece.kind == PieceKind::Statement) {
        const StatementEffect effect = effectOf(m_reading, statement);
        noteEffect(effect, line, piece.start + piece.length);
        // value(0) gives an empty object where there is none, so first() is reached only with a
        // table at hand. A table made a second time replaces the columns of the first.
        if (effect.kind == StatementEffect::Makes && effect.objects.value(0).type == "TABLE")
            m_columns[m_objects.keyOf(effect.objects.first())] = columnsOf(m_reading, statement);
        else if (effect.copiesRows && !effect.objects.isEmpty()) // it renames something
            m_columns.remove(m_objects.keyOf(effect.objects.first()));
        m_look.switchesChecks |= switchesChecks(statement);
    }
    m_reading = behind(m_dialect, m_reading, statement);
    if (isMySqlType(m_dialect))
        m_deceptive = deceptiveEncoding(m_dialect, statement).value_or(m_deceptive);
}

// Commands must come in script order, as a setting of SQL*Plus holds for the statements behind it.
// A plain statement is refused too if it holds a variable, which that client would replace before
// sending.
void ScriptReading::followSqlPlus(const SqlPiece &piece, QByteArrayView text, qint64 line)
{
    const bool isCommand = piece.kind == PieceKind::ClientCommand;
    SqlPlusCommand command;
    if (isCommand)
        command = m_sqlPlus.follow(QString::fromUtf8(text));
    else if (m_sqlPlus.hasVariable(text))
        command.kind = SqlPlusCommand::Unknown;
    if (command.kind == SqlPlusCommand::Unknown) {
        throw refusal(u"Line %1: "_s.arg(line)
                      + sqlPlusRefusal(isCommand ? QString::fromUtf8(text) : QString(), isCommand));
    }
    m_isOver = command.kind == SqlPlusCommand::Exit;
}

void ScriptReading::checkEncoding(QByteArrayView statement, qint64 line) const
{
    // Their clients take no other encoding, and would store question marks.
    if ((isSqlServerType(m_dialect) || isOracleType(m_dialect)) && !statement.isValidUtf8()) {
        throw refusal(u"The statement in line %1 is neither UTF-8 nor UTF-16. "
                      "Save the script in one of them."_s.arg(line));
    }
    if (!m_deceptive.isEmpty() && hasDeceptiveLetter(m_deceptive, statement)) {
        throw refusal(u"Line %1 holds a letter of %2 that looks like the beginning "
                      "of an escape, so texts could be taken for statements. "
                      "Dump the database again with "
                      "--default-character-set=utf8mb4."_s.arg(QString::number(line),
                                                               QString::fromLatin1(m_deceptive)));
    }
}

void ScriptReading::noteFilled(QByteArrayView statement, const FilledTable &filled, qint64 line)
{
    // Taken at this moment: the flag rises only if a foreign key was made in front of these rows.
    // Keys added behind all rows, as many dumps do, leave it false.
    m_look.fillsBehindKeys |= m_hasKeys;
    m_look.fillsBehindTriggers |= m_hasTriggers;
    const QByteArray name = statement.sliced(filled.start, filled.length).toByteArray();
    // INSERT IGNORE of MySQL leaves out what the keys refuse.
    const QByteArrayView head = statement.first(filled.start);
    // Only the part in front of the table's name is searched, so the word inside a row does not
    // count. Once false, onlyAdds stays false.
    m_look.onlyAdds
        &= !isMySqlType(m_dialect) || (head.indexOf("IGNORE") < 0 && head.indexOf("ignore") < 0);
    if (isSqliteType(m_dialect) && (name == "sqlite_schema" || name == "sqlite_master"))
        m_look.listedTables.append({listedTable(m_reading, statement), line});
    const bool isNew = !m_tables.contains(name);
    // It matters where the keys are off for all tables.
    const bool mayReplace = m_look.onlyAdds && isMySqlType(m_dialect)
        && (filled.replaces || updatesRows(m_reading, statement));
    // Scripts may have thousands of INSERTs into one table. The full analysis is left to the first
    // of each spelling and to those that may change rows already there.
    if (!isNew && !mayReplace)
        return;
    const StatementEffect effect = effectOf(m_reading, statement);
    noteEffect(effect, line, 0);
    const bool isCounter = effect.kind == StatementEffect::Nothing; // of SQLite
    if (!isNew || isCounter)
        return;
    const QString key
        = effect.objects.isEmpty() ? QString() : m_objects.keyOf(effect.objects.first());
    // The columns belong to the first filled table alone, so this must run before that table is
    // added to the list. They stay empty if the script did not make it.
    if (m_look.filledTables.isEmpty())
        m_look.columns = m_columns.value(key);
    m_tables.insert(name);
    // Two spellings with the same key are listed once, by the first. The second still goes into
    // m_tables, so that its later rows take the short way.
    if (!m_filled.contains(key)) // whichever way the name is written
        m_look.filledTables.append(QString::fromUtf8(name));
    m_filled.insert(key);
}

// m_objects follows the statement at the very end: whether a table is the script's own or a view
// has to be asked of the state in front of it. A DROP would otherwise have forgotten the table it
// is asked about.
void ScriptReading::noteEffect(const StatementEffect &effect, qint64 line, qint64 end)
{
    noteNames(effect, line);
    // Lines count from 1, so 0 means that nothing was found yet; the first finding is kept.
    if (m_look.strayLine == 0 && mayStray(effect))
        m_look.strayLine = line;
    if (m_look.cascadeLine == 0 && effect.dropsMore && effect.kind == StatementEffect::Changes)
        m_look.cascadeLine = line;
    // Without keys a DELETE would leave its own rows without a parent, where the client refuses it.
    m_look.onlyAdds &= effect.kind == StatementEffect::Nothing
        || effect.kind == StatementEffect::Makes || effect.kind == StatementEffect::Fills
        || (effect.kind == StatementEffect::Extends
            && (effect.objects.isEmpty() || effect.objects.first().type == "INDEX"))
        || (effect.kind == StatementEffect::Extends && isOwn(effect))
        || (effect.kind == StatementEffect::Drops && effect.objects.value(0).type == "TABLE"
            && isOwn(effect));
    m_look.choosesPlace |= !effect.place.isEmpty();
    m_look.fillsOldTables |= effect.kind == StatementEffect::Fills && !isOwn(effect);
    m_hasKeys |= effect.makesKey;
    m_hasTriggers |= effect.bringsTriggers;
    for (const NamedObject &object : effect.objects) {
        const QString key = m_objects.keyOf(object);
        if (effect.kind == StatementEffect::Drops)
            m_look.fates[key].dropped = end;
        if (effect.kind != StatementEffect::Makes && !effect.replaces)
            continue;
        // Offsets of later statements overwrite earlier ones: a DROP that ends at 500 and a CREATE
        // that ends at 620 leave dropped at 500 and made at 621. The one more keeps the making
        // behind the dropping where one statement does both.
        m_look.fates[key].made = end + 1;
        m_hasTriggers |= object.type == "TRIGGER" || object.type == "RULE";
    }
    m_objects.follow(effect);
}

bool ScriptReading::isOwn(const StatementEffect &effect) const
{
    // The test for no objects is needed, as all_of() is true for an empty list. A statement that
    // drops more than it names is not counted as own either.
    return !effect.objects.isEmpty() && !effect.dropsMore
        && std::ranges::all_of(
            effect.objects, [this](const NamedObject &object) { return m_objects.isOwn(object); });
}

// By what belongs to a role, and through a view on whatever tables.
bool ScriptReading::mayStray(const StatementEffect &effect) const
{
    // With no object named there is nothing to compare with what the script made.
    if (effect.dropsMore && effect.objects.isEmpty())
        return true;
    const bool writesRows
        = effect.kind == StatementEffect::Changes || effect.kind == StatementEffect::Fills;
    return writesRows && std::ranges::any_of(effect.objects, [this](const NamedObject &object) {
               return m_objects.isView(object);
           });
}

void ScriptReading::noteNames(const StatementEffect &effect, qint64 line)
{
    QStringList schemas{effect.place};
    for (const NamedObject &object : effect.objects + effect.others) {
        // An object that is itself a schema counts by its own name, others by the schema they are
        // written with, which may be empty and is left out below.
        schemas.append(object.isSchema() ? object.name : object.schema);
        const bool isLost = isSqlServerType(m_dialect) && object.schema.isEmpty();
        // Only the first bare name is kept, with its line, as one example is enough for a message.
        if (isLost && m_look.bareName.isEmpty() && hasSchema(object)) {
            m_look.bareName = object.written;
            m_look.bareLine = line;
        }
    }
    for (const QString &schema : std::as_const(schemas)) {
        const bool isKnown = std::ranges::any_of(
            m_look.schemas, [&schema](const auto &known) { return known.first == schema; });
        // Each schema is listed once, with the line of its first mention, in the order of the
        // script.
        if (!schema.isEmpty() && !isKnown)
            m_look.schemas.append({schema, line});
    }
}

} // namespace

// Each call starts with a fresh ScriptReading, so nothing carries over from one script to the
// next. A refusal or a cancel leaves as an exception, and the caller gets no half-filled look.
ScriptLook lookAtScript(const QString &path, const EngineRow &row, const Dialect &dialect,
                        const QString &place, TransferNotes &notes, const CancelToken &cancel)
{
    return ScriptReading(path, row, dialect, place, notes, cancel).look();
}
