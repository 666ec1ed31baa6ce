#include "import_export/script_import.h"

#include "import_export/borrowed_session.h"
#include "import_export/client_command.h"
#include "import_export/filled_tables.h"
#include "import_export/import_file.h"
#include "import_export/orphaned_rows.h"
#include "import_export/schema_path.h"
#include "import_export/script_look.h"
#include "import_export/script_tally.h"
#include "import_export/script_target.h"
#include "import_export/script_trail.h"
#include "import_export/script_words.h"
#include "import_export/table_counters.h"
#include "import_export/transfer_meter.h"
#include "sql/code_reader.h"
#include "sql/file_text.h"
#include "sql/inserts.h"
#include "sql/names.h"
#include "sql/script.h"
#include "sql/sqlcmd.h"
#include "sql/sqlplus.h"
#include "ui/counted.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// Servers run short row lists fastest. Longer statements pass unread.
static constexpr qsizetype joinedBytes = 32 << 10;

static constexpr qsizetype shownLength = 80;

// What a log entry shows of a statement.
static QString beginningOf(const Dialect &dialect, QByteArrayView statement)
{
    statement = stripLeadingComments(dialect, statement);
    constexpr qsizetype enough = 4 * shownLength;
    const QString text
        = QString::fromUtf8(statement.first(std::min(statement.size(), enough))).simplified();
    return text.size() > shownLength ? text.left(shownLength) + u"..."_s : text;
}

// Behind a SET: whether rows may need what it does. A variable that keeps a setting for later is
// none of those, and MariaDB's SET STATEMENT runs another statement.
static bool servesRows(CodeReader<char> &code, QByteArrayView statement)
{
    if (!code.next())
        return false;
    const QByteArrayView target = statement.sliced(code.start());
    if (!target.startsWith('@') || target.startsWith("@@"))
        return code.keyword() == "STATEMENT";
    if (!target.contains("@@"))
        return true;
    while (code.next()) {
        if (code.keyword() == "SELECT")
            return true;
    }
    return false;
}

// Statements about owners, rights and settings: a script does its work without them.
static bool isAboutRights(const Dialect &dialect, QByteArrayView statement)
{
    CodeReader<char> code(dialect, unitsOf(statement));
    if (!code.next())
        return false;
    const std::string verb(code.keyword());
    if (isOneOf(verb, {"GRANT", "REVOKE"}))
        return true;
    if (verb == "SET")
        return !servesRows(code, statement);
    std::string before;
    while (isOneOf(verb, {"ALTER", "COMMENT", "SELECT"}) && code.next()) {
        const std::string word(code.keyword());
        if (verb == "ALTER" && word == "RENAME") // owner TO holder
            return false;
        if (verb == "ALTER" && before == "OWNER" && word == "TO")
            return true;
        if (verb == "COMMENT" && before == "ON")
            return word == "EXTENSION";
        if (verb == "SELECT" && code.kind() == TokenKind::Word
            && toString(code.text()).compare("set_config"_L1, Qt::CaseInsensitive) == 0)
            return true;
        before = word;
    }
    return false;
}

// Of a statement that the script can do without. In a misspelt one a ";" may be missing, and with
// it the next statement.
static bool isRefusal(const Dialect &dialect, QByteArrayView statement, const EngineError &error)
{
    constexpr int parseError = 1064;
    const bool isMisspelt
        = isMySqlType(dialect) ? error.number == parseError : error.sqlState == "42601"_L1;
    return !isMisspelt && isAboutRights(dialect, statement);
}

// After these the rest of a script would fail too, or hit what it is not meant for.
static bool endsScript(const Dialect &dialect, const EngineError &error)
{
    if (isSqlServerType(dialect)) {
        static const QList<int> fullNumbers{1101, 1105, 9002}; // the files, and the log
        return fullNumbers.contains(error.number);
    }
    if (isOracleType(dialect)) {
        // No more room for archives, undo, temporary data, a quota, a table, an index or a LOB.
        static const QList<int> fullNumbers{257, 1536, 1652, 1653, 1654, 1658, 1688, 1691, 30036};
        return fullNumbers.contains(error.number);
    }
    static const QStringList states{u"53100"_s}; // PostgreSQL: the disk is full
    static const QList<int> mySqlNumbers{1021, 1114}; // the disk or the table is full
    constexpr int busy = 5, locked = 6, ioError = 10, full = 13; // of SQLite
    const int sqliteCode = error.sqlState.isEmpty() ? error.number & 0xff : 0;
    return states.contains(error.sqlState)
        || (!error.sqlState.isEmpty() && mySqlNumbers.contains(error.number)) || sqliteCode == busy
        || sqliteCode == locked || sqliteCode == ioError || sqliteCode == full;
}

// So that tables and rows come in whatever order the script has. A script that does more gets what
// the server's own client would give it: its DELETE may be refused, and triggers run.
static bool canDoWithoutChecks(const ScriptImport &import, const ScriptLook &look)
{
    if (!look.onlyAdds)
        return false;
    if (!isPostgresFamilyType(import.row.dialect()))
        return true;
    return isWholePostgres(import.row) && import.table.isEmpty() && look.fillsBehindKeys
        && !look.fillsBehindTriggers && !look.fillsOldTables;
}

