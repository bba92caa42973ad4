/*
 * Holds a zone's settings and moves them between the record, parameter codes, the clipboard and
 * the sample file. Parameter access goes through one table that maps a code to a field and its
 * range. Clipboard data are written and read as the same fixed sequence, so CopySerialization and
 * SetContentWithSerialization must be changed together. Values from outside pass through repair,
 * which needs no sample; fitInto then limits the positions to the length of the loaded audio.
 */
#include "kxaudioengine/Sampler/Instrument/CSamplerZone.h"

#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerGroup.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/RecordField.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/Instrument/Serialization.h"

using bytes::fourCC;

namespace {

constexpr Long kLongestCrossfade = 9999;  // in milliseconds
constexpr auto kDefaultName = "Zone";

// Binds a code to a record field with its lowest and highest value, for both getter and setter. An
// unknown code or a null zone gives an empty field.
RecordField field(CSamplerZone* zone, uint32_t code)
{
    if (!zone)
        return {};
    auto& data = zone->data;
    switch (code) {
    case fourCC("Xouv"): return { data.volume, -96, 12 };
    case fourCC("Xoup"): return { data.pan, -100, 100 };
    case fourCC("Xous"): return { data.volumeKeyScale, -6, 6 };
    // Each end of a range is limited by the other end's current value. With keys 40 to 60, the low
    // key may be 0 to 60 and the high key 40 to 127, so moving a range up beyond its old end means
    // setting the high key first.
    case fourCC("Xkrl"): return { data.keyLow, 0, data.keyHigh };
    case fourCC("Xkrh"): return { data.keyHigh, data.keyLow, 127 };
    case fourCC("Xvrl"): return { data.velocityLow, 0, data.velocityHigh };
    case fourCC("Xvrh"): return { data.velocityHigh, data.velocityLow, 127 };
    case fourCC("Xpik"): return { data.rootKey, 0, 127 };
    case fourCC("Xpif"): return { data.fineTune, -50, 50 };
    case fourCC("Xpit"): return { data.coarseTune, -50, 50 };
    case fourCC("Xlpt"): return { data.loopTune, -50, 50 };
    case fourCC("Xlpx"): return {data.loopCrossfade, 0, kLongestCrossfade};
    default: return {};
    }
}

template <typename T>
void setBits(T& flags, T bits, bool on)
{
    // The operators yield int, hence the cast back to the type of the flags.
    flags = T(on ? flags | bits : flags & ~bits);
}

}  // namespace

CSamplerZone::CSamplerZone(Long id, const CSamplerZone* source) : CSamplerObject(kType, sizeof data, id)
{
    setName(defaultSamplerName(kDefaultName, id));
    if (!source)
        return;
    // Copies the whole record, but not the pointers to group and file, which the caller has to
    // set. The indices are reset because they would otherwise name objects that this zone does not
    // refer to.
    data = source->data;
    data.groupIndex = -1;
    data.fileIndex = -1;
    displayRow = source->displayRow;
    // A default name contains the id, so it is not passed on: a copy with id 7 of "Zone #3" (id 2)
    // is called "Zone #8", while a zone named "Snare" gives another "Snare".
    if (source->name() != defaultSamplerName(kDefaultName, source->header.id))
        header.name = source->header.name;
}

void CSamplerZone::CallParameterGetter(CSamplerZone* zone, uint32_t code, Long* value) { field(zone, code).get(value); }
void CSamplerZone::CallParameterSetter(CSamplerZone* zone, uint32_t code, const Long* value)
{
    field(zone, code).set(value);
}

// A deleted group stays reachable through `group` until the instrument clears the reference. Code
// that decides about playing or display uses this method instead.
const CSamplerGroup* CSamplerZone::livingGroup() const { return group && !group->isDeleted() ? group : nullptr; }

