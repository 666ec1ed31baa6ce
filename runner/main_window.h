#pragma once

#include <QQuickView>

// The program's one window: it brings the engine and the view that the app fills.
class MainWindow : public QQuickView
{
    Q_OBJECT

public:
    void awake();
};