// False where they stay on.
static bool switchChecksOff(const EngineRow &row, EngineSession &session, TransferNotes &notes)
{
    const Dialect dialect = row.dialect();
    const char *statement = isMySqlType(dialect) ? "SET FOREIGN_KEY_CHECKS = 0"
        : isSqliteType(dialect)                  ? "PRAGMA foreign_keys = OFF"
        : isPostgresFamilyType(dialect)          ? "SET session_replication_role = 'replica'"
                                                 : nullptr;
    if (!statement)
        return false;
    try {
        session.execute(QString::fromLatin1(statement));
    } catch (const EngineError &error) {
        if (error.kind != EngineError::Server)
            throw;
        return false; // an ordinary role may not
    }
    const QString text = isPostgresFamilyType(dialect)
        ? u"Foreign keys and triggers are off during this import."_s
        : u"Foreign keys are not checked during this import."_s;
    notes.logUnder(u"checks"_s, text);
    return true;
}

// Where names without a schema lead at first.
static QString firstPlace(const ScriptImport &import, const EngineSession &session)
{
    const Dialect dialect = import.row.dialect();
    if (isMySqlType(dialect))
        return session.state().database;
    if (!import.schema.isEmpty())
        return import.schema;
    return isSqliteType(dialect)        ? u"main"_s
        : isSqlServerType(dialect)      ? u"dbo"_s
        : isPostgresFamilyType(dialect) ? u"public"_s
                                        : QString();
}

// The server's client stays where it is. A script that says by itself where it wants to go, or
// writes the new database in front of its tables, relies on that.
static bool isMeantToEnter(const Dialect &dialect, const ScriptLook &look, const QString &database)
{
    if (!isMySqlType(dialect) && !isSqlServerType(dialect))
        return true;
    return !look.choosesPlace && std::ranges::none_of(look.schemas, [&](const auto &named) {
        return isMySqlType(dialect) ? named.first == database
                                    : named.first.startsWith(database + u'.');
    });
}

// One run and what it has come to.
class ScriptImportRun
{
public:
    ScriptImportRun(const ScriptImport &import, const ScriptLook &look, EngineSession &session,
                    bool hasChecksOff = false)
        : m_import(import)
        , m_look(look)
        , m_notes(*import.notes)
        , m_session(session)
        , m_splitter(dialect())
        , m_file(import.path)
        , m_tables(import, session)
        , m_trail(look, firstPlace(import, session))
        , m_hasChecksOff(hasChecksOff)
    { }

    TransferEnd run();

private:
    void runAll();

    struct Statement
    {
        QByteArrayView text;
        qint64 line;
        qint64 end; // in the script
        bool goesOn = false; // see SqlPiece
    };

    Dialect dialect() const { return m_session.state().dialect(m_import.row.dialect().engine); }
    bool fillsTable() const { return !m_import.table.isEmpty(); }

    void deferChecks();
    void beginSession();
    bool isEmpty(const QStringList &schemas);
    bool readMore();
    void take(const SqlPiece &piece);
    void runStatement(const Statement &statement);
    void runBatchAgain(int runs);
    bool isLeftOut(const Statement &statement);
    bool isMeantElsewhere(const Statement &statement);
    bool isForCounter(const FilledTable &filled, const Statement &statement) const;
    bool isMeantForChanged(const Statement &statement);
    void runGathered();
    void runJoined(const MergedStatement &joined);
    void runInsert(QByteArrayView text, const Statement &statement, qint64 rows);
    void runCopy(const Statement &statement);
    void runPlain(const Statement &statement);
    void runSetting(const Statement &statement);
    void runCommand(const Statement &statement);
    void followSqlPlus(const Statement &statement);
    void enter(const QString &database, qint64 line);
    QByteArray intoTable(QByteArrayView statement) const;
    QByteArray settingForTable(QByteArrayView statement) const;
    bool canTakeBack(const StatementEffect &effect);
    void noteRows(QByteArrayView statement, qint64 rows);
    void noteTransaction(qint64 line);
    void noteWarning(const QString &text, const StatementInfo &info);
    void keepChanges();
    void fail(const EngineError &error, QByteArrayView text, qint64 line, qsizetype count = 1);
    bool endsText(const EngineError &error);
    void confirm(const Statement &statement);
    void followEffect(const StatementEffect &effect, const StatementInfo &info,
                      const SessionState &before, qint64 end);
    QString takenAlongBy(const StatementEffect &effect, const Statement &statement);
    void leadFill(QByteArrayView statement);
    void bringChecksBack();
    void tellOfOrphans();

    const ScriptImport &m_import;
    const ScriptLook &m_look;
    TransferNotes &m_notes;
    EngineSession &m_session;
    SqlScriptSplitter m_splitter;
    ImportFile m_file;
    FileText m_text;
    qint64 m_textSize = 0; // of what was read so far

    QList<Statement> m_gathered; // INSERTs that may be joined, up to the end of the chunk
    std::optional<SqlPiece> m_held; // read behind the data of a COPY
    QList<std::pair<QByteArray, Statement>> m_batch; // one of those, as far as it has run
    QHash<QString, qint64> m_rows; // by table
    FilledTables m_tables;

    ScriptTrail m_trail;
    std::optional<SchemaPath> m_path;
    QStringList m_databases; // where the script has been since it had this session
    bool m_hasChecksOff;
    bool m_wantsChecks = false; // back on

    ScriptTally m_tally;
    SqlPlusScript m_sqlPlus;
    QByteArray m_lastBeginning; // of Oracle's last statement
    bool m_isOver = false; // by an EXIT of the script
    bool m_rollsBack = false; // what that EXIT asks for
    bool m_stopsOnError = false;
    bool m_rollsBackOnError = false;
    bool m_hasFailed = false; // a statement of the text that the server's client would send at once
    bool m_leavesChangesOut = false; // to what was there before the script
    QStringList m_refusedDatabases;
    bool m_isAstray = false; // since the script means one of those
    bool m_hasChangedOld = false; // in the open transaction: rows from before the script
};

