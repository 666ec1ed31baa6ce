#include "sql/statement.h"

#include "sql/code_reader.h"
#include "sql/harmless_calls.h"
#include "sql/names.h"
#include "sql/script.h"

using namespace Qt::StringLiterals;

// Words that make a SELECT, a SET or a BEGIN write when they stand anywhere behind it.
static bool isWriting(const Dialect &dialect, std::string_view keyword)
{
    if (isOneOf(keyword,
                {"INTO", "INSERT", "UPDATE", "DELETE", "MERGE", "REPLACE", "CREATE", "ALTER",
                 "DROP", "TRUNCATE", "GRANT", "REVOKE", "CALL", "EXEC", "EXECUTE", "REFRESH"}))
        return true;
    // Its statements need no ";" between them.
    return isSqlServerType(dialect)
        && isOneOf(keyword, {"DENY",     "SET",    "USE",         "BEGIN",      "DECLARE", "COMMIT",
                             "ROLLBACK", "SAVE",   "KILL",        "BACKUP",     "RESTORE", "DBCC",
                             "SHUTDOWN", "BULK",   "RECONFIGURE", "CHECKPOINT", "WAITFOR", "IF",
                             "WHILE",    "RETURN", "GOTO",        "UPDLOCK",    "XLOCK"});
}

// Judges a statement while its code passes by.
template <class Unit> class StatementJudge
{
public:
    explicit StatementJudge(const Dialect &dialect)
        : m_dialect(dialect)
    { }

    void take(const CodeReader<Unit> &code);
    StatementInfo info() const;

private:
    void takeHead(const CodeReader<Unit> &code);
    void lookForWrites(const CodeReader<Unit> &code);
    void lookForCalls(const CodeReader<Unit> &code);
    void lookForSchemaChanges(const CodeReader<Unit> &code);
    void lookForMarks(const CodeReader<Unit> &code);
    void lookForPasswords(const CodeReader<Unit> &code);

    std::string_view headWord(size_t index) const;
    StatementRole role() const;
    bool standsAlone() const;
    bool controlsTransaction() const;
    bool setsSession() const;
    bool marksSession() const;
    bool needsTransaction() const;

    Dialect m_dialect;
    QString m_verb;
    // The first words without options in parentheses, empty for all that is no keyword.
    std::vector<std::string> m_head;
    bool m_inOptions = false;
    std::string m_previous;
    bool m_ended = false; // behind a ";"
    bool m_isSeveral = false;
    bool m_writes = false;
    bool m_mayWrite = false; // the word before does, unless it is a function such as REPLACE()
    bool m_analyzes = false;
    bool m_isConcurrent = false;
    bool m_changesSchema = false;
    bool m_callsFunction = false;
    bool m_mayCall = false; // the word before does if a "(" follows
    bool m_marksSession = false;
    bool m_concernsUsers = false;
    bool m_isBehindPassword = false;
    bool m_isBehindIdentified = false;
    bool m_setsPassword = false;
};

template <class Unit> void StatementJudge<Unit>::take(const CodeReader<Unit> &code)
{
    const std::string_view keyword = code.keyword();
    if (m_head.empty()) {
        if (code.isMark('('))
            return;
        if (code.kind() == TokenKind::Word)
            m_verb = toString(code.text()).toUpper();
    }
    if (code.isMark(';')) {
        m_ended = true;
        return;
    }
    m_isSeveral |= m_ended;
    lookForWrites(code);
    lookForCalls(code);
    lookForSchemaChanges(code);
    lookForMarks(code);
    takeHead(code);
    lookForPasswords(code);
    m_previous = keyword;
}

template <class Unit> void StatementJudge<Unit>::takeHead(const CodeReader<Unit> &code)
{
    // REINDEX (VERBOSE) SCHEMA a
    m_inOptions |= m_head.size() == 1 && code.isMark('(');
    if (!m_inOptions && m_head.size() < 5)
        m_head.emplace_back(code.keyword());
    m_inOptions &= !code.isMark(')');
}

