/*
 * Measures the memory that a result of a million rows needs in the window, whether ten runs of it
 * pile up, and how much stays after a small result has replaced it. All runs use one tab, and
 * every size is the difference to a value taken after a first small statement.
 */
#include "figure.h"

#include "bench/measuring.h"
#include "bench/workspace_window.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"

using namespace Qt::StringLiterals;

static void run(const WorkspaceWindow &window, QueryEditorState &editor, const QString &sql)
{
    editor.currentTab()->document()->replaceText(sql);
    QEventLoop loop;
    QObject::connect(editor.currentTab(), &QueryTab::resultChanged, &loop, &QEventLoop::quit);
    editor.runActiveTab();
    loop.exec();
    if (editor.currentTab()->result().failed())
        throw std::runtime_error(editor.currentTab()->result().errorText().toStdString());
    // Time for the window to show the new result and let go of the old one before the memory is
    // read.
    window.letRun(500);
}

static FigureSource figures("memory", [] {
    WorkspaceWindow window;
    auto profile = newDatabaseOn<ConnectionSettings>(PostgresServer::instance());
    profile.name = u"Large"_s;
    QueryEditorState &editor = window.open(profile);
    const QString large = u"SELECT i, md5(i::text) || md5((i + 1)::text) AS text "
                          "FROM generate_series(1, 1000000) AS i"_s;
    // What the first statement sets up once belongs to the starting value, not to the large
    // result.
    run(window, editor, u"SELECT 1"_s);
    const double before = neededMegabytes();
    run(window, editor, large);
    const double one = neededMegabytes() - before;
    for (int i = 1; i < 10; ++i)
        run(window, editor, large);
    // Includes the first run. With 150 MB after one run and 180 after ten, the ratio is 1.2.
    const double ten = neededMegabytes() - before;
    run(window, editor, u"SELECT 1"_s);
    return QList<Figure>{
        {u"a large result"_s, one, u"MB"_s},
        {u"the same, run ten times"_s, ten / one, u"x"_s, 2},
        {u"left behind a small one"_s, (neededMegabytes() - before) / one, u"x"_s, 0.5}};
});
