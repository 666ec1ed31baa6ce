/*
 * Measures two ways of writing rows: 1,000 edited rows to PostgreSQL and MariaDB, and the export
 * of a table to a CSV file. Each is timed in pairs against a peer that does the same with the bare
 * client library or a plain loop, and the median of the ratios is the figure. Alongside, it
 * watches the window's stand-still, and child processes measure how the memory grows during
 * exports of two sizes.
 */
#include "bench/bare_postgres.h"
#include "bench/measuring.h"
#include "bench/stand_still.h"
#include "engines/cell_text.h"
#include "engines/database_adapter.h"
#include "figure.h"
#include "flow/on_worker.h"
#include "grid/row_file.h"
#include "testing/fixtures/awaited.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

#include <QCoreApplication>
#include <QProcess>
#include <QSaveFile>
#include <QTemporaryDir>

#include <fcntl.h>
#include <mysql.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

static constexpr int pairs = 5;
static constexpr int changedRows = 1000;

using SendAll = std::function<void(const QStringList &statements)>;

// The returned function holds the connection, which closes with its last copy. It is shared
// because std::function must be able to copy what it holds.
static SendAll barePostgres(const ServerLogin &login)
{
    const auto link = std::make_shared<BarePostgres>(login);
    return [link](const QStringList &statements) { link->readAll(statements); };
}

static SendAll bareMariaDb(const ServerLogin &login)
{
    const std::shared_ptr<MYSQL> link(mysql_init(nullptr), mysql_close);
    // Asked for explicitly, since the client library would take a Unix socket for the host
    // "localhost" and leave out the port.
    const unsigned protocol = MYSQL_PROTOCOL_TCP;
    mysql_options(link.get(), MYSQL_OPT_PROTOCOL, &protocol);
    if (!mysql_real_connect(link.get(), qPrintable(login.host), qPrintable(login.username),
                            qPrintable(login.password), qPrintable(login.database), login.port,
                            nullptr, 0))
        throw std::runtime_error(mysql_error(link.get()));
    return [link](const QStringList &statements) {
        for (const QString &statement : statements) {
            const QByteArray text = statement.toUtf8();
            // Meant for statements that return no rows. The library would refuse the next query
            // while a result is still to be fetched.
            if (mysql_real_query(link.get(), text.constData(), ulong(text.size())) != 0)
                throw std::runtime_error(mysql_error(link.get()));
        }
    };
}

// One change for each id from 1 to 1,000, the same ids that measureWrites() inserts. The name has
// to fit the VARCHAR(20) of that table.
static QList<RowChange> renameAll(const QString &name)
{
    QList<RowChange> changes;
    for (int id = 1; id <= changedRows; ++id) {
        RowChange change;
        change.key = {{.kind = ValueKind::Int, .integer = id}};
        change.values = {{u"name"_s, {.kind = ValueKind::Text, .bytes = name.toUtf8()}}};
        changes.append(change);
    }
    return changes;
}