template <class Unit> void StatementJudge<Unit>::lookForWrites(const CodeReader<Unit> &code)
{
    const std::string_view keyword = code.keyword();
    m_writes |= m_mayWrite && !code.isMark('(');
    m_mayWrite = !m_head.empty() && isWriting(m_dialect, keyword);
    const bool runsText = isOneOf(keyword, {"EXEC", "EXECUTE"}); // EXEC ('...') is no function
    const bool locks = keyword == "SHARE" && isOneOf(m_previous, {"FOR", "KEY", "IN"});
    m_writes |= (m_mayWrite && runsText) || locks;
    m_analyzes |= isOneOf(keyword, {"ANALYZE", "ANALYSE"});
    m_isConcurrent |= keyword == "CONCURRENTLY";
}

template <class Unit> void StatementJudge<Unit>::lookForCalls(const CodeReader<Unit> &code)
{
    m_callsFunction |= m_mayCall && code.isMark('(') && !isHarmlessCall(m_dialect, m_previous);
    // Without any "(", these take the next number from a sequence.
    m_callsFunction |= (m_previous == "VALUE" && code.keyword() == "FOR")
        || (code.kind() == TokenKind::Word && Keyword(code.text()) == "NEXTVAL");
    if (isSqlServerType(m_dialect)) { // there only these lead to statements that write
        m_mayCall = isOneOf(code.keyword(), {"OPENQUERY", "OPENROWSET"});
        return;
    }
    // SQLite's own functions write nothing, and a session has no others. Behind these words stands
    // a name with its columns.
    m_mayCall = (code.kind() == TokenKind::QuotedName || code.kind() == TokenKind::Word)
        && !isSqliteType(m_dialect) && !isOneOf(m_previous, {"AS", "WITH", "RECURSIVE"});
}

template <class Unit> void StatementJudge<Unit>::lookForSchemaChanges(const CodeReader<Unit> &code)
{
    const std::string_view keyword = code.keyword();
    if (m_head.empty())
        m_changesSchema
            = isOneOf(keyword, {"CREATE", "ALTER", "DROP", "TRUNCATE", "RENAME", "COMMENT"});
    // There the change may stand behind an IF.
    const bool isQuery = isOneOf(headWord(0), {"SELECT", "WITH"});
    if (isSqlServerType(m_dialect)) // SELECT ... INTO makes a table
        m_changesSchema |= isOneOf(keyword, {"CREATE", "ALTER", "DROP", "TRUNCATE"})
            || (isQuery && keyword == "INTO" && !isOneOf(m_previous, {"INSERT", "MERGE"}))
            || isOneOf(Keyword(code.text()), {"SP_RENAME", "[SP_RENAME]"});
}

template <class Unit> void StatementJudge<Unit>::lookForMarks(const CodeReader<Unit> &code)
{
    const std::string_view keyword = code.keyword();
    if (isMySqlType(m_dialect)) { // SELECT a INTO @b, SELECT @b := 1, CALL c(@b)
        const bool isFilled = m_previous == "INTO" || headWord(0) == "CALL";
        m_marksSession |= code.isMark(':') || (isFilled && code.isMark('@'));
    }
    if (isSqlServerType(m_dialect)) {
        m_marksSession |= code.text().front() == Unit('#');
    } else if (!keyword.empty()) {
        // A table or a column may be called "temp", too.
        const bool isTemporary = isOneOf(keyword, {"TEMP", "TEMPORARY"})
            && (isOneOf(m_previous, {"CREATE", "REPLACE", "GLOBAL", "LOCAL"})
                || (m_previous == "INTO" && headWord(0) != "INSERT"));
        m_marksSession |= isTemporary
            || (m_head.empty() && isOneOf(keyword, {"PREPARE", "LISTEN", "LOCK"}))
            || (headWord(0) == "FLUSH" && keyword == "LOCK");
    } else if (!m_previous.empty() && code.isMark('(')) {
        m_marksSession |= isOneOf(m_previous, {"SET_CONFIG", "GET_LOCK"})
            || m_previous.find("_ADVISORY_LOCK") != std::string::npos;
    }
}

