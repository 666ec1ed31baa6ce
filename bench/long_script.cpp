/*
 * Measures how long the window stands still when a script of 6 MB is opened in a tab and when its
 * whole text is then replaced by a formatted one. Both steps use one window, and the second works
 * on the tab that is current after the first.
 */
#include "figure.h"

#include "bench/stand_still.h"
#include "bench/workspace_window.h"

using namespace Qt::StringLiterals;

static QString wideScript()
{
    const QString values = u", 'a value that is written out'"_s.repeated(10);
    QString sql;
    // The size is checked before a line is added, so the script ends with a whole line just beyond
    // 6 * 1,048,576 characters.
    for (int number = 0; sql.size() < 6 << 20; ++number)
        sql += u"insert into customers values (%1%2);\n"_s.arg(number).arg(values);
    return sql;
}

static FigureSource figures("stand-still", [] {
    WorkspaceWindow window;
    QueryEditorState &editor = window.open(window.workspace.sqliteProfile(u"Orders"_s));
    const QString script = wideScript();
    const QString formatted = script.toUpper();
    const auto longest = [&](const char *step, const std::function<void()> &take) {
        const StandStill watch;
        take();
        // Work that goes on after the call returns counts too, if it falls into these two seconds.
        window.letRun(2000);
        return Figure{u"6 MB of wide lines, %1"_s.arg(QLatin1String(step)), watch.milliseconds(),
                      u"ms"_s, 250};
    };
    return QList<Figure>{
        longest("opened", [&] { editor.addTab(script, {}); }),
        longest("formatted", [&] { editor.currentTab()->document()->replaceLayout(formatted); })};
});
