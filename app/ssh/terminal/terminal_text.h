#pragma once

#include "ssh/terminal/terminal_emulator.h"

// What a user takes from the screen and the scrollback.

// UTF-8; wrapped rows are joined, and blanks at the ends of lines left out.
std::string textIn(const TerminalEmulator &terminal, const TerminalRange &range);
std::string textOfRow(const TerminalEmulator &terminal, int64_t line);
TerminalRange wordAt(const TerminalEmulator &terminal, TerminalPlace place);
TerminalRange lineAt(const TerminalEmulator &terminal, TerminalPlace place);
