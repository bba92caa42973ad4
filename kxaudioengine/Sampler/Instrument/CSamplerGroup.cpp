/*
 * Implements a group of a sampler instrument: access to its settings by four-character codes, a
 * tagged binary form for copying its content, a text description, and correction of values that
 * are out of range. The settings live in the record `data`, which these functions share. Getter
 * and setter both go through one table of codes and limits. Content that is read back goes into a
 * copy of the record first, and replaces the record only when reading has succeeded; then it is
 * repaired and the name is taken over.
 */
#include "kxaudioengine/Sampler/Instrument/CSamplerGroup.h"

#include "kxaudioengine/Sampler/Instrument/RecordField.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/Instrument/Serialization.h"

using bytes::fourCC;

namespace {

constexpr auto kDefaultName = "Group";
constexpr Long kLongestOffset = 9999;  // in milliseconds
constexpr Long kLargestOffset = 50;    // in percent

// Maps a code to a reference into the group's record with its lowest and highest value. A null
// group or an unknown code gives an empty field, which the callers use without a check.
RecordField field(CSamplerGroup* group, uint32_t code)
{
    if (!group)
        return {};
    auto& data = group->data;
    switch (code) {
    case fourCC("Xouv"): return { data.volume, -96, 12 };
    case fourCC("Xoup"): return { data.pan, -100, 100 };
    // The two ends of a range limit each other, with the values at the time of the call. With keys
    // 40 to 60, the low key may be 0 to 60 and the high key 40 to 127; to move the range to 70 to
    // 80, the high key has to be set first, as 70 is still beyond the low key's limit.
    case fourCC("Xkrl"): return { data.keyLow, 0, data.keyHigh };
    case fourCC("Xkrh"): return { data.keyHigh, data.keyLow, 127 };
    case fourCC("Xvrl"): return { data.velocityLow, 0, data.velocityHigh };
    case fourCC("Xvrh"): return { data.velocityHigh, data.velocityLow, 127 };
    case fourCC("Xfoc"): return { data.cutoff, -50, 50 };
    case fourCC("Xfor"): return { data.resonance, -50, 50 };
    case fourCC("Xe1A"): return { data.attack1, -kLongestOffset, kLongestOffset };
    case fourCC("Xe1D"): return { data.decay1, -kLongestOffset, kLongestOffset };
    case fourCC("Xe1H"): return { data.hold1, -kLongestOffset, kLongestOffset };
    case fourCC("Xe1R"): return { data.release1, -kLongestOffset, kLongestOffset };
    case fourCC("Xe1S"): return {data.sustain1, -kLargestOffset, kLargestOffset};
    case fourCC("Xe2A"): return { data.attack2, -kLongestOffset, kLongestOffset };
    case fourCC("Xe2D"): return { data.decay2, -kLongestOffset, kLongestOffset };
    case fourCC("Xe2H"): return { data.hold2, -kLongestOffset, kLongestOffset };
    case fourCC("Xe2R"): return { data.release2, -kLongestOffset, kLongestOffset };
    case fourCC("Xe2S"): return {data.sustain2, -kLargestOffset, kLargestOffset};
    default: return {};
    }
}

}  // namespace

// Without a source, the group has just its default name. With one, it also gets the record, and
// the source notes the reference of this copy; a further copy replaces that note.
CSamplerGroup::CSamplerGroup(Long id, CSamplerGroup* source) : CSamplerObject(kType, sizeof data, id)
{
    setName(defaultSamplerName(kDefaultName, id));
    if (!source)
        return;
    data = source->data;
    source->copyReference = reference;
    // Only a name that differs from the source's own default is copied. Otherwise the new group
    // keeps the default name made from its own id.
    if (source->name() != defaultSamplerName(kDefaultName, source->header.id))
        header.name = source->header.name;
}

void CSamplerGroup::CallParameterGetter(CSamplerGroup* group, uint32_t code, Long* value)
{
    field(group, code).get(value);
}
void CSamplerGroup::CallParameterSetter(CSamplerGroup* group, uint32_t code, const Long* value)
{
    field(group, code).set(value);
}

