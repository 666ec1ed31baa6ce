#pragma once

class AppPalette;

// The file dialogs are widgets where the desktop has none of its own: they take the program's
// colours from the application's palette.
void keepWidgetsInColour(const AppPalette &palette);
