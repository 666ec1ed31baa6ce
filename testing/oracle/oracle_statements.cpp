/*
 * Runs statements written for Oracle on SQLite and answers with Oracle's column types and error
 * numbers. A statement enters by run(), which hands a block to runBlock(), refills the catalogue
 * views when they are named, and rewrites the text by regular expressions. Then runOwnWord() deals
 * with transactions, users and words SQLite lacks, and what is left goes to runSqlite(), where
 * errorOf() turns failures into Oracle's. They share one SqliteAnswers, which holds the open
 * transaction, the SYS tables and the added functions; the functions must be there before the
 * catalogue is filled, as its script calls type_part and view_text. Apart from this,
 * OracleReadyRows encodes rows ahead, so that any stretch of them can be sent as bytes.
 */
#include "oracle_statements.h"

#include "oracle_blocks.h"

#include <QDateTime>
#include <QRegularExpression>

#include <sqlite3.h>

#include <optional>

using namespace Qt::StringLiterals;

// With the columns that the public documentation gives them, as far as anybody asks.
static const char catalogueTables[] = R"(
CREATE TABLE SYS.DUAL (DUMMY VARCHAR2(1));
CREATE TABLE SYS.ALL_USERS (USERNAME VARCHAR2(128), USER_ID NUMBER, CREATED DATE,
    ORACLE_MAINTAINED VARCHAR2(1));
CREATE TABLE SYS.ALL_OBJECTS (OWNER VARCHAR2(128), OBJECT_NAME VARCHAR2(128), OBJECT_ID NUMBER,
    OBJECT_TYPE VARCHAR2(23), STATUS VARCHAR2(7), TEMPORARY VARCHAR2(1), GENERATED VARCHAR2(1),
    SECONDARY VARCHAR2(1));
CREATE TABLE SYS.ALL_TABLES (OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128),
    TABLESPACE_NAME VARCHAR2(30), NUM_ROWS NUMBER, TEMPORARY VARCHAR2(1), NESTED VARCHAR2(3),
    SECONDARY VARCHAR2(1), IOT_TYPE VARCHAR2(12), DROPPED VARCHAR2(3));
CREATE TABLE SYS.ALL_VIEWS (OWNER VARCHAR2(128), VIEW_NAME VARCHAR2(128), TEXT_LENGTH NUMBER,
    TEXT LONG, TEXT_VC VARCHAR2(4000));
CREATE TABLE SYS.ALL_TAB_COLS (OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128),
    COLUMN_NAME VARCHAR2(128), DATA_TYPE VARCHAR2(128), DATA_TYPE_OWNER VARCHAR2(128),
    DATA_LENGTH NUMBER, DATA_PRECISION NUMBER, DATA_SCALE NUMBER, NULLABLE VARCHAR2(1),
    COLUMN_ID NUMBER, DATA_DEFAULT LONG, CHAR_LENGTH NUMBER, CHAR_USED VARCHAR2(1),
    IDENTITY_COLUMN VARCHAR2(3), DEFAULT_ON_NULL VARCHAR2(3), DEFAULT_LENGTH NUMBER,
    HIDDEN_COLUMN VARCHAR2(3), VIRTUAL_COLUMN VARCHAR2(3), USER_GENERATED VARCHAR2(3));
CREATE VIEW SYS.ALL_TAB_COLUMNS AS SELECT OWNER, TABLE_NAME, COLUMN_NAME, DATA_TYPE,
    DATA_TYPE_OWNER, DATA_LENGTH, DATA_PRECISION, DATA_SCALE, NULLABLE, COLUMN_ID, DEFAULT_LENGTH,
    DATA_DEFAULT, CHAR_LENGTH, CHAR_USED, DEFAULT_ON_NULL, IDENTITY_COLUMN
    FROM ALL_TAB_COLS WHERE HIDDEN_COLUMN = 'NO';
CREATE TABLE SYS.ALL_TAB_IDENTITY_COLS (OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128),
    COLUMN_NAME VARCHAR2(128), GENERATION_TYPE VARCHAR2(10), SEQUENCE_NAME VARCHAR2(128));
CREATE TABLE SYS.ALL_TAB_COMMENTS (OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128),
    TABLE_TYPE VARCHAR2(11), COMMENTS VARCHAR2(4000));
CREATE TABLE SYS.ALL_COL_COMMENTS (OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128),
    COLUMN_NAME VARCHAR2(128), COMMENTS VARCHAR2(4000));
CREATE TABLE SYS.ALL_CONSTRAINTS (OWNER VARCHAR2(128), CONSTRAINT_NAME VARCHAR2(128),
    CONSTRAINT_TYPE VARCHAR2(1), TABLE_NAME VARCHAR2(128), SEARCH_CONDITION LONG,
    R_OWNER VARCHAR2(128), R_CONSTRAINT_NAME VARCHAR2(128), DELETE_RULE VARCHAR2(9),
    STATUS VARCHAR2(8), GENERATED VARCHAR2(14), INDEX_NAME VARCHAR2(128));
CREATE TABLE SYS.ALL_CONS_COLUMNS (OWNER VARCHAR2(128), CONSTRAINT_NAME VARCHAR2(128),
    TABLE_NAME VARCHAR2(128), COLUMN_NAME VARCHAR2(4000), POSITION NUMBER);
CREATE TABLE SYS.ALL_INDEXES (OWNER VARCHAR2(128), INDEX_NAME VARCHAR2(128),
    INDEX_TYPE VARCHAR2(27), TABLE_OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128),
    UNIQUENESS VARCHAR2(9), STATUS VARCHAR2(8), GENERATED VARCHAR2(1));
CREATE TABLE SYS.ALL_IND_COLUMNS (INDEX_OWNER VARCHAR2(128), INDEX_NAME VARCHAR2(128),
    TABLE_OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128), COLUMN_NAME VARCHAR2(4000),
    COLUMN_POSITION NUMBER, DESCEND VARCHAR2(4));