// Writes the blocks in the fixed order in which SetContentWithSerialization() reads them, so both
// must be changed together. Negative bytes are written as two's complement: a volume of -6 becomes
// 250, and is read as int8_t again.
std::optional<std::vector<uint8_t>> CSamplerGroup::CopySerialization() const
{
    ByteWriter writer;
    const auto write8 = [&](std::initializer_list<int> values) {
        for (const int value : values)
            writer.write<uint8_t>(uint8_t(value));
    };
    const auto write32 = [&](std::initializer_list<Long> values) {
        for (const Long value : values)
            writer.write<Long>(value);
    };
    writeTag(writer, fourCC("XGGr"));
    writeName(writer, fourCC("XGna"), *this);
    writeBlock(writer, fourCC("XGkr"), 2);
    write8({ data.keyLow, data.keyHigh });
    writeBlock(writer, fourCC("XGvr"), 2);
    write8({ data.velocityLow, data.velocityHigh });
    writeBlock(writer, fourCC("XGou"), 3);
    write8({ data.volume, data.pan, data.output });
    // The size given must be that of the values that follow: here three single bytes and one
    // number of four bytes, thus 7.
    writeBlock(writer, fourCC("XGvo"), 7);
    write8({ data.voices, data.trigger, bool(data.flags & kGroupReleaseDecay) });
    write32({ data.releaseDecayTime });
    writeBlock(writer, fourCC("XGfi"), 2);
    write8({ data.cutoff, data.resonance });
    writeBlock(writer, fourCC("XGe1"), 20);
    write32({ data.attack1, data.hold1, data.decay1, data.sustain1, data.release1 });
    writeBlock(writer, fourCC("XGe2"), 20);
    write32({ data.attack2, data.hold2, data.decay2, data.sustain2, data.release2 });
    writeBlock(writer, fourCC("XGsb"), 12);
    write8({ data.selectBy1, data.selectValue, data.selectChannel, data.selectRangeLow, data.selectRangeHigh,
             data.selectController, data.selectControllerLow, data.selectControllerHigh });
    write32({ data.linkedIndex });
    return writer.takeData();
}

// Returns false if the data ends early or can't be read, and then leaves the group as it was.
bool CSamplerGroup::SetContentWithSerialization(std::span<const uint8_t> serialization, bool asCopy)
{
    ByteReader reader(serialization);
    // Starting from the present record keeps what the serialization doesn't contain, such as
    // selectBy2, selectBy3 and the other flags.
    auto read = data;
    // Skips the head of a block before its values, whereas read32 doesn't, so that read32 can also
    // continue a block that began with bytes.
    const auto read8 = [&](std::initializer_list<int8_t*> fields) {
        skipBlockHead(reader);
        for (auto* field : fields)
            *field = reader.read<int8_t>();
    };
    const auto read32 = [&](std::initializer_list<int32_t*> fields) {
        for (auto* field : fields)
            *field = reader.read<int32_t>();
    };
    skipTag(reader);
    const auto newName = readName(reader);
    read8({ &read.keyLow, &read.keyHigh });
    read8({ &read.velocityLow, &read.velocityHigh });
    read8({ &read.volume, &read.pan });
    read.output = reader.read<uint8_t>();
    read8({ &read.voices });
    read.trigger = reader.read<uint8_t>();
    // Any value but 0 sets the flag; the other bits stay.
    read.flags = uint8_t((read.flags & ~kGroupReleaseDecay) | (reader.read<uint8_t>() ? kGroupReleaseDecay : 0));
    read32({ &read.releaseDecayTime });
    read8({ &read.cutoff, &read.resonance });
    skipBlockHead(reader);
    read32({ &read.attack1, &read.hold1, &read.decay1, &read.sustain1, &read.release1 });
    skipBlockHead(reader);
    read32({ &read.attack2, &read.hold2, &read.decay2, &read.sustain2, &read.release2 });
    skipBlockHead(reader);
    read.selectBy1 = reader.read<uint8_t>();
    read.selectValue = reader.read<int8_t>();
    read.selectChannel = reader.read<uint8_t>();
    read.selectRangeLow = reader.read<int8_t>();
    read.selectRangeHigh = reader.read<int8_t>();
    read.selectController = reader.read<int8_t>();
    read.selectControllerLow = reader.read<int8_t>();
    read.selectControllerHigh = reader.read<int8_t>();
    read32({ &read.linkedIndex });
    if (reader.failed())
        return false;

    data = read;
    repair();
    takeName(*this, newName, asCopy);
    return true;
}

