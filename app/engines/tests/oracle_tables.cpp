/*
 * Answers catalogue queries written for Oracle by running them on a private SQLite database in
 * memory. The constructor registers the SQL functions, creates the tables of "catalogue" and then
 * runs the caller's rows. A call rewrites what SQLite cannot parse, prepares and steps the
 * statement, and collects columns and rows in an AnswerWriter. When preparing or stepping fails,
 * refusal() turns SQLite's last message into an Oracle error, so a test can also provoke a chosen
 * error through FAIL.
 */
#include "oracle_tables.h"

#include <QRegularExpression>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

// The columns that the public documentation names and somebody here asks for.
static constexpr char catalogue[] = R"(
CREATE TABLE dual (dummy); INSERT INTO dual VALUES ('X');
CREATE TABLE all_users (username, oracle_maintained);
CREATE TABLE all_tables (owner, table_name, nested DEFAULT 'NO', secondary DEFAULT 'N', iot_type);
CREATE TABLE all_views (owner, view_name, text);
CREATE TABLE all_sequences (sequence_owner, sequence_name, min_value, max_value, increment_by,
    cycle_flag, order_flag, cache_size, last_number);
CREATE TABLE all_objects (owner, object_name, object_type, generated DEFAULT 'N',
    secondary DEFAULT 'N');
CREATE TABLE all_tab_cols (owner, table_name, column_name, data_type, data_type_owner, data_length,
    data_precision, data_scale, char_length, char_used, nullable DEFAULT 'Y', column_id,
    default_length, data_default, identity_column DEFAULT 'NO', virtual_column DEFAULT 'NO',
    hidden_column DEFAULT 'NO', default_on_null DEFAULT 'NO', user_generated DEFAULT 'YES');
CREATE VIEW all_tab_columns AS SELECT * FROM all_tab_cols WHERE hidden_column = 'NO';
CREATE TABLE all_constraints (owner, constraint_name, constraint_type, table_name,
    search_condition, r_owner, r_constraint_name, delete_rule, status DEFAULT 'ENABLED',
    index_name);
CREATE TABLE all_cons_columns (owner, constraint_name, table_name, column_name, position);
CREATE TABLE all_indexes (owner, index_name, index_type DEFAULT 'NORMAL', table_owner, table_name);
CREATE TABLE all_tab_comments (owner, table_name, comments);
CREATE TABLE all_col_comments (owner, table_name, column_name, comments);
CREATE TABLE all_tab_identity_cols (owner, table_name, column_name, generation_type);
CREATE TABLE all_triggers (owner, trigger_name, triggering_event, table_owner, table_name,
    status DEFAULT 'ENABLED', base_object_type DEFAULT 'TABLE');
CREATE TABLE all_mviews (owner, mview_name, refresh_method);
CREATE TABLE all_source (owner, name, type, line, text);
CREATE TABLE all_errors (owner, name, type, sequence, line, position, text, attribute);
CREATE TABLE all_dependencies (owner, name, type, referenced_owner, referenced_name,
    referenced_type);
CREATE TABLE texts (kind, type, name, schema, text);
)";

// The text is fetched before its length, because that call may convert the value to UTF-8 and the
// length has to count the converted bytes. An SQL NULL gives a null pointer with length 0, hence a
// null QByteArray.
static QByteArray textOf(sqlite3_value *value)
{
    const auto *text = reinterpret_cast<const char *>(sqlite3_value_text(value));
    return QByteArray(text, sqlite3_value_bytes(value));
}

static void result(sqlite3_context *context, const QByteArray &text)
{
    // SQLITE_TRANSIENT makes SQLite copy the bytes before returning. The text may be a temporary,
    // like the one made from "SCOTT", and is gone once the callback ends.
    sqlite3_result_text(context, text.constData(), int(text.size()), SQLITE_TRANSIENT);
}

OracleTables::OracleTables(const char *rows)
{
    sqlite3 *handle = nullptr;
    sqlite3_open_v2(":memory:", &handle,
                    SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_FULLMUTEX, nullptr);
    // Copies of this object share the one database, and the last of them closes it.
    m_handle.reset(handle, sqlite3_close_v2);
    // The lambdas capture nothing, so they convert to the plain function pointer that SQLite
    // wants. SQLite refuses a call with another number of arguments than the one given here.
    const auto define = [handle](const char *name, int arguments, auto function) {
        sqlite3_create_function(handle, name, arguments, SQLITE_UTF8, nullptr, function, nullptr,
                                nullptr);
    };
    define("SYS_CONTEXT", 2,
           [](sqlite3_context *context, int, sqlite3_value **) { result(context, "SCOTT"); });
    define("FAIL", 1, [](sqlite3_context *context, int, sqlite3_value **values) {
        sqlite3_result_error(context, textOf(values[0]).constData(), -1);
    });
    // The order matters: the caller's rows go into the tables that the first part creates.
    for (const char *part : {catalogue, rows}) {
        char *error = nullptr;
        if (sqlite3_exec(handle, part, nullptr, nullptr, &error) != SQLITE_OK)
            qFatal("%s", error);
    }
}

