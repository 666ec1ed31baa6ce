#include "run_app.h"

#include "flow/loose_threads.h"
#include "shell/app_context.h"
#include "shell/start_up.h"

#include <QQmlEngine>
#include <QQuickView>

void runApp(QQuickView &window, std::unique_ptr<PlatformServices> services)
{
    // Bindings read the holders until the last view is gone: they go after the engine.
    auto context = std::make_shared<AppContext>(std::move(services));
    QObject::connect(window.engine(), &QObject::destroyed,
                     [context]() mutable { context.reset(); });
    startUp(window, *context);
}

int endApp(int exitCode)
{
    return leaveEventLoop(exitCode);
}

int leaveApp(int exitCode)
{
    return leaveProgram(exitCode);
}
