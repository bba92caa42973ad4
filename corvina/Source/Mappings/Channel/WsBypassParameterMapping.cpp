/*
 * Reads a plug-in's bypass state as 0 or 1 and keeps the strip index in step with the slot it is
 * derived from. The constructor and storeSlot() both compute the index from the slot, so slot 2
 * gives Bypass + 2. Decoding ends in storeSlot() too, which brings an archived slot and index back
 * into agreement.
 */
#include "corvina/Source/Mappings/Channel/WsBypassParameterMapping.h"

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"

std::shared_ptr<WsBypassParameterMapping> WsBypassParameterMapping::mappingWithChannelSlot(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot)
{
    return make<WsBypassParameterMapping>(channel, slot);
}

WsBypassParameterMapping::WsBypassParameterMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot)
    : WsPlugInParameterMapping(channel, slot, BaseplateParameter::Bypass + slot)
{
}

std::shared_ptr<WsMutableBypassParameterMapping> WsBypassParameterMapping::mutableCopy() const
{
    return construct<WsMutableBypassParameterMapping>(*this);
}

void WsBypassParameterMapping::storeSlot(int slot)
{
    setParameterIndex(BaseplateParameter::Bypass + slot);
    WsPlugInParameterMapping::storeSlot(slot);
}

int32_t WsBypassParameterMapping::midiStatus() const { return midi::SetParameter; }

// A mapping that finds no plug-in reads as 0, that is, not bypassed.
int32_t WsBypassParameterMapping::longValue() const
{
    const auto target = plugIn();
    return target && target->isBypass();
}

bool WsBypassParameterMapping::isEqual(const Object& other) const
{
    return dynamic_cast<const WsBypassParameterMapping*>(&other) && WsPlugInParameterMapping::isEqual(other);
}

std::shared_ptr<Object> WsBypassParameterMapping::initWithCoder(Coder& coder)
{
    const auto decoded = WsPlugInParameterMapping::initWithCoder(coder);
    if (!decoded)
        return nullptr;
    // Widened to 64 bits so that an extreme archived index cannot overflow the subtraction.
    const int64_t slotOfIndex = int64_t(index()) - BaseplateParameter::Bypass;
    int64_t slot = bypassSlot();
    if (slot == -1) {
        logText("Invalid slot for bypass mapping.  Please check bypass mappings and re-save");
        slot = slotOfIndex;
    } else if (slot != slotOfIndex) {
        // The archived slot wins: with slot 3 and an index of Bypass + 1, storeSlot() below
        // rewrites the index to Bypass + 3.
        logText("Parameter index out of sync on bypass mapping");
    }
    // An invalid index would select another value of the strip.
    if (slot < 0 || slot >= plugInSlotCount)
        return nullptr;
    storeSlot(int(slot));
    return decoded;
}

void WsMutableBypassParameterMapping::setSlot(int slot)
{
    logText("Don't use -setSlot: with WsMutableBypassParameterMapping, use -setBypassSlot: instead.");
    setBypassSlot(slot);
}
