/*
 * Takes the figures of a result grid that holds 100,000 rows from PostgreSQL. The source fills a
 * table in a new database, runs the same SELECT in one window seven times for the arrival times,
 * and then sorts, pages and searches the model of the last result while a watch looks for
 * stand-stills. The steps share one tab and one model, so each begins in the state that the step
 * before it left. The figure for 1,600 columns replaces the tab's text and result and therefore
 * comes after those that need the rows.
 */
#include "figure.h"

#include "bench/stand_still.h"
#include "bench/workspace_window.h"
#include "grid/result_models.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

using namespace Qt::StringLiterals;

// An odd number, so that the sorted arrivals have a middle one: index 7 / 2 = 3, the fourth of
// seven.
static constexpr int runs = 7;

static ConnectionSettings serverProfile()
{
    PostgresServer &server = PostgresServer::instance();
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.name = u"Orders"_s;
    QString columns;
    // Each pass adds a whole number, a fraction and a text. The first gives i * 1 AS n1, i / 1.5
    // AS d1 and 'customer ' || i * 7919 % 99991 AS t1, where row 13 reads 'customer 2956'. The
    // largest product, 100,000 * 7924, still fits a 32-bit integer.
    for (int column = 0; column < 6; ++column)
        columns += u", i * %1 AS n%1, i / %1.5 AS d%1, 'customer ' || i * %2 % 99991 "
                   "AS t%1"_s.arg(column + 1)
                       .arg(7919 + column);
    server.query(u"CREATE TABLE orders AS SELECT i AS id%1, '2000-01-01'::date + i % "
                 "9000 AS day FROM generate_series(1, 100000) AS i"_s.arg(columns),
                 profile.database);
    return profile;
}

// From the arrival of the last row to the frame that shows the first page.
static double arrivalToFrame(const WorkspaceWindow &window, QueryEditorState &editor)
{
    QueryResultsNotifier &results = *editor.results();
    QElapsedTimer clock;
    QObject context;
    // The context ends with this function and takes the connection along; otherwise the next run
    // would start a clock that is gone.
    QObject::connect(&results, &QueryResultsNotifier::runningChanged, &context, [&] {
        if (results.isRunning())
            clock.start();
    });
    QEventLoop loop;
    QObject::connect(editor.currentTab(), &QueryTab::resultChanged, &loop, &QEventLoop::quit);
    editor.runActiveTab();
    loop.exec();
    window.waitForFrame();
    const double whole = double(clock.nsecsElapsed()) / 1e6;
    const QueryResultState result = editor.currentTab()->result();
    if (result.count() != 100'000)
        throw std::runtime_error("the rows did not arrive");
    // The clock ran from the start of the query to the frame, so the result's own time is taken
    // off: 230 ms up to the frame with a result of 180 ms gives 50.
    return whole - double(result.milliseconds());
}

// How long the window stands still at the most while something is done to the grid.
static double standStill(const WorkspaceWindow &window, const ResultModel &model,
                         const std::function<void()> &change)
{
    const StandStill watch;
    change();
    // The events run once before isBusy() is asked, so that work which begins only with an event
    // is not missed.
    do {
        window.letRun(50);
    } while (model.isBusy());
    // Leaves time for the frame that follows the end of the work, so that it counts as well.
    window.letRun(50);
    return watch.milliseconds();
}

static FigureSource figures("grid", [] {
    WorkspaceWindow window;
    QueryEditorState &editor = window.open(serverProfile());
    editor.currentTab()->document()->replaceText(u"SELECT * FROM orders"_s);
    QList<double> arrivals;
    for (int run = 0; run < runs; ++run)
        arrivals.append(arrivalToFrame(window, editor));
    std::sort(arrivals.begin(), arrivals.end());

    ResultModel &model = *ResultModels::modelOf(editor.currentTab());
    // The changes run in the order of the list on the same model, and the worst of them is the
    // figure.
    const auto longest = [&](const QList<std::function<void()>> &changes) {
        double time = 0;
        for (const auto &change : changes)
            time = std::max(time, standStill(window, model, change));
        return time;
    };
    const auto sortBy
        = [&model](int column) { return [&model, column] { model.sortByColumn(column); }; };
    const auto searchFor = [&model](const char *text) {
        return [&model, text] { model.setSearch(QString::fromLatin1(text)); };
    };
    const auto turnTo = [&model](int page) { return [&model, page] { model.setPage(page); }; };
    const auto stillForColumns = [&](int columns) {
        QStringList names;
        for (int i = 0; i < columns; ++i)
            names.append(u"%1 AS c%1"_s.arg(i));
        // Gives one row, SELECT 0 AS c0,1 AS c1 and so on, so that the cost lies in the columns
        // alone.
        editor.currentTab()->document()->replaceText(u"SELECT "_s + names.join(u','));
        return standStill(window, model, [&] {
            editor.runActiveTab();
            WorkspaceWindow::comes(editor.currentTab(), &QueryTab::resultChanged);
        });
    };
    const QString ms = u"ms"_s;
    return QList<Figure>{
        {u"100,000 rows to first page: median"_s, arrivals[runs / 2], ms, 100},
        {u"100,000 rows to first page: longest"_s, arrivals.last(), ms, 100},
        {u"stand-still: sorted by a number"_s, longest({sortBy(1), sortBy(1)}), ms, 50},
        {u"stand-still: sorted by a text"_s, longest({sortBy(3), sortBy(3)}), ms, 50},
        {u"stand-still: paged"_s, longest({turnTo(1), turnTo(2), turnTo(199), turnTo(0)}), ms, 50},
        {u"stand-still: searched letter by letter"_s,
         longest({searchFor("c"), searchFor("cu"), searchFor("cus"), searchFor("customer 1"),
                  searchFor("customer 12"), searchFor("customer 123"), searchFor("customer 1234"),
                  searchFor("customer 12345"), searchFor("")}),
         ms, 50},
        {u"stand-still: 1,600 columns arrive"_s, stillForColumns(1600), ms, 50},
        {u"stand-still: without work"_s, standStill(window, model, [] {}), ms}};
});
