// Loads the code of a plug-in, or of its window.
#pragma once

#include <string>

namespace lv2 {

// The handle for dlsym(), or null. To be called before any other library opens the file.
//
// The code sees none of the program's symbols: it finds its own and those of its libraries first. Otherwise a class of
// the plug-in would get the functions of the program's class of the same name, and crash or damage memory.
//
// The code stays loaded, as its threads and the toolkits of its windows do not survive unloading.
void* loadPlugInLibrary(const std::string& path);

}  // namespace lv2