// Where the checks stay on, keys that allow it are looked at only when all rows are there.
void ScriptImportRun::deferChecks()
{
    if (dialect().engine == EngineId::Postgres && isWholePostgres(m_import.row))
        m_session.execute(u"SET CONSTRAINTS ALL DEFERRED"_s);
}

bool ScriptImportRun::isEmpty(const QStringList &schemas)
{
    return m_import.catalog->objects(m_session, schemas, {ObjectKind::Table, ObjectKind::View})
        .isEmpty();
}

// A new one has settings of its own.
void ScriptImportRun::beginSession()
{
    m_databases = {m_session.state().database};
    if (fillsTable())
        deferChecks();
    else if (canDoWithoutChecks(m_import, m_look))
        m_hasChecksOff = switchChecksOff(m_import.row, m_session, m_notes);
    const QString place = firstPlace(m_import, m_session);
    // Wherever a name without a schema could lead.
    const auto schemas = [&] {
        return m_import.schema.isEmpty()
            ? m_import.catalog->userSchemas(m_session, m_session.state().database)
            : QStringList(place);
    };
    m_trail.enterDatabase(place, !place.isEmpty() && isEmpty(schemas()));
    if (m_import.schema.isEmpty())
        return;
    if (isPostgresFamilyType(dialect())) {
        m_path.emplace(dialect(), m_import.schema);
        m_path->lead(m_session, {});
    } else if (isOracleType(dialect())) {
        m_session.execute(u"ALTER SESSION SET CURRENT_SCHEMA = "_s
                          + quoteIdentifier(dialect(), m_import.schema));
    }
}

TransferEnd ScriptImportRun::run()
{
    checkTarget(m_import, m_look, m_trail.objects(), m_session);
    m_notes.setChecked(0);
    m_notes.log(u"Executing SQL script..."_s);
    beginSession();
    try {
        runAll();
    } catch (const EngineError &error) {
        if (fillsTable())
            throw;
        // A question between two statements, or the file itself. What ran before it stays done.
        fail(error, {}, m_tally.line);
        if (!m_tally.isStopped())
            m_tally.stop = ScriptTally::Error;
    }
    keepChanges();
    return m_tally.end();
}

void ScriptImportRun::runAll()
{
    while (!m_tally.isStopped() && !m_isOver) {
        const std::optional<SqlPiece> piece
            = m_held ? std::exchange(m_held, {}) : m_splitter.next(dialect());
        if (piece) {
            take(*piece);
            continue;
        }
        runGathered(); // their texts end with the chunk
        if (!m_tally.isStopped() && !readMore())
            break;
    }
    if (!m_tally.isStopped())
        tellOfOrphans();
}

// Where the server opens transactions by itself, the script need not end the last one.
void ScriptImportRun::keepChanges()
{
    if (m_import.row.transaction.begin || fillsTable() || !m_session.isOpen())
        return;
    try {
        m_session.goOnToCleanUp();
        if (m_rollsBack || (m_rollsBackOnError && m_tally.stop == ScriptTally::Error)) {
            m_session.execute(QString::fromLatin1(m_import.row.transaction.rollback));
            if (m_rollsBack)
                m_tally.transactionLine = 0; // the script has ended it
            return;
        }
        m_session.execute(QString::fromLatin1(m_import.row.transaction.commit));
        m_tally.transactionLine = 0;
    } catch (const EngineError &error) {
        fail(error, {}, m_tally.line);
    }
}

bool ScriptImportRun::readMore()
{
    if (m_file.atEnd())
        return false;
    const QByteArrayView bytes = m_file.read();
    const QByteArrayView chunk = m_text.take(bytes, m_file.atEnd());
    m_textSize += chunk.size();
    m_splitter.add(chunk, m_file.atEnd());
    return true;
}

void ScriptImportRun::take(const SqlPiece &piece)
{
    if (piece.kind == PieceKind::Comment || piece.kind == PieceKind::CopyData)
        return; // data that is left over belongs to a COPY that failed
    const QByteArrayView text = m_splitter.text(piece);
    // Dumps write a few lines about each object in front of it.
    const qsizetype code = text.size() - stripLeadingComments(dialect(), text).size();
    const Statement statement{text, m_splitter.line(piece) + text.first(code).count('\n'),
                              piece.start + piece.length, piece.goesOn};
    if (isMeantElsewhere(statement))
        return;
    if (piece.kind == PieceKind::Statement) {
        if (isOracleType(dialect()))
            m_lastBeginning
                = text.sliced(code, std::min(shownLength, text.size() - code)).toByteArray();
        if (!piece.goesOn)
            m_batch.clear();
        if (!m_batch.isEmpty() || m_look.repeatedBatches.contains(piece.start))
            m_batch.emplaceBack(text.toByteArray(), statement);
        runStatement(statement);
        return;
    }
    runGathered();
    if (m_tally.isStopped())
        return;
    if (piece.kind == PieceKind::CopyFromStdin)
        runCopy(statement);
    else
        runCommand(statement);
}

void ScriptImportRun::runStatement(const Statement &statement)
{
    const std::optional<FilledTable> filled = filledTable(dialect(), statement.text);
    if (filled && (isForCounter(*filled, statement) || isMeantForChanged(statement)))
        return;
    const bool isInsert = filled && filled->hasValues;
    if (isInsert && statement.text.size() <= joinedBytes) {
        m_gathered.append(statement);
        return;
    }
    runGathered();
    if (m_tally.isStopped())
        return;
    // Helpers for functions that the server lacks are the business of the full road.
    const std::string_view text = unitsOf(statement.text); // finds faster than Qt's view
    const bool mayCall = m_import.row.uuidHelpers
        && (text.find("uuid") != text.npos || text.find("UUID") != text.npos);
    const bool mayReplace = isInsert && m_trail.isBroken()
        && (filled->replaces || updatesRows(dialect(), statement.text));
    if (isInsert && !mayCall && !mayReplace)
        runInsert(statement.text, statement, -1);
    else
        runPlain(statement);
}

