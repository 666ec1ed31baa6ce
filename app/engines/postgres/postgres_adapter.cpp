/*
 * Gives DatabaseAdapter what is particular to PostgreSQL and its relatives: a session maker,
 * rules, a catalogue and a DDL reader, put together in the constructor at the end. PostgresRules
 * looks at a statement before it runs, sets savepoints, and finds the table and the keys behind a
 * result. Its answers depend on the flags of the EngineRow and on the transaction state of the
 * session, which decides whether an extra statement may be sent. The static functions read
 * statements token by token and provide the UUID functions that a statement calls.
 */
#include "engines/postgres/postgres_adapter.h"

#include "engines/postgres/postgres_catalog.h"
#include "engines/postgres/postgres_ddl.h"
#include "engines/postgres/postgres_version.h"
#include "sql/code_reader.h"
#include "sql/literals.h"

using namespace Qt::StringLiterals;

// Expects SET, then perhaps SESSION or LOCAL, then the name. In SET LOCAL session_replication_role
// = replica the scope word makes the last line step on to the name; without one the reader stands
// there already.
static bool setsReplicationRole(const Dialect &dialect, QStringView statement)
{
    CodeReader<char16_t> code(dialect, unitsOf(statement));
    if (!code.next() || code.keyword() != "SET" || !code.next())
        return false;
    const bool hasScope = isOneOf(code.keyword(), {"SESSION", "LOCAL"});
    return (!hasScope || code.next())
        && toString(code.text()).compare("session_replication_role"_L1, Qt::CaseInsensitive) == 0;
}

// The functions that a statement calls, in lower case: not those that it creates, drops or grants.
static QStringList callsOf(const Dialect &dialect, QStringView statement)
{
    QStringList calls;
    CodeReader<char16_t> code(dialect, unitsOf(statement));
    if (!code.next() || isOneOf(code.keyword(), {"DROP", "COMMENT", "GRANT", "REVOKE"}))
        return calls;
    // Whatever stands before a bracket is taken for a call: INSERT INTO t (id) VALUES
    // (gen_random_uuid()) gives t, values and gen_random_uuid. That is enough for a caller that
    // asks whether a certain name is in the list.
    QString name;
    bool isNamedOnly = false;
    while (code.next()) {
        // The first bracket after FUNCTION belongs to the name being defined, as in CREATE
        // FUNCTION f(). The brackets after it count again, since the default of an argument may be
        // a real call.
        isNamedOnly |= isOneOf(code.keyword(), {"FUNCTION", "ROUTINE"});
        if (code.isMark('(')) {
            if (!isNamedOnly)
                calls.append(name);
            isNamedOnly = false;
        }
        name = toString(code.text()).toLower();
    }
    return calls;
}

// to_regproc() answers NULL for an unknown name, where a cast to regproc would raise an error. The
// name is put between the quotes as it stands, so it has to be a plain one, like those passed
// below.
static bool functionExists(EngineSession &session, const QString &name)
{
    const auto table = session.query(u"SELECT to_regproc('%1') IS NOT NULL"_s.arg(name));
    return table->rowCount() > 0 && table->cell(0, 0).integer != 0;
}

// Dumps of other servers use functions of extensions that may not be installed here. What the
// server refuses is left to the statement itself to report.
static void tryTo(EngineSession &session, const char *statement)
{
    try {
        session.execute(QString::fromLatin1(statement));
    } catch (const EngineError &error) {
        if (error.kind != EngineError::Server)
            throw;
    }
}

static void provideRandomUuid(EngineSession &session)
{
    if (!functionExists(session, u"gen_random_uuid"_s))
        tryTo(session, "CREATE EXTENSION IF NOT EXISTS \"pgcrypto\"");
}

static void provideGeneratedUuid(EngineSession &session)
{
    const QString name = u"uuid_generate_v4"_s;
    if (functionExists(session, name))
        return;
    // tryTo() does not tell whether the server refused, so the function is looked up again after
    // the attempt.
    tryTo(session, "CREATE EXTENSION IF NOT EXISTS \"uuid-ossp\"");
    if (functionExists(session, name))
        return;
    // The extension may live in a schema that the search path leaves out. The path is then
    // lengthened, with false as the last argument so that it holds for the session and not for one
    // transaction.
    if (functionExists(session, u"extensions.uuid_generate_v4"_s)) {
        tryTo(session,
              "SELECT set_config('search_path', current_setting('search_path') || ', extensions', "
              "false)");
        return;
    }
    // As a last resort a function of this name passes the call on to gen_random_uuid(). PL/pgSQL
    // looks that function up when the body runs, not when it is created.
    tryTo(session,
          "CREATE OR REPLACE FUNCTION uuid_generate_v4() RETURNS uuid LANGUAGE plpgsql AS "
          "$BODY$ BEGIN RETURN gen_random_uuid(); END $BODY$");
}

