#include "import_export/script_look.h"

#include "engines/engine_error.h"
#include "import_export/client_command.h"
#include "import_export/import_file.h"
#include "sql/blanks.h"
#include "sql/codereader.h"
#include "sql/filetext.h"
#include "sql/inserts.h"
#include "sql/lexer.h"
#include "sql/script.h"

// Where the server takes none.
static QString copyRefusal()
{
    return QStringLiteral("This SQL dump file contains 'COPY FROM stdin' statements. Please export "
                          "your PostgreSQL dump using the '--inserts' flag (e.g., pg_dump "
                          "--inserts) to ensure compatibility with KORVEL.");
}

// Files that are often taken for scripts, and scripts that their maker wrote for another server.
static void checkHead(QByteArrayView head, const Dialect &dialect)
{
    if (head.startsWith("PGDMP")) {
        throw refusal(
            QStringLiteral("This is an archive for pg_restore, not a SQL script. Dump the "
                           "database again as plain text."));
    }
    for (const QByteArrayView packed :
         {QByteArrayView("\x1f\x8b"), QByteArrayView("PK\x03\x04"), QByteArrayView("BZh"),
          QByteArrayView("\xfd"
                         "7zXZ"),
          QByteArrayView("\x28\xb5\x2f\xfd")}) {
        if (head.startsWith(packed))
            throw refusal(QStringLiteral("This file is packed. Unpack it first."));
    }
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
        if (!maker.fits && start.contains(maker.mark)) {
            throw refusal(
                QStringLiteral("This script was written for %1.").arg(QLatin1String(maker.name)));
        }
    }
}

// SELECT ... \gexec: the client would do something else with the statement than to run it.
static bool hasInlineCommand(const Dialect &dialect, QByteArrayView statement)
{
    if (!isPostgresFamilyType(dialect) || !statement.contains('\\'))
        return false;
    SqlLexer<char> lexer(dialect, {statement.data(), size_t(statement.size())});
    SqlToken token;
    while (lexer.next(token)) {
        if (token.kind == TokenKind::Mark && statement[token.start] == '\\')
            return true;
    }
    return false;
}

// What the statement makes, changes or fills, when its name has no schema. Of several statements
// without ";" between them the first one counts.
static QString bareTarget(const Dialect &dialect, QByteArrayView statement)
{
    CodeReader<char> code(dialect, unitsOf(statement));
    if (!code.next()
        || !isOneOf(code.keyword(),
                    {"CREATE", "ALTER", "DROP", "TRUNCATE", "INSERT", "UPDATE", "DELETE"}))
        return {};
    bool isObject = isOneOf(code.keyword(), {"INSERT", "UPDATE", "DELETE"});
    for (;;) {
        if (!code.next())
            return {};
        if (isOneOf(code.keyword(),
                    {"TABLE", "VIEW", "PROC", "PROCEDURE", "FUNCTION", "TRIGGER", "SEQUENCE",
                     "SYNONYM", "TYPE"}))
            isObject = true;
        else if (!isOneOf(code.keyword(), {"OR", "ALTER", "IF", "EXISTS", "INTO", "FROM"}))
            break;
    }
    const bool isName = code.kind() == TokenKind::Word || code.kind() == TokenKind::QuotedName;
    if (!isObject || !isName)
        return {}; // an index, which lies where its table does; a temporary table, a variable
    const QString name = toString(code.text());
    if (!code.next())
        return name;
    if (code.isMark('.') || code.isMark('('))
        return code.isMark('.') ? QString() : name;
    do {
        if (code.keyword() == "FROM")
            return {}; // the name may stand for a table that is named there
    } while (code.next());
    return name;
}

// Rows or a setting, and something else behind them.
static bool isCrowded(const Dialect &dialect, QByteArrayView statement)
{
    CodeReader<char> code(dialect, unitsOf(statement));
    if (!code.next() || !isOneOf(code.keyword(), {"INSERT", "SET"}))
        return false;
    int depth = 0;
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
    if (!text.contains("names") && !text.contains("character") && !text.contains("charset"))
        return {};
    for (const char *name : {"big5", "cp932", "gb18030", "gbk", "sjis"}) {
        if (text.contains(name))
            return name;
    }
    return QByteArray();
}

static bool hasDeceptiveLetter(const QByteArray &encoding, QByteArrayView statement)
{
    if (!statement.contains('\\'))
        return false;
    const bool hasKana = encoding == "sjis" || encoding == "cp932"; // letters of one byte
    for (qsizetype at = 0; at + 1 < statement.size(); ++at) {
        const auto byte = uchar(statement[at]);
        if (byte <= 0x80 || (hasKana && byte >= 0xa1 && byte <= 0xdf))
            continue;
        if (statement[++at] == '\\')
            return true;
    }
    return false;
}