// It has run once.
void ScriptImportRun::runBatchAgain(int runs)
{
    for (int run = 1; run < runs; ++run) {
        for (const auto &[text, place] : std::as_const(m_batch)) {
            Statement statement = place;
            statement.text = text;
            runStatement(statement);
            if (m_tally.isStopped())
                return;
        }
        runGathered();
        if (m_tally.isStopped())
            return;
        if (m_import.cancel.isCancelled()) // nothing of the batch may have been sent
            throw EngineError(EngineError::Cancelled);
    }
}

// A later statement may rely on the failed one, such as a DELETE on the copy of its rows.
bool ScriptImportRun::isLeftOut(const Statement &statement)
{
    if (!statement.goesOn)
        m_hasFailed = false;
    if (!m_hasFailed)
        return false;
    m_trail.noteFailure(effectOf(dialect(), statement.text));
    ++m_tally.leftOut;
    m_notes.logError(statement.line,
                     u"left out, since an error before it ends the text that is "
                     "sent up to the next delimiter"_s);
    return true;
}

// A dump of several databases leads from one that is refused to the next, and back for its views.
bool ScriptImportRun::isMeantElsewhere(const Statement &statement)
{
    if (m_refusedDatabases.isEmpty())
        return false;
    const StatementEffect effect = effectOf(dialect(), statement.text);
    const bool isCommand = statement.text.startsWith('\\');
    const ClientCommand command = isCommand ? clientCommand(statement.text) : ClientCommand();
    const QString place = command.kind == ClientCommand::Connect ? command.name
        : isPostgresFamilyType(dialect())                        ? QString() // a schema
                                                                 : effect.place;
    if (!place.isEmpty())
        m_isAstray = m_refusedDatabases.contains(place);
    const NamedObject object = effect.objects.value(0);
    const bool isForNext = object.type == "DATABASE" && !m_refusedDatabases.contains(object.name);
    if (!m_isAstray || isForNext || extractCreatedDatabaseName(dialect(), statement.text))
        return false;
    if (isCommand)
        return true;
    m_trail.noteFailure(effect);
    ++m_tally.leftOut;
    return true;
}

// Of SQLite, whose dumps fill it like a table.
bool ScriptImportRun::isForCounter(const FilledTable &filled, const Statement &statement) const
{
    const QByteArrayView name = statement.text.sliced(filled.start, filled.length);
    return fillsTable() && isSqliteType(dialect())
        && unquotedName(QString::fromUtf8(name)).startsWith("sqlite_"_L1);
}

// Once a change to old rows was left out, new ones may stand for them: they would be there twice.
bool ScriptImportRun::isMeantForChanged(const Statement &statement)
{
    if (!m_leavesChangesOut)
        return false;
    const StatementEffect effect = effectOf(dialect(), statement.text);
    if (!m_trail.fillsOld(effect))
        return false;
    m_notes.log(u"Left out: "_s + beginningOf(dialect(), statement.text));
    m_trail.noteFailure(effect);
    ++m_tally.leftOut;
    return true;
}

void ScriptImportRun::runGathered()
{
    if (m_gathered.isEmpty())
        return;
    QList<QByteArrayView> texts;
    for (const Statement &statement : std::as_const(m_gathered))
        texts.append(statement.text);
    for (const MergedStatement &joined : mergeInsertStatements(dialect(), texts, joinedBytes)) {
        if (m_tally.isStopped())
            break;
        if (joined.rows == 0)
            runPlain(m_gathered[joined.first]);
        else if (joined.count == 1)
            runInsert(joined.sql, m_gathered[joined.first], joined.rows);
        else
            runJoined(joined);
    }
    m_gathered.clear();
}

void ScriptImportRun::runJoined(const MergedStatement &joined)
{
    const Statement &last = m_gathered[joined.first + joined.count - 1];
    const qint64 line = m_gathered[joined.first].line;
    m_tally.line = line;
    const QByteArray sql = fillsTable() ? intoTable(joined.sql) : joined.sql;
    leadFill(sql);
    const auto runEach = [&] {
        for (qsizetype i = joined.first; i < joined.first + joined.count; ++i) {
            if (!m_tally.isStopped())
                runInsert(m_gathered[i].text, m_gathered[i], -1);
        }
    };
    const auto first = m_gathered.cbegin() + joined.first;
    const bool sharesText = std::any_of(
        first, first + joined.count, [](const Statement &statement) { return statement.goesOn; });
    if (sharesText || !m_tables.takesLists(sql, m_trail.objects())) {
        runEach();
        return;
    }
    m_hasFailed = false;
    ResultSink sink({.keepRows = false});
    const TransactionState before = m_session.state().transaction;
    // A NULL that the server refuses in one row becomes an empty value in a list of them, unless
    // the mode is strict.
    const bool isStrict = isMySqlType(dialect()) && sql.toUpper().contains("NULL");
    if (isStrict) {
        m_session.execute(u"SET @korvel_mode = @@sql_mode, "
                          "sql_mode = CONCAT(@@sql_mode, ',STRICT_ALL_TABLES')"_s);
    }
    const auto restoreMode = [&] {
        if (isStrict)
            m_session.execute(u"SET sql_mode = @korvel_mode"_s);
    };
    m_notes.beginStatement(beginningOf(dialect(), sql));
    try {
        m_session.run({.bytes = sql}, sink);
        m_notes.endStatement();
    } catch (const EngineError &error) {
        m_notes.endStatement();
        if (error.kind == EngineError::Server)
            restoreMode();
        // A deadlock takes the rows before these back too.
        const bool mayRunAgain = error.kind == EngineError::Server && !fillsTable()
            && m_session.state().transaction == before;
        if (mayRunAgain)
            runEach();
        else
            fail(error, joined.sql, line, joined.count);
        return;
    }
    m_tally.ran += joined.count;
    noteRows(joined.sql, joined.rows);
    noteTransaction(line);
    confirm(last);
    // What ends the import now did not end these.
    m_tally.line = last.line + last.text.count('\n') + 1;
    restoreMode();
}