CREATE TABLE SYS.ALL_TRIGGERS (OWNER VARCHAR2(128), TRIGGER_NAME VARCHAR2(128),
    TRIGGERING_EVENT VARCHAR2(246), TABLE_OWNER VARCHAR2(128), BASE_OBJECT_TYPE VARCHAR2(18),
    TABLE_NAME VARCHAR2(128), STATUS VARCHAR2(8));
CREATE TABLE SYS.ALL_MVIEWS (OWNER VARCHAR2(128), MVIEW_NAME VARCHAR2(128),
    CONTAINER_NAME VARCHAR2(128), REFRESH_METHOD VARCHAR2(8));
CREATE TABLE SYS.ALL_EXTERNAL_TABLES (OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128));
CREATE TABLE SYS.ALL_SEQUENCES (SEQUENCE_OWNER VARCHAR2(128), SEQUENCE_NAME VARCHAR2(128),
    MIN_VALUE NUMBER, MAX_VALUE NUMBER, INCREMENT_BY NUMBER, CYCLE_FLAG VARCHAR2(1),
    ORDER_FLAG VARCHAR2(1), CACHE_SIZE NUMBER, LAST_NUMBER NUMBER);
CREATE TABLE SYS.ALL_SYNONYMS (OWNER VARCHAR2(128), SYNONYM_NAME VARCHAR2(128),
    TABLE_OWNER VARCHAR2(128), TABLE_NAME VARCHAR2(128), DB_LINK VARCHAR2(128));
CREATE TABLE SYS.ALL_SOURCE (OWNER VARCHAR2(128), NAME VARCHAR2(128), TYPE VARCHAR2(12),
    LINE NUMBER, TEXT VARCHAR2(4000));
CREATE TABLE SYS.ALL_DEPENDENCIES (OWNER VARCHAR2(128), NAME VARCHAR2(128), TYPE VARCHAR2(19),
    REFERENCED_OWNER VARCHAR2(128), REFERENCED_NAME VARCHAR2(128), REFERENCED_TYPE VARCHAR2(19));
CREATE TABLE SYS.ALL_ERRORS (OWNER VARCHAR2(128), NAME VARCHAR2(128), TYPE VARCHAR2(19),
    SEQUENCE NUMBER, LINE NUMBER, POSITION NUMBER, TEXT VARCHAR2(4000), ATTRIBUTE VARCHAR2(9),
    MESSAGE_NUMBER NUMBER);
)";

// %1 is a schema as a text, %2 its number and %3 its name.
static const char catalogueOfSchema[] = R"(
INSERT INTO SYS.ALL_USERS VALUES (%1, %2, '2024-01-01 00:00:00', 'N');
INSERT INTO SYS.ALL_OBJECTS SELECT %1, name, %2 * 10000 + rowid, upper(type), 'VALID', 'N', 'N', 'N'
    FROM %3.sqlite_schema WHERE name NOT LIKE 'sqlite_%';
INSERT INTO SYS.ALL_TABLES SELECT %1, name, 'USERS', NULL, 'N', 'NO', 'N', NULL, 'NO'
    FROM %3.sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%';
INSERT INTO SYS.ALL_VIEWS SELECT %1, name, length(view_text(sql)), view_text(sql), view_text(sql)
    FROM %3.sqlite_schema WHERE type = 'view';
INSERT INTO SYS.ALL_TRIGGERS SELECT %1, name, CASE WHEN sql LIKE '% INSERT ON %' THEN 'INSERT'
    WHEN sql LIKE '% DELETE ON %' THEN 'DELETE' ELSE 'UPDATE' END, %1, 'TABLE', tbl_name, 'ENABLED'
    FROM %3.sqlite_schema WHERE type = 'trigger';
INSERT INTO SYS.ALL_TAB_COLS SELECT %1, m.name, c.name, type_part(c.type, 'name'), NULL,
    type_part(c.type, 'length'), type_part(c.type, 'precision'), type_part(c.type, 'scale'),
    CASE WHEN c."notnull" OR c.pk THEN 'N' ELSE 'Y' END, c.cid + 1, c.dflt_value,
    type_part(c.type, 'characters'), type_part(c.type, 'unit'),
    CASE WHEN c.pk AND m.sql LIKE '%AUTOINCREMENT%' THEN 'YES' ELSE 'NO' END, 'NO',
    length(c.dflt_value), 'NO', CASE WHEN c.hidden > 1 THEN 'YES' ELSE 'NO' END, 'YES'
    FROM %3.sqlite_schema m, pragma_table_xinfo(m.name, %1) c
    WHERE m.type IN ('table', 'view') AND m.name NOT LIKE 'sqlite_%';
INSERT INTO SYS.ALL_TAB_IDENTITY_COLS SELECT OWNER, TABLE_NAME, COLUMN_NAME, 'BY DEFAULT',
    'ISEQ$$_' || TABLE_NAME FROM SYS.ALL_TAB_COLS WHERE IDENTITY_COLUMN = 'YES' AND OWNER = %1;
INSERT INTO SYS.ALL_CONSTRAINTS SELECT %1, 'PK_' || m.name, 'P', m.name, NULL, NULL, NULL, NULL,
    'ENABLED', 'GENERATED NAME', 'PK_' || m.name FROM %3.sqlite_schema m WHERE m.type = 'table'
    AND EXISTS (SELECT 1 FROM pragma_table_xinfo(m.name, %1) c WHERE c.pk > 0);
INSERT INTO SYS.ALL_CONS_COLUMNS SELECT %1, 'PK_' || m.name, m.name, c.name, c.pk
    FROM %3.sqlite_schema m, pragma_table_xinfo(m.name, %1) c WHERE m.type = 'table' AND c.pk > 0;
INSERT INTO SYS.ALL_INDEXES SELECT %1, 'PK_' || m.name, 'NORMAL', %1, m.name, 'UNIQUE', 'VALID', 'Y'
    FROM %3.sqlite_schema m WHERE m.type = 'table'
    AND EXISTS (SELECT 1 FROM pragma_table_xinfo(m.name, %1) c WHERE c.pk > 0);
INSERT INTO SYS.ALL_IND_COLUMNS SELECT %1, 'PK_' || m.name, %1, m.name, c.name, c.pk, 'ASC'
    FROM %3.sqlite_schema m, pragma_table_xinfo(m.name, %1) c WHERE m.type = 'table' AND c.pk > 0;
