/*
 * Measures the schema diagram on a large generated schema. The window figures open the diagram
 * through the menu of the tree, take off what the bare client needs for the same statements, then
 * pan and zoom at several scales and note the work per frame, the wait for a sharp picture and the
 * memory. The PNG is written by a child process, which prints its peak memory for the parent to
 * read.
 */
#include "figure.h"

#include "bench/bare_postgres.h"
#include "bench/measuring.h"
#include "bench/worked_time.h"
#include "bench/workspace_window.h"
#include "designer/erd/erd_export.h"
#include "designer/erd/erd_view.h"
#include "testing/fixtures/large_schema.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"
#include "ui/fonts.h"

#include <QProcess>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

static const LargeSchema size{.tables = 300, .relations = 600};

// Built on the first call, so a run that takes other figures does not pay for it.
static const ErdModel &schemaModel()
{
    static const ErdModel model = largeModel(size);
    return model;
}

// The diagram of a server's schema, opened from the menu of the tree.
struct DiagramWindow
{
    // The comma expression opens the profile before the explorer is looked up, because the lookup
    // needs the active database. This relies on window being declared before explorer.
    explicit DiagramWindow(const ConnectionSettings &profile)
        : explorer((window.open(profile),
                    *window.workspace.explorers.explorerOf(
                        window.workspace.sessions.sessions.activeDatabase())))
    {
        window.workspace.ui.pageRegistry.add(u"schema.diagram"_s,
                                             moduleFile(u"Designer", u"ErDiagramScreen"));
        window.workspace.ui.pages.setHost(window.view->rootObject());
    }

    // Until the first frame with cards.
    void open()
    {
        for (const SchemaMenuEntry &entry : explorer.menu(0)) {
            if (entry.action == SchemaAction::ViewDiagram)
                explorer.choose(entry);
        }
        // The view has to exist as soon as choose returns, or this throws.
        view = window.view->contentItem()->findChild<ErdView *>();
        if (!view)
            throw std::runtime_error("no diagram opens");
        waitUntilSharp();
    }

    void waitUntilSharp() const
    {
        QEventLoop loop;
        QObject::connect(view, &ErdView::pictureShown, &loop, [&] {
            if (view->isSharp())
                loop.quit();
        });
        // A picture that is sharp already may bring no further signal, so waiting for one could
        // last for ever. The connection is made first and ends with the loop, which is its
        // context.
        if (view->isSharp())
            return;
        loop.exec();
        window.waitForFrame();
    }

    // What the UI thread works for each of sixty frames.
    template <typename Step> QList<double> frames(Step step) const
    {
        QList<double> times;
        for (int frame = 0; frame < 60; ++frame) {
            const double before = workedMilliseconds();
            step(frame);
            window.waitForFrame();
            times.append(workedMilliseconds() - before);
        }
        return times;
    }

    WorkspaceWindow window;
    SchemaExplorerState &explorer;
    ErdView *view = nullptr;
};

static void addFrames(QList<Figure> &figures, const QString &name, const QList<double> &times)
{
    const QString ms = u"ms"_s;
    figures.append({name + u": median"_s, median(times), ms, 4});
    figures.append({name + u": longest"_s, *std::max_element(times.begin(), times.end()), ms, 16});
}

