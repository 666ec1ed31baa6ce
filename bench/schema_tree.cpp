/*
 * Times the schema tree of a real workspace window against a PostgreSQL database with 20 schemas
 * of 500 tables. Tree drives the window by keys and by calls on the explorer's state; the
 * statements it causes are taken from the server's log and replayed by BarePostgres, and that time
 * sets the bound. The steps build on each other: schemas are opened first, then refreshed,
 * scrolled through and finally searched, so their order matters.
 */
#include "figure.h"

#include "bench/bare_postgres.h"
#include "bench/stand_still.h"
#include "bench/worked_time.h"
#include "bench/workspace_window.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

using namespace Qt::StringLiterals;

static constexpr int schemas = 20;
static constexpr int refreshes = 7;
// Milliseconds. Serves as the bound for the stand-stills and as the allowance added to twice the
// peer's time.
static constexpr double frame = 16;

// 10,000 tables that the role may only read.
static ConnectionSettings serverProfile()
{
    PostgresServer &server = PostgresServer::instance();
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.name = u"Large"_s;
    // A role belongs to the whole server and not to the new database, so this script works only
    // once per server.
    QString script = u"CREATE ROLE looker LOGIN PASSWORD 'l';"_s;
    for (int schema = 0; schema < schemas; ++schema) {
        // arg replaces just %1, here with s00 to s19; each %s is left for PostgreSQL's format,
        // which puts in the table's number.
        script += uR"(
            CREATE SCHEMA s%1; GRANT USAGE ON SCHEMA s%1 TO looker;
            DO $$ BEGIN FOR i IN 1..500 LOOP
                EXECUTE format('CREATE TABLE s%1.customer_%s (id_%s int)', i, i);
            END LOOP; END $$;
            GRANT SELECT ON ALL TABLES IN SCHEMA s%1 TO looker;)"_s.arg(schema, 2, 10,
                                                                        QLatin1Char('0'));
    }
    server.query(script + u"VACUUM ANALYZE"_s, profile.database);
    // Only now, because the script above has to run with the rights to create the role and the
    // tables.
    profile.username = u"looker"_s;
    profile.password = u"l"_s;
    return profile;
}

// Holds the window together with references to its editor and explorer. The members are
// initialized in the order of their declaration, so window must stay first: the other two are
// taken from it, and the explorer is looked up by the database that opening the profile made
// active.
struct Tree
{
    explicit Tree(const ConnectionSettings &profile)
        : editor(window.open(profile))
        , explorer(*window.workspace.explorers.explorerOf(
              window.workspace.sessions.sessions.activeDatabase()))
    { }

    // Searches from the top and throws if the node has no row. The index holds only until the rows
    // change, so callers ask again before each use.
    int rowOf(const NodeKey &node) const
    {
        const QList<SchemaRow> &rows = explorer.rows()->rows();
        for (int i = 0; i < rows.size(); ++i) {
            if (rows[i].type == SchemaRow::Node && rows[i].key == node)
                return i;
        }
        throw std::runtime_error("a node is missing");
    }

    // Goes to the first item in sight of a QML type, as Tab would.
    void focus(const QByteArray &type) const
    {
        const std::function<QQuickItem *(QQuickItem *)> find = [&](QQuickItem *item) {
            if (!item->isVisible())
                return static_cast<QQuickItem *>(nullptr);
            // The class name that Qt gives a QML type continues with _QML and more after the
            // type's own name, so only the beginning is compared. An invisible item is skipped
            // with all its children.
            if (QByteArray(item->metaObject()->className()).startsWith(type + "_QML"))
                return item;
            for (QQuickItem *child : item->childItems()) {
                if (QQuickItem *found = find(child))
                    return found;
            }
            return static_cast<QQuickItem *>(nullptr);
        };
        QQuickItem *item = find(window.view->contentItem());
        if (!item)
            throw std::runtime_error("nothing in sight is a " + type.toStdString());
        item->forceActiveFocus(Qt::TabFocusReason);
    }

