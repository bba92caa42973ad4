// Getting streams and plug-ins ready to play anew.
#include "kxaudioengine/Engine/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/MDDelayLine.h"
#include "kxaudioengine/Engine/MDPlug.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace {

constexpr uint8_t kNoteOn = 0x90;
constexpr uint8_t kController = 0xB0;
constexpr uint8_t kPitchBend = 0xE0;

void send(MDPlug& plug, int status, int channel, int data1, int data2)
{
    const MidiRegion event { 0, 0, uint8_t(status | channel), uint8_t(data1), uint8_t(data2), 0 };
    plug.MidiEvent(&event, false);
}

// Plays what waits in a queue, and ends all notes that still sound.
void endNotes(MDPlug& plug, MidiEventQueue& queue)
{
    while (const MidiRegion* event = queue.first()) {
        plug.MidiEvent(event, false);
        queue.pop(false);
    }
    for (size_t key = 0; key < queue.noteChannels.size(); ++key) {
        for (int channel = 0; channel < 16; ++channel) {
            if (queue.noteChannels[key] & 1U << channel)
                send(plug, kNoteOn, channel, int(key), 0);
        }
        queue.noteChannels[key] = 0;
    }
}

}  // namespace

void MDResetControllers(MDPlug& plug, uint32_t channels)
{
    const auto asked = [](ESelector selector) { return CMDConfiguration::GetIntPreference(selector, 0) != 0; };
    for (int channel = 0; channel < 16; ++channel) {
        if (!(channels & 1U << channel))
            continue;
        send(plug, kController, channel, 123, 0);
        if (asked(kPrefResetModulation))
            send(plug, kController, channel, 1, 0);
        if (asked(kPrefResetSustain))
            send(plug, kController, channel, 64, 0);
        if (CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
            send(plug, kController, channel, 11, plug.PlugInfo(kInfoSoftExpression) ? 90 : 127);
        if (asked(kPrefResetPitchBend))
            send(plug, kPitchBend, channel, 0, 64);
    }
}

Long MDStreamResetInstrument(MDStream& stream)
{
    uint32_t channels = 0;
    for (auto* queue : { stream.timedEvents.get(), stream.liveEvents.get() }) {
        if (queue)
            channels |= queue->keepOnlyNoteEnds();
    }

    Long result = 0;
    for (const auto& plug : stream.chain) {
        if (plug->hasProcessed) {
            plug->hasProcessed = 0;
            plug->isPrimed = 0;
            for (const auto& output : plug->extraOutputs)
                output->silence();
        }
        if (channels) {
            plug->isPrimed = 0;
            endNotes(*plug, *stream.timedEvents);
            endNotes(*plug, *stream.liveEvents);
            MDResetControllers(*plug, channels);
            channels = 0;
        }
        if (!plug->isPrimed) {
            plug->isPrimed = 1;
            result |= plug->Prime();
        }
    }
    if (stream.engine->parts().nodeMaster)
        CMDNodeInterface::ResetStream(stream.engine->parts().nodeMaster, &stream);
    return result;
}

void MDStreamPrime(MDStream& stream, bool primePlugIns)
{
    static const bool trace = settings::value("MDStream_TracePrime").toBool();
    if (trace)
        logMessage("MDStream::Prime(fPrimPlug = %d): name=%s", primePlugIns, stream.shortName.c_str());

    if (stream.memory && stream.kind != kAuxStream)
        stream.memory->reset();
    for (auto& send : stream.sends) {
        send.volume.currentGain[0] = MDVolume::kNoGainYet;
        if (send.delayLine)
            send.delayLine->clear();
    }
    if (stream.activity.load().state != kAwake && CMDConfiguration::IsFeatureEnabled(kFeatureStreamSleep))
        stream.activity = Activity { kAsleep, -1 };
    stream.playing = {};
    stream.playing.silenceCountdown = stream.engine->parts().sizes.silenceBlocks;

    if (primePlugIns) {
        MDStreamResetInstrument(stream);
        if (stream.alignmentDelay)
            stream.alignmentDelay->clear();
    }
}
