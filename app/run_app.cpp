/*
 * Starts the program in a given window and passes the calls that end it on to the shell.
 */
#include "run_app.h"

#include "flow/loose_threads.h"
#include "shell/app_context.h"
#include "shell/data_in_use.h"
#include "shell/start_up.h"
#include "ui/held_keys.h"

#include <QQmlEngine>
#include <QQuickView>

// The function is taken by value, so that the coroutine owns what it calls.
static QCoro::Task<void> call(std::function<void()> function)
{
    function();
    co_return;
}

void runApp(QQuickView &window, std::unique_ptr<PlatformServices> services,
            std::function<void()> closing)
{
    new HeldKeys(&window);
    // Bindings read the holders until the last view is gone: they go after the engine.
    auto context = std::make_shared<AppContext>(std::move(services));
    // This copy of the pointer keeps the context alive after runApp() returns; mutable is what
    // allows the reset.
    QObject::connect(window.engine(), &QObject::destroyed,
                     [context]() mutable { context.reset(); });
    context->ui.closingSteps.add(&window, [closing] { return call(closing); });
    startUp(window, *context);
}

void showDataInUse(QQuickView &window, const QString &otherComputer)
{
    tellDataInUse(window, otherComputer);
}

int endApp(int exitCode)
{
    return leaveEventLoop(exitCode);
}

int leaveApp(int exitCode)
{
    return leaveProgram(exitCode);
}
