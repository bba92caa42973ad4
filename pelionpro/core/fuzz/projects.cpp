// Reads the input as a project, strip setting or plug-in setting, depending on its first bytes. If that succeeds, the
// result must survive being written and read again.
#include <cstdlib>

#include "pelionpro/core/Files/ProjectFile.h"

using namespace pelion;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::span input(data, size);
    const auto project = readProject(input, "/tmp/Live.concert");
    const auto strip = readStripSetting(input);
    const auto plugIn = readPlugInSetting(input);
    if ((project && !readProject(writeProject(*project))) || (strip && !readStripSetting(writeStripSetting(*strip)))
        || (plugIn && !readPlugInSetting(writePlugInSetting(*plugIn))))
        std::abort();
    return 0;
}