static QList<Figure> measureWrites(const QString &engine, const ServerLogin &login,
                                   const SendAll &sendAll)
{
    const auto adapter = createDatabaseAdapter(engine);
    awaited(adapter->connect(login));
    QString values;
    // Builds the list for one INSERT: (1, 'a'), (2, 'a') and so on, with the comma before every
    // row but the first.
    for (int id = 1; id <= changedRows; ++id)
        values += (id > 1 ? u", (%1, 'a')"_s : u"(%1, 'a')"_s).arg(id);
    awaited(adapter->execute(u"CREATE TABLE people (id INT PRIMARY KEY, name VARCHAR(20));"
                             "INSERT INTO people VALUES "_s
                             + values));
    const QString select = u"SELECT * FROM people"_s;
    const auto outcomes = awaited(adapter->run(select));
    // Tells which table and key the rows of this result belong to. The bare statements below are
    // made from the same target, so both sides write the same rows.
    const EditSource source = awaited(adapter->editSource(outcomes.last(), select));

    QList<double> ratios;
    double standStill = 0;
    for (int pair = 0; pair < pairs; ++pair) {
        // The statements are made before the clock starts, so the bare side pays only for sending
        // them. They run in one transaction, which spares it a commit for each row.
        QStringList statements{u"BEGIN"_s};
        for (const RowChange &change : renameAll(u"bare %1"_s.arg(pair)))
            statements.append(
                rowChangeStatement(adapter->dialect(), source.rowTarget(), change).sql);
        statements.append(u"COMMIT"_s);
        const double bare = millisecondsOf([&] { sendAll(statements); });
        // The names differ from those that the bare side has just written, so every row really
        // changes; MariaDB skips the write of a row that already has the new value.
        const QList<RowChange> changes = renameAll(u"ours %1"_s.arg(pair));
        const StandStill watch;
        ratios.append(millisecondsOf([&] {
                          if (awaited(adapter->changeRows(source, changes, {})).error)
                              throw std::runtime_error("the rows were not written");
                      })
                      / bare);
        // Keeps the worst of the five passes, while the ratios go through the median.
        standStill = std::max(standStill, watch.milliseconds());
    }
    return {{engine + u": 1,000 edited rows by the bare client"_s, median(ratios), u"x"_s, 1.5},
            {engine + u": longest stand-still of the window"_s, standStill, u"ms"_s, 16}};
}

// Makes rows with many kinds of value, so that the export meets numbers, texts, dates and nulls.
// The same count always gives the same table.
static std::shared_ptr<const ResultTable> mixedRows(int count)
{
    QList<ResultColumn> columns;
    for (int column = 0; column < 10; ++column)
        columns.append({.name = u"column %1"_s.arg(column)});
    ResultTableBuilder rows(columns);
    for (int row = 0; row < count; ++row) {
        const std::string number = std::to_string(row);
        rows.addInt(0, row);
        // Widened before the multiplication: row 499,999 gives 500,000,499,997, which does not fit
        // an int.
        rows.addInt(1, qint64(row) * 1'000'003);
        rows.addDouble(2, row / 7.0);
        rows.addBytes(3, ValueKind::Decimal, number + ".25");
        rows.addBool(4, row % 2);
        rows.addBytes(5, ValueKind::Text, "customer " + number);
        // Rows 0, 5, 10 and so on hold a comma and quotes, so one note in five needs quoting.
        rows.addBytes(6, ValueKind::Text,
                      row % 5 ? "a note without marks" : "a note, with \"marks\"");
        rows.addBytes(7, ValueKind::Date, "2024-02-29");
        rows.addBytes(8, ValueKind::DateTime, "2024-02-29 10:11:12.125");
        rows.addNull(9);
        rows.endRow();
    }
    return rows.take();
}

static void exportRows(const ShownCells &cells, const QString &path)
{
    // The export takes the order of the rows from outside; 0, 1, 2 and so on stands for the table
    // as it is.
    RowOrder rows(size_t(cells.rowCount()));
    std::iota(rows.begin(), rows.end(), 0);
    // Writes to a temporary file that takes the place of the target only at commit(). If a step
    // before that fails, the target stays as it was.
    QSaveFile file(path);
    if (!file.open(QFile::WriteOnly))
        throw std::runtime_error("the file cannot be written");
    RowFileWriter writer(file, {});
    const std::atomic_bool stop = false;
    if (!writer.begin(cells.table()->columns()) || !writer.add(cells, rows, stop)
        || !writer.finish() || !file.commit())
        throw std::runtime_error("the rows were not exported");
}

