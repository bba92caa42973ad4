// Loads, replaces and moves the plug-ins of a project's strips.
#include "pelionpro/core/Project/PnProject.h"

#include <algorithm>

#include "frameworks/KxDSP/Loops/Loopback.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PlugIns/SlotEditing.h"
#include "pelionpro/core/PnRuntime.h"

using namespace pelion;

// Only loads the plug-in and connects it to the transport. It is neither heard nor reached by
// events until play() is called for its slot, so it can be made before a lock is taken. On false,
// the slot still holds its data.
bool PnProject::make(const Strip& strip, int32_t channels, PlugInSlot& plugIn)
{
    CDriver* engine = PnRuntime::shared().audio.engine();
    PnRuntime::shared().lv2PlugIns.concertFolder = path;
    if (!engine)
        return false;
    if (!plugIn.load(*engine, channels, strip.mayWiden())) {
        plugIn.playOn(transport);
        return false;
    }
    if (auto* node = dynamic_cast<Lv2Node*>(plugIn.plugIn())) {
        node->transport = &transport;
        node->setInPlay(strip.live.isActive);
    }
    if (auto* node = dynamic_cast<MDPlugTovel*>(plugIn.plugIn()))
        node->songClock = &transport;
    plugIn.playOn(transport);
    return true;
}

// Walks the chain with the channels that reach each slot, and adds a newly loaded plug-in to
// plugIns for each present one that no longer fits. For example, if a new plug-in in slot 0 turns
// mono into stereo, a mono plug-in in slot 1 is made again for two channels. Empty slots and
// plug-ins that failed to load pass the channels on unchanged. The strip itself keeps its plug-ins
// until replace().
void PnProject::makeFitting(Strip& strip, int32_t channels, NewPlugIns& plugIns)
{
    for (size_t slot = 0; slot < strip.plugInSlots.size(); ++slot) {
        const auto isNew = plugIns.find(slot);
        const PlugInSlot* held = isNew == plugIns.end() ? strip.plugInSlots[slot].get() : isNew->second.get();
        if (!held || !held->plugIn())
            continue;
        // Different input and output channels only fit where the strip may widen.
        const bool fits = held->inputChannels() == channels && (held->outputChannels() == channels || strip.mayWiden());
        if (isNew == plugIns.end() && !fits) {
            // A recording has to end before data() can be copied into the new plug-in.
            if (held->isRecording()) {
                const MidiLock lock;
                take(strip, slot);
                strip.plugInSlots[slot]->keepPlaying();  // data() ends the take, as it no longer processes
            }
            auto fitting = std::make_unique<PlugInSlot>(held->data());
            make(strip, channels, *fitting);
            held = (plugIns[slot] = std::move(fitting)).get();
        }
        if (held->plugIn())
            channels = held->outputChannels();
    }
}

// Call this with MidiLock held. The old plug-in is taken out before the assignment destroys it.
// Except for the chosen slot, both the old and the new plug-in must exist, as the new one plays on
// in place of the old. Without a chosen slot, this holds for all of them.
void PnProject::replace(Strip& strip, NewPlugIns plugIns, std::optional<size_t> chosen)
{
    for (auto& [slot, plugIn] : plugIns) {
        take(strip, slot);
        if (slot != chosen)
            plugIn->playOnInPlaceOf(*strip.plugInSlots[slot], transport);
        strip.plugInSlots[slot] = std::move(plugIn);
        if (strip.plugIn(slot))
            play(strip, slot);
    }
}

void PnProject::fitPlugIns(Strip& strip)
{
    NewPlugIns fitting;
    makeFitting(strip, strip.channelsAt(0), fitting);
    const MidiLock lock;
    replace(strip, std::move(fitting));
}

// Takes each recording looper out of the engine, ends its take and puts it back. The lock is
// released in between, so events are not held up while the take is finished.
void PnProject::endTakes()
{
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->plugInSlots.size(); ++slot) {
            const auto& looper = strip->plugInSlots[slot];
            if (!looper || !looper->isRecording())
                continue;
            {
                const MidiLock lock;
                take(*strip, slot);
            }
            looper->plugIn()->SetControlValue(Loopback::Record, 0);
            (void)looper->data();  // ends the take, as the looper no longer processes
            const MidiLock lock;
            play(*strip, slot);
        }
    }
    reportChanges();
}

// Tries slots again that have data but no plug-in, for example because loading failed before.
void PnProject::loadMissing()
{
    bool hasNews = false;
    for (const auto& [instance, strip] : m_strips) {
        for (size_t slot = 0; slot < strip->plugInSlots.size(); ++slot) {
            if (!strip->plugInSlots[slot] || strip->plugIn(slot)
                || !make(*strip, strip->channelsAt(slot), *strip->plugInSlots[slot]))
                continue;
            NewPlugIns fitting;
            makeFitting(*strip, strip->channelsAt(0), fitting);
            const MidiLock lock;
            // This must precede replace(): ProjectSound::insert() counts the loaded plug-ins in
            // front of a slot and relies on them being in the engine already.
            play(*strip, slot);
            replace(*strip, std::move(fitting));
            hasNews = true;
        }
    }
    if (hasNews && callbacks.plugInsReloaded)
        callbacks.plugInsReloaded();
}

void PnProject::play(Strip& strip, size_t slot)
{
    // Without a sound this is all that is needed, since a later ProjectSound inserts the plug-in
    // itself.
    strip.live.plugIns[slot] = strip.plugInSlots[slot]->live();
    if (m_sound)
        m_sound->insert(strip, slot);
}

