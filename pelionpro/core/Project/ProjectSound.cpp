/*
 * Connects the strips of a project to streams of the audio engine for as long as the object lives.
 * The constructor gives each strip a stream if there is one, then sets up routing, plug-ins and
 * levels; the destructor undoes this. The map of places is the shared state: a strip without an
 * entry has no stream, and the update methods pass it over. Changes of settings come in through
 * those methods, while idle() regularly decides which strips sleep, sends what an instrument must
 * hear again and reads the meters. Strips and engine are only referred to, so both must outlive
 * the object.
 */
#include "pelionpro/core/Project/ProjectSound.h"

#include <algorithm>
#include <set>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/Playing/KxAEProfile.h"
#include "kxaudioengine/Engine/PlugIns/MDIOPlug.h"
#include "pelionpro/core/Listening/FeedbackWatch.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Project/Solo.h"
#include "pelionpro/core/Strips/PeakNode.h"
#include "platform/base/Clock.h"

namespace pelion {

namespace {

constexpr Long kHighLoad = 96;  // 80 percent
// Maximum tail of effects, in milliseconds, when a strip is put to sleep.
constexpr Long kTail = 2000;

// The busiest processor decides, since a single overloaded one is enough to cause dropouts.
bool isHighLoad()
{
    constexpr int ownReader = 1;
    Long highest = 0;
    for (int i = 0; i < PnApplicationCPUCount(); ++i)
        highest = std::max(highest, MDGetCPULoad(i, ownReader));
    return highest > kHighLoad;
}

bool hasSound(const Strip& strip, PnMeterPoint point)
{
    // Levels are relative to full scale, so this is 80 dB below it.
    constexpr float silence = 1e-4F;
    const auto& meters = strip.meters[size_t(point)];
    return std::max(meters[0].level(), meters[1].level()) > silence;
}

}  // namespace

// Requires loaded plug-ins in the slots, as those without one are not inserted.
ProjectSound::ProjectSound(CDriver& engine, const Strips& strips) : m_engine(engine), m_strips(strips)
{
    for (const auto& [instance, strip] : m_strips)
        add(*strip);
    // Extra outputs only exist once all instruments have been added.
    for (const auto& [instance, strip] : m_strips) {
        if (strip->settings.input.kind == PnStripInput::Instrument)
            updateInput(*strip);
    }
}

ProjectSound::~ProjectSound()
{
    // Silence all strips at once before removing them one by one.
    for (const auto& [instance, place] : m_places)
        m_engine.EnableStream(place.kind, place.index, 0);
    m_engine.GetActMeters(0);
    for (const auto& [instance, strip] : m_strips)
        remove(*strip);
}

// ---- Strips and streams --------------------------------------------------------------------------------------------

const ProjectSound::Place* ProjectSound::placeOf(const Strip& strip) const
{
    const auto found = m_places.find(strip.instance);
    return found == m_places.end() ? nullptr : &found->second;
}

// Returns false if the device or the engine has no such stream.
bool ProjectSound::findPlace(const Strip& strip, Place& place) const
{
    // Auxes have no fixed stream: they get the lowest index that no other strip holds. For all
    // other types the stream follows from the index of the strip.
    const auto isFree = [&](short index) {
        return std::ranges::none_of(m_places, [=](const auto& other) {
            return other.second.kind == kAuxStream && other.second.index == index;
        });
    };
    const int32_t channels = std::min(strip.settings.numChannels, 2);
    switch (strip.type()) {
    case kPnInstStrip: place = { kInstStream, short(strip.index()) }; break;
    case kPnBusStrip: place = { kBusStream, short(strip.index()) }; break;
    case kPnMasterStrip: place = { kMasterStream, 0 }; break;
    case kPnInputStrip:
    // Stereo input strip 1 starts at input 2 and includes input 3, while mono input strip 3 is
    // input 3 alone.
    case kPnOtherInputStrip: place = { kInputStream, short(strip.index() * channels), channels == 2 }; break;
    case kPnOutputStrip: place = { kOutputStream, short(2 * strip.index()), true }; break;
    default: {
        short index = 0;
        while (!isFree(index))
            ++index;
        place = { kAuxStream, index };
        break;
    }
    }
    const auto limit = [&](short selector) { return m_engine.DrvGetInfo(selector); };
    switch (place.kind) {
    case kAuxStream: return place.index < limit(kDrvNumAuxes);
    case kInstStream: return place.index < limit(kDrvNumInstruments);
    case kBusStream: return place.index < limit(kDrvNumBuses);
    // Both inputs of a pair must exist. For outputs the first one suffices, so a last odd output
    // can still be used.
    case kInputStream: return place.index + (place.isPair ? 1 : 0) < limit(kDrvNumInputs);
    case kOutputStream: return place.index < limit(kDrvNumOutputs);
    default: return true;
    }
}

void ProjectSound::add(Strip& strip)
{
    Place place;
    if (!findPlace(strip, place))
        return;
    // Entered first, because the methods below look up the stream here.
    m_places[strip.instance] = place;
    strip.live.setStream(place.kind, place.index);
    updateChannels(strip);
    updateInput(strip);
    updateOutput(strip);
    for (size_t send = 0; send < strip.settings.sends.size(); ++send)
        updateSend(strip, send);
    for (size_t slot = 0; slot < strip.plugInSlots.size(); ++slot)
        insert(strip, slot);
    // Levels are set before the stream is enabled, so that it does not start with those of a
    // former strip.
    strip.live.applyLevels(m_engine);
    if (place.kind != kOutputStream && place.kind != kMasterStream)
        m_engine.EnableStream(place.kind, place.index, 1);
    // Keep inactive instruments awake, too, as they may be played before the main thread activates them.
    if (strip.live.isActive || strip.isInstrument())
        wake(strip);
    // An inactive instrument is due for sleep at once, but idle() only lets instruments sleep
    // while the load is high.
    if (!strip.live.isActive)
        strip.fallsAsleepAt = microsecondsNow();
}

void ProjectSound::remove(Strip& strip)
{
    const Place* place = placeOf(strip);
    if (!place)
        return;
    // The live strip lets go of the stream before the stream is taken apart.
    strip.live.isAwake = false;
    strip.live.setNoStream();
    m_engine.EnableStream(place->kind, place->index, 0);
    updateInputMeter(strip, false);
    for (size_t slot = 0; slot < strip.plugInSlots.size(); ++slot)
        take(strip, slot);

    const auto [kind, index, isPair] = *place;
    m_engine.SetStreamInput(kind, index, nullptr);
    if (kind == kOutputStream || kind == kMasterStream || kind == kBusStream) {
        // Other streams may still be routed here, so reset the volume.
        for (short stream = index; stream <= index + (isPair ? 1 : 0); ++stream)
            m_engine.SetStreamVolume(kind, stream, kUnityLevel, kUnityLevel);
    }
    if (kind != kOutputStream && kind != kMasterStream) {
        // -1 stands for no connection.
        m_engine.SetStreamOutput(kind, index, -1, -1);
        for (short send = 0; send < kPnNumSends; ++send)
            m_engine.SetStreamSendOutput(kind, index, send, -1, -1, 0);
    }
    if (isPair)
        m_engine.SetLinkedStream(kind, index, -1);
    // The entry goes last, as take() and updateInputMeter() still need it.
    m_places.erase(strip.instance);
    for (auto& meter : strip.live.meters)
        meter.count = 0;
}

// ---- Settings ------------------------------------------------------------------------------------------------------

void ProjectSound::updateChannels(Strip& strip)
{
    const Place* place = placeOf(strip);
    if (!place)
        return;
    // Buses are stereo whatever the strip says; only auxes follow its channels.
    const bool isStereo = strip.settings.numChannels > 1;
    if (place->kind == kAuxStream)
        m_engine.SetStreamMode(place->kind, place->index, isStereo ? kModeStereo : kModeMono);
    else if (place->kind == kBusStream)
        m_engine.SetStreamMode(place->kind, place->index, kModeStereo);
    if (place->isPair)
        m_engine.SetLinkedStream(place->kind, place->index, short(place->index + 1));
}

// Connects the source of a strip, or none if it is missing. This has to be repeated when an
// instrument is replaced, as the engine is given a pointer to its plug-in; see updateFedStrips().
void ProjectSound::updateInput(Strip& strip)
{
    const Place* place = placeOf(strip);
    if (!place || !strip.hearsSource())
        return;
    const auto& input = strip.settings.input;
    StreamInputDescriptor source;
    bool exists = true;
    switch (input.kind) {
    case PnStripInput::None: exists = false; break;
    case PnStripInput::DeviceInputs:
        // Stereo strips count in pairs: input 1 begins at device input 2, while for a mono strip
        // it is device input 1.
        source = { .kind = kInputStream, .index = input.index * std::min(strip.settings.numChannels, 2) };
        exists = source.index < m_engine.DrvGetInfo(kDrvNumInputs);
        break;
    case PnStripInput::Bus:
        source = { .kind = kBusStream, .index = input.index };
        exists = input.index < PnStripLimit(kPnBusStrip);
        break;
    case PnStripInput::Instrument: {
        const auto instrument = m_strips.find(input.index);
        CPlugIn* plugIn = instrument == m_strips.end() ? nullptr : instrument->second->plugIn(0);
        source = { .plugIn = plugIn, .bus = input.outputBus };
        const auto* withBuses = dynamic_cast<const MDPlug*>(plugIn);
        // Only an instrument that has the chosen extra output can be a source.
        exists = withBuses && input.outputBus < withBuses->numOutputBuses;
        break;
    }
    }
    m_engine.SetStreamInput(place->kind, place->index, exists ? &source : nullptr);
    updateInputBypass(strip);
    updateInputMeter(strip, exists && input.kind == PnStripInput::Instrument);
}

// The engine measures the output of streams, but not the extra outputs of instruments.
void ProjectSound::updateInputMeter(const Strip& strip, bool isNeeded)
{
    const auto& [kind, index, isPair] = *placeOf(strip);
    const Long channels = isNeeded ? std::min(strip.settings.numChannels, 2) : 0;
    const auto meter = m_inputMeters.find(strip.instance);
    const Long present = meter == m_inputMeters.end() ? 0 : meter->second->inputChannels;
    if (present == channels)
        return;
    if (present != 0) {
        m_engine.RemovePlug(meter->second, kind, index);
        m_engine.DisposePlug(meter->second);
        m_inputMeters.erase(meter);
    }
    if (auto* node = channels == 0 ? nullptr : OwnNode::make(m_engine, OwnNode::Peak, channels)) {
        // Position 0 puts the node in front of all plug-ins, so it measures the bare input.
        // insert() must count it.
        m_engine.InsertPlug(node, kind, index, 0);
        m_inputMeters[strip.instance] = static_cast<PeakNode*>(node);
    }
}

void ProjectSound::updateInputBypass(Strip& strip)
{
    // The gain depends on both switches, so the input is only heard when neither is set.
    const bool isSilent = strip.settings.isInputBypassed || strip.isInputCut;
    if (const Place* place = placeOf(strip))
        m_engine.SetStreamPreGain(place->kind, place->index, isSilent ? 0.0F : 1.0F);
}

// Output, master and input streams have no output that could be chosen.
void ProjectSound::updateOutput(Strip& strip)
{
    const Place* place = placeOf(strip);
    if (!place || place->kind == kOutputStream || place->kind == kMasterStream || place->kind == kInputStream)
        return;
    const Long numOutputs = m_engine.DrvGetInfo(kDrvNumOutputs);
    const auto& output = strip.settings.output;
    Long left = -1;
    Long right = -1;
    if (output.kind == PnStripOutput::Bus && output.index < PnStripLimit(kPnBusStrip)) {
        // Buses are numbered after the outputs of the device: with 8 outputs, bus 3 becomes 11,
        // for both sides.
        left = right = numOutputs + output.index;
    } else if (output.kind == PnStripOutput::Outputs && 2 * output.index < numOutputs) {
        left = 2 * output.index;
        // With 3 outputs, the second pair has left = 2 and right = min(3, 2) = 2, so both sides
        // share the last output.
        right = std::min(left + 1, numOutputs - 1);
    }
    m_engine.SetStreamOutput(place->kind, place->index, short(left), short(right));
}

void ProjectSound::updateSend(Strip& strip, size_t send)
{
    const Place* place = placeOf(strip);
    if (!place || !strip.isSource())
        return;
    const auto& [bus, mode] = strip.settings.sends[send];
    m_engine.SetStreamSendOutput(place->kind, place->index, short(send), short(bus), short(bus), 0);
    // The levels are applied again once the send is connected.
    strip.live.applyLevels(m_engine);
}

// ---- Plug-ins ------------------------------------------------------------------------------------------------------

void ProjectSound::insert(Strip& strip, size_t slot)
{
    const Place* place = placeOf(strip);
    CPlugIn* plugIn = strip.plugIn(slot);
    if (!place || !plugIn)
        return;
    // With an input meter and plug-ins in slots 0 and 2, the one in slot 3 goes to position 1 + 2
    // = 3. Empty slots do not count.
    short before = m_inputMeters.contains(strip.instance) ? 1 : 0;
    for (size_t other = 0; other < slot; ++other)
        before = short(before + (strip.plugIn(other) ? 1 : 0));
    m_engine.InsertPlug(plugIn, place->kind, place->index, before);
    // The strip holds the bypass, so a new plug-in has to be told. Bypass bits 100 give 1 for slot
    // 2.
    plugIn->SetControlValue(0, strip.live.values().bypassed >> slot & 1);
    if (slot != 0 || !strip.isInstrument())
        return;
    // A new instrument knows nothing of held notes and controllers, so they are sent again. Strips
    // that hear its extra outputs still refer to the old plug-in and are connected anew.
    strip.mustResume = true;
    updateFedStrips(strip);
}

void ProjectSound::updateFedStrips(const Strip& strip)
{
    for (const auto& [instance, other] : m_strips) {
        const auto& input = other->settings.input;
        if (input.kind == PnStripInput::Instrument && input.index == strip.instance)
            updateInput(*other);
    }
}

// Only removes the plug-in from the stream. It stays in its slot, which must still hold it at this
// point.
void ProjectSound::take(Strip& strip, size_t slot)
{
    const Place* place = placeOf(strip);
    CPlugIn* plugIn = strip.plugIn(slot);
    if (place && plugIn)
        m_engine.RemovePlug(plugIn, place->kind, place->index);
}

std::unique_ptr<FeedbackWatch> ProjectSound::watchForFeedback(const Strip& input)
{
    const Place* place = placeOf(input);
    return place ? std::make_unique<FeedbackWatch>(m_engine, place->index, place->isPair ? 2 : 1) : nullptr;
}

// ---- Sleep ---------------------------------------------------------------------------------------------------------

void ProjectSound::wake(Strip& strip)
{
    const Place* place = placeOf(strip);
    if (!place || !strip.isSource())
        return;
    if (m_engine.StreamGetInfo(place->kind, place->index, kStreamSleep)) {
        m_engine.StreamSetInfo(place->kind, place->index, kStreamSleep, -1);
        strip.mustResume = strip.isInstrument();
    }
    // Set this after waking, which resets it.
    m_engine.StreamSetInfo(place->kind, place->index, kStreamLive, 1);
    strip.live.isAwake = true;
    // If resuming fails, the mark stays and idle() tries again.
    if (strip.mustResume)
        strip.mustResume = !strip.live.resume(m_engine);
}

void ProjectSound::compile() { m_engine.GetActMeters(0); }

// Lets the stream fall asleep after its tail. Requires that the strip has a stream. fallsAsleepAt
// is cleared so that idle() does not do this repeatedly.
void ProjectSound::sleep(Strip& strip)
{
    const Place& place = *placeOf(strip);
    strip.fallsAsleepAt = 0;
    // Not for auxes, which would lose their source at once, with a click.
    if (strip.isInstrument())
        m_engine.StreamSetInfo(place.kind, place.index, kStreamLive, 0);
    m_engine.StreamSetInfo(place.kind, place.index, kStreamSleep, kTail);
    strip.live.isAwake = false;
}

// Whether the instrument is heard by a strip for one of its extra outputs.
bool ProjectSound::feedsStrip(const Strip& instrument) const
{
    return std::ranges::any_of(m_strips, [&](const auto& other) {
        const auto& input = other.second->settings.input;
        return input.kind == PnStripInput::Instrument && input.index == instrument.instance
            && hasSound(*other.second, PnMeterPoint::Input);
    });
}

// Notes that are held, songs and loops of a former patch sound on, also through the auxes of that patch.
bool ProjectSound::isStillFed(const Strip& strip) const
{
    // Gathers the inactive strips that play or still sound from notes. An aux that merely rings is
    // not counted, and neither is the sound of an external instrument strip for itself, which
    // could otherwise keep it awake.
    std::set<const LiveStrip*> sounding;
    for (const auto& [instance, other] : m_strips) {
        const bool playsNotes = other->isInstrument() || (other->type() == kPnExtInstStrip && other.get() != &strip)
            || other->settings.input.kind == PnStripInput::Instrument;
        if (!other->live.isActive && (other->isPlaying() || (playsNotes && hasSound(*other, PnMeterPoint::Output))))
            sounding.insert(&other->live);
    }
    // The routes are built here only if there is anything to follow.
    return !sounding.empty() && SoloRouting(m_strips).leads(sounding, strip.live);
}

// Whether its feedback loop has been at full scale for a second. Ordinary sound is soon softer.
bool ProjectSound::isHowling(Strip& strip) const
{
    // howlsSince holds the time when limiting was first seen, or 0. A single look without limiting
    // starts the second over. idle() asks this of active strips too, so the time is already
    // running when their patch is left.
    constexpr uint64_t second = 1'000'000;
    const Place& place = *placeOf(strip);
    const uint64_t now = microsecondsNow();
    if (!m_engine.StreamGetInfo(place.kind, place.index, kStreamIsLimited))
        strip.howlsSince = 0;
    else if (strip.howlsSince == 0)
        strip.howlsSince = now;
    return strip.howlsSince != 0 && now - strip.howlsSince >= second;
}

// What comes back from an effect outside is heard once, through the strips that play. If none of them uses the effect,
// a former one lets it ring out.
void ProjectSound::shareReturns()
{
    // Plug-ins that are bypassed or muted take no part, as nothing would be heard through them.
    std::vector<MDIOPlug*> heard;
    std::vector<MDIOPlug*> former;
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->plugInSlots.size(); ++slot) {
            auto* insert = dynamic_cast<MDIOPlug*>(strip->plugIn(slot));
            if (!insert || strip->isBypassed(slot) || strip->live.values().isMuted)
                continue;
            const bool isPlaying = strip->live.isActive || strip->live.isBeginning();
            (isPlaying ? heard : former).push_back(insert);
        }
    }
    for (auto* insert : heard)
        insert->isReturning = true;
    // If two former plug-ins share an input that no playing strip uses, the first keeps returning
    // and joins those that are heard. The second then finds it there and is silenced, so the
    // effect is not heard twice.
    for (auto* insert : former) {
        if (std::ranges::any_of(heard, [&](const auto* other) { return insert->sharesInput(*other); }))
            insert->isReturning = false;
        if (insert->isReturning)
            heard.push_back(insert);
    }
}