INSERT INTO SYS.ALL_CONSTRAINTS SELECT %1, 'UQ_' || m.name || i.seq, 'U', m.name, NULL, NULL, NULL,
    NULL, 'ENABLED', 'GENERATED NAME', 'UQ_' || m.name || i.seq
    FROM %3.sqlite_schema m, pragma_index_list(m.name, %1) i
    WHERE m.type = 'table' AND i.origin = 'u';
INSERT INTO SYS.ALL_CONS_COLUMNS SELECT %1, 'UQ_' || m.name || i.seq, m.name, c.name, c.seqno + 1
    FROM %3.sqlite_schema m, pragma_index_list(m.name, %1) i, pragma_index_xinfo(i.name, %1) c
    WHERE m.type = 'table' AND i.origin = 'u' AND c.key;
INSERT INTO SYS.ALL_INDEXES SELECT %1,
    CASE i.origin WHEN 'u' THEN 'UQ_' || m.name || i.seq ELSE i.name END, 'NORMAL', %1, m.name,
    CASE i."unique" WHEN 1 THEN 'UNIQUE' ELSE 'NONUNIQUE' END, 'VALID',
    CASE i.origin WHEN 'u' THEN 'Y' ELSE 'N' END
    FROM %3.sqlite_schema m, pragma_index_list(m.name, %1) i
    WHERE m.type = 'table' AND i.origin <> 'pk';
INSERT INTO SYS.ALL_IND_COLUMNS SELECT %1,
    CASE i.origin WHEN 'u' THEN 'UQ_' || m.name || i.seq ELSE i.name END, %1, m.name, c.name,
    c.seqno + 1, CASE c."desc" WHEN 1 THEN 'DESC' ELSE 'ASC' END
    FROM %3.sqlite_schema m, pragma_index_list(m.name, %1) i, pragma_index_xinfo(i.name, %1) c
    WHERE m.type = 'table' AND i.origin <> 'pk' AND c.key;
INSERT INTO SYS.ALL_CONSTRAINTS SELECT DISTINCT %1, 'FK_' || m.name || k.id, 'R', m.name, NULL, %1,
    'PK_' || upper(k."table"), CASE k.on_delete WHEN 'RESTRICT' THEN 'NO ACTION' ELSE k.on_delete
    END, 'ENABLED', 'GENERATED NAME', NULL
    FROM %3.sqlite_schema m, pragma_foreign_key_list(m.name, %1) k WHERE m.type = 'table';
INSERT INTO SYS.ALL_CONS_COLUMNS SELECT %1, 'FK_' || m.name || k.id, m.name, k."from", k.seq + 1
    FROM %3.sqlite_schema m, pragma_foreign_key_list(m.name, %1) k WHERE m.type = 'table';
)";

// The dot also matches line breaks, as statements and comments in them run over several lines.
// Case is ignored, so a pattern works on text that has not passed capitals() too.
static QRegularExpression words(const char *pattern)
{
    return QRegularExpression(QString::fromLatin1(pattern),
                              QRegularExpression::CaseInsensitiveOption
                                  | QRegularExpression::DotMatchesEverythingOption);
}

// Doubles the quotes within, so that a schema called O'Neil becomes 'O''Neil' and can stand in a
// script.
static QString textLiteral(const QString &text)
{
    return QLatin1Char('\'') + QString(text).replace(QLatin1Char('\''), "''"_L1)
        + QLatin1Char('\'');
}

// Names without quotes are kept in capitals, as the server keeps them.
static QString capitals(QString code)
{
    // Only a to z are changed: a letter such as ü stays as written, which suits SQLite, whose own
    // comparison of names folds ASCII letters alone.
    for (QChar &letter : code) {
        if (letter >= QLatin1Char('a') && letter <= QLatin1Char('z'))
            letter = letter.toUpper();
    }
    return code;
}

