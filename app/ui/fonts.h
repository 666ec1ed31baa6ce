#pragma once

// Makes the program's own fonts known, once in a process. Before the first window shows a text:
// each later font would make it lay out all its texts anew.
void loadFonts();
