/*
 * Measures what one unbroken text of 1 MB costs the window in three places: as the statement of a
 * result without rows, as a cell of the grid, and in the dialog that opens from that cell. For
 * each place a prepare step builds the result outside the watch and a show step puts it on the
 * screen under the watch. Both steps hand the result over in one shared variable, so prepare has
 * to run before show.
 */
#include "figure.h"

#include "bench/stand_still.h"
#include "bench/workspace_window.h"

using namespace Qt::StringLiterals;

static constexpr int runs = 5;

// What a run came to that read one cell, or none.
static QueryResultState resultWith(const QString &sql, const QByteArray &cell)
{
    StatementOutcome outcome{.count = 1};
    // A null array, as {} gives, means a result without a table; an empty array that is not null
    // would still make a table with one cell.
    if (!cell.isNull()) {
        ResultTableBuilder rows({{.name = u"document"_s}});
        rows.addBytes(0, ValueKind::Text, {cell.constData(), size_t(cell.size())});
        rows.endRow();
        outcome.table = rows.take();
    }
    return {*dialectFor(u"sqlite"_s), sql, {outcome}, 1, RunStart()};
}

static QQuickItem *findItem(QQuickItem *item, const QByteArray &type)
{
    // The QML engine names the class of a type after its document and adds a suffix with a number,
    // as in ResultGrid_QMLTYPE_12. The number can change, so only the start is compared.
    if (QByteArray(item->metaObject()->className()).startsWith(type + "_QML"))
        return item;
    for (QQuickItem *child : item->childItems()) {
        if (QQuickItem *found = findItem(child, type))
            return found;
    }
    return nullptr;
}

// The window's stand-still with a long text, less that with a short one: the frame itself.
static Figure beyondTheFrame(const char *place, WorkspaceWindow &window,
                             const std::function<void(const QByteArray &text)> &prepare,
                             const std::function<void(const QByteArray &text)> &show)
{
    const auto longest = [&](const QByteArray &text) {
        QList<double> times;
        for (int run = 0; run < runs; ++run) {
            prepare(text);
            // Lets the work that prepare() caused come to its end before the watch begins.
            window.letRun(200);
            const StandStill watch;
            show(text);
            window.letRun(500);
            times.append(watch.milliseconds());
        }
        std::sort(times.begin(), times.end());
        return times[runs / 2];
    };
    // The short text goes the same way first. If it takes 18 ms and the long one 30, the figure is
    // 12 and keeps within the bound of 16.
    const double frame = longest("short");
    const QString name = u"1 MB without a blank in the %1, beyond the frame"_s;
    return {name.arg(QLatin1String(place)), longest(QByteArray(1 << 20, 'x')) - frame, u"ms"_s, 16};
}

static FigureSource figures("stand-still", [] {
    WorkspaceWindow window;
    QueryEditorState &editor = window.open(window.workspace.sqliteProfile(u"Orders"_s));
    // A result is made beside the window's thread; showing it is what counts.
    QueryResultState next;
    // Set before each measured result, so that show() always goes from a result without rows to
    // the next one.
    const QueryResultState empty = resultWith(u"DELETE"_s, {});
    const auto show = [&](const QByteArray &) { editor.currentTab()->setResult(next); };
    const auto prepareCard = [&](const QByteArray &text) {
        next = resultWith(QString::fromLatin1(text), {});
        editor.currentTab()->setResult(empty);
    };
    const auto prepareGrid = [&](const QByteArray &text) {
        next = resultWith(u"SELECT"_s, text);
        editor.currentTab()->setResult(empty);
    };
    // Escape goes first, to close the dialog that the run before has opened. The result is then
    // already shown here, which leaves only the opening of the dialog to the watch.
    const auto prepareDialog = [&](const QByteArray &text) {
        QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, {});
        QCoreApplication::sendEvent(window.view.get(), &escape);
        prepareGrid(text);
        show(text);
    };
    return QList<Figure>{
        beyondTheFrame("card", window, prepareCard, show),
        beyondTheFrame("grid", window, prepareGrid, show),
        beyondTheFrame("dialog", window, prepareDialog, [&](const QByteArray &) {
            // Looked up anew in each run, as the results set in between may have made another
            // grid.
            QQuickItem *grid = findItem(window.view->contentItem(), "ResultGrid");
            if (!grid || !QMetaObject::invokeMethod(grid, "openCell", Q_ARG(int, 0), Q_ARG(int, 0))
                || !window.comes(&window.dialogs(), &DialogService::opened))
                throw std::runtime_error("the value cannot be shown");
        })};
});