// Rewrites Oracle's syntax into SQLite's, piece by piece. The rules see only code, so a text such
// as 'FOR UPDATE' keeps its words; they know nothing of the grammar, and what no rule matches is
// passed on in capitals.
QString OracleStatements::translated(const QString &sql)
{
    // The rules run from top to bottom, each on the result of those before. OFFSET with FETCH must
    // come before FETCH alone: "OFFSET 20 ROWS FETCH NEXT 10 ROWS ONLY" becomes "LIMIT 10 OFFSET
    // 20", while the shorter rule would take its second half and leave the OFFSET in front of the
    // LIMIT. Types of several words become one word, because the form in typePart() has no place
    // for words behind the brackets.
    static const std::pair<QRegularExpression, QString> rules[] = {
        {words("\\bTIMESTAMP\\s*(?:\\(\\d\\))?\\s+WITH\\s+LOCAL\\s+TIME\\s+ZONE\\b"),
         u"TIMESTAMP_LOCAL_ZONE"_s},
        {words("\\bTIMESTAMP\\s*(?:\\(\\d\\))?\\s+WITH\\s+TIME\\s+ZONE\\b"), u"TIMESTAMP_ZONE"_s},
        {words("\\bINTERVAL\\s+YEAR\\s*(?:\\(\\d\\))?\\s+TO\\s+MONTH\\b"), u"INTERVAL_YEAR"_s},
        {words("\\bINTERVAL\\s+DAY\\s*(?:\\(\\d\\))?\\s+TO\\s+SECOND\\s*(?:\\(\\d\\))?"),
         u"INTERVAL_DAY"_s},
        {words("^\\s*DAY\\(9\\)\\s+TO\\s+SECOND\\(9\\)"), QString()}, // behind an interval's text
        {words("\\(\\s*(\\d+)\\s+(?:CHAR|BYTE)\\s*\\)"), u"(\\1)"_s},
        {words("\\bNUMBER\\s+GENERATED\\s+(?:ALWAYS|BY\\s+DEFAULT(?:\\s+ON\\s+NULL)?)\\s+AS\\s+"
               "IDENTITY\\s+PRIMARY\\s+KEY\\b(?:\\s+NOT\\s+NULL\\b)?"),
         u"INTEGER PRIMARY KEY AUTOINCREMENT"_s},
        {words("\\bNUMBER\\s*\\(\\s*\\*\\s*,"), u"NUMBER(38,"_s},
        {words("\\b(\\d+(?:\\.\\d+)?E[+-]?\\d+)D\\b"), u"\\1"_s},
        {words("\\bDBMS_TRANSACTION\\.LOCAL_TRANSACTION_ID\\b"), u"LOCAL_TRANSACTION_ID()"_s},
        {words("\\b(SYSDATE|SYSTIMESTAMP)\\b"), u"\\1()"_s},
        {words("\\bSELECT\\s+USER\\b"), u"SELECT CURRENT_USER()"_s},
        {words(
             "\\bOFFSET\\s+(\\d+)\\s+ROWS?\\s+FETCH\\s+(?:NEXT|FIRST)\\s+(\\d+)\\s+ROWS?\\s+ONLY"),
         u"LIMIT \\2 OFFSET \\1"_s},
        {words("\\bFETCH\\s+(?:NEXT|FIRST)\\s+(\\d+)\\s+ROWS?\\s+ONLY"), u"LIMIT \\1"_s},
        {words("\\bWHERE\\s+ROWNUM\\s*<=\\s*(\\d+)"), u"LIMIT \\1"_s},
        {words("\\bFOR\\s+UPDATE(?:\\s+NOWAIT)?\\s*$"), QString()},
        {words("\\s+CASCADE\\s+CONSTRAINTS\\b(?:\\s+PURGE\\b)?|\\s+PURGE\\s*$"), QString()},
        {words("\\bMINUS\\b"), u"EXCEPT"_s},
        {words("\\bCHR\\s*\\("), u"CHAR("_s},
    };
    return replacePieces(sql, [](QString &result, const QString &piece, bool isCode) {
        // A rule with ^ or $ is tied to the ends of a piece, not of the statement. So "DAY(9) TO
        // SECOND(9)" is found at the beginning of the code that follows an interval's text.
        if (isCode) {
            QString code = capitals(piece);
            for (const auto &[words, replacement] : rules)
                code.replace(words, replacement);
            result += code;
            return;
        }
        // A date is a text here, and texts are national ones already.
        static const QRegularExpression prefix(u"\\b(?:DATE|TIMESTAMP|INTERVAL|N)\\s*$"_s);
        // The word before a text was appended with the last piece and must be taken back from the
        // result: DATE '2024-01-01' leaves '2024-01-01', and N'x' leaves 'x'. The pattern minds
        // capitals, which holds as that code has been through capitals(). The word boundary keeps
        // the N of IN.
        if (piece.startsWith(QLatin1Char('\'')))
            result.remove(prefix);
        result += piece;
    });
}

// Takes a declared column type apart for the catalogue, one part for each call. For NUMBER(10,2),
// given that its type number is 2, the name is NUMBER, the length 22, the precision 10 and the
// scale 2. An invalid QVariant stands for NULL: the part does not apply or was not declared.
static QVariant typePart(const QString &declared, const QString &part)
{
    // Three groups: the name, which may hold spaces, the size, and a scale that may be negative.
    // The name is matched lazily so that blanks before the bracket stay out of it.
    static const QRegularExpression form(
        u"^\\s*([\\w ]+?)\\s*(?:\\(\\s*(\\d+)\\s*(?:,\\s*(-?\\d+)\\s*)?\\))?\\s*$"_s);
    const QRegularExpressionMatch match = form.match(declared.toUpper());
    const int type = oracleTypeNumber(declared);
    const bool isCharacters = type == 1 || type == 96;
    const QVariant size = match.hasCaptured(2) ? match.captured(2).toLongLong() : QVariant();
    if (part == "name"_L1) {
        // Integer types are reported as NUMBER; what tells them from a plain NUMBER is the scale,
        // which is 0 for them further down and NULL for the other.
        if (type == 2 && match.captured(1).startsWith("INT"_L1))
            return u"NUMBER"_s;
        if (match.captured(1) == "VARCHAR"_L1)
            return u"VARCHAR2"_s;
        // These names are written out with fixed digits, whatever was declared: translated() has
        // already dropped the digits of the types with a zone and of the intervals.
        switch (type) {
        case 180:
            return u"TIMESTAMP(6)"_s;
        case 181:
            return u"TIMESTAMP(6) WITH TIME ZONE"_s;
        case 231:
            return u"TIMESTAMP(6) WITH LOCAL TIME ZONE"_s;
        case 182:
            return u"INTERVAL YEAR(2) TO MONTH"_s;
        case 183:
            return u"INTERVAL DAY(2) TO SECOND(6)"_s;
        default:
            return match.captured(1);
        }
    }
    // The number in brackets is a length only for characters and type 23. For a number it is the
    // precision, so NUMBER(10) still has the length 22.
    if (part == "length"_L1)
        return isCharacters || type == 23 ? size : QVariant(type == 12 ? 7LL : 22LL);
    if (part == "characters"_L1)
        return isCharacters ? size : QVariant(0LL);
    if (part == "unit"_L1)
        return isCharacters ? QVariant(u"B"_s) : QVariant();
    // Only type 2 has a precision and a scale; for every other type both are NULL.
    if (type != 2)
        return {};
    if (part == "precision"_L1)
        return size;
    if (match.captured(1).startsWith("INT"_L1))
        return 0LL;
    // A size without a scale means scale 0, as the empty third group converts to 0: NUMBER(10)
    // gives 0, NUMBER(10,-2) gives -2, and NUMBER without brackets gives NULL.
    return size.isNull() ? QVariant() : QVariant(match.captured(3).toLongLong());
}

// Encodes all rows at once into one buffer. m_ends holds for each row the offset behind its
// message, so that messages() can cut out a range without encoding again. There must be at least
// as many columns as a row has values, since both are read by the same index.
OracleReadyRows::OracleReadyRows(const QList<OracleColumn> &columns, int count,
                                 const std::function<QVariantList(int row)> &valuesOf)
{
    for (int row = 0; row < count; ++row) {
        const QVariantList values = valuesOf(row);
        OracleWriter message;
        message.byte(7);
        for (qsizetype i = 0; i < values.size(); ++i)
            message.raw(oracleCell(columns[i], values[i]));
        m_messages += message.bytes();
        m_ends.append(m_messages.size());
    }
}