std::string CSamplerGroup::CopyDescription() const
{
    std::string text;
    appendFormatted(text, "OVT24 SamplerGroup: %s\n", name().c_str());
    appendFormatted(text, " Key Range: %d, %d\n", data.keyLow, data.keyHigh);
    appendFormatted(text, " Velocity Range: %d, %d\n", data.velocityLow, data.velocityHigh);
    appendFormatted(text, " Output: vol %d dB, pan %d, routing %s \n", data.volume, data.pan,
                    samplerOutputName(data.output));
    appendFormatted(text, " Voices: Voices %d , triggers on %s, decay %s, time %d \n", data.voices,
                    data.trigger ? "Key Release" : "Key Down", onOff(data.flags & kGroupReleaseDecay),
                    data.releaseDecayTime);
    appendFormatted(text, " Filter Offsets: cutoff %d, resonance %d \n", data.cutoff, data.resonance);
    appendFormatted(text, " Envelope 1: A %d, H %d, D %d, S %d, R %d \n", data.attack1, data.hold1, data.decay1,
                    data.sustain1, data.release1);
    appendFormatted(text, " Envelope 2 (Amp): A %d, H %d, D %d, S %d, R %d \n", data.attack2, data.hold2, data.decay2,
                    data.sustain2, data.release2);
    return text;
}

// Sets a bit for each kind of selection up to the first kSelectNothing; later kinds are ignored.
// If neither 3 nor 5 is kSelectNothing, the kinds 3, 5, kSelectNothing give 8 + 32 = 40, but
// kSelectNothing, 3, 5 give 0.
void CSamplerGroup::CompileSelectByBitMask()
{
    constexpr uint8_t kKinds = 31;
    selectMask = 0;
    bool isListed = true;
    // The kinds are reduced to 0 to 31 in the record itself, even those after the end of the list.
    // This keeps the shift within 32 bits.
    for (auto* kind : { &data.selectBy1, &data.selectBy2, &data.selectBy3 }) {
        *kind &= kKinds;
        isListed = isListed && *kind != kSelectNothing;
        if (isListed)
            selectMask |= 1U << *kind;
    }
}

// Brings values from a serialization into the limits that the rest of the code expects, mostly the
// same as in field().
void CSamplerGroup::repair()
{
    data.pan = std::clamp<int8_t>(data.pan, -100, 100);
    data.volume = std::clamp<int8_t>(data.volume, -96, 12);
    // A number out of range is not moved to the nearest limit but reset: 20 voices become 0, not
    // 16.
    if (data.voices < 0 || data.voices > 16)
        data.voices = 0;
    if (data.output > kLastOutput)
        data.output = 0;
    // These wrap around instead: channel 17 becomes 1, and controller -1 becomes 127.
    data.selectChannel &= 15;
    data.selectController &= 127;
    // A key would sound on for days, or its time overflow as a number of frames.
    constexpr Long kLongestDecay = 600'000;
    data.releaseDecayTime = std::clamp(data.releaseDecayTime, 0, kLongestDecay);
    for (auto* time : {&data.attack1, &data.hold1, &data.decay1, &data.release1, &data.attack2, &data.hold2,
             &data.decay2, &data.release2})
        *time = std::clamp(*time, -kLongestOffset, kLongestOffset);
    for (auto* level : {&data.sustain1, &data.sustain2})
        *level = std::clamp(*level, -kLargestOffset, kLargestOffset);
}
