#include "sync/decide.h"

Step decide(Here here, There there)
{
    using enum Step;
    static constexpr Step steps[5][6] = {
        // Absent, Noted, Seen, Same, New, Closed: there
        {None, Take, Take, Take, Take, Leave}, // absent here
        {Remove, None, NoteTime, NoteTime, Take, Leave}, // unchanged
        {Send, Send, Send, NoteTime, KeepBoth, Leave}, // changed
        {Forget, DeleteThere, DeleteThere, DeleteThere, TakeBack, Leave}, // deleted
        {Send, None, NoteTime, NoteTime, KeepBoth, Leave}, // of an earlier vault
    };
    return steps[int(here)][int(there)];
}
