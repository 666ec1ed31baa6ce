#include "platform/plugin.h"

#include <QtGlobal>

#include <dlfcn.h>

#include <stdexcept>
#include <string>

// Found by the run path of the library that this is linked into. Never unloaded: what it made may
// live as long as the process.
void *findInPlugin(const char *plugin, const char *function)
{
#ifdef Q_OS_MACOS
    const std::string folder = "@rpath/";
#else
    const std::string folder;
#endif
    void *const handle
        = dlopen((folder + "korvel-" + plugin + ".so").c_str(), RTLD_NOW | RTLD_LOCAL);
    void *const found = handle ? dlsym(handle, function) : nullptr;
    if (!found)
        throw std::runtime_error(dlerror());
    return found;
}
