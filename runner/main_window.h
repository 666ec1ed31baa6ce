#pragma once

#include <QQuickView>

// The program's one window: it brings the engine and the view that the app fills.
class MainWindow : public QQuickView
{
    Q_OBJECT

public:
    void awake();

Q_SIGNALS:
    // It can no longer stay: it finishes what is unwritten and goes.
    void closing();
};
