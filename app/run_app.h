#pragma once

#include "platform/platform_services.h"

#include <QtGlobal>

#include <functional>

class QQuickView;

#ifdef KORVEL_APP
#define KORVEL_APP_EXPORT Q_DECL_EXPORT
#else
#define KORVEL_APP_EXPORT Q_DECL_IMPORT
#endif

// Fills the window with the program and shows it. The services live as long as the window's engine.
// `closing` is called once the window can no longer stay: it finishes what is unwritten and goes.
KORVEL_APP_EXPORT void runApp(QQuickView &window, std::unique_ptr<PlatformServices> services,
                              std::function<void()> closing);

// Tells in the window, in place of the program, that another one has the saved data. Opens none of
// them. Without a name of a computer it is this one.
KORVEL_APP_EXPORT void showDataInUse(QQuickView &window, const QString &otherComputer);

// Right behind the event loop, while the application object still lives: returns the exit code, or
// ends the process with it when a file keeps a thread waiting.
KORVEL_APP_EXPORT int endApp(int exitCode);

// The last call of main(), after the application object is gone: returns the exit code, or ends the
// process with it when threads are left.
KORVEL_APP_EXPORT int leaveApp(int exitCode);
