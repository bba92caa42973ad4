// Every value that can be read can be written, unless it contains an empty value. Reading and writing it once more
// gives the same bytes.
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
