// Gives the precompiled header, which all rooms share, a target of its own.