// The regular work for all strips that have a stream. PnProject::idle() holds streamLock
// meanwhile. The steps depend on their order: sleep is decided first, then reasons to resume are
// collected in mustResume, and a single resume() answers them all.
void ProjectSound::idle(bool holdsOutside)
{
    shareReturns();
    const uint64_t now = microsecondsNow();
    const bool isBusy = isHighLoad();
    for (const auto& [instance, each] : m_strips) {
        Strip& strip = *each;
        const Place* place = placeOf(strip);
        if (!place)
            continue;
        // It would not ring out into the next patch, but howl.
        if (strip.isSource() && isHowling(strip) && !strip.live.isActive && !strip.live.isBeginning())
            strip.live.setCutOff(true, &m_engine);
        // While notes are held outside, the time to ring out starts anew on each call.
        if (holdsOutside && strip.fallsAsleepAt != 0 && strip.type() == kPnExtInstStrip)
            strip.fallsAsleepAt = std::max(strip.fallsAsleepAt, now + strip.ringsOutFor);
        // A strip that sleeps gets no pedal or wheel, which would no longer shape the notes that are held.
        const bool mayRest = strip.fallsAsleepAt != 0 && now >= strip.fallsAsleepAt && !strip.live.isHolding();
        // A strip that is still fed is asked again in 1000 * 2000 microseconds, which is 2
        // seconds. Instruments only sleep under high load, other strips whenever they are due.
        if (mayRest && !strip.isInstrument() && isStillFed(strip))
            strip.fallsAsleepAt = now + 1000 * kTail;
        else if (mayRest && (isBusy || !strip.isInstrument()) && !strip.isPlaying() && !feedsStrip(strip))
            sleep(strip);
        // Corrects a disagreement: the strip counts as awake, but its stream is asleep. A strip
        // put to sleep just above is no longer marked as awake, so it is left alone.
        if (strip.live.isAwake && strip.isSource() && m_engine.StreamGetInfo(place->kind, place->index, kStreamSleep))
            wake(strip);
        for (const auto& slot : strip.plugInSlots) {
            MDPlug* plug = slot && slot->live() ? slot->live()->plug : nullptr;
            if (!plug)
                continue;
            plug->settle();
            // The flag is read last, so it is only used up by a generator on a strip that is
            // awake. Otherwise it waits.
            if (plug->isGenerator && strip.live.isAwake && plug->needsControllers.exchange(false))
                strip.mustResume = strip.isInstrument();
        }
        // The strips are ready a little before the new engine is published for events.
        if (strip.live.isAwake && strip.live.takeMissedEvents())
            strip.mustResume = strip.isInstrument();
        if (strip.mustResume)
            strip.mustResume = !strip.live.resume(m_engine);
        // This comes after resuming, and before the meters are read.
        strip.live.endLostNotes(m_engine);
        readMeters(strip);
    }
}

