/*
 * Turns what the mouse does into the bytes that the running program asked for, if any. report()
 * writes one event in the form that the emulator's modes choose, and returns nothing when it can't
 * or mustn't be sent. press(), move() and release() share m_held, the buttons whose press was
 * sent, and m_told, the cell last sent by a press or move. The wheel uses neither.
 */
#include "ssh/terminal/terminal_mouse.h"

#include "ssh/terminal/terminal_keys.h"

#include <QKeyEvent>

// Moved is added to the code of a button: a drag with the left one is 32, a move without any 35.
enum MouseCode { Left = 0, Middle = 1, Right = 2, NoButton = 3, Moved = 32, WheelUp = 64 };

// A report has room for one button, so of several held ones the left wins, then the middle.
static int codeOf(Qt::MouseButtons buttons)
{
    return buttons & Qt::LeftButton  ? Left
        : buttons & Qt::MiddleButton ? Middle
        : buttons & Qt::RightButton  ? Right
                                     : NoButton;
}

static QByteArray report(int code, bool isRelease, const TerminalPointer &at,
                         const TerminalEmulator &emulator)
{
    const MouseReports reports = emulator.mouseReports();
    if (reports.events == MouseReports::None)
        return {};
    // 8 and 16 overlap none of the codes, so the sum keeps both readable.
    const int held
        = (at.modifiers & Qt::AltModifier ? 8 : 0) + (at.modifiers & controlKey ? 16 : 0);
    const int column = at.column + 1;
    const int row = at.row + 1;
    if (reports.areDecimal) {
        // The last letter tells a release, so the button stays known: the right one let go at
        // column 4, row 2, counted from 0, is "\033[<2;5;3m".
        return "\033[<" + QByteArray::number(code + held) + ';' + QByteArray::number(column) + ';'
            + QByteArray::number(row) + (isRelease ? 'm' : 'M');
    }
    // Each number is one byte, behind the control characters. Another place would be a wrong one.
    constexpr int first = 32;
    if (column > 255 - first || row > 255 - first)
        return {};
    return QByteArray("\033[M") + char(first + (isRelease ? NoButton : code) + held)
        + char(first + column) + char(first + row);
}

QByteArray TerminalMouse::press(Qt::MouseButton button, const TerminalPointer &at,
                                const TerminalEmulator &emulator)
{
    const QByteArray bytes = report(codeOf(button), false, at, emulator);
    // A press that wasn't sent isn't held either, so its release stays silent too.
    if (!bytes.isEmpty()) {
        m_held |= button;
        m_told = at;
    }
    return bytes;
}

QByteArray TerminalMouse::move(const TerminalPointer &to, const TerminalEmulator &emulator)
{
    const auto wanted = isHeld() ? MouseReports::Drags : MouseReports::Moves;
    const bool isSameCell = to.column == m_told.column && to.row == m_told.row;
    // The events are ordered, so a program that wants all moves gets drags as well. Moves within
    // one cell are not repeated.
    if (emulator.mouseReports().events < wanted || isSameCell)
        return {};
    const QByteArray bytes = report(Moved + codeOf(m_held), false, to, emulator);
    if (!bytes.isEmpty())
        m_told = to;
    return bytes;
}

QByteArray TerminalMouse::release(Qt::MouseButton button, const TerminalPointer &at,
                                  const TerminalEmulator &emulator)
{
    if (!(m_held & button))
        return {};
    m_held.setFlag(button, false);
    const QByteArray bytes = report(codeOf(button), true, at, emulator);
    // Where the pointer is beyond what single bytes can tell, the release is sent for the last
    // cell told, or the program would take the button for still held.
    return bytes.isEmpty() ? report(codeOf(button), true, m_told, emulator) : bytes;
}

QByteArray TerminalMouse::releaseAll(const TerminalEmulator &emulator)
{
    QByteArray bytes;
    for (const Qt::MouseButton button : {Qt::LeftButton, Qt::MiddleButton, Qt::RightButton})
        bytes += release(button, m_told, emulator);
    return bytes;
}

QByteArray TerminalMouse::turnWheel(int times, const TerminalPointer &at,
                                    const TerminalEmulator &emulator)
{
    const bool isUp = times > 0;
    if (emulator.mouseReports().events != MouseReports::None)
        return report(isUp ? WheelUp : WheelUp + 1, false, at, emulator).repeated(std::abs(times));
    if (!emulator.isFullScreen())
        return {};
    // A full-screen program that doesn't ask for the mouse gets one arrow key for each step, in
    // the form its cursor key mode wants.
    const QKeyEvent key(QEvent::KeyPress, isUp ? Qt::Key_Up : Qt::Key_Down, Qt::NoModifier);
    return mapTerminalKey(key, emulator.hasApplicationCursorKeys()).repeated(std::abs(times));
}