template <class Unit> void StatementJudge<Unit>::lookForPasswords(const CodeReader<Unit> &code)
{
    const std::string_view keyword = code.keyword();
    if (m_head.size() == 1 || isSqlServerType(m_dialect))
        m_concernsUsers
            |= isOneOf(keyword, {"CREATE", "ALTER", "GRANT", "CHANGE", "START", "CLONE"})
            || (keyword == "SET" && m_head.size() == 1);
    if (isSqlServerType(m_dialect)) // its keys and certificates have passwords as well
        m_concernsUsers |= isOneOf(keyword, {"OPEN", "BACKUP", "RESTORE"});
    const bool copies = isOneOf(headWord(0), {"COPY", "UNLOAD"});
    if (!m_concernsUsers && !copies)
        return;
    const bool isHash = code.kind() == TokenKind::Number && code.text().size() > 2
        && (code.text()[1] | 0x20) == 'x';
    const bool isName = code.kind() == TokenKind::Word || code.kind() == TokenKind::QuotedName;
    if (code.kind() == TokenKind::Text || isHash)
        m_setsPassword |= m_isBehindPassword || m_isBehindIdentified || m_previous == "CONNECTION";
    else if (isName && isOracleType(m_dialect) && keyword != "BY")
        m_setsPassword |= m_isBehindIdentified;
    // Redshift and SQL Server are told the keys of the store that files lie in.
    m_isBehindPassword
        |= isOneOf(keyword,
                   {"CREDENTIALS", "SECRET_ACCESS_KEY", "SESSION_TOKEN", "MASTER_SYMMETRIC_KEY"})
        || (isSqlServerType(m_dialect) && keyword == "SECRET");
    if (!m_concernsUsers) // a COPY names columns, and one may be called "password"
        return;
    m_isBehindPassword |= isOneOf(keyword, {"PASSWORD", "MASTER_PASSWORD", "SOURCE_PASSWORD"});
    m_isBehindIdentified |= keyword == "IDENTIFIED";
}

template <class Unit> std::string_view StatementJudge<Unit>::headWord(size_t index) const
{
    return index < m_head.size() ? std::string_view(m_head[index]) : std::string_view();
}

template <class Unit> StatementInfo StatementJudge<Unit>::info() const
{
    return {m_verb,         role(),         m_changesSchema,   m_callsFunction,
            marksSession(), m_setsPassword, needsTransaction()};
}

template <class Unit> StatementRole StatementJudge<Unit>::role() const
{
    const std::string_view verb = headWord(0);
    if (m_isSeveral)
        return StatementRole::Write;
    if (standsAlone())
        return StatementRole::Alone;
    const bool reads = isOneOf(verb, {"SHOW", "DESCRIBE", "DESC", "EXPLAIN"});
    if (reads && !(verb != "SHOW" && m_analyzes))
        return StatementRole::OtherRead;
    if (m_writes || m_mayWrite)
        return StatementRole::Write;
    if (reads || isOneOf(verb, {"SELECT", "VALUES", "TABLE", "WITH"}))
        return StatementRole::PlainRead;
    if (controlsTransaction())
        return StatementRole::Transaction;
    return setsSession() ? StatementRole::Session : StatementRole::Write;
}

