/*
 * Translates old ids and values in place. Where several old values describe one modulation, the
 * first ones wait in m_kept, and the last one fills a slot through m_set; outside the old matrix,
 * it becomes the slot's kSlotAmountVia itself. The values of a group therefore have to arrive in
 * order, without another group in between. A value that cannot be used goes back with its old id.
 * Slot destinations are read from m_values, which this code does not write itself.
 */
#include "kxaudioengine/Sampler/Controls/OldSamplerSettings.h"

#include <algorithm>
#include <array>

#include "kxaudioengine/Sampler/Controls/ModulationNames.h"

namespace {

// The old controls. For a modulation with three controls, these selected the LFO, a fixed amount, and an amount that a
// controller or the velocity added.
enum OldID : Long {
    // The order of a group in a record is not that of the ids: the fixed start, 94, has to come
    // before its velocity amount, 93.
    kOldFilterType = 28,
    kOldTimeViaKey = 43,
    kOldPitchLFO = 47,
    kOldPitchFixed = 70,
    kOldPitchWheel = 71,
    kOldStartFixed = 94,
    kOldStartVelocity = 93,
    kOldFilterLFO = 48,
    kOldFilterFixed = 53,
    kOldFilterWheel = 52,
    kOldFilterVelocity = 86,
    kOldFilterEnvelopeFixed = 55,
    kOldFilterEnvelopeVelocity = 54,
    kOldPanLFO = 49,
    kOldTremolo = 59,
    kOldPan = 58,
    kOldHoldVia = 133,
    kOldSelectSource = 122,
    kOldStartVia = 123,
    kOldPitchVia = 125,
    kOldFilterVia = 126,
    kOldPanVia = 129,
    kOldMatrix = 134,  // six slots with source, destination and amount
    kOldMatrixEnd = 152
};
constexpr Long kModulationWheel = 1;

// Current destinations, indexed by the old numbers.
constexpr std::array<Long, 45> eModDest_MK1 = {
    0,  0,  2,  0,  4,  5,  0,  0,  7,  8,  9,  0, 0, 0, 0, 15, 16, 17, 20, 21, 22, 23, 24,
    25, 26, 0,  28, 0,  12, 13, 0,  31, 32, 33, 34, 35, 36, 0, 0, 0, 0, 0, 0, 0, 6
};

Long idOf(int slot, SlotControl control) { return gSamplerControl[size_t(slotControl(slot, control))].id; }

}  // namespace

// Overwrites all four fields, so a group that was not completed is forgotten. keepSecond leaves
// the first pair in place for isKept to compare.
void OldSamplerSettings::keep(Long id, Long value) { m_kept = { .id = id, .value = value }; }
void OldSamplerSettings::keepSecond(Long id, Long value)
{
    m_kept.secondID = id;
    m_kept.secondValue = value;
}

Long OldSamplerSettings::lfoSource() const { return m_kept.value == 0 ? kSourceLFO1 : kSourceLFO2; }

