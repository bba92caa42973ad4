// Loads the shared library of a plug-in or of its window.
#pragma once

#include <string>

namespace lv2 {

// Returns the handle for dlsym(), or null. Call it before any other library opens the file.
//
// The library resolves its own symbols before the program's. Otherwise, a class of the plug-in could end up with the
// functions of a class of the same name in the program, and crash or corrupt memory.
//
// Libraries are never unloaded, as their threads and GUI toolkits would crash.
void* loadPlugInLibrary(const std::string& path);

}  // namespace lv2