// Gives the messages of the rows from first up to, but without, end. With rows of 5, 7 and 6 bytes
// m_ends is 5, 12, 18, and messages(1, 3) takes 13 bytes from offset 5. Neither bound may be above
// the number of rows.
QByteArray OracleReadyRows::messages(qsizetype first, qsizetype end) const
{
    const qsizetype start = first == 0 ? 0 : m_ends[first - 1];
    // An empty range is answered before m_ends is read at end - 1, which for 0 to 0 would be the
    // index -1.
    return end == first ? QByteArray() : m_messages.mid(start, m_ends[end - 1] - start);
}

OracleStatements::OracleStatements(SqliteDatabases &databases, const QString &service,
                                   const QString &catalogueRows)
    : m_databases(databases)
    , m_service(service)
    , m_catalogueRows(catalogueRows)
    , m_answers(databases, service)
{
    // SYS has to be attached before the tables are created in it. It lies in memory and belongs to
    // this object's connection, so each object fills a catalogue of its own.
    m_answers.attachMemory(u"SYS"_s);
    addFunctions();
    // The definitions hold no semicolon within a text or a name, so cutting there gives whole
    // statements; behind the last one only a line break remains.
    for (const QString &table : QString::fromLatin1(catalogueTables).split(QLatin1Char(';')))
        m_answers.run(table);
    m_answers.run(u"INSERT INTO SYS.DUAL VALUES ('X')"_s);
}

// Gives SQLite the functions that translated statements and the catalogue script call. Several of
// them capture this and read its state when they are called, not when they are added, so their
// results follow the session.
void OracleStatements::addFunctions()
{
    const auto add = [this](const char *name, SqliteAnswers::Function function) {
        m_answers.addFunction(name, std::move(function));
    };
    // The date is a text in the form that date literals have after translation, so the two can be
    // compared as texts. SYSTIMESTAMP has no fractions of a second either.
    const auto now = [](const QVariantList &) {
        return QDateTime::currentDateTime().toString(u"yyyy-MM-dd hh:mm:ss"_s);
    };
    add("SYSDATE", now);
    add("SYSTIMESTAMP", now);
    // What counts is whether it is NULL: that tells a client if a transaction is open. The text
    // itself is the same for every transaction.
    add("LOCAL_TRANSACTION_ID", [this](const QVariantList &) {
        return isInTransaction() ? QVariant(u"1.2.345"_s) : QVariant();
    });
    // The first schema of the service is taken for the user, so the list must not be empty.
    // translated() turns SELECT USER into a call of this function.
    add("CURRENT_USER",
        [this](const QVariantList &) { return m_databases.schemas(m_service).first(); });
    // Only the second argument is looked at. Anything but CLIENT_INFO, also a missing argument, is
    // answered with the user's schema.
    add("SYS_CONTEXT", [this](const QVariantList &arguments) {
        return arguments.value(1) == "CLIENT_INFO"_L1
            ? m_clientInfo
            : QVariant(m_databases.schemas(m_service).first());
    });
    add("SET_CLIENT_INFO", [this](const QVariantList &arguments) {
        m_clientInfo = arguments[0].toString();
        return m_clientInfo;
    });
    add("NVL", [](const QVariantList &arguments) {
        return arguments[0].isNull() ? arguments[1] : arguments[0];
    });
    // A format is ignored. NULL needs its own case, as toString() would make a text of it and the
    // result would no longer be NULL.
    add("TO_CHAR", [](const QVariantList &arguments) {
        return arguments[0].isNull() ? QVariant() : QVariant(arguments[0].toString());
    });
    // Dates, times and long texts are plain texts here, so the first argument comes back as it is
    // and a format behind it has no effect.
    for (const char *name : {"TO_DATE", "TO_TIMESTAMP", "TO_TIMESTAMP_TZ", "TO_CLOB", "TO_NCLOB"})
        add(name, [](const QVariantList &arguments) { return arguments[0]; });
    // Replaces \XXXX by the UTF-16 unit with that hexadecimal number and a doubled backslash by
    // one: a\00FCb becomes aüb. A character beyond 16 bits is written as two such escapes, whose
    // units stand side by side in the result and form it again.
    add("UNISTR", [](const QVariantList &arguments) {
        static const QRegularExpression escape(u"\\\\(?:(\\\\)|([0-9a-fA-F]{4}))"_s);
        const QString written = arguments[0].toString();
        QString text;
        qsizetype end = 0;
        for (auto found = escape.globalMatch(written); found.hasNext();) {
            const QRegularExpressionMatch match = found.next();
            text += written.mid(end, match.capturedStart() - end);
            text += match.hasCaptured(2) ? QChar(match.captured(2).toUShort(nullptr, 16))
                                         : QChar(u'\\');
            end = match.capturedEnd();
        }
        // The loop copies only what stands before each escape, so the text behind the last one is
        // added here; without any escape this is the whole text.
        return QVariant(text + written.mid(end));
    });
    add("HEXTORAW", [](const QVariantList &arguments) {
        return QByteArray::fromHex(arguments[0].toString().toLatin1());
    });
    add("type_part", [](const QVariantList &arguments) {
        return typePart(arguments[0].toString(), arguments[1].toString());
    });
    add("view_text", [](const QVariantList &arguments) {
        // The lazy match ends at the first AS, the one of the view itself, so aliases in the query
        // are kept: "CREATE VIEW V AS SELECT A AS B FROM T" gives "SELECT A AS B FROM T".
        static const QRegularExpression head = words("^CREATE\\s+VIEW\\s.*?\\sAS\\s+");
        return arguments[0].toString().remove(head);
    });
}

void OracleStatements::setInterrupted(std::function<bool()> isInterrupted)
{
    m_answers.setInterrupted(std::move(isInterrupted));
}