// How the session will read on behind a statement that says so.
static Dialect behind(const Dialect &start, Dialect dialect, QByteArrayView statement)
{
    constexpr qsizetype longest = 1000;
    if (statement.size() > longest || statement.startsWith('I'))
        return dialect;
    const QByteArray text = statement.toByteArray().toLower();
    if (isPostgresFamilyType(dialect)) {
        if (text.contains("standard_conforming_strings")) {
            dialect.backslashEscapes
                = text.contains("off") || text.contains("false") || text.trimmed().endsWith('0');
        }
    } else if (isMySqlType(dialect) && text.contains("sql_mode")) {
        if (text.contains("=@old") || text.contains("= @old"))
            return start; // back to what it was
        const qsizetype value = text.lastIndexOf("sql_mode");
        dialect.backslashEscapes = text.indexOf("no_backslash_escapes", value) < 0;
        dialect.ansiQuotes = text.indexOf("ansi", value) >= 0;
    }
    return dialect;
}

ScriptLook lookAtScript(const QString &path, const EngineRow &row, const Dialect &dialect,
                        TransferNotes &notes, const CancelToken &cancel)
{
    ImportFile file(path);
    notes.setTotal(file.size());
    FileText text;
    SqlScriptSplitter splitter(dialect);
    Dialect reading = dialect;
    QByteArray deceptive;
    QSet<QByteArray> tables;
    ScriptLook look;
    bool isFirst = true;
    qint64 lines = 1;
    qint64 copyLine = 0;
    for (;;) {
        const std::optional<SqlPiece> piece = splitter.next(reading);
        if (!piece) {
            if (file.atEnd()) {
                // Half a row would pass for a whole one.
                if (splitter.isCutOff()) {
                    throw refusal(
                        QStringLiteral("The data of the COPY in line %1 has no end. The file may "
                                       "be cut off; else write \\. in a line behind the last row.")
                            .arg(copyLine));
                }
                return look;
            }
            if (cancel.isCancelled())
                throw EngineError(EngineError::Cancelled);
            const QByteArrayView bytes = file.read();
            if (std::exchange(isFirst, false))
                checkHead(bytes, dialect);
            const QByteArrayView chunk = text.take(bytes, file.atEnd());
            if (const qsizetype zero = chunk.indexOf('\0'); zero >= 0) {
                throw refusal(
                    QStringLiteral("Line %1 holds a 0 byte: this is no SQL script.")
                        .arg(lines + std::count(chunk.begin(), chunk.begin() + zero, '\n')));
            }
            lines += countLineFeeds({chunk.data(), size_t(chunk.size())});
            splitter.add(chunk, file.atEnd());
            notes.setChecked(file.position());
            continue;
        }
        switch (piece->kind) {
        case PieceKind::ClientCommand:
            if (clientCommand(splitter.text(*piece)).kind == ClientCommand::Unknown) {
                throw refusal(
                    QStringLiteral("Line %1: %2 is a command of the server's own command-line "
                                   "client that cannot be followed here.")
                        .arg(splitter.line(*piece))
                        .arg(QString::fromUtf8(splitter.text(*piece)).section(u' ', 0, 0)));
            }
            break;
        case PieceKind::CopyFromStdin:
            if (!row.takesCopyData)
                throw refusal(copyRefusal());
            copyLine = splitter.line(*piece);
            break;
        case PieceKind::Comment:
        case PieceKind::CopyData:
            continue;
        case PieceKind::Statement:
            break;
        }
        const QByteArrayView statement = splitter.text(*piece);
        // Their clients take no other encoding, and would store question marks.
        if ((isSqlServerType(dialect) || isOracleType(dialect)) && !statement.isValidUtf8()) {
            throw refusal(QStringLiteral("The statement in line %1 is neither UTF-8 nor UTF-16. "
                                         "Save the script in one of them.")
                              .arg(splitter.line(*piece)));
        }
        if (!deceptive.isEmpty() && hasDeceptiveLetter(deceptive, statement)) {
            throw refusal(
                QStringLiteral("Line %1 holds a letter of %2 that looks like the beginning "
                               "of an escape, so texts could be taken for statements. "
                               "Dump the database again with "
                               "--default-character-set=utf8mb4.")
                    .arg(QString::number(splitter.line(*piece)), QString::fromLatin1(deceptive)));
        }
        if (isSqlServerType(dialect) && look.bareName.isEmpty()) {
            look.bareName = bareTarget(dialect, statement);
            look.bareLine = splitter.line(*piece);
        }
        if (isSqlServerType(dialect) && look.crowdedLine == 0 && isCrowded(dialect, statement))
            look.crowdedLine = splitter.line(*piece);
        const std::optional<FilledTable> filled = filledTable(reading, statement);
        if (filled) {
            const QByteArray name = statement.sliced(filled->start, filled->length).toByteArray();
            if (!tables.contains(name)) {
                tables.insert(name);
                look.filledTables.append(QString::fromUtf8(name));
            }
        } else if (hasInlineCommand(reading, statement)) {
            throw refusal(QStringLiteral("Line %1 holds a command of the server's own command-line "
                                         "client that cannot be followed here.")
                              .arg(splitter.line(*piece)));
        }
        if (!filled) {
            reading = behind(dialect, reading, statement);
            if (isMySqlType(dialect))
                deceptive = deceptiveEncoding(dialect, statement).value_or(deceptive);
        }
    }
}