    void press(Qt::Key key, const QString &text = {}) const
    {
        QKeyEvent down(QEvent::KeyPress, key, {}, text);
        QKeyEvent up(QEvent::KeyRelease, key, {}, text);
        QCoreApplication::sendEvent(window.view.get(), &down);
        QCoreApplication::sendEvent(window.view.get(), &up);
    }

    // Runs the event loop until the condition holds. It is checked once at the start and then only
    // on rowsChanged, so a condition that comes true without that signal is not noticed, and there
    // is no time limit.
    void waitUntil(const std::function<bool()> &holds) const
    {
        QEventLoop loop;
        const auto look = [&] {
            if (holds())
                loop.quit();
        };
        QObject::connect(&explorer, &SchemaExplorerState::rowsChanged, &loop, look);
        // The first check has to run inside the loop: a quit before exec would be lost, and the
        // wait would hang if the condition held already.
        QTimer::singleShot(0, &loop, look);
        loop.exec();
    }

    WorkspaceWindow window;
    QueryEditorState &editor;
    SchemaExplorerState &explorer;
};

// Takes its own copy to sort, and needs at least one value. With an even count it picks the upper
// of the two in the middle: the eleventh smallest of 20.
static double median(QList<double> times)
{
    std::sort(times.begin(), times.end());
    return times[times.size() / 2];
}

template <typename Work> static double millisecondsOf(const Work &work)
{
    QElapsedTimer clock;
    clock.start();
    work();
    return double(clock.nsecsElapsed()) / 1e6;
}

// The statements that the tree sent since the last call.
static QStringList newStatements(const QString &database)
{
    // One count for all calls, so this works for a single database. With 12 known and 15 in the
    // log, the last 3 are returned and 15 is kept.
    static qsizetype known = 0;
    const QStringList all = PostgresServer::instance().loggedStatements(database);
    return all.sliced(std::exchange(known, all.size()));
}

static Figure against(const char *name, const QList<double> &ours, const QList<double> &peer,
                      double (*choose)(QList<double>), const char *which)
{
    // With 10 ms for the peer the bound is 36 ms. The same choice is applied to both lists, so a
    // median is compared with a median.
    const double bound = 2 * choose(peer) + frame;
    return {u"%1: %2 (peer %3 ms)"_s.arg(QString::fromLatin1(name), QString::fromLatin1(which))
                .arg(choose(peer), 0, 'f', 1),
            choose(ours), u"ms"_s, bound};
}

static double longest(QList<double> times)
{
    return *std::max_element(times.cbegin(), times.cend());
}