template <class Unit> bool StatementJudge<Unit>::standsAlone() const
{
    const std::string_view verb = headWord(0);
    const std::string_view object = headWord(1) == "OR" ? headWord(3) : headWord(1);
    if (verb == "VACUUM" || (isOneOf(verb, {"CREATE", "DROP"}) && object == "DATABASE"))
        return true;
    if (isSqlServerType(m_dialect))
        return isOneOf(verb, {"BACKUP", "RESTORE", "RECONFIGURE"})
            || (verb == "ALTER" && object == "DATABASE");
    if (isSqliteType(m_dialect))
        return isOneOf(verb, {"ATTACH", "DETACH"});
    if (!isPostgresFamilyType(m_dialect))
        return false;
    if (verb == "CLUSTER") // every table
        return m_head.size() == (object == "VERBOSE" ? 2 : 1);
    if (verb == "ALTER" && isOneOf(object, {"DATABASE", "SUBSCRIPTION"}))
        return isOneOf(headWord(4), {"TABLESPACE", "PUBLICATION"});
    return (m_isConcurrent && isOneOf(verb, {"CREATE", "DROP", "ALTER", "REINDEX"}))
        || (isOneOf(verb, {"CREATE", "DROP"}) && isOneOf(object, {"TABLESPACE", "SUBSCRIPTION"}))
        || (verb == "ALTER" && object == "SYSTEM") || (verb == "DISCARD" && object == "ALL")
        || (verb == "REINDEX" && isOneOf(object, {"DATABASE", "SCHEMA", "SYSTEM"}));
}

template <class Unit> bool StatementJudge<Unit>::controlsTransaction() const
{
    const std::string_view verb = headWord(0);
    const std::string_view second = headWord(1);
    if (isOneOf(verb, {"COMMIT", "ROLLBACK", "ABORT", "SAVEPOINT", "RELEASE", "END", "XA"}))
        return true;
    if (isOneOf(verb, {"START", "PREPARE"}))
        return second == "TRANSACTION";
    if (isSqlServerType(m_dialect) && isOneOf(verb, {"BEGIN", "SAVE"}))
        return isOneOf(second, {"TRAN", "TRANSACTION", "DISTRIBUTED"});
    // BEGIN opens a block on Oracle, and on MariaDB with NOT ATOMIC.
    return verb == "BEGIN" && !isOracleType(m_dialect) && headWord(2) != "ATOMIC";
}

template <class Unit> bool StatementJudge<Unit>::setsSession() const
{
    const std::string_view verb = headWord(0);
    if (isMySqlType(m_dialect) && verb == "RESET") // it deletes the logs of the server
        return false;
    if (verb == "SET" && headWord(1) == "STATEMENT") // for the one that follows, which may write
        return false;
    return isOneOf(verb, {"USE", "SET", "RESET", "PRAGMA"}) && !m_setsPassword;
}

template <class Unit> bool StatementJudge<Unit>::marksSession() const
{
    if (m_marksSession || (headWord(0) == "ALTER" && headWord(1) == "SESSION"))
        return true;
    if (isSqlServerType(m_dialect) && isOneOf(headWord(0), {"EXEC", "EXECUTE"}))
        return headWord(1) == "AS"; // somebody with other rights
    if (headWord(0) == "PRAGMA") // most others are the file's
        return headWord(1) == "FOREIGN_KEYS";
    // These end with the transaction, or concern the whole server.
    return headWord(0) == "SET"
        && !isOneOf(headWord(1),
                    {"LOCAL", "TRANSACTION", "CONSTRAINTS", "GLOBAL", "PERSIST", "STATEMENT"});
}

template <class Unit> bool StatementJudge<Unit>::needsTransaction() const
{
    return headWord(0) == "SAVEPOINT"
        || (isPostgresFamilyType(m_dialect) && headWord(0) == "SET"
            && isOneOf(headWord(1), {"LOCAL", "TRANSACTION", "CONSTRAINTS"}));
}

template <class Unit>
static StatementInfo infoOf(const Dialect &dialect, std::basic_string_view<Unit> statement)
{
    StatementJudge<Unit> judge(dialect);
    CodeReader<Unit> code(dialect, statement);
    while (code.next())
        judge.take(code);
    return judge.info();
}

StatementInfo statementInfo(const Dialect &dialect, QStringView statement)
{
    return infoOf(dialect, unitsOf(statement));
}

