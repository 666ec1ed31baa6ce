#pragma once

#include <QProcessEnvironment>

// The client library of PostgreSQL lets variables of the environment speak for settings that a
// profile leaves empty: another password, other options. Called once, before the first thread
// starts.
inline void forgetPostgresEnvironment()
{
    for (const QString &name : QProcessEnvironment::systemEnvironment().keys()) {
        if (name.startsWith(QLatin1String("PG")))
            qunsetenv(name.toLocal8Bit().constData());
    }
}