QByteArray ScriptImportRun::intoTable(QByteArrayView statement) const
{
    const FilledTable table = filledTable(dialect(), statement).value_or(FilledTable());
    const QByteArrayView rest = statement.sliced(table.start + table.length);
    QByteArray sql;
    sql.reserve(statement.size() + 100);
    sql.append(statement.first(table.start));
    sql.append(qualifyName(dialect(), m_import.schema, m_import.table).toUtf8());
    // The columns may have another order here than in the table that the script makes.
    const qsizetype count = m_look.columns.size();
    const bool isWhole = table.hasValues && count > 0 && !rest.trimmed().startsWith('(')
        && placeOfValue(dialect(), statement, {}, count - 1) >= 0
        && placeOfValue(dialect(), statement, {}, count) < 0;
    if (isWhole)
        sql.append(" (" + m_look.columns.join(", "_L1).toUtf8() + ") ");
    sql.append(rest);
    return sql;
}

// The one setting that names its table.
QByteArray ScriptImportRun::settingForTable(QByteArrayView statement) const
{
    static const QRegularExpression numbers(u"^SET\\s+IDENTITY_INSERT\\s.*\\s(ON|OFF)\\s*;?$"_s,
                                            QRegularExpression::CaseInsensitiveOption
                                                | QRegularExpression::DotMatchesEverythingOption);
    const auto match = isSqlServerType(dialect()) ? numbers.match(QString::fromUtf8(statement))
                                                  : QRegularExpressionMatch();
    if (!match.hasMatch())
        return statement.toByteArray();
    return u"SET IDENTITY_INSERT %1 %2"_s
        .arg(qualifyName(dialect(), m_import.schema, m_import.table), match.captured(1))
        .toUtf8();
}

// `rows`: how many it holds; -1: the server tells.
void ScriptImportRun::runInsert(QByteArrayView text, const Statement &statement, qint64 rows)
{
    if (isLeftOut(statement))
        return;
    m_tally.line = statement.line;
    leadFill(text);
    const QByteArray redirected = fillsTable() ? intoTable(text) : QByteArray();
    ResultSink sink({.keepRows = false});
    m_notes.beginStatement(beginningOf(dialect(), text));
    try {
        m_session.run({.bytes = fillsTable() ? QByteArrayView(redirected) : text}, sink);
        m_notes.endStatement();
    } catch (const EngineError &error) {
        m_notes.endStatement();
        fail(error, text, statement.line);
        return;
    }
    ++m_tally.ran;
    const qint64 told = sink.results().isEmpty() ? 0 : sink.results().last().count;
    noteRows(text, rows >= 0 ? rows : std::max(qint64(0), told));
    noteTransaction(statement.line);
    confirm(statement);
}

void ScriptImportRun::runCopy(const Statement &statement)
{
    if (isMeantForChanged(statement))
        return;
    m_tally.line = statement.line;
    leadFill(statement.text);
    const QByteArray text = fillsTable() ? intoTable(statement.text) : statement.text.toByteArray();
    const auto data = [this]() -> QByteArrayView {
        for (;;) {
            if (m_import.cancel.isCancelled())
                throw EngineError(EngineError::Cancelled);
            const std::optional<SqlPiece> piece = m_splitter.next(dialect());
            if (!piece) {
                if (!readMore())
                    return {};
                continue;
            }
            if (piece->kind != PieceKind::CopyData) {
                m_held = piece;
                return {};
            }
            m_notes.setDone(m_file.position() - (m_textSize - piece->start));
            return m_splitter.text(*piece);
        }
    };
    ResultSink sink({.keepRows = false});
    m_notes.beginStatement(beginningOf(dialect(), text));
    try {
        m_session.run({.bytes = text, .data = data}, sink);
    } catch (const EngineError &error) {
        m_notes.endStatement();
        fail(error, text, statement.line + (error.row >= 0 ? error.row + 1 : 0));
        return;
    }
    m_notes.endStatement();
    ++m_tally.ran;
    noteRows(text, sink.results().isEmpty() ? 0 : sink.results().last().count);
    noteTransaction(statement.line);
}

