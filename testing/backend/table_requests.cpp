/*
 * Turns a request on one table into SQL, runs it on a PostgreSQL connection and answers with the
 * rows as JSON. answer() puts each request into a transaction of its own; in it, perform() reads
 * the table's columns from the catalog, takes on the caller's role and claims, and hands over to
 * read() or write(). Statement builds the SQL parts: names are checked against the catalog and
 * quoted, values travel as numbered parameters. Whatever fails throws an SqlError, which undoes
 * the transaction and becomes the reply.
 */
#include "table_requests.h"

#include <QJsonDocument>
#include <QSet>

#include <libpq-fe.h>

using namespace Qt::StringLiterals;

struct SqlResult
{
    // Copies share the one result, and the last of them frees it through PQclear.
    std::shared_ptr<PGresult> result;

    QByteArray value(int row, int column) const
    {
        // An SQL null can't be told from an empty text here: both give no bytes.
        return QByteArray(PQgetvalue(result.get(), row, column),
                          PQgetlength(result.get(), row, column));
    }
    int rowCount() const { return PQntuples(result.get()); }
};

// Thrown by run() with what the server reports, and by the checks here with a code of the same
// kind, so that statusOf() can treat both alike.
struct SqlError
{
    QString state;
    QString message;
    QString details = {};
    QString hint = {};
};

static QByteArray quoted(const QString &name)
{
    // Doubling the quotes inside keeps a name from ending early: a"b becomes "a""b".
    return '"' + name.toUtf8().replace('"', "\"\"") + '"';
}

// The names of one table, and what a request says about them as SQL.
class TableRequests::Statement
{
public:
    // Already quoted, while `columns` and `keys` hold the bare names.
    QByteArray table;
    QStringList columns;
    QStringList keys;
    // The parameters in order: the first is $1. Whoever appends one must do so before using its
    // number.
    QList<QByteArray> values;

    QByteArray column(const QString &name) const
    {
        // Names come from the request, so they get into the SQL only if the table has such a
        // column.
        if (!columns.contains(name))
            throw SqlError{u"42703"_s, u"column %1 does not exist"_s.arg(name)};
        return quoted(name);
    }

    QByteArray list(const QStringList &names) const
    {
        QByteArrayList quotedNames;
        for (const QString &name : names)
            quotedNames.append(column(name));
        return quotedNames.join(", ");
    }

    QByteArray chosen(const Request &request) const
    {
        const QString names = request.argument(u"select"_s);
        return names.isEmpty() || names == u'*' ? list(columns) : list(names.split(u','));
    }

    QByteArray filters(const Request &request)
    {
        static const QSet<QString> others{u"select"_s, u"order"_s, u"limit"_s, u"offset"_s,
                                          u"on_conflict"_s};
        QByteArray conditions;
        for (const auto &[name, text] : request.query) {
            if (others.contains(name))
                continue;
            // Only the first dot separates: "eq.a.b" compares with "a.b".
            const qsizetype dot = text.indexOf(u'.');
            const QString operation = text.left(dot);
            static const QHash<QString, QByteArray> operators{
                {u"eq"_s, " = $"}, {u"neq"_s, " <> $"}, {u"gte"_s, " >= $"}};
            if (!operators.contains(operation))
                throw SqlError{u"PGRST100"_s, u"unknown filter %1"_s.arg(operation)};
            // Appended first, so that the size is this value's number. With a body as $1,
            // "age=gte.18" becomes "age" >= $2, after the table's name. That name is needed in an
            // update, where the row sent has columns of the same names.
            values.append(text.mid(dot + 1).toUtf8());
            conditions += (conditions.isEmpty() ? " WHERE " : " AND ") + table + '.' + column(name)
                + operators[operation] + QByteArray::number(values.size());
        }
        return conditions;
    }

    QByteArray order(const Request &request) const
    {
        QByteArrayList parts;
        for (const QString &part : request.argument(u"order"_s).split(u',', Qt::SkipEmptyParts)) {
            // "created.desc.nullslast" becomes "created" DESC NULLS LAST. Words other than these
            // two have no effect.
            const QStringList words = part.split(u'.');
            QByteArray sql = column(words.first());
            if (words.contains(u"desc"_s))
                sql += " DESC";
            if (words.contains(u"nullslast"_s))
                sql += " NULLS LAST";
            parts.append(sql);
        }
        return parts.isEmpty() ? QByteArray() : " ORDER BY " + parts.join(", ");
    }
};

