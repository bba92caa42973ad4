// Whatever is read can be written again, unless a member of it is none, and then reads back to the same bytes.
#include "platform/base/plist/PropertyList.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (const auto value = plist::read({data, size})) {
        std::string error;
        const auto binary = plist::write(value, plist::Format::Binary, &error);
        if (error.ends_with("\"none\"."))
            return 0;
        if (binary.empty() || plist::write(plist::read(binary), plist::Format::Binary) != binary)
            std::abort();
        plist::read(plist::write(value, plist::Format::Xml));
    }
    return 0;
}
