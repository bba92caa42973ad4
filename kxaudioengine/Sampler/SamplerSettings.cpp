// The saved state of a sampler: the host's settings record, and the controls that are stored in an instrument. Both
// contain ids and values of controls.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Controls/OldSamplerSettings.h"
#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/MDSampler.h"
#include "platform/base/HangingDisks.h"

namespace {

constexpr Long kRecordSize = 1000;
constexpr Long kHeadSize = 88;
// The pairs of id and value fill the record exactly: 88 + 114 * 8 = 1000.
constexpr size_t kMostValues = 114;
constexpr uint16_t kVersion = 2;
constexpr size_t kNameSize = 64;  // at offset 24; a name of 62 or 63 bytes overlaps the hint
// The terminating zero of such a name is at index 61, just before the hint in bytes 62 and 63 of
// the name field.
constexpr size_t kLongestWithHint = 61;
constexpr Long kFreeze = 0x10;  // mode of SetSettings: the sampler stays frozen
constexpr int kYes = 2;

// The first 24 bytes of a record, all of which must be readable. The name and the pairs of id and
// value follow them.
struct Head {
    Long size = kRecordSize;
    uint16_t version = kVersion;
    uint8_t isLittleEndian = 0;
    int8_t category = 0;
    uint32_t numValues = 0;
    uint32_t maker = 0;
    uint32_t kind = 0;
    uint32_t type = 0;

    explicit Head(const void* record)
    {
        constexpr size_t kSize = 24;
        const auto* bytes = static_cast<const uint8_t*>(record);
        // Byte 6 tells the order of the bytes in the other numbers, so it has to be known before
        // the reader is made.
        isLittleEndian = bytes[6];
        ByteReader reader({ bytes, kSize }, isLittleEndian ? ByteOrder::Little : ByteOrder::Big);
        size = reader.read<Long>();
        version = reader.read<uint16_t>();
        reader.skip(1);
        category = reader.read<int8_t>();
        numValues = reader.read<uint32_t>();
        maker = reader.read<uint32_t>();
        kind = reader.read<uint32_t>();
        type = reader.read<uint32_t>();
    }
};

}  // namespace

// Leaves out values that equal their defaults, so whoever reads the list has to set the defaults
// first, as takeStoredValues() does. Control 0 and runtime controls are left out too. The list
// ends after `most` pairs, in the order of the controls.
std::vector<MDSampler::StoredValue> MDSampler::storedValues(size_t most) const
{
    std::vector<StoredValue> stored;
    for (int control = 1; control < kNumSamplerControls && stored.size() < most; ++control) {
        const Long id = gSamplerControl[size_t(control)].id;
        if (!IsRuntimeControl(id) && !IsDefaultValue(control, m_values[control]))
            stored.push_back({ id, m_values[control] });
    }
    return stored;
}

void MDSampler::takeStoredValues(const std::vector<StoredValue>& stored)
{
    setDefaults();
    OldSamplerSettings old(m_values, [&](int control, Long value) { SetAbsControlValue(control, value); });
    for (auto [id, value] : stored) {
        // The converter sees each pair, even if no control in the table has its id.
        old.ConvertOldControlValue(id, value);
        // The search goes on after a match, so controls that share an id all receive the value.
        // Runtime ids skip the loop.
        for (int control = 1; control < kNumSamplerControls && !IsRuntimeControl(id); ++control) {
            if (gSamplerControl[size_t(control)].id == id)
                SetAbsControlValue(control, value);
        }
    }
}

// ---- the host's record

std::string MDSampler::instrumentName() const
{
    const auto* played = instrument();
    if (!played)
        return m_missingName;
    return played->file().IsValid() ? played->GetFileName() : played->name();
}

Long MDSampler::GetSettings(void* settings)
{
    // A call with null asks how large the buffer has to be.
    if (!settings)
        return kRecordSize;
    const auto stored = storedValues(kMostValues);
    ByteWriter writer;
    writer.write<Long>(kRecordSize);
    writer.write<uint16_t>(kVersion);
    writer.write<uint8_t>(0);
    writer.write<int8_t>(int8_t(m_category));
    writer.write<uint32_t>(uint32_t(stored.size()));
    writer.write<uint32_t>(bytes::fourCC("TRVA"));
    writer.write<uint32_t>(bytes::fourCC("SAMP"));
    writer.write<uint32_t>(bytes::fourCC("SAM1"));

    std::array<char, kNameSize> name;
    storeText(name, instrumentName());
    writer.writeText({ name.data(), name.size() });
    const auto* played = instrument();
    auto* manager = CMDPelionInterface::GetMDSamplerInstManager();
    // The hint replaces the last two bytes of the name field, at offset 86. It is written if the
    // name leaves these bytes free and the file exists.
    if (manager && played && std::strlen(name.data()) <= kLongestWithHint && isThere(std::string(played->file())))
        writer.overwrite<int16_t>(kHeadSize - 2, manager->GetInstrumentHint(std::string(played->file())));

    for (const auto& [id, value] : stored) {
        writer.write<Long>(id);
        writer.write<Long>(value);
    }
    // With at most 114 pairs written, the size cannot exceed the record, so the unsigned
    // difference does not wrap.
    writer.writeZeros(size_t(kRecordSize) - writer.size());
    std::memcpy(settings, writer.data().data(), size_t(kRecordSize));
    return kRecordSize;
}

