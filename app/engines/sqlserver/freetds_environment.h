#pragma once

#include <QtGlobal>

// DB-Library lets variables of the environment override every log-in, or write it to a file. Called
// once, before the first thread starts.
inline void forgetFreeTdsEnvironment()
{
    for (const char *name : {"TDSDUMP", "TDSDUMPCONFIG", "TDSHOST", "TDSPORT", "TDSVER", "TDSQUERY",
                             "FREETDS", "FREETDSCONF"})
        qunsetenv(name);
}
