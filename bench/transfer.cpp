// Imports and exports against the server's own client, with the same file in the same run.
#include "figure.h"
#include "import_export/csv_import.h"
#include "import_export/database_dump.h"
#include "import_export/script_import.h"
#include "import_export/table_export.h"
#include "measuring.h"
#include "stand_still.h"
#include "testing/fixtures/awaited.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

#include <QProcess>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

// The ten columns fit all three engines, and rowOf writes its values in exactly this order. A
// column added or moved here has to change there and in the CSV header too.
static const char columns[]
    = "(id INT PRIMARY KEY, large BIGINT, ratio DOUBLE PRECISION, price DECIMAL(12, 2), flag INT, "
      "name VARCHAR(40), note TEXT, day DATE, moment TIMESTAMP, comment VARCHAR(80))";
static constexpr qint64 megabyte = 1 << 20;
static constexpr int csvRows = 1'000'000;

namespace {

// One engine with its own client.
struct Side
{
    QString engine;
    QString schema; // empty: the database itself
    ServerLogin login;
    // Makes a new, empty database with each call and returns its name, which for SQLite is the
    // path of a file. Every timed import gets its own, so no run meets the table of another.
    std::function<QString()> newDatabase;
    QString client;
    QStringList clientOptions; // the database follows

    // Works on a copy of the login, because the side is const and serves many databases. The
    // caller owns the adapter and its connection.
    std::unique_ptr<DatabaseAdapter> connect(const QString &database) const
    {
        auto adapter = createDatabaseAdapter(engine);
        ServerLogin own = login;
        own.database = database;
        awaited(adapter->connect(own));
        return adapter;
    }

    // A program of the server with a file as its input or output.
    void run(const QString &program, const QStringList &options, const QString &input = {},
             const QString &output = {}) const
    {
        QProcess process;
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        // Both variables are set for every engine: libpq reads the first, the MariaDB programs the
        // second. So the password needs no option and no prompt.
        environment.insert(u"PGPASSWORD"_s, login.password);
        environment.insert(u"MYSQL_PWD"_s, login.password);
        process.setProcessEnvironment(environment);
        // With the null device a program that reads its input meets the end at once instead of
        // waiting on an open pipe.
        process.setStandardInputFile(input.isEmpty() ? QProcess::nullDevice() : input);
        // The output goes straight into the file, so the peer's time does not depend on how fast
        // this process would empty a pipe.
        process.setStandardOutputFile(output.isEmpty() ? QProcess::nullDevice() : output);
        process.start(program, options);
        // -1 waits without a limit, as an import of 500 MB may take longer than the 30 seconds Qt
        // allows by default. A program that cannot start ends here as well.
        if (!process.waitForFinished(-1) || process.exitCode() != 0)
            throw std::runtime_error(process.readAllStandardError().left(2000).toStdString());
    }
    void command(const QString &database, const QString &sql, const QString &output = {}) const
    {
        // The database comes before the statement: sqlite3 takes its first plain argument as the
        // file and the next one as SQL, while psql and mariadb need an option for the statement.
        QStringList options = clientOptions + QStringList(database);
        if (engine == "postgresql"_L1)
            options << u"-c"_s << sql;
        else if (engine == "mariadb"_L1)
            options << u"-e"_s << sql;
        else
            options << sql;
        run(client, options, {}, output);
    }
    TableName table(const QString &database) const
    {
        return {schema.isEmpty() ? database : schema, u"mixed"_s};
    }
};

// What a run of ours costs besides its time.
struct Costs
{
    // Both values are the worst of all runs that got the same Costs, since ours() only ever raises
    // them.
    double standStill = 0;
    double megabytes = 0;
};

} // namespace