// The peer: the same cells through one buffer, with quotes where a comma or a quote asks for them.
static void exportBare(const ResultTable &table, const QString &path)
{
    const int file = ::open(qPrintable(path), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    std::string buffer;
    std::string space;
    const auto flush = [&] {
        // A short write counts as a failure too, so the buffer is emptied only after all of it has
        // gone out.
        if (::write(file, buffer.data(), buffer.size()) != ssize_t(buffer.size()))
            throw std::runtime_error("the file cannot be written");
        buffer.clear();
    };
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        for (int column = 0; column < 10; ++column) {
            if (column > 0)
                buffer += ',';
            // The string is lent to each call again, so the text has to be used up before the next
            // cell.
            const std::string_view text = cellText(table.cell(row, column), space);
            if (text.find_first_of(",\"\n\r") == std::string_view::npos) {
                buffer += text;
                continue;
            }
            buffer += '"';
            // Doubles each quote within the text: a note, with "marks" becomes "a note, with
            // ""marks""".
            for (const char letter : text)
                buffer.append(letter == '"' ? 2 : 1, letter);
            buffer += '"';
        }
        buffer += '\n';
        // Checked once per row, so the buffer can pass 1 MB by the length of one row.
        if (buffer.size() > 1 << 20)
            flush();
    }
    // Writes what has not filled a buffer; this must happen before the file is synced and closed.
    flush();
    ::fsync(file);
    ::close(file);
}

static ChildTask memoryTask("export-memory", [](const QStringList &arguments) {
    const QTemporaryDir folder;
    // The table is made before the peak is reset, so only what the export needs on top of it
    // counts.
    const auto table = mixedRows(arguments.value(0).toInt());
    forgetPeak();
    const qint64 before = peakKilobytes();
    exportRows(table, folder.filePath(u"rows.csv"_s));
    std::printf("%f\n", double(peakKilobytes() - before) / 1024);
});

// Every count gets a new process, so that neither an earlier export nor the tables of this one
// hide the growth.
static Figure memoryFigure(int rows)
{
    QProcess child;
    child.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    child.start(QCoreApplication::applicationFilePath(),
                {u"--child"_s, u"export-memory"_s, QString::number(rows)});
    if (!child.waitForFinished(600'000) || child.exitCode() != 0)
        throw std::runtime_error("the process that measures the memory failed");
    return {u"export of %1 rows: growth of the memory"_s.arg(rows),
            child.readAllStandardOutput().trimmed().toDouble(), u"MB"_s, 16};
}

static QList<Figure> measureExport()
{
    const QTemporaryDir folder;
    const auto table = mixedRows(500'000);
    QList<double> ratios;
    for (int pair = 0; pair < pairs; ++pair) {
        const double bare
            = millisecondsOf([&] { exportBare(*table, folder.filePath(u"bare.csv"_s)); });
        ratios.append(millisecondsOf([&] { exportRows(table, folder.filePath(u"ours.csv"_s)); })
                      / bare);
    }
    // Begins after the pairs, which export on this very thread and would count as stand-stills.
    const StandStill watch;
    // The function runs on another thread, so it holds its own reference to the table and its own
    // copy of the path.
    const auto work = [table, path = folder.filePath(u"worker.csv"_s)] {
        exportRows(table, path);
        return true;
    };
    awaited(onWorker(work));
    // The entries are worked out from first to last, so the watch is read before memoryFigure()
    // blocks this thread to wait for its child. Both counts have the same bound of 16 MB: ten
    // times the rows must not need ten times the memory.
    return {{u"export of 500,000 rows by the bare loop"_s, median(ratios), u"x"_s, 1.5},
            {u"export: longest stand-still of the window"_s, watch.milliseconds(), u"ms"_s, 16},
            memoryFigure(50'000),
            memoryFigure(500'000)};
}

static const FigureSource figures("rows-edit", [] {
    const auto postgres = newDatabaseOn<ServerLogin>(PostgresServer::instance());
    const auto mariaDb = newDatabaseOn<ServerLogin>(MariaDbServer::instance());
    // C++ does not fix which operand of + is worked out first. It makes no difference here, since
    // each has its own database or folder.
    return measureWrites(u"postgresql"_s, postgres, barePostgres(postgres))
        + measureWrites(u"mariadb"_s, mariaDb, bareMariaDb(mariaDb)) + measureExport();
});