TableRequests::TableRequests(const QList<std::pair<QByteArray, QByteArray>> &connection)
{
    QList<const char *> keywords, values;
    for (const auto &[keyword, value] : connection) {
        keywords.append(keyword.constData());
        values.append(value.constData());
    }
    // libpq has no count for these lists; a null pointer marks their end. The pointers before it
    // belong to `connection`, which outlives the call.
    keywords.append(nullptr);
    values.append(nullptr);
    m_connection = PQconnectdbParams(keywords.constData(), values.constData(), 0);
    if (PQstatus(m_connection) != CONNECTION_OK)
        qFatal("%s", PQerrorMessage(m_connection));
    // Without this, libpq would print the server's notices to stderr.
    PQsetNoticeProcessor(
        m_connection, [](void *, const char *) {}, nullptr);
    // Outside any transaction, so it holds for as long as the connection does, and times with a
    // zone come out alike on every machine.
    run("SET TimeZone = 'UTC'");
}

TableRequests::~TableRequests()
{
    PQfinish(m_connection);
}

SqlResult TableRequests::run(const QByteArray &sql, const QList<QByteArray> &values)
{
    // Borrows the bytes of `values`. An empty value still has a pointer and so arrives as an empty
    // text, not as null. The server works out the types, as none are given.
    QList<const char *> texts;
    for (const QByteArray &value : values)
        texts.append(value.constData());
    const std::shared_ptr<PGresult> result(PQexecParams(m_connection, sql.constData(),
                                                        int(texts.size()), nullptr,
                                                        texts.constData(), nullptr, nullptr, 0),
                                           PQclear);
    const ExecStatusType status = PQresultStatus(result.get());
    if (status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK)
        return {result};
    const auto field
        = [&result](int code) { return QString::fromUtf8(PQresultErrorField(result.get(), code)); };
    throw SqlError{field(PG_DIAG_SQLSTATE), field(PG_DIAG_MESSAGE_PRIMARY),
                   field(PG_DIAG_MESSAGE_DETAIL), field(PG_DIAG_MESSAGE_HINT)};
}

static int statusOf(const QString &state, bool isSignedIn)
{
    // The database lacks a right for this role. Someone not signed in may gain it by signing in,
    // hence 401; for a user it is final.
    if (state == u"42501")
        return isSignedIn ? 403 : 401;
    if (state == u"23505")
        return 409;
    if (state == u"42P01")
        return 404;
    if (state == u"PGRST103")
        return 416;
    return state == u"PGRST116" ? 406 : 400;
}

Reply TableRequests::answer(const Request &request, const QString &table, const QJsonObject &claims)
{
    // The role and the claims are set for this transaction only, so the next request on the same
    // connection doesn't inherit them.
    run("BEGIN");
    try {
        const Reply reply = perform(request, table, claims);
        // Inside the try block, because constraints that are deferred fail only here.
        run("COMMIT");
        return reply;
    } catch (const SqlError &error) {
        // Also undoes changes that succeeded, as when write() finds too many rows for a single
        // object.
        run("ROLLBACK");
        return jsonReply(statusOf(error.state, !claims.isEmpty()),
                         {{u"message"_s, error.message},
                          {u"code"_s, error.state},
                          {u"details"_s, error.details},
                          {u"hint"_s, error.hint}});
    }
}

Reply TableRequests::perform(const Request &request, const QString &table,
                             const QJsonObject &claims)
{
    // One row for each column, with "t" if it belongs to the primary key; the empty array serves
    // tables without one. Views and other schemas aren't found. This still runs in the
    // connection's own role.
    const SqlResult found = run(
        "SELECT attname, attnum = ANY(coalesce((SELECT indkey::int2[] FROM pg_index"
        "    WHERE indrelid = c.oid AND indisprimary), '{}'))"
        " FROM pg_class c JOIN pg_attribute ON attrelid = c.oid AND attnum > 0 AND NOT attisdropped"
        " WHERE relnamespace = 'public'::regnamespace AND relkind = 'r' AND relname = $1"
        " ORDER BY attnum",
        {table.toUtf8()});
    if (found.rowCount() == 0)
        throw SqlError{u"42P01"_s, u"relation %1 does not exist"_s.arg(table)};
    Statement names{quoted(table), {}, {}, {}};
    for (int row = 0; row < found.rowCount(); ++row) {
        const QString name = QString::fromUtf8(found.value(row, 0));
        names.columns.append(name);
        if (found.value(row, 1) == "t")
            names.keys.append(name);
    }
    // SET takes no parameters, so the role goes in as a quoted name. From here on its rights and
    // the row policies apply.
    run("SET LOCAL ROLE " + quoted(claims.value(u"role"_s).toString(u"anon"_s)));
    // A function call can take a parameter, unlike SET. The last argument, true, makes it end with
    // the transaction.
    run("SELECT set_config('request.jwt.claims', $1, true)",
        {claims.isEmpty() ? "" : QJsonDocument(claims).toJson(QJsonDocument::Compact)});
    return request.method == "GET" ? read(request, names) : write(request, names);
}

