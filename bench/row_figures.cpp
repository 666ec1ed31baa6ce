/*
 * Turns each registered RowSource into figures: the adapter's time against a bare loop, its memory
 * against the bytes of the values, the stand-still of the window and the time that a cancel takes.
 * RowFigures puts a function that makes the rows into a shared list and registers the figures of
 * the one engine; "stand-still" and "cancel" go through that list when they are taken. The memory
 * is measured in a second process of this same program, which gets the login and the statement and
 * prints one number.
 */
#include "row_figures.h"

#include "bench/measuring.h"
#include "bench/stand_still.h"
#include "engines/database_adapter.h"
#include "testing/fixtures/awaited.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QThread>

using namespace Qt::StringLiterals;

static constexpr int pairs = 5;

static std::unique_ptr<DatabaseAdapter> connected(const RowSource &source)
{
    auto adapter = createDatabaseAdapter(source.engine);
    awaited(adapter->connect(source.login));
    return adapter;
}

static std::shared_ptr<const ResultTable> read(DatabaseAdapter &adapter, const QString &statement)
{
    const QList<StatementOutcome> outcomes = awaited(adapter.run(statement));
    // Only the last statement has to give a table, and an error or a missing table ends the
    // measurement instead of giving a time for nothing.
    if (outcomes.isEmpty() || outcomes.last().error || !outcomes.last().table)
        throw std::runtime_error("the statement gave no rows");
    return outcomes.last().table;
}

// Long enough for what the last reference to a large table leaves behind.
static void letEventsRun()
{
    QEventLoop loop;
    QTimer::singleShot(20, &loop, &QEventLoop::quit);
    loop.exec();
}

// The least that the values need: 1 byte for a Bool, 8 for an Int or a Double, and the length of
// the bytes for other kinds. A row with an Int and the text "abc" comes to 11.
static qint64 valueBytes(const ResultTable &table)
{
    qint64 bytes = 0;
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        for (int column = 0; column < int(table.columns().size()); ++column) {
            const CellView cell = table.cell(row, column);
            if (cell.kind == ValueKind::Bool)
                bytes += 1;
            else if (cell.kind == ValueKind::Int || cell.kind == ValueKind::Double)
                bytes += 8;
            else
                bytes += qint64(cell.bytes.size());
        }
    }
    return bytes;
}

// In a process of its own, since the bare loops and earlier results would hide the growth.
static ChildTask memoryTask("row-memory", [](const QStringList &arguments) {
    // The order of the arguments must stay that of the list in memoryRatio(), whose first two
    // entries main() and runChildTask() have already taken off.
    const RowSource source{.engine = arguments.value(0),
                           .login = {.host = arguments.value(1),
                                     .port = arguments.value(2).toUShort(),
                                     .database = arguments.value(3),
                                     .username = arguments.value(4),
                                     .password = qEnvironmentVariable("KORVEL_BENCH_PASSWORD")}};
    const auto adapter = connected(source);
    // What the first statement sets up in the adapter and the client library is to lie in the
    // starting value.
    read(*adapter, u"SELECT 1"_s);
    forgetPeak();
    const qint64 before = peakKilobytes();
    const auto table = read(*adapter, arguments.value(5));
    // Worked out before valueBytes() goes through the table. A growth of 100 MB for values of 50
    // MB gives 2, just within the bound.
    const double growth = double(peakKilobytes() - before) * 1024;
    std::printf("%f\n", growth / double(valueBytes(*table)));
});

