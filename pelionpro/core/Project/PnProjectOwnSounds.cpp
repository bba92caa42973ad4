// The own sounds of strips, while another sound is compared with them: what the user moves is moved in both.
#include "pelionpro/core/Project/PnProject.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "pelionpro/core/PnRuntime.h"

using namespace pelion;

namespace {

// The values of a strip's own sound while another one is compared: those that were moved since are the moved ones.
StripValues ownValues(const Strip& strip)
{
    // Requires strip.own. A value follows the strip if it differs from the one noted for
    // comparison, or if it was set at all. For example, with an own volume of 90 and a compared
    // one of 70, moving to 80 saves 80, and leaving it alone saves 90. Moving away and back to 70
    // saves 70, which only wasSet() can tell.
    StripValues own = strip.own->data.values;
    const StripValues &before = strip.own->valuesToCompare, now = strip.live.valuesToSave();
    const auto follow = [&](auto& value, const auto& valueBefore, const auto& valueNow,
                            std::initializer_list<int32_t> indices) {
        const auto wasSet = [&](int32_t index) { return strip.live.wasSet(index); };
        if (valueNow != valueBefore || std::ranges::any_of(indices, wasSet))
            value = valueNow;
    };
    follow(own.volume, before.volume, now.volume, {kPnVolume});
    follow(own.pan, before.pan, now.pan, {kPnPan});
    follow(own.expression, before.expression, now.expression, {kPnExpression});
    for (size_t send = 0; send < own.sends.size(); ++send) {
        // A level only carries over while both sounds send to the same bus.
        if (strip.settings.sends[send].bus == strip.own->data.settings.sends[send].bus)
            follow(own.sends[send], before.sends[send], now.sends[send],
                {kPnSendVolume + int32_t(send), kPnSendMute + int32_t(send)});
    }
    // One bit for each slot whose bypass was switched. With own 0011, switched 0110 and now 0100,
    // the result is 0001 | 0100 = 0101. Slots that are not compared keep their own bit.
    uint32_t switched = before.bypassed ^ now.bypassed;
    for (size_t slot = 0; slot < strip.plugInSlots.size(); ++slot) {
        if (strip.live.wasSet(kPnBypass + int32_t(slot)))
            switched |= 1U << slot;
        if (!strip.comparesPlugIn(slot))
            switched &= ~(1U << slot);
    }
    own.bypassed = (own.bypassed & ~switched) | (now.bypassed & switched);
    own.isMuted = now.isMuted;
    own.isSoloed = now.isSoloed;
    return own;
}

}  // namespace

StripData PnProject::dataOf(const Strip& strip) const
{
    if (!strip.own)
        return heardDataOf(strip);
    // Name, icon, input, output and input bypass belong to the strip whichever sound is heard, so
    // they come from the present settings. Channels, sends and plug-ins stay those of the own
    // sound.
    StripData data = strip.own->data;
    data.settings.name = strip.settings.name;
    data.settings.icon = strip.settings.icon;
    data.settings.input = strip.settings.input;
    data.settings.output = strip.settings.output;
    data.settings.isInputBypassed = strip.settings.isInputBypassed;
    data.values = ownValues(strip);
    return data;
}

StripData PnProject::heardDataOf(const Strip& strip) const
{
    const std::lock_guard lock(PnRuntime::shared().streamLock);
    StripData data {strip.instance, strip.settings, strip.live.valuesToSave(), {}, strip.unknown};
    for (size_t slot = 0; slot < strip.plugInSlots.size(); ++slot) {
        if (strip.plugInSlots[slot])
            data.plugInSlots[slot] = strip.plugInSlots[slot]->data();
    }
    return data;
}

void PnProject::takeMoves(Strip& strip) const
{
    for (size_t slot = 0; slot < strip.plugInSlots.size(); ++slot) {
        const LivePlugIn* plugIn = strip.live.plugIns[slot];
        // Starts at 1, as parameter 0 is the bypass, which ownValues() handles.
        for (size_t index = 1; plugIn && index < plugIn->wasSet.size(); ++index) {
            if (plugIn->wasSet[index])
                moveOwnSound(strip, int32_t(slot), int32_t(index));
        }
    }
}

// Does nothing unless the strip is being compared. Strip values arrive with a negative slot and
// are left to ownValues(). Momentary and unsaved controls are skipped, as they are no part of a
// sound. The map keeps only the latest value of a parameter.
void PnProject::moveOwnSound(Strip& strip, int32_t slot, int32_t index)
{
    constexpr int32_t triggers = ControlFlag::Momentary | ControlFlag::NotSaved;
    CPlugIn* plugIn = strip.own && slot >= 0 ? strip.plugIn(size_t(slot)) : nullptr;
    if (plugIn && index > 0 && strip.comparesPlugIn(size_t(slot))
        && !(plugIn->GetControlFlags(short(index)) & triggers))
        strip.own->movedParams[{slot, index}] = plugIn->GetControlValue(short(index));
}
