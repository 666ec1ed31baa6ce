#pragma once

// What became of an entry on this device since its noted version, the last one of the account that
// this device knows.
enum class Here {
    Absent,
    Unchanged,
    Changed,
    Deleted,
    OfEarlierVault, // unchanged, but the account has begun a new vault since, and may have lost it
};

// What the account has of it.
enum class There {
    Absent,
    Noted, // the noted version
    Seen, // a version whose content this device had at that time, or has sent since
    Same, // a version with the content that is here
    New, // a version that nobody here has seen
    Closed, // a version that the master password does not open
    Earlier, // one from before the noted version, in an account that was restored
};

enum class Step {
    None,
    NoteTime, // the version there becomes the noted one
    Take,
    TakeBack, // the same, for an entry that was deleted here
    Remove, // here
    Forget, // that it was deleted
    Send,
    KeepBoth,
    DeleteThere,
    Leave, // until it opens
};

// The one rule by which devices agree: nothing that a user saved is lost, unless somebody who saw
// it has deleted it.
Step decide(Here here, There there);
