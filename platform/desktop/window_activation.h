#pragma once

#include <QByteArray>

class QWindow;

// What the desktop gave this process to come to the front with; empty: nothing. Read it before
// there is an application object, which takes it away.
QByteArray ownActivation();

// Shows the window before all others, also a minimised one, for a process that was given this
// activation.
void bringToFront(QWindow &window, const QByteArray &activation);
