#pragma once

class QWindow;

// What only macOS has and Qt does not offer.

// Hides the title bar; the window's buttons stay and lie on the content.
void hideMacTitleBar(QWindow &window);
// Makes the program the notification centre's delegate and asks for badge, sound and alert.
void askForMacNotifications(unsigned long types);