std::optional<std::vector<uint8_t>> CSamplerZone::CopySerialization() const
{
    CFileRef sample;
    // The path is left empty if the sample cannot be found, and the reader then leaves its
    // caller's file reference alone.
    const auto path = file && file->GetFileRef(sample) && sample.Exists() ? std::string(sample) : std::string();

    ByteWriter writer;
    const auto write8 = [&](std::initializer_list<int> values) {
        // Negative values are stored as their low byte: pan -100 becomes 156, and reading it as
        // int8_t gives -100 again.
        for (const int value : values)
            writer.write<uint8_t>(uint8_t(value));
    };
    writeTag(writer, fourCC("XZZo"));
    writeName(writer, fourCC("XZna"), *this);
    writeBlock(writer, fourCC("XZfi"), path.size());
    writer.writeText(path);
    writeTag(writer, fourCC("XZgr"));
    // Stores the group's process-wide reference, not its index, so that pasting into another
    // instrument cannot pick an unrelated group at the same position.
    writer.write<Long>(group ? group->reference : 0);
    writeBlock(writer, fourCC("XZkr"), 2);
    write8({ data.keyLow, data.keyHigh });
    writeBlock(writer, fourCC("XZvr"), 3);
    write8({ bool(data.flags & kZoneVelocityOn), data.velocityLow, data.velocityHigh });
    writeBlock(writer, fourCC("XZpi"), 3);
    write8({ data.rootKey, data.fineTune, data.coarseTune });
    writeBlock(writer, fourCC("XZou"), 5);
    write8({ data.volume, data.pan, data.volumeKeyScale, data.flags & kZoneOwnOutput, data.output });
    writeBlock(writer, fourCC("XZpl"), 3);
    // The first value is inverted: the record flags pitch as off, the data say whether it is on.
    // The reader inverts it back.
    write8({ !(data.flags & kZonePitchOff), bool(data.flags & kZoneOneShot), bool(data.flags & kZoneReverse) });
    writeBlock(writer, fourCC("XZsa"), 8);
    writer.write<Long>(data.sampleStart);
    writer.write<Long>(data.sampleEnd);
    // The size must match what follows: 1 for the switch, 4 + 4 for start and end, 1 for tune, 4
    // for the crossfade and 1 for equal power make 15.
    writeBlock(writer, fourCC("XZlo"), 15);
    write8({ data.loopFlags & kLoopOn });
    writer.write<Long>(data.loopStart);
    writer.write<Long>(data.loopEnd);
    write8({ data.loopTune });
    writer.write<Long>(data.loopCrossfade);
    write8({ bool(data.loopFlags & kLoopEqualPower) });
    return writer.takeData();
}

