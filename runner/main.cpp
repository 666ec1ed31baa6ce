#include "engines/postgres/postgres_environment.h"
#include "engines/sqlserver/freetds_environment.h"
#include "run_app.h"
#include "runner/app_delegate.h"
#include "runner/main_window.h"

#include <QApplication>
#include <QLocale>

#include <clocale>

static int runProgram(int argc, char *argv[])
{
    // The folders of all stored files hang on this name, so it stands before the first path is
    // asked for. There is no organisation name.
    QCoreApplication::setApplicationName(QStringLiteral("korvel"));
    QGuiApplication::setDesktopFileName(QStringLiteral("korvel"));
    QApplication application(argc, argv);
    // The application object adopts the system's locale; a decimal comma would break every number
    // that C libraries write into SQL or files.
    std::setlocale(LC_NUMERIC, "C");
    QLocale::setDefault(QLocale(QLocale::English, QLocale::UnitedStates));

    MainWindow window;
    window.awake();
    AppDelegate().applicationDidFinishLaunching(application);
    return QApplication::exec();
}

int main(int argc, char *argv[])
{
    forgetPostgresEnvironment();
    forgetFreeTdsEnvironment();
    return leaveApp(runProgram(argc, argv));
}