class PostgresRules : public EngineRules
{
public:
    explicit PostgresRules(const EngineRow &row)
        : m_row(row)
    { }

    // The answer is false in one case: a statement that sets session_replication_role, on a row
    // that skips it. The cheap tests come first: the role of the statement, then a search in its
    // text, and only then the token readers.
    bool prepare(EngineSession &session, QStringView statement,
                 const StatementInfo &info) const override
    {
        const bool reads
            = info.role == StatementRole::PlainRead || info.role == StatementRole::OtherRead;
        if (reads || (!m_row.skipsReplicationRole && !m_row.uuidHelpers))
            return true;
        // A data load of many megabytes has no use for a second reading.
        static const QLatin1String marks[]
            = {"session_replication_role"_L1, "gen_random_uuid"_L1, "uuid_generate_v4"_L1};
        if (std::none_of(std::begin(marks), std::end(marks), [statement](QLatin1String mark) {
                return statement.contains(mark, Qt::CaseInsensitive);
            }))
            return true;

        const Dialect dialect = session.state().dialect(EngineId::Postgres);
        if (m_row.skipsReplicationRole && setsReplicationRole(dialect, statement))
            return false;
        // Done only outside a transaction: a refused CREATE EXTENSION would fail the whole of it,
        // even though tryTo() swallows the error. The places in marks are used below, so their
        // order matters.
        if (m_row.uuidHelpers && session.state().transaction == TransactionState::None) {
            const QStringList calls = callsOf(dialect, statement);
            if (calls.contains(marks[1]))
                provideRandomUuid(session);
            if (calls.contains(marks[2]))
                provideGeneratedUuid(session);
        }
        return true;
    }

    // No database is dropped, renamed or copied that another session stands in. To let go for a
    // word in a comment costs nothing but a new connect.
    bool wantsFreeDatabases(QStringView script) const override
    {
        return script.contains("DATABASE"_L1, Qt::CaseInsensitive);
    }

    // Any statement that fails, or is cancelled, fails the whole transaction.
    QStringList prepareSparing(EngineSession &session) const override
    {
        const TransactionWords &words = m_row.transaction;
        // Outside an open transaction the server would refuse a savepoint, and a row without words
        // for it has none. The empty list then says that there is nothing to undo.
        if (session.state().transaction != TransactionState::Open || !words.savepoint)
            return {};
        session.execute(QString::fromLatin1(words.savepoint));
        // In this order: ROLLBACK TO leaves the savepoint standing, and RELEASE then takes it
        // away.
        return {QString::fromLatin1(words.rollbackToSavepoint), QString::fromLatin1(words.release)};
    }

    // PostgreSQL rolls back changes of the schema as well as of rows, so the statement is not
    // looked at.
    bool isUndoneWithTransaction(const StatementInfo &) const override { return true; }

    bool hasDatabase(EngineSession &session, const QString &name) const override
    {
        const SqlValue value{.kind = ValueKind::Text, .bytes = name.toUtf8()};
        const QString literal = sqlValueLiteral(session.state().dialect(EngineId::Postgres), value);
        return session.query(u"SELECT 1 FROM pg_catalog.pg_database WHERE datname = "_s + literal)
                   ->rowCount()
            > 0;
    }

    // Rights and locales are checked before the name is: whoever may not make databases restores
    // into one that an administrator has made.
    bool isDatabaseThere(EngineSession &session, const QString &name,
                         const EngineError &error) const override
    {
        // The state is tested before the query, because in a failed transaction the server refuses
        // each further query.
        return error.kind == EngineError::Server
            && session.state().transaction != TransactionState::Failed
            && hasDatabase(session, name);
    }

