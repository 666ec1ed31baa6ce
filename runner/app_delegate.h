#pragma once

class QGuiApplication;

// Ties the process to the system around it: notifications, and its end with the last window.
class AppDelegate
{
public:
    void applicationDidFinishLaunching(QGuiApplication &application);
};
