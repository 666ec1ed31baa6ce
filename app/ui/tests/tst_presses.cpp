/*
 * Sends made-up key events with chosen timestamps to a window and checks what the classes under
 * test tell from them. The first test holds a key down and then presses it again; the second looks
 * for two quick presses of one key. Both do this for plain key events and through a QShortcut,
 * since press() sends no press when a shortcut takes the key.
 */
#include "ui/double_presses.h"
#include "ui/held_keys.h"

#include <QShortcut>
#include <QSignalSpy>
#include <QStyleHints>
#include <QTest>

struct KeyWindow : QWindow
{
    // Keeps the repeat flag as it is on arrival; send() builds its events without it, so a true
    // here was set on the way.
    void keyPressEvent(QKeyEvent *event) override { repeats.append(event->isAutoRepeat()); }

    // As the platform does it: a shortcut that takes the key leaves no press of it.
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers, ulong pressed, ulong released)
    {
        if (!qt_sendShortcutOverrideEvent(this, pressed, key, modifiers))
            send(QEvent::KeyPress, key, modifiers, pressed);
        send(QEvent::KeyRelease, key, modifiers, released);
    }
    void send(QEvent::Type type, Qt::Key key, Qt::KeyboardModifiers modifiers, ulong time)
    {
        QKeyEvent event(type, key, modifiers);
        event.setTimestamp(time);
        QCoreApplication::sendEvent(this, &event);
    }

    QList<bool> repeats; // of each press
};

// What a press of a key is, by the time that the display gives it.
class TestPresses : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tellsTheRepeatsOfAHeldKey()
    {
        const HeldKeys heldKeys(nullptr);
        KeyWindow window;
        QShortcut shortcut(QKeySequence("Ctrl+W"), &window);
        shortcut.setAutoRepeat(false);
        const QSignalSpy runs(&shortcut, &QShortcut::activated);
        window.show();
        QVERIFY(QTest::qWaitForWindowActive(&window));

        // Held with two repeats, none of them marked, and soon pressed once more.
        const std::pair<ulong, ulong> presses[]{
            {1000, 1500}, {1500, 1540}, {1540, 1590}, {1620, 1700}};
        // A release and the next press at the same time, as at 1500 and 1540, make a repeat; the
        // 30 ms from 1590 to 1620 make a new press.
        for (const auto &[pressed, released] : presses)
            window.press(Qt::Key_A, Qt::NoModifier, pressed, released);
        QCOMPARE(window.repeats, QList({false, true, true, false}));
        for (const auto &[pressed, released] : presses)
            window.press(Qt::Key_W, Qt::ControlModifier, pressed, released);
        // The first and the fourth press run the shortcut; the two repeats do not, as auto-repeat
        // is off for it.
        QCOMPARE(runs.count(), 2);
        QCOMPARE(window.repeats.size(), 4);
    }

    void tellsTheSecondPressOfADoubleOne()
    {
        DoublePresses presses(nullptr);
        qApp->installEventFilter(&presses);
        KeyWindow window;
        const QQuickItem form;
        const ulong interval = QGuiApplication::styleHints()->mouseDoubleClickInterval();
        const auto isSecond = [&](Qt::Key key, ulong time) {
            window.send(QEvent::KeyPress, key, {}, time);
            return presses.isSecond(&form);
        };
        window.send(QEvent::KeyPress, Qt::Key_Return, {}, 1000); // in a dialog, which it closes
        QVERIFY(isSecond(Qt::Key_Return, 1000 + interval - 1));
        // Counted from the press before, this one comes interval + 1 later, just too late.
        QVERIFY(!isSecond(Qt::Key_Return, 1000 + 2 * interval));
        // The two Returns around this A are only 2 ms apart, so it is the other key that ends the
        // pair.
        window.send(QEvent::KeyPress, Qt::Key_A, {}, 1001 + 2 * interval);
        QVERIFY(!isSecond(Qt::Key_Return, 1002 + 2 * interval));

        QShortcut shortcut(QKeySequence("Escape"), &window);
        QList<bool> seconds;
        connect(&shortcut, &QShortcut::activated, &window,
                [&] { seconds.append(presses.isSecond(&form)); });
        window.show();
        QVERIFY(QTest::qWaitForWindowActive(&window));
        for (const ulong time : {10'000ul, 10'100ul, 20'000ul})
            window.press(Qt::Key_Escape, {}, time, time + 10);
        QCOMPARE(seconds, QList({false, true, false}));
    }
};

QTEST_MAIN(TestPresses)
#include "tst_presses.moc"