// Empties the ALL_ tables and fills them anew from SQLite's own schema tables, so that a query
// sees what was created or dropped just before. Throws std::runtime_error when a statement of the
// script fails, which also applies to rows that a test has added.
void OracleStatements::fillCatalogue()
{
    QString script;
    // Looks for TABLE, not VIEW, and for names with ALL_. So ALL_TAB_COLUMNS, a view that cannot
    // be deleted from, is left out, and DUAL keeps its one row.
    static const QRegularExpression table(u"TABLE (SYS\\.ALL_\\w+)"_s);
    auto tables = table.globalMatch(QString::fromLatin1(catalogueTables));
    while (tables.hasNext())
        script += u"DELETE FROM %1;"_s.arg(tables.next().captured(1));
    // Raised before use, so the first schema has the number 101 and its objects have ids from
    // 1010001 on. The factor 10000 keeps the ids of two schemas apart while their rowids stay
    // below it.
    int number = 100;
    for (const QString &schema : m_databases.schemas(m_service)) {
        const QString name = QLatin1Char('"') + QString(schema).replace(QLatin1Char('"'), "\"\""_L1)
            + QLatin1Char('"');
        script += QString::fromLatin1(catalogueOfSchema)
                      .replace("%1"_L1, textLiteral(schema))
                      .replace("%2"_L1, QString::number(++number))
                      .replace("%3"_L1, name);
    }
    // The added rows come last, so they can also change or delete what was filled in before them.
    // They pass through translated() and may be in Oracle's syntax.
    script += u"INSERT INTO SYS.ALL_USERS VALUES ('SYS', 0, NULL, 'Y');"_s
        + translated(m_catalogueRows);
    // Each run takes one statement from the front, and answer.length says how much of the script
    // that was. The rest is run until only blanks are left.
    while (!script.trimmed().isEmpty()) {
        const SqliteAnswers::Answer answer = m_answers.run(script);
        if (answer.error != 0)
            throw std::runtime_error("the stand-in's catalogue: " + answer.message.toStdString());
        script = script.mid(answer.length);
    }
}

// Blanks and comments of both kinds may stand before the first word, so "-- note", a line break
// and BEGIN is a block too.
static bool isBlock(const QString &statement)
{
    static const QRegularExpression block
        = words("^(?:\\s|--[^\\n]*(?:\\n|$)|/\\*.*?\\*/)*(?:BEGIN|DECLARE)\\b");
    return block.match(statement).hasMatch();
}

// Columns of the type LONG can be read through XML alone.
static QString withoutXmlTables(QString sql)
{
    static const QRegularExpression table
        = words("\\bXMLTABLE\\s*\\(\\s*'/ROWSET/ROW'\\s+PASSING\\s+DBMS_XMLGEN\\.GETXMLTYPE\\s*\\("
                "\\s*'((?:[^']|'')*)'\\s*\\)\\s+COLUMNS((?:[^()]|\\(\\d+\\))*)\\)");
    static const QRegularExpression column
        = words("(\\w+)\\s+\\w+(?:\\(\\d+\\))?\\s+PATH\\s+'(\\w+)'");
    // The search starts again from the beginning after each replacement, because the offsets of
    // the old match no longer fit the changed text.
    for (auto match = table.match(sql); match.hasMatch(); match = table.match(sql)) {
        QStringList columns;
        for (auto next = column.globalMatch(match.captured(2)); next.hasNext();) {
            const QRegularExpressionMatch one = next.next();
            columns.append(one.captured(2) + " AS "_L1 + one.captured(1));
        }
        // The inner query was written as a text, with its quotes doubled; as a subquery it needs
        // them single again.
        const QString query = match.captured(1).replace("''"_L1, "'"_L1);
        // A column "BODY VARCHAR2(4000) PATH 'TEXT'" over the query "SELECT TEXT FROM V" gives
        // "(SELECT TEXT AS BODY FROM (SELECT TEXT FROM V))". Both parts go in by one call of
        // arg(), so a %1 within the query is not taken for a place to fill.
        sql.replace(match.capturedStart(), match.capturedLength(),
                    u"(SELECT %1 FROM (%2))"_s.arg(columns.join(", "_L1), query));
    }
    return sql;
}

// Tells whether a statement is one that run() has no way to carry out. For blocks OracleBlock
// decides; for others, certain words in the code do, while the same words in a text or a quoted
// name do not count.
bool OracleStatements::isBeyondSqlite(const QString &statement)
{
    if (isBlock(statement))
        return !OracleBlock::isKnown(statement);
    // The exception behind DBMS_ is for LOCAL_TRANSACTION_ID, which translated() turns into an
    // added function. XMLTABLE is found only where withoutXmlTables() could not rewrite it, as
    // that runs first.
    static const QRegularExpression beyond = words(
        "^\\s*(?:BEGIN|DECLARE|CALL|MERGE|EXPLAIN|CREATE\\s+OR\\s+REPLACE|CREATE\\s+(?:\\w+\\s+)?"
        "(?:PROCEDURE|FUNCTION|PACKAGE|TRIGGER|TYPE|SEQUENCE|SYNONYM))\\b|"
        "\\bDBMS_(?!TRANSACTION\\.LOCAL)|\\bMODIFY\\b|\\bXMLTABLE\\b");
    bool isBeyond = false;
    // Used only to walk over the pieces: the text it builds is dropped. The flag is carried along
    // so that a later piece cannot undo an earlier match.
    replacePieces(withoutXmlTables(statement),
                  [&isBeyond](QString &, const QString &piece, bool isCode) {
                      isBeyond = isBeyond || (isCode && beyond.match(piece).hasMatch());
                  });
    return isBeyond;
}