void ScriptImportRun::runPlain(const Statement &statement)
{
    // Those of a script that fills one table have a rule of their own.
    if (!fillsTable() && isLeftOut(statement))
        return;
    const Dialect dialect = this->dialect();
    const StatementInfo info = statementInfo(dialect, statement.text);
    const QString beginning = info.setsPassword ? info.verb : beginningOf(dialect, statement.text);
    m_tally.line = statement.line;
    if (fillsTable()) {
        const bool fills = filledTable(dialect, statement.text).has_value();
        // SET autocommit and SET PASSWORD would end the transaction around the rows.
        const bool isSetting = info.verb == "SET"_L1 && !info.setsPassword
            && !statement.text.toByteArray().toLower().contains("autocommit");
        if (!fills && !isSetting) {
            m_notes.log(u"Left out: "_s + beginning);
            return;
        }
        if (fills)
            runInsert(statement.text, statement, -1);
        else
            runSetting(statement);
        return;
    }
    const StatementEffect effect = effectOf(dialect, statement.text);
    const bool changesOld = m_trail.changesOld(effect, statement.end);
    if (changesOld && m_trail.isBroken()) {
        m_notes.log(u"Left out: "_s + beginning);
        m_trail.noteFailure(effect);
        m_leavesChangesOut = m_trail.mustGoOn();
        if (m_leavesChangesOut)
            ++m_tally.leftOut;
        else
            m_tally.stop = ScriptTally::Danger;
        return;
    }
    bringChecksBack();
    if (m_path && info.verb != "SET"_L1) // SET TRANSACTION has to be the first in its transaction
        m_path->lead(m_session, effect);
    m_notes.log(u"Executing: "_s + beginning);
    m_notes.beginStatement(beginning);
    const QString text = QString::fromUtf8(statement.text);
    const std::optional<QString> created
        = m_import.row.isFile ? std::nullopt : extractCreatedDatabaseName(dialect, statement.text);
    const std::optional<QString> entered = created && isMeantToEnter(dialect, m_look, *created)
        ? m_import.rules->databaseToEnter(m_session, dialect, text)
        : std::nullopt;
    const QString takenAlong = takenAlongBy(effect, statement);
    const bool changesHalf = m_hasChangedOld || (changesOld && canTakeBack(effect));
    const SessionState before = m_session.state();
    ResultSink sink({.keepRows = false});
    try {
        if (m_import.rules->prepare(m_session, text, info))
            m_session.run({.bytes = statement.text}, sink);
    } catch (const EngineError &error) {
        m_notes.endStatement();
        // A script that changes more may go on in an old database only where nothing is.
        const bool mayGoOn = m_look.onlyAdds
            || (created && !m_import.catalog->readsWhereItStands() && isEmpty({*created}));
        if (!created || !mayGoOn || !m_import.rules->isDatabaseThere(m_session, *created, error)) {
            const bool isUndone = m_import.rules->isUndoneWithTransaction(info)
                && info.role != StatementRole::Transaction;
            m_tally.isUndone = m_tally.transactionLine > 0 && isUndone;
            fail(error, statement.text, statement.line);
            // What follows is meant for that database.
            if (m_tally.isStopped() || (!created && info.verb != "USE"_L1))
                return;
            m_isAstray = true;
            m_refusedDatabases.append(created.value_or(effect.place));
            m_notes.log(u"Left out: whatever is for %1."_s.arg(m_refusedDatabases.last()));
            return;
        }
        m_hasFailed = true;
        m_trail.noteFailure(effect);
        m_notes.log(u"%1 is there already."_s.arg(*created));
    }
    m_notes.endStatement();
    noteWarning(text, info);
    if (!takenAlong.isEmpty())
        m_notes.log(u"Dropped with it: "_s + takenAlong);
    ++m_tally.ran;
    m_tables.forget();
    followEffect(effect, info, before, statement.end);
    if (m_path)
        m_path->follow(m_session, effect, statement.text);
    m_hasChangedOld = changesHalf;
    const qint64 begun = m_tally.transactionLine;
    noteTransaction(statement.line);
    if (begun > 0 && m_tally.transactionLine == 0 && info.verb == "ROLLBACK"_L1)
        m_tally.takenBackLine = begun;
    confirm(statement);
    m_isAstray &= !entered;
    if (entered)
        enter(*entered, statement.line);
    else if (created && *created != before.database)
        m_notes.log(u"Still in database %1."_s.arg(before.database));
}

// `before`: the session as it was then. `end`: of the statement.
void ScriptImportRun::followEffect(const StatementEffect &effect, const StatementInfo &info,
                                   const SessionState &before, qint64 end)
{
    const QString database = m_session.state().database;
    const bool takesBack = before.transaction == TransactionState::Failed
        || info.verb == "ROLLBACK"_L1 || info.verb == "ABORT"_L1;
    if (takesBack || database != before.database)
        m_trail.forgetOwn();
    if (!m_databases.contains(database))
        m_databases.append(database);
    m_trail.noteRun(effect, end);
}

// What a CASCADE drops, and the script neither names in a DROP nor makes anew.
QString ScriptImportRun::takenAlongBy(const StatementEffect &effect, const Statement &statement)
{
    if (!effect.cascades || m_session.state().transaction == TransactionState::Failed)
        return {};
    QMap<QString, TableName> gone;
    for (const NamedObject &object : effect.objects) {
        if (object.isSchema())
            gone.insert(m_import.catalog->takenAlong(m_session, {ObjectKind::Other, object.name}));
        else if (object.type == "TABLE")
            gone.insert(m_import.catalog->takenAlong(
                m_session, {ObjectKind::Table, m_trail.objects().schemaOf(object), object.name}));
    }
    gone.removeIf([&](const auto &other) {
        const QString key = m_trail.objects().keyOf(
            {.type = "TABLE", .schema = other.value().schema, .name = other.value().name});
        const ScriptLook::Fate fate = m_look.fates.value(key);
        return std::max(fate.dropped, fate.made) >= statement.end;
    });
    return gone.keys().join(", "_L1);
}

void ScriptImportRun::leadFill(QByteArrayView statement)
{
    if (fillsTable())
        return;
    bringChecksBack();
    if (!m_path)
        return;
    const FilledTable table = filledTable(dialect(), statement).value_or(FilledTable());
    m_path->leadFill(m_session, QString::fromUtf8(statement.sliced(table.start, table.length)),
                     statement);
}