// Category 0 on either side matches any other. Size and `kind` are not compared.
Long MDSampler::SettingsCompatible(const void* settings)
{
    const Head head(settings);
    return head.version == kVersion && head.maker == makerCode && head.type == typeCode
        && (m_category == 0 || head.category == 0 || head.category == m_category);
}

Long MDSampler::SetSettings(const void* settings, Long size, Long mode)
{
    // The size is checked first, since SettingsCompatible() reads the head without knowing the
    // length of the record.
    if (size < kHeadSize || !SettingsCompatible(settings))
        return kParamErr;
    const Head head(settings);
    const auto* record = static_cast<const uint8_t*>(settings);
    const auto order = head.isLittleEndian ? ByteOrder::Little : ByteOrder::Big;
    ByteReader reader({ record, size_t(std::min(size, kRecordSize)) }, order);
    reader.seek(kHeadSize - kNameSize);
    const auto name = reader.readBytes(kNameSize);
    const std::span<const char> nameText(reinterpret_cast<const char*>(name.data()), name.size());
    // A name without a terminating zero gives 64 here and thus no hint. With 61 characters the
    // zero is at 61 and the hint is read; with 62 the same bytes are part of the name.
    const bool hasHint = std::ranges::find(nameText, '\0') - nameText.begin() <= int(kLongestWithHint);
    const Long hint = hasHint ? bytes::load<int16_t>(record + kHeadSize - 2, order) : 0;
    setInstrumentByName(storedText(nameText), hint, mode & kFreeze);

    std::vector<StoredValue> stored;
    // The count in the head is limited by the table size and by the data that is really there: a
    // record of 100 bytes has 12 left after the head and gives one pair, even if its count is
    // larger.
    while (stored.size() < std::min<size_t>(head.numValues, kMostValues) && reader.left() >= 2 * sizeof(Long)) {
        const auto id = reader.read<Long>();
        stored.push_back({ id, reader.read<Long>() });
    }
    takeStoredValues(stored);
    return 0;
}

// If the instrument is missing, its name is kept and saved again.
void MDSampler::setInstrumentByName(const std::string& name, Long hint, bool isFrozen)
{
    m_missingName = name;
    auto* manager = CMDPelionInterface::GetMDSamplerInstManager();
    Long index = 0;
    const auto find = [&](Long withHint) { return manager->FindInstrumentIndex(name, withHint, index); };
    // If the search with the hint fails, the name is tried once more without it. An empty name is
    // not searched for and causes no alert.
    const bool isFound = !name.empty() && manager && (find(hint) || (hint != 0 && find(0)));
    if (!isFound) {
        setOwnControl(kControlInstrument, 0);
        if (!name.empty())
            CMDPelionInterface::MDalert(kMsgInstrumentMissing, name);
        return;
    }
    UpdateNumInstruments();
    // The instrument control is not set here. Its value is put in m_reloadIndex, and m_missingName
    // keeps the name, so that instrumentName() can report it while there is no instrument.
    if (isFrozen) {
        SetFreezeBypass();
        m_reloadIndex = index + 1;
    } else {
        // The control counts from 1, as 0 stands for no instrument.
        setOwnControl(kControlInstrument, index + 1);
        m_missingName.clear();
    }
}

// ---- controls stored in an instrument

void MDSampler::StoreParamToInstrument(bool confirmAndSave, CSamplerInst* target)
{
    if (!target)
        target = instrument();
    if (!target)
        return;
    // The question is asked before existing defaults are replaced, but not if the instrument had
    // none.
    auto* defaults = static_cast<CSamplerDefaults*>(target->FindObject(kSamplerDefaults, 0));
    if (!defaults)
        defaults = target->AddObject(std::make_unique<CSamplerDefaults>());
    else if (confirmAndSave && CMDPelionInterface::MDalert(kMsgStoreDefaults) != kYes)
        return;
    target->header.flags |= kObjectModified;
    // Empties the old slots first, as there may be fewer values now. Id 0 marks a free slot.
    defaults->data = {};
    for (size_t slot = 0; const auto& [id, value] : storedValues(SamplerDefaults::kNumSlots)) {
        defaults->data.ids[slot] = uint8_t(id);
        defaults->data.values[slot] = int16_t(value);
        ++slot;
    }
    if (confirmAndSave)
        target->Save();
}