// A block is a statement: it does all of its work or none.
OracleAnswer OracleStatements::runBlock(const QString &text)
{
    const QString savepoint = u"SAVEPOINT of_the_block"_s;
    // Must be noted before the block runs, since its statements can open a transaction themselves.
    // It decides how much a failure takes back: to the savepoint, which keeps the caller's earlier
    // work, or everything.
    const bool wasOpen = isInTransaction();
    if (wasOpen)
        m_answers.run(savepoint);
    // Each statement of the block comes back through run(), so it gets the same translation,
    // catalogue and rules for transactions as one that was sent alone.
    const OracleAnswer answer
        = OracleBlock(text, [this](const QString &sql) { return run(sql); }).run();
    // Asked again, as a COMMIT or ROLLBACK within the block may have ended the transaction, and
    // SQLite refuses a rollback without one.
    if (answer.error != 0 && isInTransaction())
        m_answers.run(wasOpen ? u"ROLLBACK TO "_s + savepoint : u"ROLLBACK"_s);
    // Needed after a failure too: in SQLite, ROLLBACK TO undoes the work but leaves the savepoint
    // in place.
    if (wasOpen && isInTransaction())
        m_answers.run(u"RELEASE "_s + savepoint);
    return answer;
}

// The way of every statement. The order counts: the catalogue is filled before the query reads it,
// and the text is translated before the patterns that expect its first word at the very beginning.
// The untouched statement goes along to runSqlite(), which needs it for the place of an error.
OracleAnswer OracleStatements::run(const QString &statement)
{
    if (isBlock(statement))
        return runBlock(statement);
    // SQLite's keys are always on.
    static const QRegularExpression keySwitch
        = words("^ALTER\\s+TABLE\\s.*\\s(?:ENABLE|DISABLE)\\s+CONSTRAINT\\s");
    if (keySwitch.match(statement).hasMatch())
        return {};
    static const QRegularExpression beginning = words("^(?:\\s|--[^\\n]*(?:\\n|$)|/\\*.*?\\*/)+");
    // A plain search in the whole text: it also refills the catalogue for a table called
    // SMALL_ITEMS, which costs time but misses no view.
    if (statement.contains("all_"_L1, Qt::CaseInsensitive))
        fillCatalogue();
    QString sql = translated(withoutXmlTables(statement)).remove(beginning);
    // SQLite looks for these tables in the schema of the new object alone.
    static const QRegularExpression creation
        = words("^CREATE\\s+(?:TABLE|(?:UNIQUE\\s+)?INDEX)\\b");
    static const QRegularExpression otherTable
        = words("\\b(REFERENCES|ON)\\s+(?:\"(?:[^\"]|\"\")*\"|\\w+)\\.");
    // The pattern takes the schema with its dot, so "REFERENCES S.P(ID)" becomes "REFERENCES
    // P(ID)" and "ON S.T" becomes "ON T". The name of the new object keeps its schema, since
    // neither word stands before it.
    if (creation.match(sql).hasMatch())
        sql.replace(otherTable, u"\\1 "_s);
    // Reached when the statement held nothing but blanks and comments.
    if (sql.isEmpty())
        return {.error = 900, .message = u"invalid SQL statement"_s};
    if (const std::optional<OracleAnswer> answer = runOwnWord(sql))
        return *answer;
    return runSqlite(sql, statement);
}

// Carries out what SQLite has no word for and keeps the transactions as Oracle does: a write opens
// one without being told, and a definition commits it. Without a value the caller has to run the
// statement itself, but a transaction may have been opened or ended by then.
std::optional<OracleAnswer> OracleStatements::runOwnWord(const QString &statement)
{
    QRegularExpressionMatch match;
    // Each call overwrites match, also when it fails, so the captured parts must be read before
    // the next call.
    const auto is = [&](const QRegularExpression &form) {
        match = form.match(statement);
        return match.hasMatch();
    };
    static const QRegularExpression end
        = words("^(COMMIT|ROLLBACK)\\b(?:\\s+WORK)?(?:\\s+TO\\s+(?:SAVEPOINT\\s+)?(\\w+))?");
    static const QRegularExpression save = words("^SAVEPOINT\\s+\\w+");
    static const QRegularExpression transaction = words("^SET\\s+TRANSACTION\\b");
    static const QRegularExpression definition
        = words("^(?:CREATE|ALTER|DROP|TRUNCATE|RENAME|GRANT|REVOKE|COMMENT)\\b");
    static const QRegularExpression session = words("^ALTER\\s+SESSION\\b");
    static const QRegularExpression write = words("^(?:INSERT|UPDATE|DELETE|LOCK)\\b");
    static const QRegularExpression ignored
        = words("^(?:GRANT|REVOKE|COMMENT|LOCK|ALTER\\s+USER)\\b");
    static const QRegularExpression truncate = words("^TRUNCATE\\s+TABLE\\s+(.*)$");
    static const QRegularExpression user
        = words("^(CREATE|DROP)\\s+USER\\s+(\"(?:[^\"]|\"\")*\"|\\w+)");

    // SQLite reports an error for COMMIT or ROLLBACK outside a transaction, while Oracle accepts
    // both. So they reach SQLite only when one is open, and are otherwise answered as done, except
    // for a rollback to a savepoint, which cannot exist then.
    if (is(end)) {
        if (m_answers.isInTransaction())
            return runSqlite(match.hasCaptured(2) ? u"ROLLBACK TO "_s + match.captured(2)
                                                  : match.captured(1),
                             statement);
        return match.hasCaptured(2)
            ? OracleAnswer{.error = 1086,
                           .message = u"savepoint '%1' never established in this "
                                      "session or is invalid"_s.arg(match.captured(2))}
            : OracleAnswer();
    }
    // Must come before the test for definitions, which ALTER SESSION would also match: it would
    // commit the open transaction.
    if (is(session))
        return OracleAnswer();
    // Without BEGIN, SQLite would commit each write by itself, and a later ROLLBACK would find
    // nothing to undo. LOCK opens a transaction too, though it does nothing else.
    const bool opens = is(write) || is(save) || is(transaction);
    if (opens && !m_answers.isInTransaction())
        m_answers.run(u"BEGIN"_s);
    if (is(transaction))
        return OracleAnswer();
    // Stands before the ignored words, so that GRANT or COMMENT still commit, although nothing
    // else happens for them.
    if (is(definition) && m_answers.isInTransaction())
        m_answers.run(u"COMMIT"_s);
    if (is(ignored))
        return OracleAnswer();
    // The open transaction was committed just above, so this DELETE runs by itself and is kept at
    // once: as with Oracle's TRUNCATE, a later ROLLBACK does not bring the rows back.
    if (is(truncate))
        return runSqlite(u"DELETE FROM "_s + match.captured(1), statement);
    if (!is(user))
        return std::nullopt;
    // A name without quotes is in capitals already. A quoted one loses its outer quotes and has
    // the doubled ones within made single: "a""b" becomes a"b.
    QString name = match.captured(2);
    if (name.startsWith(QLatin1Char('"')))
        name = name.mid(1, name.size() - 2).replace("\"\""_L1, "\""_L1);
    if (match.captured(1) == "CREATE"_L1) {
        if (!m_databases.createSchema(m_service, name))
            return OracleAnswer{
                .error = 1920,
                .message = u"user name '%1' conflicts with another user or role name"_s.arg(name)};
        // The new schema is attached here as well, so that the following statements of this
        // session can name it.
        m_answers.attachSchema(name);
        return OracleAnswer();
    }
    // SQLite does not detach within a transaction; the COMMIT for definitions above has ended any
    // that was open.
    m_answers.detach(name);
    if (!m_databases.dropSchema(m_service, name))
        return OracleAnswer{.error = 1918, .message = u"user '%1' does not exist"_s.arg(name)};
    return OracleAnswer();
}