bool CSamplerZone::SetContentWithSerialization(std::span<const uint8_t> serialization, CFileRef* sample, bool asCopy,
                                               const CSamplerInst* groupsOf)
{
    ByteReader reader(serialization);
    // Reads into a copy, so that damaged data leave the zone unchanged. Starting from the current
    // record also keeps the settings that are not serialised, such as endFade and kLoopFromFile.
    auto read = data;
    skipTag(reader);
    const auto newName = readName(reader);
    skipTag(reader);
    // The only block here whose size is used, as the path's length varies. The other block heads
    // are skipped and their layout is taken as fixed.
    const auto path = reader.readBytes(reader.read<uint32_t>());
    skipTag(reader);
    const auto groupReference = reader.read<Long>();
    skipBlockHead(reader);
    read.keyLow = reader.read<int8_t>();
    read.keyHigh = reader.read<int8_t>();
    skipBlockHead(reader);
    setBits<uint8_t>(read.flags, kZoneVelocityOn, reader.read<uint8_t>());
    read.velocityLow = reader.read<int8_t>();
    read.velocityHigh = reader.read<int8_t>();
    skipBlockHead(reader);
    read.rootKey = reader.read<int8_t>();
    read.fineTune = reader.read<int8_t>();
    read.coarseTune = reader.read<int8_t>();
    skipBlockHead(reader);
    read.volume = reader.read<int8_t>();
    read.pan = reader.read<int8_t>();
    read.volumeKeyScale = reader.read<int8_t>();
    setBits<uint8_t>(read.flags, kZoneOwnOutput, reader.read<uint8_t>());
    read.output = reader.read<uint8_t>();
    skipBlockHead(reader);
    setBits<uint8_t>(read.flags, kZonePitchOff, !reader.read<uint8_t>());
    setBits<uint8_t>(read.flags, kZoneOneShot, reader.read<uint8_t>());
    setBits<uint8_t>(read.flags, kZoneReverse, reader.read<uint8_t>());
    skipBlockHead(reader);
    read.sampleStart = reader.read<Long>();
    read.sampleEnd = reader.read<Long>();
    skipBlockHead(reader);
    setBits<uint8_t>(read.loopFlags, kLoopOn, reader.read<uint8_t>());
    read.loopStart = reader.read<Long>();
    read.loopEnd = reader.read<Long>();
    read.loopTune = reader.read<int8_t>();
    read.loopCrossfade = reader.read<Long>();
    setBits<uint8_t>(read.loopFlags, kLoopEqualPower, reader.read<uint8_t>());
    // One check after all reads is enough, since nothing has been stored in the zone yet.
    if (reader.failed())
        return false;

    data = read;
    // The values may be in range for their types but not for a zone, such as a low key above the
    // high key.
    repair();
    takeName(*this, newName, asCopy);
    if (sample && !path.empty())
        sample->Set(std::string(path.begin(), path.end()).c_str());
    if (groupsOf)
        group = groupsOf->groupWithReference(groupReference);
    return true;
}

std::string CSamplerZone::CopyDescription() const
{
    std::string text;
    appendFormatted(text, "OVT24 SamplerZone: %s\n", name().c_str());
    appendFormatted(text, " Audio File:%s, from %d to %d\n", file ? file->name().c_str() : "No file", data.sampleStart,
                    data.sampleEnd);
    if (file) {
        // Looks for the sample on disk at the time of the call, so the text can differ although
        // the settings are the same.
        CFileRef sample;
        if (file->GetFileRef(sample) && sample.Exists())
            appendFormatted(text, " %s\n", sample.GetPath());
        else
            text += "File Not found\n";
    }
    appendFormatted(text, " Group: %s\n", group ? group->name().c_str() : "No Group");
    appendFormatted(text, " Key Range: %d, %d\n", data.keyLow, data.keyHigh);
    appendFormatted(text, " Velocity Range: %s, %d, %d\n", onOff(data.flags & kZoneVelocityOn), data.velocityLow,
                    data.velocityHigh);
    appendFormatted(text, " Pitch: root %d, fine %d, tune %d\n", data.rootKey, data.fineTune, data.coarseTune);
    appendFormatted(text, " Output: vol %d dB, pan %d, volscale %d\n", data.volume, data.pan, data.volumeKeyScale);
    appendFormatted(text, " Playback: pitched %s, one shot %s, reverse %s\n", onOff(!(data.flags & kZonePitchOff)),
                    onOff(data.flags & kZoneOneShot), onOff(data.flags & kZoneReverse));
    appendFormatted(text, " Loop: %s, from %d to %d, tune %d, Xfade %d, equal power %s\n\n",
                    onOff(data.loopFlags & kLoopOn), data.loopStart, data.loopEnd, data.loopTune, data.loopCrossfade,
                    onOff(data.loopFlags & kLoopEqualPower));
    return text;
}