// Runs one transfer to its end and returns its milliseconds. The work must have a member cancel,
// which runExclusive gets beside the work itself.
template <typename Work>
static double ours(DatabaseAdapter &adapter, const Work &work, Costs &costs)
{
    // The old peak has to be forgotten before the starting value is read. Otherwise an earlier,
    // larger transfer would hide the growth of this one.
    forgetPeak();
    const qint64 before = peakKilobytes();
    TransferEnd end;
    const StandStill standStill;
    const double time = millisecondsOf([&] {
        end = awaited(adapter.runExclusive(QString(), work, std::chrono::seconds(0), work.cancel));
    });
    // A transfer that failed or was cancelled stops the benchmark, so that half an import never
    // counts as a fast one.
    if (end.kind != TransferEnd::Success)
        throw std::runtime_error(end.text.toStdString());
    costs.standStill = std::max(costs.standStill, standStill.milliseconds());
    // The peak is in kilobytes: a growth of 20480 becomes 20 MB.
    costs.megabytes = std::max(costs.megabytes, double(peakKilobytes() - before) / 1024);
    return time;
}

// One row without brackets or line end, for SQL with ' and for CSV with ". The id 142 gives 142,
// 142000426, 142.5, 1.25, 0, "customer 142", "note " twice, the two fixed times and "comment on
// 142". No text contains a quote, so nothing needs escaping.
static QByteArray rowOf(int id, char quote)
{
    const QByteArray number = QByteArray::number(id);
    const auto text = [quote](const QByteArray &value) { return quote + value + quote; };
    // Without qint64 the product would overflow an int from id 2148 on. The ids themselves differ,
    // as the primary key demands.
    return number + ',' + QByteArray::number(qint64(id) * 1000003) + ',' + number + ".5,"
        + QByteArray::number(id / 100) + ".25," + QByteArray::number(id % 2) + ','
        + text("customer " + number) + ',' + text(QByteArray("note ").repeated(id % 20)) + ','
        + text("2024-02-29") + ',' + text("2024-02-29 12:30:00") + ','
        + text("comment on " + number);
}

// Returns the path after the file is closed, so the caller finds all bytes on the disk. A second
// call with the same name replaces the earlier file, and the folder has to outlive every use of
// the path.
static QString write(const QTemporaryDir &folder, const char *name,
                     const std::function<void(QFile &)> &fill)
{
    QFile file(folder.filePath(QString::fromLatin1(name)));
    if (!file.open(QFile::WriteOnly))
        throw std::runtime_error("a file cannot be written");
    fill(file);
    return file.fileName();
}

static QString writeScript(const QTemporaryDir &folder, qint64 bytes, int rowsInInsert,
                           const char *begin = "", const char *end = "")
{
    return write(folder, "script.sql", [=](QFile &file) {
        file.write(begin);
        file.write(QByteArray("CREATE TABLE mixed ") + columns + ";\n");
        // The size is checked between statements only, so the script passes the limit by up to one
        // INSERT. The id runs on across statements; starting again at 1 would break the primary
        // key.
        for (int id = 1; file.pos() < bytes;) {
            QByteArray insert = "INSERT INTO mixed VALUES ";
            for (int i = 0; i < rowsInInsert; ++i)
                insert += (i > 0 ? ",\n(" : "(") + rowOf(id++, '\'') + ')';
            file.write(insert + ";\n");
        }
        file.write(end);
    });
}

// Each import gets its own TransferNotes, so no notes pass from one run to the next.
static ScriptImport importOf(const DatabaseAdapter &adapter, const QString &path)
{
    return {{adapter.row(), adapter.catalog(), std::make_shared<TransferNotes>(), {}, path},
            adapter.rules(),
            {},
            {}};
}

// Each pair imports the script once with the client and once with ours, into two new databases.
// The ratio is our time by the client's: 90 s against 100 s give 0.9, and less is better. The
// median keeps one odd pair from deciding.
static Figure importFigure(const Side &side, const QString &script, const char *what, double bound,
                           int pairs, Costs &costs)
{
    QList<double> ratios;
    for (int i = 0; i < pairs; ++i) {
        const QString theirs = side.newDatabase();
        const double peer = millisecondsOf(
            [&] { side.run(side.client, side.clientOptions + QStringList(theirs), script); });
        // Connecting happens before our clock starts, and so does making the database.
        const auto adapter = side.connect(side.newDatabase());
        ratios.append(ours(*adapter, importOf(*adapter, script), costs) / peer);
    }
    return {side.engine + QLatin1Char(' ') + QString::fromUtf8(what), median(ratios), u"x"_s,
            bound};
}

