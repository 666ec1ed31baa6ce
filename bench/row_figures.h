#pragma once

#include "engines/engine_session.h"
#include "figure.h"

// A large result that DatabaseAdapter reads and a bare loop over the same client library, its peer.
struct RowSource
{
    QString engine; // as createDatabaseAdapter() takes it
    ConnectSettings settings;
    QString statement;
    std::function<void()> readBare; // looks at every value and keeps none
    QString endlessStatement; // to be cancelled
};

// Time and memory of the adapter against the bare loop and the bytes of the values, the longest
// stand-still of the event loop meanwhile, and the time from Cancel to the end of a statement.
QList<Figure> rowFigures(const RowSource &source);
