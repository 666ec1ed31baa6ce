#include "sync/decide.h"

Step decide(Here here, There there)
{
    using enum Step;
    static constexpr Step steps[5][7] = {
        // Absent, Noted, Seen, Same, New, Closed: there
        {None, Take, Take, Take, Take, Leave, Take}, // absent here
        {Remove, None, NoteTime, NoteTime, Take, Leave, Send}, // unchanged
        {Send, Send, Send, NoteTime, KeepBoth, Leave, Send}, // changed
        {Forget, DeleteThere, DeleteThere, DeleteThere, TakeBack, Leave, DeleteThere}, // deleted
        {Send, None, NoteTime, NoteTime, KeepBoth, Leave, Send}, // of an earlier vault
    };
    return steps[int(here)][int(there)];
}