StatementInfo statementInfo(const Dialect &dialect, QByteArrayView statement)
{
    return infoOf(dialect, unitsOf(statement));
}

bool mayWrite(const StatementInfo &info)
{
    switch (info.role) {
    case StatementRole::Write:
        return true;
    case StatementRole::PlainRead:
    case StatementRole::OtherRead:
        return info.callsFunction;
    default:
        return false;
    }
}

// What the server calls a name that is written so.
static QString plainName(const Dialect &dialect, QString written)
{
    if (const QString name = unquotedName(written); name != written)
        return name;
    if (isPostgresFamilyType(dialect)) {
        for (QChar &letter : written) { // beyond ASCII it keeps them
            if (letter.unicode() < 128)
                letter = letter.toLower();
        }
    }
    return written;
}

template <class Unit>
static std::optional<QString> createdDatabaseName(const Dialect &dialect,
                                                  std::basic_string_view<Unit> statement)
{
    if (isOracleType(dialect)) // CREATE DATABASE LINK
        return {};
    CodeReader<Unit> code(dialect, statement);
    const auto read
        = [&](std::string_view keyword) { return code.next() && code.keyword() == keyword; };
    if (!read("CREATE") || !code.next())
        return {};
    if (code.keyword() == "OR" && !(read("REPLACE") && code.next()))
        return {};
    if (code.keyword() != "DATABASE" || !code.next())
        return {};
    if (code.keyword() == "IF" && !(read("NOT") && read("EXISTS") && code.next()))
        return {};
    const bool isName = code.kind() == TokenKind::Word || code.kind() == TokenKind::QuotedName
        || (code.kind() == TokenKind::Number && isMySqlType(dialect)); // 2024_sales
    if (!isName)
        return {};
    return plainName(dialect, toString(code.text()));
}

std::optional<QString> extractCreatedDatabaseName(const Dialect &dialect, QStringView statement)
{
    return createdDatabaseName(dialect, unitsOf(statement));
}

std::optional<QString> extractCreatedDatabaseName(const Dialect &dialect, QByteArrayView statement)
{
    return createdDatabaseName(dialect, unitsOf(statement));
}

bool namesDatabase(const Dialect &dialect, QStringView script, const QString &database)
{
    if (!isMySqlType(dialect) && !isSqlServerType(dialect))
        return false; // what stands there is a schema
    CodeReader<char16_t> code(dialect, unitsOf(script));
    while (code.next()) {
        const bool isHere = unquotedName(toString(code.text())) == database;
        if (isHere && code.next() && code.isMark('.'))
            return true;
    }
    return false;
}

std::optional<QString> copiedDatabaseName(const Dialect &dialect, QStringView statement)
{
    if (!extractCreatedDatabaseName(dialect, statement))
        return {};
    CodeReader<char16_t> code(dialect, unitsOf(statement));
    while (code.next()) {
        // FOR ATTACH, AS SNAPSHOT OF, AS COPY OF and, on Redshift, FROM DATASHARE
        if (isOneOf(code.keyword(), {"ATTACH", "ATTACH_REBUILD_LOG", "OF", "FROM"}))
            return QString();
        if (code.keyword() != "TEMPLATE" || !code.next() || (code.isMark('=') && !code.next()))
            continue;
        const QString name = plainName(dialect, toString(code.text()));
        const bool isEmpty
            = code.keyword() == "DEFAULT" || name == "template0"_L1 || name == "template1"_L1;
        return isEmpty ? std::nullopt : std::optional(name);
    }
    return {};
}

QStringList databasesToLeave(const Dialect &dialect, QStringView statement)
{
    if (const auto copied = copiedDatabaseName(dialect, statement))
        return {*copied};
    CodeReader<char16_t> code(dialect, unitsOf(statement));
    const bool isChange = code.next() && isOneOf(code.keyword(), {"ALTER", "DROP"}) && code.next()
        && code.keyword() == "DATABASE" && code.next();
    if (!isChange || (code.keyword() == "IF" && !(code.next() && code.next())))
        return {};
    return {plainName(dialect, toString(code.text()))};
}

