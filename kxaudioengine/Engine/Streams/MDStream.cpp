/*
 * Builds a stream with its name, sends, event queues and first activity, and registers it with the
 * node master if it can be processed elsewhere. Registration comes last in the constructor,
 * because createNodeStream() checks timedEvents and hands out the stream's address. The number it
 * returns is also what tells the destructor whether there is a registration to delete.
 */
#include "kxaudioengine/Engine/Streams/MDStream.h"

#include <algorithm>
#include <cstdio>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDNodeInterface.h"
#include "kxaudioengine/Engine/MD.h"

std::atomic<uint32_t> gSpiderStatusChanged = 0;

namespace {

std::string makeShortName(Long kind, Long index)
{
    static constexpr const char* words[] = { "Audio", "Input", "Aux", "Inst", "Output", "Bus", "Master" };
    const char* word = kind >= 0 && kind < kNumStreamKinds ? words[kind] : "";
    // Counts from 1 and cuts the name to 11 characters. A kind out of range leaves just a space
    // and the number.
    return (word + (" " + std::to_string(index + 1))).substr(0, 11);
}

size_t numSends() { return size_t(std::max(CMDConfiguration::GetIntPreference(kPrefNumSends, 0), 0)); }

// Registers a stream for processing on other machines. Returns its number there, or 0 if it is only processed here.
Long createNodeStream(MDStream& stream)
{
    const bool canMove = stream.kind == kAudioStream || stream.timedEvents;
    if (!canMove || !stream.engine || !stream.engine->parts().nodeMaster)
        return 0;
    char name[32];
    std::snprintf(name, sizeof name, "%s %03i", stream.kind == kAudioStream ? "Audio" : "Instr", stream.index);
    const auto statusChanged = [] { ++gSpiderStatusChanged; };
    if (!CMDNodeInterface::CreateStream(stream.engine->parts().nodeMaster, &stream, statusChanged, name))
        return 0;
    // Each kind has its own range, which stays separate while the index is below 512: index 5
    // gives 517 for kind 0 and 4101 for kind 3. With an index from 0 up the result is never 0,
    // which means not registered.
    return stream.index + (512 << stream.kind);
}

}  // namespace

MDStream::MDStream(MD* owner, Long number, StreamKind streamKind, bool withEventQueues)
    : engine(owner), index(number), kind(streamKind), shortName(makeShortName(streamKind, number)),
      sends(1 + numSends())
{
    const bool reduced = CMDConfiguration::IsFeatureEnabled(kFeatureReducedEngine);
    mainOutput().postPan = true;
    channelMode = kind == kAudioStream ? kModeStereo : kModeMono;
    silenceMode = reduced ? 0 : 1;
    if (withEventQueues) {
        timedEvents = std::make_unique<MidiEventQueue>(MidiEventQueue::Timed);
        liveEvents = std::make_unique<MidiEventQueue>(MidiEventQueue::Live);
        if (reduced && CMDConfiguration::IsFeatureEnabled(kFeatureStreamSleep)) {
            activity = Activity { kAsleep, -1 };
            kept = 1;
        }
    }
    nodeStreamNumber = createNodeStream(*this);
}

// Looks at the stream's own sends first, then recursively at the streams that take it as input,
// until one is heard. It needs an engine, and inputs that do not form a loop.
bool MDStream::isHeard() const
{
    bool isHeard = std::any_of(sends.begin(), sends.end(), [](const MDSend& send) { return send.volume.isHeard(); });
    engine->parts().streams.forEach(
        [&](const MDStream& other) { isHeard = isHeard || (other.input == this && other.isHeard()); });
    return isHeard;
}

MDStream::~MDStream()
{
    // A number other than 0 also implies that the engine exists, since createNodeStream() returns
    // 0 without one.
    if (nodeStreamNumber != 0)
        CMDNodeInterface::DeleteStream(engine->parts().nodeMaster, this);
}
