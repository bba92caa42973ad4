/*
 * Synthesizes two short clicks and plays them from a generator node in an aux stream. In each
 * block, Process first advances the transport, whether or not anything clicks; a beat that this
 * reports can start a click at its frame. What does not fit into the block is carried over in
 * m_rest. Metronome sets up and removes the stream, and hands the volume to the node through the
 * atomic gain.
 */
#include "pelionpro/core/Time/Metronome.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Time/Transport.h"

namespace pelion {

namespace {

// The squared envelope falls from 0.5 to almost zero, so the click ends without a step. Halfway
// through, left is 0.5 and the amplitude 0.5 * 0.25 = 0.125.
std::vector<float> makeClick(double frequency, double rate)
{
    constexpr double seconds = 0.02;
    constexpr double peak = 0.5;
    std::vector<float> click(size_t(seconds * rate));
    for (size_t i = 0; i < click.size(); ++i) {
        const double left = 1 - double(i) / double(click.size());
        click[i] = float(peak * left * left * std::sin(2 * std::numbers::pi * frequency * double(i) / rate));
    }
    return click;
}

}  // namespace

ClickNode::ClickNode() { isGenerator = 1; }

Long ClickNode::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    m_rate = sampleRate;
    // m_rest views the samples in m_clicks, so it is emptied before they are replaced.
    m_rest = {};
    m_clicks = {makeClick(1000, m_rate), makeClick(1500, m_rate)};
    return MDPlug::Load(blockSize, sampleRate, largestBlock);
}

Long ClickNode::PlugInfo(short selector)
{
    if (selector == kInfoStillSounds)
        return !m_rest.empty() || !transport->isAtRest();
    return selector == kInfoAlwaysRuns || selector == kInfoNeedsLiveLevel ? 1 : MDPlug::PlugInfo(selector);
}

void ClickNode::Process(
    const MDPlugInputBusList*, const MDPlugOutputBusList* outputs, Long position, Long frames, Long, const float*,
    eProcessLevel)
{
    const auto beat = transport->advance(frames, m_rate, position);
    float* samples = outputs->buses[0].channels[0];
    // With a beat at frame 100 of 512, the old click goes on for 100 frames, and the other 412 are
    // left for the new one. Without a beat, the second call of sound gets no frames.
    const Long before = beat ? beat->frame : frames;
    sound(samples, before);
    if (beat && (beat->isCountIn || transport->isMetronomeOn())) {
        m_rest = m_clicks[beat->isFirst];
        m_gainOfClick = gain;
    }
    sound(samples + before, frames - before);
}

void ClickNode::sound(float* samples, Long frames)
{
    const auto part = m_rest.first(std::min(size_t(frames), m_rest.size()));
    // Samples are overwritten, not mixed, so what follows the end of the click has to be zeroed.
    std::fill(std::ranges::transform(part, samples, [this](float sample) { return sample * m_gainOfClick; }).out,
        samples + frames, 0.0F);
    m_rest = m_rest.subspan(part.size());
}

Metronome::Metronome(CDriver& engine, Transport& transport)
    : m_engine(engine),
      m_stream(short(engine.DrvGetInfo(kDrvNumAuxes) - 1)),
      m_node(static_cast<ClickNode*>(OwnNode::make(engine, OwnNode::Click, 1)))
{
    if (!m_node)
        return;
    // Process dereferences this pointer, so it is set before the node is inserted.
    m_node->transport = &transport;
    m_engine.SetStreamMode(kAuxStream, m_stream, kModeMono);
    m_engine.InsertPlug(m_node, kAuxStream, m_stream, 0);
    m_engine.SetStreamVolume(kAuxStream, m_stream, kUnityLevel, kUnityLevel);
    apply({});
    m_engine.EnableStream(kAuxStream, m_stream, 1);
    m_engine.StreamSetInfo(kAuxStream, m_stream, kStreamSleep, -1);
    m_engine.StreamSetInfo(kAuxStream, m_stream, kStreamLive, 1);
}

Metronome::~Metronome()
{
    if (!m_node)
        return;
    m_engine.EnableStream(kAuxStream, m_stream, 0);
    m_engine.GetActMeters(0);
    m_engine.RemovePlug(m_node, kAuxStream, m_stream);
    m_engine.DisposePlug(m_node);
    m_engine.SetStreamOutput(kAuxStream, m_stream, -1, -1);
}

// The stream must always be routed to an output: otherwise it would not be processed, and the transport would not
// advance.
void Metronome::apply(const MetronomeSettings& settings)
{
    if (!m_node)
        return;
    const Long numOutputs = m_engine.DrvGetInfo(kDrvNumOutputs);
    // An odd last output counts as a pair: with 5 outputs, pair 2 has 4 as its left one, and the
    // right one is held at 4, too.
    const bool hasOutput = settings.outputPair >= 0 && settings.outputPair < (numOutputs + 1) / 2;
    const Long left = hasOutput ? 2 * settings.outputPair : 0;
    const float level = float(std::clamp(settings.volume, 0, kPnVolumeMax)) / kPnVolumeUnity;
    // Squared, so half of kPnVolumeUnity gives a gain of 0.25.
    m_node->gain = hasOutput ? level * level : 0;
    m_engine.SetStreamOutput(kAuxStream, m_stream, short(left), short(std::min(left + 1, numOutputs - 1)));
}

}  // namespace pelion