// Of PostgreSQL, when rows may go to tables that were there before.
void ScriptImportRun::bringChecksBack()
{
    if (!m_wantsChecks || m_session.state().transaction == TransactionState::Failed)
        return;
    m_session.execute(u"RESET session_replication_role"_s);
    m_wantsChecks = m_session.state().transaction != TransactionState::None; // until it is kept
}

// Of a script whose rows go into one table. Those of another version of the server may be unknown
// here, which is no reason to leave the rows out.
void ScriptImportRun::runSetting(const Statement &statement)
{
    const QByteArray setting = settingForTable(statement.text);
    m_notes.log(u"Executing: "_s + beginningOf(dialect(), setting));
    ++m_tally.ran;
    try {
        inSavepoint(m_import.row, m_session, [&] {
            ResultSink sink({.keepRows = false});
            m_session.run({.bytes = setting}, sink);
        });
    } catch (const EngineError &error) {
        const bool goesOn = error.kind == EngineError::Server
            && isRefusal(dialect(), setting, error)
            && m_session.state().transaction != TransactionState::None;
        if (!goesOn)
            fail(error, statement.text, statement.line);
        ++m_tally.refused;
        m_notes.logError(statement.line, error.message);
    }
    confirm(statement);
}

void ScriptImportRun::followSqlPlus(const Statement &statement)
{
    const SqlPlusCommand command = m_sqlPlus.follow(QString::fromUtf8(statement.text));
    if (command.kind == SqlPlusCommand::Repeat) {
        const QString note = unrepeatedNote(QString::fromUtf8(m_lastBeginning));
        if (!note.isEmpty())
            m_notes.log(u"Line %1: %2"_s.arg(statement.line).arg(note));
    } else if (command.kind == SqlPlusCommand::Exit) {
        m_isOver = true;
        m_rollsBack = command.rollsBack;
    } else if (command.kind != SqlPlusCommand::Nothing) {
        m_stopsOnError = command.kind == SqlPlusCommand::StopOnError;
        m_rollsBackOnError = command.rollsBack;
    }
}

void ScriptImportRun::runCommand(const Statement &statement)
{
    if (isOracleType(dialect())) {
        followSqlPlus(statement);
        return;
    }
    if (isSqlServerType(dialect())) {
        if (isGoLine(unitsOf(statement.text)))
            runBatchAgain(runsOfBatch(unitsOf(statement.text)));
        else
            m_stopsOnError = stopsAtErrors(QString::fromUtf8(statement.text)).value_or(true);
        return;
    }
    const ClientCommand command = clientCommand(statement.text);
    if (command.kind == ClientCommand::StopOnError || command.kind == ClientCommand::GoOnAfterError)
        m_stopsOnError = command.kind == ClientCommand::StopOnError;
    if (command.kind == ClientCommand::Encoding) {
        const QByteArray change = "SET client_encoding TO '" + command.name.toLatin1() + '\'';
        runPlain({change, statement.line, statement.end});
    }
    if (command.kind != ClientCommand::Connect)
        return;
    if (fillsTable()) {
        m_notes.log(u"Left out: "_s + beginningOf(dialect(), statement.text));
        return;
    }
    m_tally.line = statement.line;
    enter(command.name, statement.line);
}

void ScriptImportRun::enter(const QString &database, qint64 line)
{
    if (m_session.state().database == database)
        return;
    tellOfOrphans();
    try {
        m_session.useDatabase(database);
    } catch (const EngineError &error) {
        fail(error, {}, line);
        if (!m_tally.isStopped())
            m_tally.stop = ScriptTally::Error;
        return;
    }
    m_notes.log(u"Now in database %1."_s.arg(database));
    m_tally.transactionLine = 0;
    m_tables.forget();
    beginSession();
}

// A table of MyISAM keeps what was done to it, so its other half is better done too.
bool ScriptImportRun::canTakeBack(const StatementEffect &effect)
{
    if (!isMySqlType(dialect()) || m_session.state().transaction == TransactionState::None
        || effect.objects.isEmpty())
        return true;
    return std::ranges::any_of(effect.objects, [this](const NamedObject &object) {
        return m_tables.canRollBack(qualifyName(dialect(), object.schema, object.name));
    });
}

void ScriptImportRun::noteRows(QByteArrayView statement, qint64 rows)
{
    QString name = m_import.table;
    if (!fillsTable()) {
        const FilledTable table = filledTable(dialect(), statement).value_or(FilledTable());
        name = QString::fromUtf8(statement.sliced(table.start, table.length));
    }
    if (!m_rows.contains(name))
        m_trail.noteFilled(name);
    qint64 &count = m_rows[name];
    count += rows;
    m_notes.addRows(rows);
    m_notes.logUnder(u"rows "_s + name,
                     u"Inserting %1 into %2..."_s.arg(counted(count, u"row"_s), name));
}

void ScriptImportRun::noteTransaction(qint64 line)
{
    const bool isOpen = !fillsTable() && m_session.state().transaction != TransactionState::None;
    m_hasChangedOld &= isOpen;
    if (!isOpen)
        m_tally.transactionLine = 0;
    else if (m_tally.transactionLine == 0)
        m_tally.transactionLine = line;
}

// Not of changes to rows: the next statement may ask what they left behind, such as ROW_COUNT().
void ScriptImportRun::noteWarning(const QString &text, const StatementInfo &info)
{
    if (!info.changesSchema)
        return;
    try {
        if (const QString warning = m_import.rules->warning(m_session, text, info);
            !warning.isEmpty())
            m_notes.log(warning);
    } catch (const EngineError &) { } // the statement itself went well
}

void ScriptImportRun::confirm(const Statement &statement)
{
    m_notes.setDone(m_file.position() - (m_textSize - statement.end));
}

