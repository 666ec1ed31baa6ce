#pragma once

#include <QStringList>

#include <functional>

// One measured value of `./dev bench`: printed as name, value, bound, and "ok" or "over".
struct Figure
{
    QString name;
    double value = 0;
    QString unit; // "x" for a ratio against the peer of the same run, else "ms", "MB", ...
    std::optional<double> bound; // the largest good value; none where the value only informs
    bool atLeast = false; // the bound is the smallest good value instead
};

// Takes the figures of one name. Throws std::runtime_error when they cannot be taken.
using Measurement = std::function<QList<Figure>()>;

// A file of this folder adds its figures by one static object of this type.
struct FigureSource
{
    FigureSource(const char *name, Measurement measurement);
};

// What a measurement runs in a process of its own: `korvel-bench --child NAME ARGUMENTS`.
struct ChildTask
{
    ChildTask(const char *name, std::function<void(const QStringList &arguments)> task);
};