static OracleAnswer errorOf(const SqliteAnswers::Answer &answer, const QString &sql)
{
    // SQLite puts the name behind the first colon: "UNIQUE constraint failed: T.ID" gives T.ID,
    // and "no such column: X" gives X. A message without a colon gives an empty name.
    const QString name = answer.message.section(": "_L1, 1);
    const auto error = [](int number, const QString &text) {
        return OracleAnswer{.error = number, .message = text};
    };
    if (answer.error == SQLITE_INTERRUPT)
        return error(1013, u"user requested cancel of current operation"_s);
    // These are SQLite's extended codes, which tell one kind of constraint from another; the plain
    // code would be the same for all of them.
    switch (answer.error) {
    case SQLITE_CONSTRAINT_NOTNULL:
        return error(1400, u"cannot insert NULL into (%1)"_s.arg(name));
    case SQLITE_CONSTRAINT_UNIQUE:
    case SQLITE_CONSTRAINT_PRIMARYKEY:
    case SQLITE_CONSTRAINT_ROWID:
        return error(1, u"unique constraint (%1) violated"_s.arg(name));
    // SQLite does not say which side of the key failed, so the first word decides: a DELETE leaves
    // children behind, anything else lacks a parent. TRUNCATE arrives here as a DELETE and is
    // answered likewise.
    case SQLITE_CONSTRAINT_FOREIGNKEY:
        return sql.startsWith("DELETE"_L1)
            ? error(2292, u"integrity constraint violated - child record found"_s)
            : error(2291, u"integrity constraint violated - parent key not found"_s);
    case SQLITE_CONSTRAINT_CHECK:
        return error(2290, u"check constraint (%1) violated"_s.arg(name));
    default:
        break;
    }
    // These failures have no code of their own in SQLite, so they are told apart by the words of
    // the message.
    if (answer.message.startsWith("no such column"_L1))
        return error(904, u"\"%1\": invalid identifier"_s.arg(name));
    if (answer.message.startsWith("no such table"_L1))
        return error(942, u"table or view does not exist"_s);
    if (answer.message.endsWith("already exists"_L1))
        return error(955, u"name is already used by an existing object"_s);
    return error(900, u"invalid SQL statement: %1"_s.arg(answer.message));
}

// Finds a type for a column without a declared one, such as an expression. The first value that is
// not NULL decides for all rows, and values that are neither bytes nor text count as numbers.
static QString typeOfValues(const SqliteAnswers::Answer &answer, qsizetype column)
{
    for (const QVariantList &row : answer.rows) {
        if (row[column].typeId() == QMetaType::QByteArray)
            return u"RAW(2000)"_s;
        if (row[column].typeId() == QMetaType::QString)
            return u"VARCHAR2(4000)"_s;
        if (!row[column].isNull())
            return u"NUMBER"_s;
    }
    return answer.rows.isEmpty() ? u"VARCHAR2(4000)"_s : u"VARCHAR2(0)"_s; // it is always NULL
}

OracleAnswer OracleStatements::runSqlite(const QString &statement, const QString &original)
{
    const SqliteAnswers::Answer answer = m_answers.run(statement);
    if (answer.error != 0) {
        // The place is counted from the end, in bytes of UTF-8. If a comment line of 5 bytes stood
        // before "SELECT NAM FROM T", the original has 22 bytes; SQLite reports 7, "NAM FROM T"
        // has 10 bytes, and 22 - 10 gives 12, where NAM begins in the original. A negative place
        // means that none is known, and the default stays.
        OracleAnswer result = errorOf(answer, statement);
        // The translation may have moved it; the end of the text did not.
        if (answer.errorPlace >= 0)
            result.errorPlace
                = int(original.toUtf8().size() - statement.mid(answer.errorPlace).toUtf8().size());
        return result;
    }
    // One request holds one statement without a semicolon at its end, as Oracle wants it.
    // answer.length is where SQLite stopped reading, so anything but blanks behind it belongs to a
    // second statement.
    if (!statement.mid(answer.length).trimmed().isEmpty()
        || statement.trimmed().endsWith(QLatin1Char(';')))
        return {.error = 911, .message = u"invalid character"_s};
    OracleAnswer result{.rows = answer.rows, .changed = answer.changed};
    for (qsizetype i = 0; i < answer.columns.size(); ++i) {
        const SqliteAnswers::Column &column = answer.columns[i];
        // SQLite names an expression after its text, so SYSDATE, translated to SYSDATE(), would
        // show its brackets to the client. Columns of a table keep their names untouched.
        QString name = column.name;
        if (column.table.isEmpty())
            name.remove("()"_L1);
        // The declared type wins where there is one, so the type of a table's column does not
        // depend on the rows that happen to be returned.
        result.columns.append(
            {column.type.isEmpty() ? typeOfValues(answer, i) : column.type, name});
    }
    return result;
}
