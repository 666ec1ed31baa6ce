#include "figure.h"

#include "bench/stand_still.h"
#include "bench/workspace_window.h"

static QString wideScript()
{
    const QString values = QStringLiteral(", 'a value that is written out'").repeated(10);
    QString sql;
    for (int number = 0; sql.size() < 6 << 20; ++number)
        sql += QStringLiteral("insert into customers values (%1%2);\n").arg(number).arg(values);
    return sql;
}

static FigureSource figures("stand-still", [] {
    WorkspaceWindow window;
    QueryEditorState &editor
        = window.open(window.workspace.sqliteProfile(QStringLiteral("Orders")));
    const QString script = wideScript();
    const QString formatted = script.toUpper();
    const auto longest = [&](const char *step, const std::function<void()> &take) {
        const StandStill watch;
        take();
        window.letRun(2000);
        return Figure{QStringLiteral("6 MB of wide lines, %1").arg(QLatin1String(step)),
                      watch.milliseconds(), QStringLiteral("ms"), 250};
    };
    return QList<Figure>{
        longest("opened", [&] { editor.addTab(script, {}); }),
        longest("formatted", [&] { editor.currentTab()->document()->replaceLayout(formatted); })};
});