// Without stored defaults in the instrument, the controls stay as they are. Otherwise those
// without a slot go back to their default values.
void MDSampler::RecallParamFromInstrument(const CSamplerInst* source)
{
    if (!source)
        source = instrument();
    const auto* defaults = source ? static_cast<CSamplerDefaults*>(source->FindObject(kSamplerDefaults, 0)) : nullptr;
    if (!defaults)
        return;
    std::vector<StoredValue> stored;
    // The count is part of the instrument's data, so it is limited to the slots the arrays have.
    for (int slot = 0; slot < std::min<Long>(defaults->data.numSlots, SamplerDefaults::kNumSlots); ++slot) {
        if (defaults->data.ids[size_t(slot)] != 0)
            stored.push_back({ defaults->data.ids[size_t(slot)], defaults->data.values[size_t(slot)] });
    }
    takeStoredValues(stored);
}

void MDSampler::DeleteParamFromInstrument()
{
    auto* played = instrument();
    auto* defaults = played ? played->FindObject(kSamplerDefaults, 0) : nullptr;
    // The question is skipped if there is nothing to delete.
    if (!defaults || CMDPelionInterface::MDalert(kMsgDeleteDefaults) != kYes)
        return;
    played->RemoveObject(defaults);
    played->Save();
}

// The extended form builds on the plain defaults and prepares modulation slots 2 to 6. Slot 3, for
// example, leads from LFO 2 to the cutoff, via the wheel.
void MDSampler::RecallDefaultParam(bool isExtended)
{
    setDefaults();
    if (!isExtended)
        return;
    constexpr Long kWheel = 1;
    const struct {
        int slot;
        SlotControl control;
        Long value;
    } prepared[] = {
        { 2, kSlotDestination, kDestSampleStart }, { 2, kSlotSource, kSourceVelocity }, { 2, kSlotInvert, 1 },
        { 3, kSlotDestination, kDestCutoff }, { 3, kSlotSource, kSourceLFO2 }, { 3, kSlotVia, kWheel },
        { 4, kSlotDestination, kDestCutoff }, { 4, kSlotSource, kSourceVelocity },
        { 5, kSlotDestination, kDestCutoff }, { 5, kSlotSource, kSourceEnv1 }, { 5, kSlotVia, kSourceVelocity },
        { 6, kSlotDestination, kDestPan }, { 6, kSlotSource, kSourceLFO2 }, { 6, kSlotVia, kWheel },
    };
    for (const auto& [slot, control, value] : prepared)
        SetAbsControlValue(slotControl(slot, control), value);
}

// Writes one value into the defaults kept in an instrument and returns the part of it that the
// control could not express. An invalid control or a null target returns the whole value. The
// sampler's own controls do not change, and nothing is saved here.
Long MDSampler::SetSamplerParam(CSamplerInst* target, int control, Long value)
{
    if (!isSamplerControl(control) || !target)
        return value;
    auto* defaults = static_cast<CSamplerDefaults*>(target->FindObject(kSamplerDefaults, 0));
    if (!defaults)
        defaults = target->AddObject(std::make_unique<CSamplerDefaults>());

    const auto& info = gSamplerControl[size_t(control)];
    // std::clamp needs an upper limit that is not below the lower one. What is cut off here does
    // not count as rest.
    Long position = std::clamp<Long>(value, info.minimum, std::max<Long>(info.minimum, info.maximum));
    Long rest = 0;
    // Tries the positions from 0 to the maximum and keeps the nearest; in a tie the lower one
    // wins. If positions 0, 1 and 2 mean 0, 40 and 100, the value 70 gives position 1 and a rest
    // of 30. The rest is negative if the chosen position means more than the value.
    const auto takeNearest = [&](auto meaning) {
        position = 0;
        for (Long other = 1; other <= info.maximum; ++other) {
            if (std::abs(meaning(other) - value) < std::abs(meaning(position) - value))
                position = other;
        }
        rest = value - Long(meaning(position));
    };
    constexpr Long kLongestTime = 9999;
    switch (control) {
    case kControlEnv2Attack:
    case kControlEnv2AttackVelocity:
    case kControlEnv2Decay:
    case kControlEnv2Release:
        if (value > kLongestTime) {
            position = info.maximum;
            // The rest counts from 10000 and is capped: 12000 gives 2000, and 25000 gives 9999
            // instead of 15000.
            rest = std::min(value - kLongestTime - 1, kLongestTime);
        } else {
            takeNearest([&](Long at) { return double(CalcVolumeADRFrames(at, info.maximum)); });
        }
        break;
    case kControlEnv2Sustain: takeNearest([](Long at) { return sustainLevel(at) * 100; }); break;
    default: break;
    }

    auto& slots = defaults->data;
    // A control keeps the slot it has; otherwise the first free one is taken. If other ids occupy
    // every slot, the value is not stored.
    auto slot = std::ranges::find(slots.ids, uint8_t(info.id));
    if (slot == slots.ids.end())
        slot = std::ranges::find(slots.ids, 0);
    if (slot != slots.ids.end()) {
        *slot = uint8_t(info.id);
        slots.values[size_t(slot - slots.ids.begin())] = int16_t(position);
    }
    return rest;
}