// Removes the plug-in from the engine, once no thread uses it any more.
void PnProject::take(Strip& strip, size_t slot)
{
    if (!strip.plugIn(slot))
        return;
    // The pointer is cleared before waiting, so that no thread can pick up the plug-in anew after
    // the wait.
    strip.live.plugIns[slot] = nullptr;
    engineAccess::waitForOthers();
    if (m_sound)
        m_sound->take(strip, slot);
}

// An empty plugIn clears the slot. Returns false if a plug-in was asked for but could not be
// loaded; its data stays in the slot nevertheless.
bool PnProject::setPlugIn(Strip& strip, size_t slot, std::optional<PlugInData> plugIn)
{
    if (plugIn)
        addFilesOf(*plugIn, knownFiles);
    auto next = plugIn ? std::make_unique<PlugInSlot>(std::move(*plugIn)) : nullptr;
    if (next)
        make(strip, strip.channelsAt(slot), *next);
    NewPlugIns plugIns;
    plugIns[slot] = std::move(next);
    makeFitting(strip, strip.channelsAt(0), plugIns);
    // Windows are closed while the old plug-ins still exist, as replace() destroys them.
    for (const auto& [replaced, with] : plugIns) {
        if (const auto& old = strip.plugInSlots[replaced]; old && old->editing())
            old->editing()->closeWindow();
    }
    const MidiLock lock;
    replace(strip, std::move(plugIns), slot);
    return !strip.plugInSlots[slot] || strip.plugIn(slot);
}

// Only the first move can change the order: all others merely make room.
bool PnProject::changesOrder(std::span<const PnSlotMove> moves) const
{
    const auto& [from, to] = moves.front();
    if (from.instance != to.instance)
        return true;
    for (int32_t slot = 0; slot < kPnNumSlots; ++slot) {
        const auto move = std::ranges::find(moves, PnSlot {from.instance, slot}, &PnSlotMove::from);
        // Compares on which side of the moved plug-in each other one lies before and after. Moving
        // slot 0 to slot 2 past a plug-in in slot 1 gives 1 < 0 before and 1 < 2 after, so the
        // order changes. If slot 1 is empty, it does not.
        const int32_t after = move == moves.end() ? slot : move->to.slot;
        if (find(from.instance)->plugIn(size_t(slot)) && (slot < from.slot) != (after < to.slot))
            return true;
    }
    return false;
}

void PnProject::rearrange(std::span<const PnSlotMove> moves)
{
    const auto& [from, to] = moves.front();
    Strip& origin = *find(from.instance);
    Strip& target = *find(to.instance);
    // Plug-ins' own windows are embedded in the window of the old slot, so close them.
    for (const auto& [place, ignored] : moves) {
        if (auto* editing = find(place.instance)->plugInSlots[size_t(place.slot)]->editing())
            editing->closeWindow();
    }
    {
        const MidiLock lock;
        move(moves, origin, target);
    }
    // Afterwards each chain may pass on other channels than before, so both strips are fitted
    // again.
    fitPlugIns(origin);
    fitPlugIns(target);
}

void PnProject::move(std::span<const PnSlotMove> moves, Strip& origin, Strip& target)
{
    const auto& [from, to] = moves.front();
    const bool travels = m_sound && changesOrder(moves);
    // The engine has to let go of the plug-in while it is still in its old slot, where take()
    // looks for it. The others keep their order in the engine and stay there.
    if (travels)
        m_sound->take(origin, size_t(from.slot));

    // All plug-ins are lifted before any is put down, since the target of one move can be the
    // origin of another, as in a swap. The bypass belongs to the slot of the strip, so it is
    // carried along.
    std::vector<std::pair<std::unique_ptr<PlugInSlot>, bool>> lifted;
    for (const auto& move : moves) {
        Strip& strip = *find(move.from.instance);
        const auto slot = size_t(move.from.slot);
        lifted.emplace_back(std::move(strip.plugInSlots[slot]), strip.isBypassed(slot));
        strip.live.plugIns[slot] = nullptr;
        strip.live.set(kPnBypass + move.from.slot, 0, nullptr);
    }
    for (size_t i = 0; i < moves.size(); ++i) {
        Strip& strip = *find(moves[i].to.instance);
        const auto slot = size_t(moves[i].to.slot);
        strip.plugInSlots[slot] = std::move(lifted[i].first);
        strip.live.set(kPnBypass + moves[i].to.slot, lifted[i].second, nullptr);
        strip.live.plugIns[slot] = strip.plugInSlots[slot]->live();
    }

    if (travels) {
        // Only possible once all slots are filled again, as insert() counts the plug-ins in front.
        m_sound->insert(target, size_t(to.slot));
        // Strips that heard extra outputs of this instrument must let go of the plug-in that has
        // left.
        if (origin.isInstrument() && from.slot == 0)
            m_sound->updateFedStrips(origin);
    }
}

bool PnProject::instrumentCame(const std::string& file)
{
    bool isNewFailure = false;
    for (const auto& [instance, strip] : m_strips) {
        for (const auto& slot : strip->plugInSlots) {
            if (slot && slot->instrumentCame(file))
                isNewFailure = true;
        }
    }
    // The loop does not stop at the first failure, so that all slots learn of the file.
    return isNewFailure;
}