    std::optional<SourceTable> sourceTable(EngineSession &session, const ResultTable &result,
                                           QStringView) const override
    {
        // All columns that have an origin must share one table. The numbers 0, 16385, 16385 settle
        // on 16385, where 0 belongs to a column without a table, such as an expression. With 16385
        // beside 16390 there is no single source, and nothing is returned.
        quint32 number = 0;
        for (const ResultColumn &column : result.columns()) {
            const quint32 own = column.origin.tableNumber;
            if (own != 0 && number != 0 && own != number)
                return {};
            number = std::max(number, own);
        }
        if (number == 0)
            return {};

        SourceTable table{.database = session.state().database};
        const auto names = session.query(uR"(
            SELECT n.nspname, c.relname, c.relkind IN ('r', 'p', 'f')
            FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace
            WHERE c.oid = %1)"_s.arg(number));
        table.isTable = names->rowCount() > 0 && names->cell(0, 2).integer != 0;
        if (names->rowCount() > 0) {
            table.schema = names->cell(0, 0).toText();
            table.table = names->cell(0, 1).toText();
        }
        // A view leaves here with its schema and name but without columns or keys, and a number
        // that was not found with the database alone.
        if (!table.isTable)
            return table;

        const auto attributes = session.query(
            u"SELECT attnum, attname FROM pg_catalog.pg_attribute "
            "WHERE attrelid = %1 AND attnum > 0 AND NOT attisdropped"_s.arg(number));
        QHash<int, QString> columns;
        for (qint64 row = 0; row < attributes->rowCount(); ++row)
            columns.insert(int(attributes->cell(row, 0).integer),
                           attributes->cell(row, 1).toText());
        // One entry for each column of the result, in the same order. A column whose number is not
        // in the table gets an empty name, so that the places still match.
        for (const ResultColumn &column : result.columns())
            table.columns.append(columns.value(column.origin.columnNumber));
        table.keys = keysOf(session, number);
        return table;
    }

private:
    // An index may carry more columns than its key has.
    QList<SourceTable::Key> keysOf(EngineSession &session, quint32 table) const
    {
        // Without savepoints it is Redshift, which knows primary keys alone and no such columns.
        const bool isPlain = !m_row.transaction.savepoint;
        // Only an index that can identify a row counts: unique, valid, checked at once, without a
        // condition or an expression. The first arg() fills in the table, the second the three
        // parts that differ on a plain server.
        const QString statement
            = uR"(
            SELECT i.indexrelid, i.indisprimary, %2, a.attname
            FROM pg_catalog.pg_index i
            JOIN pg_catalog.pg_attribute a ON a.attrelid = i.indrelid AND a.attnum = ANY (i.indkey)
            WHERE i.indrelid = %1 AND %3
            ORDER BY i.indisprimary DESC, i.indexrelid, %4)"_s.arg(table)
                  .arg(isPlain ? u"i.indnatts"_s : u"i.indnkeyatts"_s,
                       isPlain ? u"i.indisprimary"_s
                               : u"i.indisunique AND i.indisvalid "
                                 "AND i.indimmediate AND i.indpred IS NULL "
                                 "AND i.indexprs IS NULL"_s,
                       isPlain ? u"a.attnum"_s : u"array_position(i.indkey::int2[], a.attnum)"_s);
        const auto rows = session.query(forServer(session, statement));
        QList<SourceTable::Key> keys;
        qint64 index = -1;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            // The rows of one index stand together, those of the primary key first. An index on
            // (a, b) that also carries c gives three rows with 2 as the number of key columns, so
            // a and b are taken and c is not. No oid is negative, so -1 makes the first row start
            // a key.
            if (const qint64 own = rows->cell(row, 0).integer; own != index) {
                index = own;
                keys.append(SourceTable::Key{.isPrimary = rows->cell(row, 1).integer != 0});
            }
            if (keys.last().columns.size() < rows->cell(row, 2).integer)
                keys.last().columns.append(rows->cell(row, 3).toText());
        }
        return keys;
    }

    const EngineRow &m_row;
};

// Both the session maker and the rules keep a reference to the row, which must therefore outlive
// the adapter.
PostgresAdapter::PostgresAdapter(const EngineRow &row)
    : DatabaseAdapter(
        row, [&row] { return sessionFromPlugin("postgres", row); },
        std::make_shared<PostgresRules>(row), postgresCatalog(),
        postgresDdl(QLatin1String(row.engineType) == "cockroachdb"_L1))
{ }
