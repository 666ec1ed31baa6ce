#pragma once

// A plugin is the part of a room that needs the client library of some kind of server. It is loaded
// at its first use: the start waits for no library, and a missing one costs that kind alone.
// korvel_plugin() in cmake/KorvelRoom.cmake makes it.

// Blocks while files are read. Throws a std::runtime_error that names what is missing.
void *findInPlugin(const char *plugin, const char *function);

// What the plugin exports under the name, as extern "C".
template <typename Function> Function *fromPlugin(const char *plugin, const char *function)
{
    return reinterpret_cast<Function *>(findInPlugin(plugin, function));
}
