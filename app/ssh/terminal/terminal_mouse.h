#pragma once

#include "ssh/terminal/terminal_emulator.h"

#include <QByteArray>

// The cell of the screen that the mouse is on, and the keys that are held meanwhile.
struct TerminalPointer
{
    int column = 0;
    int row = 0;
    Qt::KeyboardModifiers modifiers;
};

// What a terminal sends for the mouse; empty when the program did not ask for it. Each press that a
// program hears of gets its release.
class TerminalMouse
{
public:
    QByteArray press(Qt::MouseButton button, const TerminalPointer &at,
                     const TerminalEmulator &emulator);
    QByteArray move(const TerminalPointer &to, const TerminalEmulator &emulator);
    QByteArray release(Qt::MouseButton button, const TerminalPointer &at,
                       const TerminalEmulator &emulator);
    // For a mouse that was taken away.
    QByteArray releaseAll(const TerminalEmulator &emulator);
    // Upwards, or downwards with a negative number. Full-screen programs that know no mouse scroll
    // by the cursor keys.
    static QByteArray turnWheel(int times, const TerminalPointer &at,
                                const TerminalEmulator &emulator);

    // A button that the program knows of.
    bool isHeld() const { return m_held != Qt::NoButton; }

private:
    Qt::MouseButtons m_held;
    TerminalPointer m_told;
};
