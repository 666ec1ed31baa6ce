#pragma once

#include "engines/engine_session.h"
#include "figure.h"

// A large result that DatabaseAdapter reads and a bare loop over the same client library, its peer.
struct RowSource
{
    QString engine; // as createDatabaseAdapter() takes it
    ServerLogin login;
    QString statement;
    std::function<void()> readBare; // looks at every value and keeps none
    QString endlessStatement; // to be cancelled
};

// Adds the figures of one engine's rows: time and memory of the adapter against the bare loop and
// the bytes of the values. "stand-still" and "cancel" take theirs from the rows of all engines,
// which are made at their first use.
struct RowFigures
{
    RowFigures(const char *name, const std::function<RowSource()> &makeRows);
};