// Takes all figures of one engine in a fixed order: the exports read the table that the last CSV
// import filled. One Costs goes through all transfers and is reported at the end.
static QList<Figure> measure(const Side &side, double scriptBound, double csvBound, double sqlBound,
                             double rowsBound)
{
    const QTemporaryDir folder;
    QList<Figure> figures;
    Costs costs;
    // As the server's own client writes it.
    const QString script = side.engine == "sqlite"_L1
        ? writeScript(folder, 500 * megabyte, 1, "PRAGMA foreign_keys=OFF;\nBEGIN TRANSACTION;\n",
                      "COMMIT;\n")
        : writeScript(folder, 500 * megabyte, 1000);
    // One pair has to do for a script of this size; the shorter transfers below are repeated three
    // times.
    figures << importFigure(side, script, "import of 500 MB", scriptBound, 1, costs);
    if (side.engine == "postgresql"_L1) {
        // The new script takes the place of the large one under the same name, which is possible
        // only because the large import is done. With one row in each INSERT and no transaction
        // around them, psql commits every row on its own.
        figures << importFigure(side, writeScript(folder, 50 * megabyte, 1),
                                "import of single rows", 0.4, 3, costs);
    }

    const QString csv = write(folder, "rows.csv", [](QFile &file) {
        file.write("id,large,ratio,price,flag,name,note,day,moment,comment\n");
        for (int id = 1; id <= csvRows; ++id)
            file.write(rowOf(id, '"') + '\n');
    });
    const bool isPostgres = side.engine == "postgresql"_L1;
    const bool isMariaDb = side.engine == "mariadb"_L1;
    const QString create = u"CREATE TABLE mixed "_s + QString::fromLatin1(columns);
    // Each client loads with its own bulk command and skips the header line. \copy and LOCAL read
    // the file in the client, so the server needs no access to the folder.
    const QString load = isPostgres ? u"\\copy mixed FROM '%1' CSV HEADER"_s.arg(csv)
        : isMariaDb                 ? u"LOAD DATA LOCAL INFILE '%1' INTO TABLE mixed FIELDS "
                      "TERMINATED BY ',' ENCLOSED BY '\"' IGNORE 1 LINES"_s.arg(csv)
                    : u".import --csv --skip 1 %1 mixed"_s.arg(csv);
    QList<double> ratios;
    // Keeps the last database that our import filled, for the exports below.
    QString filled;
    for (int i = 0; i < 3; ++i) {
        const QString theirs = side.newDatabase();
        side.command(theirs, create);
        // The table is made before the clock starts on both sides, so only the loading of rows is
        // compared.
        const double peer = millisecondsOf([&] { side.command(theirs, load); });
        filled = side.newDatabase();
        side.command(filled, create);
        const auto adapter = side.connect(filled);
        const CsvImport import{
            adapter->row(),    adapter->catalog(), std::make_shared<TransferNotes>(), {}, csv,
            side.table(filled)};
        ratios.append(ours(*adapter, import, costs) / peer);
    }
    // Turns the ratios collected so far into a figure and empties the list, so that the next three
    // runs do not mix with these.
    const auto add = [&](const char *what, double bound) {
        figures << Figure{side.engine + QLatin1Char(' ') + QString::fromUtf8(what), median(ratios),
                          u"x"_s, bound};
        ratios.clear();
    };
    add("import of CSV rows", csvBound);

    const auto adapter = side.connect(filled);
    const QString output = folder.filePath(u"theirs"_s);
    const QString own = folder.filePath(u"ours"_s);
    QStringList address = side.clientOptions;
    // pg_dump takes the address options of psql but not -Xq. For the other engines there is
    // nothing to remove.
    address.removeAll(u"-Xq"_s);
    for (int i = 0; i < 3; ++i) {
        const double peer = millisecondsOf([&] {
            if (isPostgres) {
                // By default pg_dump writes COPY blocks; with --inserts it writes an INSERT for
                // each row.
                side.run(u"pg_dump"_s, address + QStringList{u"--inserts"_s, filled}, {}, output);
            } else if (isMariaDb) {
                // This option belongs to the client and not to the dump. The first round removes
                // it, and later rounds find nothing left.
                address.removeAll(u"--local-infile=1"_s);
                side.run(u"mariadb-dump"_s, address + QStringList(filled), {}, output);
            } else {
                side.command(filled, u".dump"_s, output);
            }
        });
        const DatabaseDump dump{
            {adapter->row(), adapter->catalog(), std::make_shared<TransferNotes>(), {}, own},
            adapter->ddlReader(),
            filled,
            {}};
        ratios.append(ours(*adapter, dump, costs) / peer);
    }
    add("export as SQL", sqlBound);

    for (int i = 0; i < 3; ++i) {
        const QString all = u"SELECT * FROM mixed"_s;
        const double peer = millisecondsOf([&] {
            if (isPostgres) {
                // \copy writes the file itself, so the command needs no output of its own.
                side.command(filled, u"\\copy mixed TO '%1' CSV HEADER"_s.arg(output));
            } else if (isMariaDb) {
                // --quick prints each row as it arrives instead of holding the whole result first.
                // --batch separates the values by tabs, not commas.
                side.run(side.client,
                         side.clientOptions
                             + QStringList{u"--batch"_s, u"--quick"_s, filled, u"-e"_s, all},
                         {}, output);
            } else {
                side.run(side.client, {u"-csv"_s, filled, all}, {}, output);
            }
        });
        const TableExport rows{
            adapter->row(),    adapter->catalog(), std::make_shared<TransferNotes>(), {}, own,
            side.table(filled)};
        ratios.append(ours(*adapter, rows, costs) / peer);
    }
    add("export as CSV", rowsBound);
    // The longest statement of the script has some 200 KB.
    figures << Figure{side.engine + u" growth of the memory"_s, costs.megabytes, u"MB"_s, 41};
    figures << Figure{side.engine + u" longest stand-still"_s, costs.standStill, u"ms"_s, 16};
    return figures;
}

