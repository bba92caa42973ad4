/*
 * Sends the chosen input through an aux stream of its own, on which a TapNode records the sound.
 * The listening thread regularly copies the latest samples from the node, and writes their pitch
 * to the caller's atomic. The destructor takes this apart, beginning with the listening, as that
 * uses the node. If no node could be made, neither the constructor nor the destructor touches the
 * stream.
 */
#include "pelionpro/core/Listening/Tuner.h"

#include <algorithm>
#include <vector>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Listening/ListeningThread.h"
#include "pelionpro/core/Listening/Pitch.h"
#include "pelionpro/core/Listening/TapNode.h"

namespace pelion {

// Of 16 aux streams, numbered from 0, the tuner takes number 14. Other channel counts than 1 and 2
// are brought into that range.
Tuner::Tuner(CDriver& engine, const TunerSettings& settings, std::atomic<float>& frequency)
    : m_engine(engine),
      m_stream(short(engine.DrvGetInfo(kDrvNumAuxes) - 2)),  // the last stream is for the metronome
      m_frequency(frequency),
      m_node(static_cast<TapNode*>(OwnNode::make(engine, OwnNode::Tap, std::clamp(settings.numChannels, 1, 2))))
{
    if (!m_node)
        return;
    const Long channels = std::clamp(settings.numChannels, 1, 2);
    const bool isBus = settings.input.kind == PnStripInput::Bus;
    // The index of a device input is multiplied by the channels: input 3 becomes 6 in stereo, but
    // stays 3 in mono. That of a bus is used as it is.
    const StreamInputDescriptor source {.kind = isBus ? kBusStream : kInputStream,
        .index = isBus ? settings.input.index : settings.input.index * channels};
    m_engine.SetStreamMode(kAuxStream, m_stream, channels > 1 ? kModeStereo : kModeMono);
    m_engine.SetStreamInput(kAuxStream, m_stream, &source);
    m_engine.InsertPlug(m_node, kAuxStream, m_stream, 0);
    // The stream must be routed to the outputs to be processed, but is muted.
    m_engine.SetStreamVolume(kAuxStream, m_stream, 0, 0);
    m_engine.SetStreamOutput(kAuxStream, m_stream, 0, 0);
    m_engine.EnableStream(kAuxStream, m_stream, 1);
    m_engine.StreamSetInfo(kAuxStream, m_stream, kStreamSleep, -1);
    m_engine.StreamSetInfo(kAuxStream, m_stream, kStreamLive, 1);
    ListeningThread::shared().add(this, [this, samples = std::vector<float>()]() mutable {
        // The buffer lives in the lambda, so it is kept from call to call. At 44,100 Hz it has
        // 6615 samples. Until the node has recorded that many, the frequency is 0.
        samples.resize(size_t(kPitchSeconds * m_node->rate()));
        m_frequency = m_node->copyLatest(samples) ? float(pitchOf(samples, m_node->rate())) : 0;
    });
}

Tuner::~Tuner()
{
    if (!m_node)
        return;
    // This comes first, since the task reads m_node and would also overwrite the 0 set below.
    ListeningThread::shared().remove(this);
    m_frequency = 0;
    m_engine.EnableStream(kAuxStream, m_stream, 0);
    m_engine.GetActMeters(0);
    m_engine.RemovePlug(m_node, kAuxStream, m_stream);
    m_engine.DisposePlug(m_node);
    m_engine.SetStreamInput(kAuxStream, m_stream, nullptr);
    m_engine.SetStreamOutput(kAuxStream, m_stream, -1, -1);
}

}  // namespace pelion