static QList<SqlPiece> codeOf(const Dialect &dialect, QStringView script)
{
    QList<SqlPiece> pieces = splitScript(dialect, script);
    pieces.removeIf([](const SqlPiece &piece) { return piece.kind == PieceKind::Comment; });
    return pieces;
}

static bool dropsDatabase(const Dialect &dialect, QStringView statement)
{
    CodeReader<char16_t> code(dialect, unitsOf(statement));
    return code.next() && code.keyword() == "DROP" && code.next() && code.keyword() == "DATABASE";
}

bool beginsAtServerLevel(const Dialect &dialect, QStringView script, const QString &missing)
{
    const QList<SqlPiece> pieces = codeOf(dialect, script);
    for (const SqlPiece &piece : pieces) {
        const QStringView statement = script.sliced(piece.start, piece.length);
        if (const auto created = extractCreatedDatabaseName(dialect, statement)) {
            // One that is there already is not entered, and neither is a copy.
            const bool isEntered = !copiedDatabaseName(dialect, statement)
                && (created == missing || !statement.contains("EXISTS"_L1, Qt::CaseInsensitive));
            return piece.start == pieces.last().start || isEntered;
        }
        if (!dropsDatabase(dialect, statement))
            return false;
    }
    return !pieces.isEmpty();
}

// Behind EXPLAIN, "ANALYZE DELETE ..." or "(ANALYZE) DELETE ..." would run.
static bool isExplainOption(const Dialect &dialect, const QString &statement)
{
    const QString verb = statementInfo(dialect, statement).verb;
    if (verb == u"ANALYZE" || verb == u"ANALYSE")
        return true;
    const bool isQuery = QStringList{"SELECT", "VALUES", "TABLE", "WITH"}.contains(verb);
    return !isQuery && stripLeadingComments(dialect, QStringView(statement)).startsWith(u'(');
}

QString explainRefusal(const Dialect &dialect, QStringView script)
{
    const QList<SqlPiece> pieces = codeOf(dialect, script);
    if (pieces.isEmpty())
        return u"there is no statement to explain."_s;
    const SqlPiece &first = pieces.first();
    if (pieces.size() > 1 || first.kind != PieceKind::Statement)
        return u"only one statement can be explained."_s;
    const QStringView statement
        = stripLeadingComments(dialect, script.sliced(first.start, first.length));
    return u"behind EXPLAIN, a text that begins with %1 could run."_s.arg(
        statement.startsWith(u'(') ? u"a parenthesis"_s : statementInfo(dialect, statement).verb);
}

QStringView explainedStatement(const Dialect &dialect, QStringView script)
{
    const QList<SqlPiece> pieces = codeOf(dialect, script);
    if (pieces.size() != 1 || pieces.first().kind != PieceKind::Statement)
        return {};
    const QStringView statement = script.sliced(pieces.first().start, pieces.first().length);
    return isExplainOption(dialect, statement.toString()) ? QStringView() : statement;
}

QString explainSql(const Dialect &dialect, QStringView script)
{
    const QString statement = explainedStatement(dialect, script).toString();
    if (statement.isEmpty())
        return {};
    if (isSqlServerType(dialect))
        return u"SET SHOWPLAN_TEXT ON\nGO\n"_s + statement + u"\nGO\nSET SHOWPLAN_TEXT OFF"_s;
    if (isOracleType(dialect)) {
        return u"EXPLAIN PLAN FOR "_s + statement
            + u"\n;\nSELECT * FROM TABLE(DBMS_XPLAN.DISPLAY)"_s;
    }
    // In its own way MySQL tells nothing about what writes.
    if (isMySqlType(dialect) && statementInfo(dialect, statement).role == StatementRole::Write)
        return u"EXPLAIN /*!80032 FORMAT = TRADITIONAL */ "_s + statement;
    return u"EXPLAIN "_s + statement;
}
