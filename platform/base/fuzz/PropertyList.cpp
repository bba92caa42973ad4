// Whatever is read can be written again, and its binary form then reads back to the same bytes.
#include "platform/base/plist/PropertyList.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (const auto value = plist::read({data, size})) {
        const auto binary = plist::write(value, plist::Format::Binary);
        if (binary.empty() || plist::write(plist::read(binary), plist::Format::Binary) != binary)
            std::abort();
        plist::read(plist::write(value, plist::Format::Xml));
    }
    return 0;
}
