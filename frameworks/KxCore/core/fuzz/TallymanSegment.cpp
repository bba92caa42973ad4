// Fills the shared memory between Tallyman and its client with the input, and lets both sides use it.
#include <cstring>

#include <sys/shm.h>

#include "frameworks/KxCore/core/TallymanSegment.h"

using namespace tallyman;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr int kMostRecords = 100;
    struct Client {
        ~Client() { segment.remove(); }
        Segment segment = *Segment::create();
    };
    static Client client;
    static auto* const bytes = static_cast<uint8_t*>(shmat(shmget(client.segment.key(), 0, 0), nullptr, 0));
    std::memset(bytes, 0, Segment::kSize);
    // Also fill the end, which contains the indices of the ring buffers.
    const size_t used = std::min(size, Segment::kSize);
    std::memcpy(bytes, data, used);
    std::memcpy(bytes + Segment::kSize - used, data, used);

    int error = 0;
    auto tallyman = Segment::open(client.segment.key(), error);
    for (int i = 0; i < kMostRecords && tallyman->readCommand(); ++i)
        ;
    for (int i = 0; i < kMostRecords && client.segment.readEvent(); ++i)
        ;
    client.segment.writeCommand({.code = Command::SetLabel, .text = "Loading"});
    tallyman->writeEvent({.code = Event::AbortRequested});
    client.segment.takeReply();
    tallyman->writeReply({.object = 1});
    tallyman->withdrawTakenReply();
    return 0;
}