// Takes the loop from the sample file once: success clears kLoopFromFile. If the file is missing
// or cannot be read, the flag stays set and a later call tries again.
bool CSamplerZone::CheckUpdateLoop()
{
    SamplerZone found;
    if (!(data.loopFlags & kLoopFromFile) || !file || !file->SearchInstrument(found, false, false))
        return false;
    data.loopStart = found.loopStart;
    data.loopEnd = found.loopEnd;
    // Extends the zone to cover the loop but does not shorten it: an end of 1000 with a loop end
    // of 1500 becomes 1500, an end of 2000 stays.
    data.sampleEnd = std::max(data.sampleEnd, data.loopEnd);
    // A file without a loop switches looping off; a file with one does not switch it on.
    if (!(found.loopFlags & kLoopOn))
        setBits<uint8_t>(data.loopFlags, kLoopOn, false);
    setBits<uint8_t>(data.loopFlags, kLoopFromFile, false);
    return true;
}

// Compares the zone's positions with those found in a file and returns the differences as bits.
// All changes are made in a copy, which replaces the record only with `apply`.
uint32_t CSamplerZone::UpdateZoneInfo(const SamplerZone& found, bool apply)
{
    uint32_t differences = 0;
    auto updated = data;
    const auto take = [&](int32_t& own, int32_t other, Difference difference) {
        if (own != other)
            differences |= difference;
        own = other;
    };
    take(updated.sampleStart, found.sampleStart, kDifferentStart);
    // If the file has no loop, the zone's own loop is kept and not reported as different.
    if (found.loopFlags & kLoopOn) {
        take(updated.loopStart, found.loopStart, kDifferentLoopStart);
        take(updated.loopEnd, found.loopEnd, kDifferentLoopEnd);
        if (!(updated.loopFlags & kLoopOn))
            differences |= kDifferentLoopOn;
        setBits<uint8_t>(updated.loopFlags, kLoopOn, true);
    }
    // The file's end matters only if the loop would reach beyond the zone's present end. The loop
    // end that will be in effect is used: the updated one with `apply`, otherwise the current one.
    if (const auto loopEnd = apply ? updated.loopEnd : data.loopEnd; data.sampleEnd < loopEnd)
        take(updated.sampleEnd, found.sampleEnd, kDifferentEnd);
    if (apply)
        data = updated;
    return differences;
}

void CSamplerZone::repair()
{
    // The high key comes first, as it limits the low key: 80 to 60 becomes 60 to 60. Masking maps
    // negative values into 0 to 127, so -1 becomes 127.
    data.keyHigh &= 127;
    data.keyLow = std::min<int8_t>(data.keyLow & 127, data.keyHigh);
    data.rootKey = std::max<int8_t>(data.rootKey, 0);
    data.pan = std::clamp<int8_t>(data.pan, -100, 100);
    data.volume = std::clamp<int8_t>(data.volume, -96, 12);
    data.volumeKeyScale = std::clamp<int8_t>(data.volumeKeyScale, -6, 6);
    data.sampleStart = std::max(data.sampleStart, 0);
    // Depends on the start corrected above: start 500 and end 200 become 500 and 500, an empty
    // range. No upper limit is applied, as the sample's length is not known here.
    data.sampleEnd = std::max(data.sampleEnd, data.sampleStart);
    data.loopStart = std::max(data.loopStart, 0);
    data.loopEnd = std::max(data.loopEnd, 0);
    data.loopCrossfade = std::clamp(data.loopCrossfade, 0, kLongestCrossfade);
    data.endFade = std::max(data.endFade, 0);
    if (data.output > kLastOutput)
        data.output = 0;
}

// Each limit depends on the one before, so the order matters. With length 1000, a zone from 1200
// to 5000 with a loop from 800 to 6000 becomes 0 to 1000 with a loop from 800 to 1000. `length`
// must not be negative, as std::clamp needs ordered bounds.
void CSamplerZone::fitInto(Long length)
{
    data.sampleEnd = std::clamp(data.sampleEnd, 0, length);
    // A start beyond the end goes back to 0 rather than to the end, which would leave nothing to
    // play.
    if (data.sampleStart < 0 || data.sampleStart > data.sampleEnd)
        data.sampleStart = 0;
    data.loopEnd = std::clamp(data.loopEnd, 0, data.sampleEnd);
    data.loopStart = std::clamp(data.loopStart, 0, data.loopEnd);
}
