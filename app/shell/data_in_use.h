#pragma once

class QQuickView;
class QString;

// Shows a small window that says why the program does not start: another one has the saved data,
// on this computer when there is no name of another.
void tellDataInUse(QQuickView &window, const QString &otherComputer);
