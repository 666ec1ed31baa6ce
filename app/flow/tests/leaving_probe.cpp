#include "flow/loose_threads.h"

#include <QCoreApplication>

#include <cstdio>

// Stands for a library that cleans up when the process ends.
static const struct Library
{
    ~Library() { std::puts("cleaned up"); }
} library;

static int runProgram(int argc, char *argv[])
{
    const QCoreApplication application(argc, argv);
    const int seconds = application.arguments().value(1).toInt();
    LooseThreads::start([seconds] { std::this_thread::sleep_for(std::chrono::seconds(seconds)); });
    return 3;
}

// Ends while a thread sleeps for the given seconds.
int main(int argc, char *argv[])
{
    return leaveProgram(runProgram(argc, argv));
}