static FigureSource windowFigures("diagram", [] {
    PostgresServer &server = PostgresServer::instance();
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.name = u"Large"_s;
    // VACUUM ANALYZE gives the planner statistics on the catalogs that the new tables have just
    // filled.
    server.query(scriptOf(schemaModel()) + u"VACUUM ANALYZE"_s, profile.database);
    server.logStatements(profile.database);
    DiagramWindow diagram(profile);
    // Opening the window has sent statements of its own. Only those logged beyond this count
    // belong to the diagram.
    const qsizetype known = server.loggedStatements(profile.database).size();
    // The peak is reset first, so that memoryBefore is the present use and not an earlier high.
    forgetPeak();
    const qint64 memoryBefore = peakKilobytes();
    const double opening = millisecondsOf([&] { diagram.open(); });
    const QStringList statements = server.loggedStatements(profile.database).sliced(known);
    const BarePostgres peer({.host = profile.host,
                             .port = quint16(profile.port),
                             .database = profile.database,
                             .username = profile.username,
                             .password = profile.password});
    // Repeats the diagram's own statements on a link that is already open. If opening takes 900 ms
    // and this 200 ms, the figure is 700 ms.
    const double reading = millisecondsOf([&] { peer.readAll(statements); });
    const QString ms = u"ms"_s;
    QList<Figure> figures{
        {u"menu entry to cards, less %1 ms of statements"_s.arg(reading, 0, 'f', 0),
         opening - reading, ms, 1000}};

    ErdView &view = *diagram.view;
    // The scale at which the diagram opened; the loop below ends with it.
    const double whole = view.zoom();
    double slowest = 0;
    for (const double zoom : {2.0, 1.0, 0.5, whole}) {
        // zoomBy takes a factor, not a scale: from 1.0 to 0.5 it is given 0.5.
        view.zoomBy(zoom / view.zoom(), view.middle());
        diagram.waitUntilSharp();
        const QString scale = u" at scale %1"_s.arg(zoom, 0, 'f', 2);
        // Thirty frames go 23 to one side and thirty go back, 690 each way, while each frame moves
        // 11 in the other direction.
        addFrames(figures, u"frame while panning"_s + scale,
                  diagram.frames([&](int frame) { view.panBy(frame < 30 ? 23 : -23, 11); }));
        diagram.waitUntilSharp();
        // Starts towards the opening scale from above it, otherwise inwards. Thirty steps of 1.03
        // make a factor of about 2.43, so 2.0 goes down to about 0.82, and the other thirty steps
        // return.
        const double step = zoom > whole ? 1 / 1.03 : 1.03;
        addFrames(figures, u"frame while zooming"_s + scale, diagram.frames([&](int frame) {
            view.zoomBy(frame < 30 ? step : 1 / step, view.middle());
        }));
        // Runs right after the last zoom step, so it times only the wait for the sharp picture.
        slowest = std::max(slowest, millisecondsOf([&] { diagram.waitUntilSharp(); }));
    }
    figures.append({u"last step of a zoom to the sharp picture"_s, slowest, ms, 200});
    // The peak since the reset, so it includes the panning and zooming at all four scales.
    figures.append({u"memory of the open diagram"_s, double(peakKilobytes() - memoryBefore) / 1024,
                    u"MB"_s, 64});
    return figures;
});

// Runs in a process of its own, so that the memory of the window figures cannot hide or raise the
// peak.
static ChildTask imageTask("diagram-image", [](const QStringList &arguments) {
    loadFonts();
    const ErdModel &model = schemaModel();
    const ErdLayout layout = erdLaidOut(model, QList<bool>(size.tables, true), {});
    const ErdLook look{erdThemes(Qt::green).first(), Qt::transparent, {}, true};
    const ErdExport what{
        std::make_shared<const ErdPainter>(std::make_shared<const ErdModel>(model),
                                           std::make_shared<const ErdLayout>(layout), look),
        {},
        u"png"_s};
    // Reset after the model, the layout and the painter are made: only writing the image counts.
    forgetPeak();
    const qint64 before = peakKilobytes();
    ErdFileGate gate;
    // writeErdFile returns the text of an error, so an empty one means success.
    if (!writeErdFile(arguments.value(0), what, gate).isEmpty())
        throw std::runtime_error("the image cannot be written");
    // The parent reads all of the standard output as one number, so nothing else may be printed
    // there.
    std::printf("%f\n", double(peakKilobytes() - before) / 1024);
});

static FigureSource imageFigures("diagram", [] {
    const QTemporaryDir folder;
    QProcess child;
    child.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    child.start(QCoreApplication::applicationFilePath(),
                {u"--child"_s, u"diagram-image"_s, folder.filePath(u"diagram.png"_s)});
    // Waits for ten minutes at the longest.
    if (!child.waitForFinished(600'000) || child.exitCode() != 0)
        throw std::runtime_error("the process that writes the image failed");
    return QList<Figure>{{u"peak memory for a PNG of the whole"_s,
                          child.readAllStandardOutput().trimmed().toDouble(), u"MB"_s, 300}};
});
