/*
 * Measures the processor time that single key presses cost in an editor with 1 MB of SQL, at the
 * start, middle and end of the text. Real key and mouse events go to the window, so the whole way
 * from the event to the drawn frame is covered. Each place is measured with the same text length,
 * because the typed letters are deleted again before the next one.
 */
#include "figure.h"

#include "bench/worked_time.h"
#include "bench/workspace_window.h"

using namespace Qt::StringLiterals;

static constexpr int pressesAtPlace = 40;

// sendEvent delivers at once, so both events have been handled when this returns; drawing may
// still follow.
static void press(QQuickView &view, Qt::Key key, Qt::KeyboardModifiers modifiers = {},
                  const QString &text = {})
{
    QKeyEvent down(QEvent::KeyPress, key, modifiers, text);
    QKeyEvent up(QEvent::KeyRelease, key, modifiers, text);
    QCoreApplication::sendEvent(&view, &down);
    QCoreApplication::sendEvent(&view, &up);
}

static void click(QQuickView &view, QPointF place)
{
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        const bool down = type == QEvent::MouseButtonPress;
        // The button is the one that changed, the buttons are those still held: none after the
        // release.
        QMouseEvent event(type, place, view.mapToGlobal(place), Qt::LeftButton,
                          down ? Qt::LeftButton : Qt::NoButton, Qt::NoModifier);
        QCoreApplication::sendEvent(&view, &event);
    }
}

static QString ordinarySql()
{
    QString sql;
    // The size counts characters, and the last statement may pass the limit a little.
    for (int number = 0; sql.size() < 1 << 20; ++number)
        sql += u"SELECT name, city FROM customers WHERE id = %1;\n"_s.arg(number);
    return sql;
}

static FigureSource figures("typing", [] {
    WorkspaceWindow window;
    QueryEditorState &editor = window.open(window.workspace.sqliteProfile(u"Orders"_s));
    QQuickView &view = *window.view;
    editor.addTab(ordinarySql(), {});
    window.letRun(1000);
    click(view, {700, 400}); // into the text
    // Whatever took the click must have a cursor position, which is set directly for each place
    // below.
    QQuickItem *input = view.activeFocusItem();
    if (!input || !input->property("cursorPosition").isValid())
        throw std::runtime_error("the text has no focus");
    press(view, Qt::Key_F, Qt::ControlModifier);
    for (const QChar letter : u"select"_s)
        press(view, Qt::Key(letter.toUpper().unicode()), {}, letter);
    window.letRun(1000);

    QList<Figure> figures;
    const int length = editor.currentTab()->document()->length();
    const std::pair<const char *, int> places[]
        = {{"start", 0}, {"middle", length / 2}, {"end", length}};
    for (const auto &[name, position] : places) {
        // Ctrl+F and the letters may have moved the focus, and the keys have to reach the text
        // again.
        input->forceActiveFocus();
        input->setProperty("cursorPosition", position);
        window.letRun(1000);
        QList<double> times;
        for (int number = 0; number < pressesAtPlace; ++number) {
            // Counts the work of this thread only, so the idle wait for the frame adds nothing.
            const double before = workedMilliseconds();
            press(view, Qt::Key_X, {}, u"x"_s);
            window.waitForFrame();
            times.append(workedMilliseconds() - before);
        }
        // Forty presses must add forty characters; otherwise the times would belong to keys that
        // went elsewhere.
        if (editor.currentTab()->document()->length() != length + pressesAtPlace)
            throw std::runtime_error("the keys did not reach the text");
        // Catches work that was put off until the typing stopped.
        const double before = workedMilliseconds();
        window.letRun(1000);
        const double settling = workedMilliseconds() - before;
        for (int number = 0; number < pressesAtPlace; ++number)
            press(view, Qt::Key_Backspace);
        std::sort(times.begin(), times.end());
        // A structured binding cannot be captured by name before C++20, hence the copy.
        const auto title = [name = name](const char *what) {
            return u"key press in 1 MB of SQL, %1: %2"_s.arg(QString::fromLatin1(name),
                                                             QString::fromLatin1(what));
        };
        const QString ms = u"ms"_s;
        // Of 40 sorted times this takes the one at index 20, the upper of the middle two.
        figures += {{title("median"), times[times.size() / 2], ms, 50},
                    {title("longest"), times.last(), ms, 50},
                    {title("work of the second after it"), settling, ms}};
    }
    return figures;
});