// Fills what both servers have in common. The caller adds the options afterwards, because they
// need the port and user of the login made here.
template <typename Server>
static Side sideOn(Server &server, const char *engine, const char *client)
{
    Side side;
    side.engine = QString::fromLatin1(engine);
    side.login = newDatabaseOn<ServerLogin>(server);
    // Holds the server by reference, so the server has to outlive the side.
    side.newDatabase = [&server] { return server.createDatabase(); };
    side.client = QString::fromLatin1(client);
    return side;
}

static const FigureSource postgres("transfer", [] {
    Side side = sideOn(PostgresServer::instance(), "postgresql", "psql");
    side.schema = u"public"_s;
    // -X skips the user's psqlrc, which could change how psql behaves, and -q leaves out its
    // messages.
    side.clientOptions = {u"-h127.0.0.1"_s, u"-p%1"_s.arg(side.login.port),
                          u"-U"_s + side.login.username, u"-Xq"_s};
    return measure(side, 1.0, 1.2, 0.8, 1.1);
});

static const FigureSource mariaDb("transfer", [] {
    Side side = sideOn(MariaDbServer::instance(), "mariadb", "mariadb");
    // An address instead of "localhost" makes the client use TCP rather than a socket file. LOAD
    // DATA LOCAL needs the last option.
    side.clientOptions = {u"--host=127.0.0.1"_s, u"--port=%1"_s.arg(side.login.port),
                          u"--user="_s + side.login.username, u"--local-infile=1"_s};
    return measure(side, 1.0, 1.1, 1.2, 1.2);
});

static const FigureSource sqlite("transfer", [] {
    // The lambda below shares the folder, so the databases stay on the disk as long as a copy of
    // it exists.
    const auto folder = std::make_shared<QTemporaryDir>();
    Side side;
    side.engine = u"sqlite"_s;
    // The counter lives in the lambda and names the files 1, 2, 3 and so on. SQLite takes an empty
    // file as a new database.
    side.newDatabase = [folder, number = 0]() mutable {
        QFile file(folder->filePath(QString::number(++number)));
        if (!file.open(QFile::WriteOnly))
            throw std::runtime_error("a database cannot be made");
        return file.fileName();
    };
    side.login.database = side.newDatabase();
    side.client = u"sqlite3"_s;
    return measure(side, 0.9, 0.7, 0.7, 0.7);
});
