#include "runner/main_window.h"

#include "run_app.h"
#include "runner/plugins.h"

void MainWindow::awake()
{
    // The content follows the window, never the other way round.
    setResizeMode(SizeRootObjectToView);
    auto services = std::make_unique<PlatformServices>();
    registerPlugins(*services, *this);
    runApp(*this, std::move(services), [this] { Q_EMIT closing(); });
}