Reply TableRequests::read(const Request &request, const Statement &names)
{
    Statement statement = names;
    // Built once for both queries below, so that the numbers in it fit the same values.
    const QByteArray from = " FROM " + names.table + statement.filters(request);
    const int offset = request.argument(u"offset"_s).toInt();
    const QString limit = request.argument(u"limit"_s);
    // A limit in the request can lower the maximum but not raise it.
    const int rows = limit.isEmpty() ? m_mostRows : qMin(limit.toInt(), m_mostRows);
    // The count is that of the rows on this page. json_agg gives null for no rows, which coalesce
    // turns into an empty array.
    const SqlResult found
        = run("SELECT coalesce(json_agg(r), '[]'), count(*) FROM (SELECT " + names.chosen(request)
                  + from + names.order(request) + " LIMIT " + QByteArray::number(rows) + " OFFSET "
                  + QByteArray::number(offset) + ") r",
              statement.values);
    Reply reply{200, found.value(0, 0)};
    if (!request.prefers("count=exact"))
        return reply;
    const int count = found.value(0, 1).toInt();
    const int total = run("SELECT count(*)" + from, statement.values).value(0, 0).toInt();
    // An offset equal to the total is still fine and gives an empty page with the range "*".
    if (offset > total)
        throw SqlError{u"PGRST103"_s, u"Requested range not satisfiable"_s};
    // Ten rows from offset 20 out of 45 give "20-29/45" and status 206.
    const QByteArray range = count == 0
        ? "*"
        : QByteArray::number(offset) + '-' + QByteArray::number(offset + count - 1);
    reply.headers.append({"Content-Range", range + '/' + QByteArray::number(total)});
    if (count < total)
        reply.status = 206;
    return reply;
}

static QByteArray assignments(const QByteArrayList &columns, const QByteArray &source)
{
    QByteArrayList parts;
    // `source` is "excluded" for an upsert, PostgreSQL's name for the row that could not be
    // inserted, or "sent" for an update.
    for (const QByteArray &column : columns)
        parts.append(column + " = " + source + '.' + column);
    return parts.join(", ");
}

Reply TableRequests::write(const Request &request, const Statement &names)
{
    Statement statement = names;
    QByteArrayList sent;
    if (request.method != "DELETE") {
        const QJsonDocument body = QJsonDocument::fromJson(request.body);
        if (!body.isObject() || body.object().isEmpty())
            throw SqlError{u"PGRST102"_s, u"The body is no row"_s};
        // Only the columns that were sent get written. The record below has null for the others,
        // which would otherwise overwrite defaults and existing values.
        for (const QString &name : body.object().keys())
            sent.append(names.column(name));
        // Must come before filters() is called: the record reads the body as $1, so filters start
        // at $2. A DELETE has no body, and its filters start at $1.
        statement.values.append(request.body);
    }
    // Lets the server convert the JSON to the types of the table's columns.
    const QByteArray record
        = " FROM json_populate_record(null::" + names.table + ", $1::json) sent";
    QByteArray sql;
    if (request.method == "POST") {
        sql = "INSERT INTO " + names.table + " (" + sent.join(", ") + ") SELECT " + sent.join(", ")
            + record;
        if (request.prefers("resolution=merge-duplicates")) {
            const QString merged = request.argument(u"on_conflict"_s);
            // Without on_conflict, the primary key decides which row is the same one.
            sql += " ON CONFLICT (" + names.list(merged.isEmpty() ? names.keys : merged.split(u','))
                + ") DO UPDATE SET " + assignments(sent, "excluded");
        }
    } else if (request.method == "PATCH") {
        sql = "UPDATE " + names.table + " SET " + assignments(sent, "sent") + record
            + statement.filters(request);
    } else if (request.method == "DELETE") {
        sql = "DELETE FROM " + names.table + statement.filters(request);
    } else {
        throw SqlError{u"PGRST117"_s, u"Unsupported method"_s};
    }
    const bool isNew = request.method == "POST";
    // Without RETURNING, the role needs no right to read what it wrote.
    if (!request.prefers("return=representation")) {
        run(sql, statement.values);
        return {isNew ? 201 : 204, {}};
    }
    // RETURNING names the table because an update would otherwise return the columns of "sent" as
    // well. The outer query then picks the chosen ones.
    const SqlResult changed
        = run("WITH changed AS (" + sql + " RETURNING " + names.table
                  + ".*) SELECT coalesce(json_agg(r), '[]'), count(*) FROM (SELECT "
                  + names.chosen(request) + " FROM changed) r",
              statement.values);
    QByteArray rows = changed.value(0, 0);
    if (request.headers.value("accept") == "application/vnd.pgrst.object+json") {
        // The single object asked for exists only if exactly one row changed; none or several
        // throw, and answer() rolls the change back.
        if (changed.value(0, 1) != "1")
            throw SqlError{
                u"PGRST116"_s,
                u"%1 rows in place of one"_s.arg(QString::fromLatin1(changed.value(0, 1)))};
        // Cuts off the brackets of the array: [{"id":1}] becomes {"id":1}.
        rows = rows.mid(1, rows.size() - 2);
    }
    return {isNew ? 201 : 200, rows};
}
