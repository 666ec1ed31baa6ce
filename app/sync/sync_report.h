#pragma once

#include <QList>
#include <QSet>
#include <QString>

// An entry that could not be synced, and why. Both texts are for the user.
struct SyncProblem
{
    QString name; // empty for what has none
    QString reason;
    bool isClosed = false; // there, by a password that is not known here

    bool operator==(const SyncProblem &) const = default;
};

// How a pass ended.
struct SyncReport
{
    enum End { Done, Stopped, SignedOut, Unreachable, OtherPassword, HalfEmptied, Failed };
    End end = Done;
    QString errorText; // with Failed
    // Another device was faster, or an entry was saved meanwhile.
    bool wantsAnother = false;
    QList<SyncProblem> problems;
    // No longer in the account, and too many to be removed without a word; by entryKey().
    QSet<QString> missing;
    int keptBoth = 0;
    int cameBack = 0;
    bool hasChangedQueries = false;

    bool isDone() const { return end == Done && !wantsAnother; }
};