static FigureSource figures("schema-tree", [] {
    const ConnectionSettings profile = serverProfile();
    PostgresServer &server = PostgresServer::instance();
    // Before the tree opens, so that its statements are in the log.
    server.logStatements(profile.database);
    Tree tree(profile);
    const ServerLogin login{.host = profile.host,
                            .port = quint16(profile.port),
                            .database = profile.database,
                            .username = profile.username,
                            .password = profile.password};
    const BarePostgres peer(login);
    SchemaExplorerState &explorer = tree.explorer;
    const NodeKey database = NodeKey::ofDatabase(profile.database);
    tree.waitUntil([&] { return explorer.rows()->rows().size() > schemas; });
    // Return and PageDown below go to the item with the focus, which has to be the list.
    tree.focus("AppListView");
    // Drops what opening the window sent, so that the first schema is charged only with its own
    // statements.
    newStatements(profile.database);

    QList<double> opening, openingPeer;
    QList<NodeKey> groups;
    for (int schema = 0; schema < schemas; ++schema) {
        const NodeKey key = database.toSchema(u"s%1"_s.arg(schema, 2, 10, QLatin1Char('0')));
        const NodeKey tables = key.toGroup(ObjectKind::Table);
        groups.append(tables);
        // Opening a schema moves the rows below it, hence the fresh rowOf for the group. Both
        // calls, and the pause after them, stay outside the measured time.
        explorer.activate(tree.rowOf(key));
        explorer.select(tree.rowOf(tables));
        tree.window.letRun(50);
        const qsizetype before = explorer.rows()->rows().size();
        // Measures from the key press until the 500 new rows are there and a frame has followed.
        opening.append(millisecondsOf([&] {
            tree.press(Qt::Key_Return);
            tree.waitUntil([&] { return explorer.rows()->rows().size() >= before + 500; });
            tree.window.waitForFrame();
        }));
        const QStringList statements = newStatements(profile.database);
        openingPeer.append(millisecondsOf([&] { peer.readAll(statements); }));
        newStatements(profile.database); // the peer's own
    }

    QList<double> refreshing, refreshingPeer;
    double standStill = 0;
    for (int run = 0; run < refreshes; ++run) {
        const qsizetype before = explorer.rows()->rows().size();
        // The new table in s07, which is open by now, gives the refresh one more row to wait for.
        // It needs its own GRANT, as the earlier one covered only tables that existed then.
        server.query(u"CREATE TABLE s07.customer_x%1 (a int);"
                     "GRANT SELECT ON s07.customer_x%1 TO looker"_s.arg(run),
                     profile.database);
        // Drops the statements just sent here and those the peer replayed in the run before.
        newStatements(profile.database);
        const StandStill watch;
        refreshing.append(millisecondsOf([&] {
            explorer.refreshAll();
            tree.waitUntil([&] { return explorer.rows()->rows().size() > before; });
            tree.window.waitForFrame();
        }));
        // The new row can show up before the whole refresh is over, so the stand-still is read
        // only after the rest is done too.
        tree.waitUntil([&] { return !explorer.isRefreshing(); });
        tree.window.letRun(50);
        standStill = std::max(standStill, watch.milliseconds());
        const QStringList statements = newStatements(profile.database);
        refreshingPeer.append(millisecondsOf([&] { peer.readAll(statements); }));
    }

    const StandStill scrolling;
    explorer.select(0);
    // Ends when the current row is the last one, so it depends on each PageDown moving the
    // selection.
    while (explorer.currentRow() + 1 < explorer.rows()->rows().size()) {
        tree.press(Qt::Key_PageDown);
        tree.window.waitForFrame();
    }
    const double scrollStill = scrolling.milliseconds();

    const qsizetype closed = explorer.rows()->rows().size();
    // Opens all tables of s00. Each adds at least one row, for its column, and shifts those below,
    // so rowOf searches anew each time.
    for (int table = 1; table <= 500; ++table)
        explorer.activate(tree.rowOf(groups[0].toObject(u"customer_%1"_s.arg(table))));
    tree.waitUntil([&] { return explorer.rows()->rows().size() >= closed + 500; });
    tree.focus("AppTextField");
    tree.window.letRun(1000);
    QList<double> typing;
    for (const QChar letter : u"customer_123"_s) {
        const double before = workedMilliseconds();
        // The key code is the same for each letter; the text carries the character. The check
        // after the loop makes sure that the field took it.
        tree.press(Qt::Key_A, letter);
        tree.window.waitForFrame();
        typing.append(workedMilliseconds() - before);
        tree.window.letRun(50);
    }
    if (explorer.search() != "customer_123"_L1)
        throw std::runtime_error("the keys did not reach the search");

    const QString ms = u"ms"_s;
    return QList<Figure>{
        against("500 tables of one schema", opening, openingPeer, median, "median"),
        against("500 tables of one schema", opening, openingPeer, longest, "longest"),
        against("refresh of 10,000 tables", refreshing, refreshingPeer, median, "median"),
        against("refresh of 10,000 tables", refreshing, refreshingPeer, longest, "longest"),
        {u"stand-still: refreshed"_s, standStill, ms, frame},
        {u"stand-still: scrolled through all rows"_s, scrollStill, ms, frame},
        {u"letter in the search over 10,000 tables: median"_s, median(typing), ms, 50},
        {u"letter in the search over 10,000 tables: longest"_s, longest(typing), ms, 50}};
});