// ---- Meters --------------------------------------------------------------------------------------------------------

void ProjectSound::readMeters(Strip& strip)
{
    const Place& place = *placeOf(strip);
    const size_t channels = strip.settings.numChannels > 1 ? 2 : 1;
    const uint64_t now = microsecondsNow();
    const auto show = [&](PnMeterPoint point, size_t count, const auto& readChannel) {
        auto& shown = strip.live.meters[size_t(point)];
        for (size_t channel = 0; channel < count; ++channel) {
            constexpr float fullScale = 2147483648.0F;
            auto& meter = strip.meters[size_t(point)][channel];
            // Full scale is 2 to the power of 31, so a reading of 1073741824 becomes 0.5. Going
            // through uint32_t keeps readings above full scale positive.
            meter.read(float(uint32_t(readChannel(short(channel)))) / fullScale, now);
            shown.level[channel] = meter.level();
            shown.peak[channel] = meter.peak();
        }
        shown.count = int32_t(count);
    };
    // Device streams have one channel each, all other streams have several.
    const auto device = [&](StreamKind kind, Long first) {
        return [=, this](short channel) { return m_engine.GetMeter(kind, short(first + channel), 0); };
    };
    const auto stream = [&](StreamKind kind, Long index) {
        return [=, this](short channel) { return m_engine.GetMeter(kind, short(index), channel); };
    };

    switch (place.kind) {
    case kMasterStream:
        // The master shows the loudest of all outputs on each side: with 6 outputs, the left side
        // takes 0, 2 and 4, the right side 1, 3 and 5.
        show(PnMeterPoint::Output, 2, [&](short side) {
            uint32_t loudest = 0;
            for (short output = side; output < m_engine.DrvGetInfo(kDrvNumOutputs); output = short(output + 2))
                loudest = std::max(loudest, uint32_t(m_engine.GetMeter(kOutputStream, output, 0)));
            return loudest;
        });
        return;
    case kOutputStream: show(PnMeterPoint::Output, 2, device(kOutputStream, place.index)); return;
    case kInputStream:
        // The engine has a single reading for a device input, so it serves both points.
        show(PnMeterPoint::Input, channels, device(kInputStream, place.index));
        show(PnMeterPoint::Output, channels, device(kInputStream, place.index));
        return;
    default: show(PnMeterPoint::Output, channels, stream(place.kind, place.index)); break;
    }
    const auto& input = strip.settings.input;
    if (input.kind == PnStripInput::DeviceInputs)
        show(PnMeterPoint::Input, channels, device(kInputStream, input.index * Long(channels)));
    else if (input.kind == PnStripInput::Bus)
        show(PnMeterPoint::Input, channels, stream(kBusStream, input.index));
    else if (const auto meter = m_inputMeters.find(strip.instance); meter != m_inputMeters.end())
        show(PnMeterPoint::Input, channels, [&](short channel) {
            // Brings the peak to the scale of the engine's own meters, which show() divides out
            // again. A peak of 0.5 becomes 1073741824. The limit is the largest uint32_t, as
            // converting a larger value would be undefined.
            return uint32_t(std::min(double(meter->second->takePeak(size_t(channel))) * 2147483648.0, 4294967295.0));
        });
}

}  // namespace pelion
