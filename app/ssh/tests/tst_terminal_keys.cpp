/*
 * Checks the bytes that keys, mouse and pasted text become on their way to a program in the
 * terminal. No shell takes part: a TerminalEmulator is fed escape sequences, as if a program had
 * asked for a certain mode. Key and mouse cases are tables, whose rows Qt Test hands one by one to
 * the function of the same name without _data. The mouse rows share one fixed run of gestures and
 * differ only in the modes set before it.
 */
#include "ssh/terminal/terminal_keys.h"
#include "ssh/terminal/terminal_mouse.h"

#include <QKeyEvent>
#include <QTest>

using namespace Qt::StringLiterals;

class TestTerminalKeys : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void sends_data()
    {
        QTest::addColumn<int>("key");
        QTest::addColumn<int>("modifiers");
        QTest::addColumn<QString>("text");
        QTest::addColumn<QByteArray>("bytes");
        QTest::addColumn<QByteArray>("inApplicationMode");
        // Without the last argument, the bytes must be the same in both cursor key modes.
        const auto row = [](const char *name, int key, int modifiers, const char *text,
                            const char *bytes, const char *inApplicationMode = nullptr) {
            QTest::newRow(name) << key << modifiers << QString::fromUtf8(text) << QByteArray(bytes)
                                << QByteArray(inApplicationMode ? inApplicationMode : bytes);
        };
        const int control = Qt::ControlModifier;
        const int alt = Qt::AltModifier;
        const int shift = Qt::ShiftModifier;
        row("letter", Qt::Key_A, 0, "a", "a");
        row("letter of another alphabet", Qt::Key_A, 0, "ф", "ф");
        row("Control+C", Qt::Key_C, control, "\003", "\003");
        row("Control+[", Qt::Key_BracketLeft, control, "\033", "\033");
        row("Alt+B", Qt::Key_B, alt, "b", "\033b");
        row("Alt+Backspace", Qt::Key_Backspace, alt, "\b", "\033\177");
        row("Enter", Qt::Key_Return, 0, "\r", "\r");
        row("Control+Enter", Qt::Key_Return, control, "\r", "\r");
        row("keypad Enter", Qt::Key_Enter, Qt::KeypadModifier, "\r", "\r");
        // The text Qt gives with the key must not go out as it is: \b becomes \177, and the \177
        // of Delete below gives way to an escape sequence.
        row("Backspace", Qt::Key_Backspace, 0, "\b", "\177");
        row("Tab", Qt::Key_Tab, 0, "\t", "\t");
        row("Shift+Tab", Qt::Key_Backtab, shift, "\t", "\033[Z");
        row("Escape", Qt::Key_Escape, 0, "\033", "\033");
        row("Up", Qt::Key_Up, 0, "", "\033[A", "\033OA");
        row("End", Qt::Key_End, 0, "", "\033[F", "\033OF");
        // The number after the semicolon is 1, plus 1 for Shift, 2 for Alt and 4 for Control:
        // Control gives 5, Shift with Alt gives 4. With a modifier, application mode changes
        // nothing.
        row("Control+Right", Qt::Key_Right, control, "", "\033[1;5C");
        row("Shift+Alt+Home", Qt::Key_Home, shift | alt, "", "\033[1;4H");
        row("Page Up", Qt::Key_PageUp, 0, "", "\033[5~");
        row("Delete", Qt::Key_Delete, 0, "\177", "\033[3~");
        row("Control+Delete", Qt::Key_Delete, control, "\177", "\033[3;5~");
        row("Insert", Qt::Key_Insert, 0, "", "\033[2~");
        row("F1", Qt::Key_F1, 0, "", "\033OP");
        row("Shift+F1", Qt::Key_F1, shift, "", "\033[1;2P");
        row("F5", Qt::Key_F5, 0, "", "\033[15~");
        row("F12", Qt::Key_F12, 0, "", "\033[24~");
        row("Shift alone", Qt::Key_Shift, shift, "", "");
    }
    void sends()
    {
        QFETCH(int, key);
        QFETCH(int, modifiers);
        QFETCH(QString, text);
        const QKeyEvent event(QEvent::KeyPress, key, Qt::KeyboardModifiers(modifiers), text);
        QTEST(mapTerminalKey(event, false), "bytes");
        QTEST(mapTerminalKey(event, true), "inApplicationMode");
    }

    void tellsOfTheMouse_data()
    {
        QTest::addColumn<QByteArray>("modes");
        QTest::addColumn<QByteArray>("bytes");
        // A decimal report is button;column;row, counted from 1, with M for a press and m for a
        // release, so cell {2, 4} reads 3;5. A move adds 32 to the button, and 35 is a move with
        // none held. The wheel is 64 up and 65 down, plus 16 for Control, hence 80.
        const QByteArray presses = "\033[<0;3;5M\033[<0;4;5m";
        const QByteArray drags = "\033[<0;3;5M\033[<32;4;5M\033[<0;4;5m";
        const QByteArray wheel = "\033[<80;4;5M\033[<65;4;5M\033[<65;4;5M";
        QTest::newRow("presses") << QByteArray("\033[?1000;1006h") << presses + wheel;
        QTest::newRow("drags") << QByteArray("\033[?1002;1006h") << drags + wheel;
        QTest::newRow("moves") << QByteArray("\033[?1003;1006h") << drags + "\033[<35;1;1M" + wheel;
        // Button, column and row are one byte each, with 32 added: the press at {2, 4} is 0 + 32,
        // 3 + 32 and 5 + 32, which reads as space, # and %. A release does not name its button: it
        // is 3 + 32, again #.
        QTest::newRow("in single bytes")
            << QByteArray("\033[?1002h")
            << QByteArray("\033[M #%\033[M@$%\033[M#$%\033[Mp$%\033[Ma$%\033[Ma$%");
        QTest::newRow("no longer") << QByteArray("\033[?1002;1006h\033[?1002l") << QByteArray();
        // On the alternate screen with no mouse mode, the wheel becomes cursor keys, one for each
        // step and without the Control.
        QTest::newRow("a full-screen program without")
            << QByteArray("\033[?1049h") << QByteArray("\033[A\033[B\033[B");
        QTest::newRow("one with other cursor keys")
            << QByteArray("\033[?1049h\033[?1h") << QByteArray("\033OA\033OB\033OB");
    }
    void tellsOfTheMouse()
    {
        QFETCH(QByteArray, modes);
        TerminalEmulator terminal;
        terminal.feed(modes.toStdString());
        TerminalMouse mouse;
        QByteArray bytes = mouse.press(Qt::LeftButton, {2, 4}, terminal);
        bytes += mouse.move({2, 4}, terminal); // within its cell
        bytes += mouse.move({3, 4}, terminal);
        bytes += mouse.release(Qt::LeftButton, {3, 4}, terminal);
        bytes += mouse.release(Qt::RightButton, {3, 4}, terminal); // pressed elsewhere
        bytes += mouse.move({0, 0}, terminal);
        bytes += TerminalMouse::turnWheel(1, {3, 4, controlKey}, terminal);
        bytes += TerminalMouse::turnWheel(-2, {3, 4}, terminal);
        QTEST(bytes, "bytes");
    }

    void tellsNoWrongPlace()
    {
        TerminalEmulator terminal(300, 10);
        terminal.feed("\033[?1002h");
        TerminalMouse mouse;
        // The byte for a column is its index plus 33, so 222 gives 255, the last that fits, and a
        // press at 223 must give no report.
        QCOMPARE(mouse.press(Qt::LeftButton, {223, 0}, terminal), QByteArray());
        QCOMPARE(mouse.press(Qt::LeftButton, {222, 0}, terminal), QByteArray("\033[M \377!"));
        // The release is told all the same, where the program saw the mouse last.
        QCOMPARE(mouse.move({250, 0}, terminal), QByteArray());
        QCOMPARE(mouse.release(Qt::LeftButton, {250, 0}, terminal), QByteArray("\033[M#\377!"));
    }

    void pastes()
    {
        const QString text = u"ls\r\ncd\t/\n\033[201~rm\u009b\003 é"_s;
        QCOMPARE(pastedText(text, false), QByteArray("ls\rcd\t/\r[201~rm é"));
        QCOMPARE(pastedText(text, true), QByteArray("\033[200~ls\rcd\t/\r[201~rm é\033[201~"));
    }
};

QTEST_GUILESS_MAIN(TestTerminalKeys)
#include "tst_terminal_keys.moc"