// What SQLite writes in another way.
static QByteArray translated(const QByteArray &oracleSql)
{
    QString sql = QString::fromUtf8(oracleSql);
    // Group 1 is the quoted inner query, group 2 the column list. The list may hold no parentheses
    // but "(4000)", so the match ends at the one that closes XMLTABLE.
    static const QRegularExpression longs(
        uR"(XMLTABLE\('/ROWSET/ROW' PASSING DBMS_XMLGEN.GETXMLTYPE\('((?:[^']|'')*)'\) COLUMNS (t CLOB PATH 'TEXT'|[^()]*(?:\(4000\)[^()]*)*)\))"_s);
    if (const auto match = longs.match(sql); match.hasMatch()) {
        // The inner query takes the place of the whole XMLTABLE call, with its doubled quotes made
        // single: "WHERE a = ''X''" becomes "WHERE a = 'X'". The CLOB form needs a further SELECT,
        // as its column has to be called t.
        const bool isLob = match.captured(2).startsWith("t CLOB"_L1);
        const QString query = match.captured(1).replace("''"_L1, "'"_L1);
        sql.replace(match.capturedStart(), match.capturedLength(),
                    isLob ? u"(SELECT text AS t FROM (%1))"_s.arg(query) : u"(%1)"_s.arg(query));
    }
    static const QRegularExpression piece(uR"(DBMS_LOB\.SUBSTR\(t, (\d+), (\d+)\))"_s);
    // Oracle takes the amount before the offset, SQLite the offset first: (t, 4000, 8001) becomes
    // substr(t, 8001, 4000). Behind the end SQLite gives an empty text, which NULLIF makes the
    // NULL that Oracle would give.
    sql.replace(piece, u"NULLIF(substr(t, \\2, \\1), '')"_s);
    static const QRegularExpression metadata(
        uR"(DBMS_METADATA\.GET_(\w+)\(('\w+'), ('[^']*'), ('[^']*')\))"_s);
    // Groups 2 to 4 bring their own quotes, group 1 does not. COALESCE evaluates FAIL only when no
    // text was found, and the "ORA-" number in its message is what refusal() reads.
    sql.replace(metadata,
                u"COALESCE((SELECT text FROM texts WHERE kind = '\\1' AND type = \\2 "
                "AND name = \\3 AND schema = \\4), "
                "FAIL(CASE '\\1' WHEN 'DDL' THEN 'ORA-31603: object not found' "
                "ELSE 'ORA-31608: nothing found' END))"_s);
    sql.replace("WHERE ROWNUM = 1"_L1, QString());
    return sql.toUtf8();
}

// Has to run before anything else uses the connection, whose last message it reads. "ORA-31603:
// object not found" is sent as error 31603; a message of SQLite's own, such as a missing table,
// becomes 900 with the statement behind it.
static QByteArray refusal(sqlite3 *handle, const QByteArray &sql)
{
    const QString message = QString::fromUtf8(sqlite3_errmsg(handle));
    static const QRegularExpression number(u"^ORA-(\\d+)"_s);
    const auto match = number.match(message);
    const QByteArray text = match.hasMatch() ? message.toUtf8() : message.toUtf8() + " in " + sql;
    return AnswerWriter()
        .end(match.hasMatch() ? match.captured(1).toUInt() : 900, text.left(3000))
        .take();
}

QByteArray OracleTables::operator()(const QByteArray &oracleSql, quint32) const
{
    // Whatever is no SELECT is reported as done without reaching SQLite, so the tables keep the
    // rows of the constructor.
    if (!oracleSql.startsWith("SELECT"))
        return AnswerWriter().end(0, {}, 0, 1).take();
    if (oracleSql.contains("LOCAL_TRANSACTION_ID"))
        return AnswerWriter().columns({{"ID", 1}}).row({{}}).end(1403, "no data").take();
    const QByteArray sql = translated(oracleSql);
    sqlite3_stmt *prepared = nullptr;
    if (sqlite3_prepare_v2(m_handle.get(), sql.constData(), -1, &prepared, nullptr) != SQLITE_OK)
        return refusal(m_handle.get(), sql);
    // Finalizes the statement on both ways out below, after refusal() has read the message.
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt *)> owner(prepared, sqlite3_finalize);
    AnswerWriter answer;
    QList<AnswerWriter::Column> columns;
    // Oracle reports unquoted names in capitals, while SQLite repeats them as they were written.
    for (int i = 0; i < sqlite3_column_count(prepared); ++i)
        columns.append({QByteArray(sqlite3_column_name(prepared, i)).toUpper(), 1});
    answer.columns(columns);
    int step = 0;
    while ((step = sqlite3_step(prepared)) == SQLITE_ROW) {
        QList<QByteArray> values;
        for (int i = 0; i < columns.size(); ++i) {
            values.append(
                QByteArray(reinterpret_cast<const char *>(sqlite3_column_text(prepared, i)),
                           sqlite3_column_bytes(prepared, i)));
        }
        answer.row(values);
    }
    // An error in the middle of the rows drops those collected so far: the client gets the refusal
    // alone.
    return step == SQLITE_DONE ? answer.end(1403, "no data found", 4).take()
                               : refusal(m_handle.get(), sql);
}
