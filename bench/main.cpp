// The benchmark program: `korvel-bench [NAME]` takes all figures or those of one name.
#include "figure.h"

#include <QGuiApplication>

#include <cstdio>
#include <map>

using namespace Qt::StringLiterals;

// Several sources may share a name.
static std::multimap<QString, Measurement> &measurements()
{
    // Made at the first call and not as a global, because the FigureSource objects of other files
    // register before main() and in no fixed order between files.
    static std::multimap<QString, Measurement> all;
    return all;
}

FigureSource::FigureSource(const char *name, Measurement measurement)
{
    measurements().emplace(QString::fromLatin1(name), std::move(measurement));
}

static std::map<QString, std::function<void(const QStringList &)>> &childTasks()
{
    // Made at the first call for the same reason. Unlike the figures, a second task of the same
    // name replaces the first.
    static std::map<QString, std::function<void(const QStringList &)>> all;
    return all;
}

ChildTask::ChildTask(const char *name, std::function<void(const QStringList &)> task)
{
    childTasks()[QString::fromLatin1(name)] = std::move(task);
}

// The first argument names the task and the rest are its own. An unknown name makes at() throw,
// which ends in exit code 1 like a failure of the task itself, and the parent process looks at
// that code.
static int runChildTask(const QStringList &arguments)
{
    try {
        childTasks().at(arguments.value(0))(arguments.mid(1));
        return 0;
    } catch (const std::exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}

static void print(const Figure &figure)
{
    const QByteArray name = figure.name.toUtf8();
    const QByteArray unit = figure.unit.toUtf8();
    // A figure without a bound is there to compare with, so it gets no verdict.
    if (!figure.bound) {
        std::printf("%-44s %10.2f %-3s\n", name.constData(), figure.value, unit.constData());
        return;
    }
    // The bound itself still counts as good: 16.00 passes "at most 16".
    const bool good
        = figure.atLeast ? figure.value >= *figure.bound : figure.value <= *figure.bound;
    std::printf("%-44s %10.2f %-3s  %s %.2f  %s\n", name.constData(), figure.value,
                unit.constData(), figure.atLeast ? "at least" : "at most", *figure.bound,
                good ? "ok" : "over");
    std::fflush(stdout);
}

int main(int argc, char *argv[])
{
    // The figures need no window on a screen, so that they can be taken where there is none.
    if (qEnvironmentVariableIsEmpty("DISPLAY") && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    // Qt picks the platform while this object is made, so the variable above must be set before
    // it.
    QGuiApplication app(argc, argv);
    const QString wanted = app.arguments().value(1);
    // Asked before the figures, since a child process has to do its one task and print nothing
    // else: its parent reads the output as a number.
    if (wanted == "--child"_L1)
        return runChildTask(app.arguments().mid(2));
    if (!wanted.isEmpty() && !measurements().contains(wanted)) {
        std::fprintf(stderr, "No figure is called %s. There are:\n", qPrintable(wanted));
        for (const auto &[name, measurement] : measurements())
            std::fprintf(stderr, "  %s\n", qPrintable(name));
        return 2;
    }
    int failures = 0;
    // The map is sorted by name, so the sources that share a name are taken one after the other.
    for (const auto &[name, measurement] : measurements()) {
        if (!wanted.isEmpty() && name != wanted)
            continue;
        // A measurement that throws does not stop the others. Only this leads to exit code 1; a
        // figure beyond its bound changes just its own line.
        try {
            const QList<Figure> figures = measurement();
            for (const Figure &figure : figures)
                print(figure);
        } catch (const std::exception &error) {
            std::printf("%-44s could not be taken: %s\n", qPrintable(name), error.what());
            ++failures;
        }
    }
    return failures ? 1 : 0;
}