static double memoryRatio(const RowSource &source)
{
    QProcess child;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // Goes through the environment because the arguments of a process show in process lists.
    environment.insert(u"KORVEL_BENCH_PASSWORD"_s, source.login.password);
    child.setProcessEnvironment(environment);
    child.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    child.start(QCoreApplication::applicationFilePath(),
                {u"--child"_s, u"row-memory"_s, source.engine, source.login.host,
                 QString::number(source.login.port), source.login.database, source.login.username,
                 source.statement});
    // Waits ten minutes at most. The child's messages go straight to this program's error output,
    // so only the number is left to read.
    if (!child.waitForFinished(600'000) || child.exitCode() != 0)
        throw std::runtime_error("the process that measures the memory failed");
    return child.readAllStandardOutput().trimmed().toDouble();
}

static double cancelMilliseconds(DatabaseAdapter &adapter, const QString &statement)
{
    const CancelToken cancel;
    QElapsedTimer clock;
    // Fires while awaited() waits below. The clock starts with the cancel, so the half second
    // before it does not count.
    QTimer::singleShot(500, &adapter, [&] {
        clock.start();
        cancel.cancel();
    });
    const auto outcomes = awaited(adapter.run(statement, {.cancel = cancel}));
    const double elapsed = double(clock.nsecsElapsed()) / 1e6;
    const auto error = outcomes.last().error;
    // The time counts only if the statement ended through the cancel and surely did nothing; a
    // statement that ended by itself or failed in another way gives no figure.
    if (!error || error->kind != EngineError::Cancelled || error->mayHaveRun)
        throw std::runtime_error("the statement was not cancelled");
    return elapsed;
}

static Figure figureOf(const RowSource &source, const char *text, double value, const char *unit,
                       double bound)
{
    return {u"%1: %2"_s.arg(source.engine, QString::fromLatin1(text)), value,
            QString::fromLatin1(unit), bound};
}

static QList<Figure> measureRows(const RowSource &source)
{
    const auto adapter = connected(source);
    QList<double> ratios;
    for (int pair = 0; pair < pairs; ++pair) {
        const double bare = millisecondsOf(source.readBare);
        // Both reads of a pair follow each other closely, so a machine that slows down for a while
        // affects both. 300 ms after a bare 200 gives 1.5.
        ratios.append(millisecondsOf([&] { read(*adapter, source.statement); }) / bare);
        letEventsRun();
    }
    return {figureOf(source, "time by the bare loop", median(ratios), "x", 1.5),
            figureOf(source, "memory by the bytes of the values", memoryRatio(source), "x", 2)};
}

using Rows = std::function<const RowSource &()>;

// A function, since RowFigures objects of other files may be made before the globals of this one.
static QList<Rows> &allRows()
{
    static QList<Rows> all;
    return all;
}

RowFigures::RowFigures(const char *name, const std::function<RowSource()> &makeRows)
{
    // Shared by the copy of the function in the list and the one in the figure source, so the rows
    // are made once for both. The reference that rows() returns stays valid as long as one of them
    // lives. If makeRows() throws, nothing is stored and the next call tries again.
    const auto made = std::make_shared<std::optional<RowSource>>();
    const Rows rows = [makeRows, made]() -> const RowSource & {
        if (!*made)
            *made = makeRows();
        return **made;
    };
    allRows().append(rows);
    // The object itself is dropped at once; its constructor has registered the measurement by
    // then.
    FigureSource(name, [rows] { return measureRows(rows()); });
}

static double longestStandStill(const RowSource &source)
{
    const auto adapter = connected(source);
    // Begins after the connection is made, so that connecting does not count.
    const StandStill watch;
    for (int round = 0; round < pairs; ++round) {
        read(*adapter, source.statement);
        letEventsRun();
    }
    return watch.milliseconds();
}

static const FigureSource standStill("stand-still", [] {
    // Makes the rows of all engines ahead, so that filling their tables does not fall into the
    // time of the idle thread.
    for (const Rows &rows : allRows())
        rows();
    // How long a thread without work stands still tells what the machine itself is good for.
    double idleStandStill = 0;
    const std::unique_ptr<QThread> idle(QThread::create([&idleStandStill] {
        const StandStill watch;
        // Runs without work until quit() below; the watch spans the same time as the reads of all
        // engines.
        QEventLoop().exec();
        idleStandStill = watch.milliseconds();
    }));
    idle->start();
    QList<Figure> figures;
    for (const Rows &rows : allRows())
        figures.append(figureOf(rows(), "longest stand-still of the window",
                                longestStandStill(rows()), "ms", 16));
    idle->quit();
    // The thread writes idleStandStill at its end, so the value may be read only after this.
    idle->wait();
    return figures << Figure{u"the same of an idle thread"_s, idleStandStill, u"ms"_s};
});

static const FigureSource cancelling("cancel", [] {
    QList<Figure> figures;
    for (const Rows &rows : allRows()) {
        // Each engine gets a new connection, which no earlier statement has used.
        const auto adapter = connected(rows());
        figures.append(figureOf(rows(), "from Cancel to the end",
                                cancelMilliseconds(*adapter, rows().endlessStatement), "ms", 1000));
    }
    return figures;
});
