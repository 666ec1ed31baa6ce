#pragma once

#include "testing/fixtures/terminal_fixture.h"

#include <QTest>

// How long a busy machine may take for anything, in milliseconds.
static constexpr int patience = 60'000;

// A line stands there once a command has ended, and not before.
inline bool showsLine(TerminalSession &session, const QString &line)
{
    return QTest::qWaitFor([&] { return wholeText(session).split(u'\n').contains(line); },
                           patience);
}