void ScriptImportRun::fail(const EngineError &error, QByteArrayView text, qint64 line,
                           qsizetype count)
{
    m_tally.line = line;
    if (fillsTable()) {
        EngineError whole = error;
        if (error.kind == EngineError::Server)
            whole.message = u"line %1: %2"_s.arg(line).arg(error.message);
        throw EngineError(whole);
    }
    if (error.kind == EngineError::Cancelled || error.kind == EngineError::LinkLost) {
        m_tally.stop
            = error.kind == EngineError::Cancelled ? ScriptTally::Cancelled : ScriptTally::LinkLost;
        m_tally.isUndone |= m_tally.transactionLine > 0
            && (text.isEmpty() || filledTable(dialect(), text).has_value());
        return;
    }
    m_hasFailed = endsText(error);
    const StatementInfo info = statementInfo(dialect(), text);
    const StatementEffect effect = effectOf(dialect(), text);
    m_wantsChecks |= m_hasChecksOff && isPostgresFamilyType(dialect())
        && effect.kind == StatementEffect::Makes && effect.objects.value(0).type == "TABLE";
    m_tally.ran += count;
    if (isRefusal(dialect(), text, error)) {
        m_tally.refused += count;
    } else {
        m_tally.failed += count;
        if (effect.kind != StatementEffect::Drops || !isNotThere(dialect(), error))
            m_trail.noteFailure(effect);
    }
    // Its words may repeat the password.
    const QString reason = info.setsPassword ? u"%1 was refused."_s.arg(info.verb) : error.message;
    m_notes.logError(line, reason);
    if (m_path)
        m_path->follow(m_session, {}, {}); // a COMMIT that fails takes the path back too
    const qint64 begun = m_tally.transactionLine;
    noteTransaction(line);
    if (begun > 0 && m_tally.transactionLine == 0) {
        m_trail.forgetOwn();
        m_notes.log(u"The changes since line %1 were rolled back."_s.arg(begun));
    }
    // Half of what belongs together must not be committed.
    const bool isHalfDone = m_trail.isBroken() && m_hasChangedOld && m_import.row.transaction.begin
        && m_session.state().transaction != TransactionState::Failed;
    if (m_stopsOnError || isHalfDone || endsScript(dialect(), error))
        m_tally.stop = ScriptTally::Error;
}

// SQL Server goes on in the same text behind a refused row, a DROP of what is not there and a GRANT
// to nobody, unless the script wants to end at every error.
bool ScriptImportRun::endsText(const EngineError &error)
{
    static const QList<int> harmless{220,  515,  547,  550,  2601, 2627,
                                     2628, 3701, 8115, 8134, 8152, 15151};
    if (!isSqlServerType(dialect()) || !harmless.contains(error.number))
        return true;
    const auto abortsAtErrors = m_session.query(u"SELECT @@OPTIONS & 16384"_s); // XACT_ABORT
    return abortsAtErrors->cell(0, 0).toText() != "0"_L1;
}

// Checks do not look back when they go on again.
void ScriptImportRun::tellOfOrphans()
{
    const bool wereOff = m_hasChecksOff || m_look.switchesChecks || isSqliteType(dialect());
    if (!wereOff || m_tally.transactionLine > 0)
        return;
    // Whoever switches them off around whole tables, as dumps do, has rows that fit together.
    const auto isConcerned = [this](const ForeignKeyColumn &key) {
        const bool isOwn = m_trail.hasMade(key.fromTable) && m_trail.hasMade(key.toTable);
        const bool isTouched = m_trail.hasTouched(key.fromTable) || m_trail.hasTouched(key.toTable);
        return isTouched && (m_hasChecksOff || !isOwn);
    };
    Orphans orphans;
    m_notes.beginStatement(u"Looking for rows without a parent"_s);
    try {
        orphans = findOrphans(m_session, dialect(), *m_import.catalog, m_databases, isConcerned);
    } catch (const EngineError &error) {
        // A key that leads to no key cannot be checked; and the script itself has run by now.
        m_notes.log(u"The foreign keys were not checked: "_s + error.message);
    }
    m_notes.endStatement();
    if (!orphans.tables.isEmpty()) {
        m_notes.log(
            u"These tables have rows without a parent: %1"_s.arg(orphans.tables.join(", "_L1)));
    }
    if (!orphans.keys.isEmpty()) {
        m_notes.log(u"These foreign keys lead nowhere: %1"_s.arg(orphans.keys.join(", "_L1)));
        // The server would have refused them, had the import not switched its checks off.
        if (!m_look.switchesChecks)
            m_tally.failed += orphans.keys.size();
    }
}

TransferEnd ScriptImport::operator()(EngineSession &session) const
{
    const BorrowedSession borrowed(row, session);
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    notes->log(u"Checking file: %1..."_s.arg(path));
    const ScriptLook look
        = lookAtScript(path, row, dialect, firstPlace(*this, session), *notes, cancel);
    if (table.isEmpty())
        return ScriptImportRun(*this, look, session).run();
    // Within a transaction a refusal would be its end.
    const bool hasChecksOff
        = canDoWithoutChecks(*this, look) && switchChecksOff(row, session, *notes);
    const bool rollsBack = canRollBack(session, dialect, {schema, table});
    const TableCounters counters{
        row, {schema, table}, catalog->columns(session, {{schema, table}}).value(0)};
    const auto fill = [&] {
        TransferEnd end = ScriptImportRun(*this, look, session, hasChecksOff).run();
        counters.move(session, *notes);
        return end;
    };
    TransferEnd end
        = fillCountedTable(row, session, *catalog, {schema, table}, *notes, fill, rollsBack);
    if (end.kind == TransferEnd::Success)
        counters.define(session, *catalog, *notes);
    return end;
}