void OldSamplerSettings::ConvertOldControlValue(Long& id, Long& value)
{
    constexpr Long kBeyondAllRanges = 1'000'000;  // damaged settings can hold any number
    // Within these limits, the largest product below is 1,000,000 * 1000, which fits into 32 bits.
    value = std::clamp(value, -kBeyondAllRanges, kBeyondAllRanges);
    // Scales to the range of a slot amount and cuts the fraction: 64 of 127 gives 64000 / 127 =
    // 503.
    const auto thousandths = [](Long part, Long range) { return part * 1000 / range; };
    // Assigns the value to a slot's kSlotAmountVia, and discards the kept values.
    const auto becomeAmount = [&](int slot, Long amount) {
        id = idOf(slot, kSlotAmountVia);
        value = amount;
        m_kept = {};
    };
    const auto becomeVia = [&](int slot, std::initializer_list<Long> destinations) {
        if (std::ranges::find(destinations, m_values.ofSlot(slot, kSlotDestination)) != destinations.end())
            id = idOf(slot, kSlotVia);
    };
    if (id >= kOldMatrix && id < kOldMatrixEnd)
        return convertOldMatrix(id, value);

    switch (id) {
    case kOldFilterType:
        // Old type 3 is today's type 2 with the fat switch on. That is a second control, so it is
        // set directly.
        if (value == 3) {
            m_set(kControlFilterFat, 1);
            value = 2;
        }
        id = gSamplerControl[kControlFilterType].id;
        return;
    case kOldTimeViaKey:
        // Divides by 4: 100 becomes 25, and 127 becomes 31.
        value >>= 2;
        id = gSamplerControl[kControlTimeKey].id;
        return;

    case kOldPitchLFO:
    case kOldStartFixed:
    case kOldFilterLFO:
    case kOldFilterEnvelopeFixed:
    case kOldPanLFO: return keep(id, value);
    case kOldPitchFixed:
    case kOldFilterFixed:
    case kOldTremolo: return keepSecond(id, value);

    case kOldPitchWheel:
        if (!isKept(kOldPitchLFO, kOldPitchFixed))
            return;
        setSlot(1, kSlotSource, lfoSource());
        setSlot(1, kSlotAmount, thousandths(m_kept.secondValue, 127));
        return becomeAmount(1, thousandths(value, 127));
    case kOldStartVelocity:
        if (m_kept.id != kOldStartFixed || value <= 0)
            return;
        setSlot(2, kSlotDestination, kDestSampleStart);
        // With a fixed amount, velocity works as via on kSourceMaximum: fixed 127 and value 64
        // give the amounts 1000 and 503. Without one, velocity is the source itself and both
        // amounts are the same.
        if (m_kept.value != 0) {
            setSlot(2, kSlotSource, kSourceMaximum);
            setSlot(2, kSlotVia, kSourceVelocity);
            setSlot(2, kSlotAmount, thousandths(m_kept.value, 127));
            setSlot(2, kSlotInvertVia, 1);
        } else {
            setSlot(2, kSlotSource, kSourceVelocity);
            setSlot(2, kSlotAmount, thousandths(value, 127));
            setSlot(2, kSlotInvert, 1);
        }
        return becomeAmount(2, thousandths(value, 127));
    case kOldFilterWheel:
        if (!isKept(kOldFilterLFO, kOldFilterFixed) || value <= 0)
            return;
        setSlot(3, kSlotDestination, kDestCutoff);
        setSlot(3, kSlotSource, lfoSource());
        setSlot(3, kSlotVia, kModulationWheel);
        setSlot(3, kSlotAmount, thousandths(m_kept.secondValue, 128));
        return becomeAmount(3, thousandths(value, 128));
    case kOldFilterVelocity:
        if (value <= 0)
            return;
        setSlot(4, kSlotDestination, kDestCutoff);
        setSlot(4, kSlotSource, kSourceVelocity);
        setSlot(4, kSlotAmount, value);
        return becomeAmount(4, value);
    case kOldFilterEnvelopeVelocity:
        if (m_kept.id != kOldFilterEnvelopeFixed || (m_kept.value == 0 && value == 0))
            return;
        setSlot(5, kSlotDestination, kDestCutoff);
        setSlot(5, kSlotSource, kSourceEnv1);
        setSlot(5, kSlotVia, kSourceVelocity);
        // Percentages become thousandths, so -50 gives -500. Negative amounts are valid here, so
        // the test above looks for 0 alone.
        setSlot(5, kSlotAmount, m_kept.value * 10);
        return becomeAmount(5, value * 10);
    case kOldPan: return convertPan(id, value);

    case kOldHoldVia: id = gSamplerControl[kControlHoldVia].id; return;
    case kOldSelectSource: id = idOf(0, kSlotSource); return;
    case kOldStartVia: return becomeVia(2, { kDestSampleStart });
    case kOldPitchVia: return becomeVia(1, { kDestPitch });
    case kOldFilterVia: return becomeVia(3, { kDestCutoff });
    case kOldPanVia: return becomeVia(6, { kDestVolume, kDestPan });
    default: return;
    }
}

// Tremolo and pan modulation shared an LFO. Only the stronger one is kept.
void OldSamplerSettings::convertPan(Long& id, Long& value)
{
    if (!isKept(kOldPanLFO, kOldTremolo))
        return;
    const Long pan = value;
    const Long tremolo = m_kept.secondValue;
    // The sign picks the destination: the largest value above 0 speaks for volume, the largest
    // below 0 for pan. Pan -30 and tremolo 20 give negative 30 and positive 20, so the slot gets
    // kDestPan with both amounts 300. A tie goes to volume.
    const Long positive = std::max({ pan, tremolo, 0 });
    const Long negative = std::max({ -pan, -tremolo, 0 });
    if (positive == 0 && negative == 0)
        return;
    const bool isPan = negative > positive;
    setSlot(6, kSlotDestination, isPan ? kDestPan : kDestVolume);
    setSlot(6, kSlotSource, lfoSource());
    setSlot(6, kSlotVia, kModulationWheel);
    setSlot(6, kSlotAmount, std::max(isPan ? -pan : tremolo, 0) * 10);
    id = idOf(6, kSlotAmountVia);
    value = std::max(positive, negative) * 10;
    m_kept = {};
}

// Old slots are assigned to free slots, starting with the last one.
void OldSamplerSettings::convertOldMatrix(Long id, Long value)
{
    enum Part { Source, Destination, Amount };
    // Three ids in a row form a slot: 140, 141 and 142 are source, destination and amount of the
    // third one.
    const Part part = Part((id - kOldMatrix) % 3);
    if (part == Source)
        return keep(id, value);
    // Old destination 9 becomes 8, kDestCutoff. Numbers outside the table become 0, which is
    // kDestNone and makes the amount below drop the slot.
    if (part == Destination)
        return keepSecond(id, value >= 0 && value < Long(eModDest_MK1.size()) ? eModDest_MK1[size_t(value)] : 0);

    const auto kept = m_kept;
    // The kept ids have to be the two just before this one, so that parts of different slots do
    // not mix. isSlotDestination refuses the amounts of slots, 31 to 36.
    if (!isKept(id - 2, id - 1) || kept.value == kSourceNone || kept.secondValue == kDestNone || value == 0
        || !isSlotDestination(kept.secondValue))
        return;
    m_kept = {};
    // Going from the end leaves the fixed slots 1 to 6 of the other conversions free for as long
    // as possible. If every slot has a destination, the old one is dropped.
    for (int slot = kNumSlots - 1; slot >= 0; --slot) {
        if (m_values.ofSlot(slot, kSlotDestination) != kDestNone)
            continue;
        setSlot(slot, kSlotDestination, kept.secondValue);
        setSlot(slot, kSlotSource, kept.value);
        setSlot(slot, kSlotVia, kSourceNone);
        setSlot(slot, kSlotAmount, value);
        setSlot(slot, kSlotAmountVia, value);
        return;
    }
}
