#pragma once

#include "import_export/transfer_notes.h"

// What the run of a script has come to so far.
struct ScriptTally
{
    enum Stop {
        None,
        Cancelled,
        LinkLost,
        Error,
        Danger, // something failed, and the next statement would delete or change what was there
    };

    qint64 line = 1; // where the run is
    qint64 ran = 0; // statements
    qint64 failed = 0;
    qint64 refused = 0; // of those that only were about rights
    qint64 leftOut = 0; // behind an error in the same text
    qint64 transactionLine = 0; // where the script opened its transaction; 0: there is none
    qint64 takenBackLine = 0; // likewise of the last one that a ROLLBACK of the script has ended
    bool isUndone = false; // what the lost statement had begun
    Stop stop = None;

    bool isStopped() const { return stop != None; }
    TransferEnd end() const; // in words
};
