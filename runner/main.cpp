#include "engines/postgres/postgres_environment.h"
#include "engines/sqlserver/freetds_environment.h"
#include "platform/desktop/folder_owner.h"
#include "platform/desktop/window_activation.h"
#include "run_app.h"
#include "runner/app_delegate.h"
#include "runner/main_window.h"

#include <QApplication>
#include <QLocale>
#include <QStandardPaths>
#include <QThreadPool>

#include <clocale>
#include <csignal>
#include <cstdlib>

#ifdef Q_OS_LINUX
#include <dlfcn.h>
#endif

using namespace Qt::StringLiterals;

// Of the first views. The engine would load them when it meets them, and the first frame waits for
// the engine.
static void loadViewLibraries()
{
#ifdef Q_OS_LINUX
    for (const char *library : {"libQt6QmlWorkerScript.so.6", "libQt6QuickTemplates2.so.6"})
        dlopen(library, RTLD_LAZY); // when one is missing, the engine says so
#endif
}

static int runMainWindow(QApplication &application, FolderOwner &owner)
{
    QThreadPool::globalInstance()->start(loadViewLibraries);
    MainWindow window;
    QObject::connect(&owner, &FolderOwner::windowWanted, &window,
                     [&window](const QByteArray &activation) { bringToFront(window, activation); });
    QObject::connect(&window, &MainWindow::closing, &owner, &FolderOwner::stopAnswering);
    window.awake();
    AppDelegate().applicationDidFinishLaunching(application);
    return endApp(QApplication::exec());
}

static int refuseStart(const QString &otherPlace)
{
    QQuickView message;
    showDataInUse(message, otherPlace);
    QApplication::exec();
    return endApp(EXIT_FAILURE);
}

static int runProgram(int argc, char *argv[])
{
    // The folders of all stored files hang on this name, so it stands before the first path is
    // asked for. There is no organisation name.
    QCoreApplication::setApplicationName(u"korvel"_s);
    QGuiApplication::setDesktopFileName(u"korvel"_s);
    const QByteArray activation = ownActivation();
    QApplication application(argc, argv);
    // The application object adopts the system's locale; a decimal comma would break every number
    // that C libraries write into SQL or files.
    std::setlocale(LC_NUMERIC, "C");
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));

    // Nothing that was saved is opened before this.
    FolderOwner owner(QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation));
    switch (owner.start(activation)) {
    case FolderOwner::Owns:
        return runMainWindow(application, owner);
    case FolderOwner::OtherShown:
        return EXIT_SUCCESS;
    case FolderOwner::OtherUnseen:
        return refuseStart(owner.otherPlace());
    }
    Q_UNREACHABLE();
}

int main(int argc, char *argv[])
{
    // A link that a server has cut must not end the program. On macOS this signal goes to any
    // thread, so that none can keep it from itself alone.
    std::signal(SIGPIPE, SIG_IGN);
    forgetPostgresEnvironment();
    forgetFreeTdsEnvironment();
    return leaveApp(runProgram(argc, argv));
}
