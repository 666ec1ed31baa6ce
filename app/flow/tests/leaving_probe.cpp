#include "flow/loose_threads.h"

#include <QCoreApplication>
#include <QThreadPool>

#include <cstdio>

using namespace Qt::StringLiterals;

// Stands for a library that cleans up when the process ends.
static const struct Library
{
    ~Library() { std::puts("cleaned up"); }
} library;

static int runProgram(int argc, char *argv[])
{
    const QCoreApplication application(argc, argv);
    const int seconds = application.arguments().value(1).toInt();
    const auto sleep = [seconds] { std::this_thread::sleep_for(std::chrono::seconds(seconds)); };
    if (application.arguments().value(2) == "shared"_L1)
        QThreadPool::globalInstance()->start(sleep);
    else
        LooseThreads::start(sleep);
    return leaveEventLoop(3);
}

// Ends while a thread sleeps for the given seconds, one of its own or a "shared" one.
int main(int argc, char *argv[])
{
    return leaveProgram(runProgram(argc, argv));
}
