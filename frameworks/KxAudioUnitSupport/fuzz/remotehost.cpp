// Uses the input as the replies of a Remotehost process that a plug-in has corrupted, and reads a plug-in from them.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "frameworks/KxAudioUnitSupport/RemotehostClient.h"

using namespace remotehost;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static Page page = [] {
        char name[] = "/dev/shm/corvina-page-XXXXXX";
        const int file = mkstemp(name);
        if (ftruncate(file, Page::kSize) != 0)
            std::abort();
        auto mapped = Page::map(name);
        close(file);
        unlink(name);
        return std::move(mapped.value());
    }();
    std::span rest(data, size);
    const auto answer = [&](Command command, uint32_t argument) {
        if (rest.empty())
            return false;
        // Most replies report success, or else little would be read.
        page.setResult(rest[0] == UINT8_MAX ? NoProperty : NoError);
        rest = rest.subspan(1);
        const size_t length = command == Command::ReadReply ? argument : sizeof(PropertyInfo);
        const auto part = rest.first(std::min(rest.size(), length));
        std::ranges::copy(part, page.payload().begin());
        rest = rest.subspan(part.size());
        return true;
    };
    for (const auto property : {Description, Contents}) {
        rest = {data, size};
        const auto reply = readProperty(page, property, answer);
        ByteReader reader(reply);
        if (property == Contents)
            lv2::readBundleContents(reader);
        else if (const auto plugIn = lv2::readPlugIn(reader))
            plugIn->obstacle();
    }
    return 0;
}
