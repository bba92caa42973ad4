// Creates the sampler instruments that come with the program: synthesises their samples and writes them to a folder,
// together with the instrument files and a backing track. Called by the build.
#include <cstdio>
#include <filesystem>

#include "BackingTrack.h"
#include "Sounds.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxfiles/Source/CAudioFileIO.h"

using namespace sounds;

namespace {

// Builds one instrument: add() writes a sample and creates its zone, save() writes the instrument
// file last. A failed sample is remembered until save(), so callers check only its result.
class Instrument {
public:
    Instrument(std::filesystem::path folder, std::string name) : m_folder(std::move(folder)), m_name(std::move(name))
    {
        // Deletes the samples of an earlier run first, so that none remain under names that are no
        // longer used.
        std::filesystem::remove_all(samplesFolder());
        std::filesystem::create_directories(samplesFolder());
    }

    // Adds a zone for a single key.
    CSamplerZone& add(const std::string& name, int key, const Samples& samples, TAudioBusFormat format = kBusMono)
    {
        const auto path = samplesFolder() / (m_name + " " + name + ".wav");
        const CFileRef file(path.c_str());
        // In frames, so a stereo sound has half as many as it has samples.
        const auto length = int32_t(samples.size()) / channelCount(format);
        CAudioFileIO io;
        // After the first failure, the short circuit skips the remaining files. The zones are
        // still created, but save() returns false.
        m_isWritten = m_isWritten && io.CreateAndOpen(file, length, format, 16, rate, bytes::fourCC("WAVE")) == kFileOk
            && io.Write(samples.data(), 0, length) == kFileOk && io.Close() == kFileOk;

        auto* zone = m_instrument.AddObject(std::make_unique<CSamplerZone>(m_instrument.GetNextIndex(kSamplerZone)));
        zone->file = m_instrument.AddObject(std::make_unique<CSamplerFile>(&file));
        zone->setName(path.stem().string());
        // The zone covers just its own key at first; melodic instruments widen it with
        // Keys::spread().
        zone->data.rootKey = zone->data.keyLow = zone->data.keyHigh = int8_t(key);
        zone->data.sampleEnd = length;
        zone->data.volume = -6;  // dB; headroom for chords that accumulate with the sustain pedal
        return *zone;
    }
    // Adds a zone for another key, which plays the same sample, higher by `semitones`.
    void addKey(const CSamplerZone& like, int key, int semitones)
    {
        // Starts from the settings of the other zone, so these must be final before the call. No
        // file is written, as both zones share one.
        auto* zone =
            m_instrument.AddObject(std::make_unique<CSamplerZone>(m_instrument.GetNextIndex(kSamplerZone), &like));
        zone->file = like.file;
        zone->group = like.group;
        zone->data.keyLow = zone->data.keyHigh = int8_t(key);
        // A sample keeps its pitch at the root key, so moving the root down raises the sound. Key
        // 35 with -1 gets root 36 and plays a semitone lower; key 22 with 0 gets root 22 and plays
        // unchanged.
        zone->data.rootKey = int8_t(key - semitones);
    }
    CSamplerGroup& addGroup()
    {
        return *m_instrument.AddObject(std::make_unique<CSamplerGroup>(m_instrument.GetNextIndex(kSamplerGroup)));
    }

    // Saves the instrument with control values for the sampler that plays it.
    bool save(std::initializer_list<std::pair<SamplerControl, int16_t>> controls)
    {
        auto* defaults = m_instrument.AddObject(std::make_unique<CSamplerDefaults>());
        // Fills the slots from 0 in the order of the list, which must fit into the arrays.
        for (size_t slot = 0; const auto& [control, value] : controls) {
            defaults->data.ids[slot] = uint8_t(gSamplerControl[control].id);
            defaults->data.values[slot++] = value;
        }
        const CFileRef file((m_folder / (m_name + ".ovt")).c_str());
        // If a sample failed, the instrument file is not written at all.
        return m_isWritten && m_instrument.Save(&file) == 0;
    }

private:
    // A sibling of the instrument folder, with one subfolder for each instrument.
    std::filesystem::path samplesFolder() const { return m_folder.parent_path() / "Samples" / m_name; }

    std::filesystem::path m_folder;
    std::string m_name;
    CSamplerInst m_instrument {false};
    bool m_isWritten = true;
};

// The sampled keys of a melodic instrument. Their zones meet halfway between them; the outer zones extend to the ends
// of the keyboard.
struct Keys {
    static constexpr int distance = 6;
    // The difference must be a multiple of the distance. Otherwise the loops miss the highest key,
    // and no zone extends to 127.
    int lowest, highest;

    void spread(SamplerZone& zone) const
    {
        // Reads the root key, which add() must have set before.
        const int key = zone.rootKey;
        zone.keyLow = int8_t(key == lowest ? 0 : key - distance / 2);
        // Root 60 covers 57 to 62 and root 66 begins at 63, so neighbours leave no gap and do not
        // overlap.
        zone.keyHigh = int8_t(key == highest ? 127 : key + (distance - 1) / 2);
    }
};

// Up to velocity 40 only the soft sample is meant to sound, from 88 only the hard one. The
// instruments pass the difference, 48, as the width of the crossfade, so the zones and the control
// stay in step.
constexpr int softest = 40, hardest = 88, linear = 1;

// Adds soft and hard samples, which are crossfaded by velocity.
void addStrokes(Instrument& instrument, Keys keys, Samples (*sound)(int key, bool isHard))
{
    for (int key = keys.lowest; key <= keys.highest; key += Keys::distance) {
        for (const bool isHard : {false, true}) {
            auto& zone =
                instrument.add((isHard ? "Hard " : "Soft ") + std::to_string(key), key, sound(key, isHard)).data;
            keys.spread(zone);
            zone.flags |= kZoneVelocityOn;
            // The two ranges deliberately leave 41 to 87 open, which is where the crossfade takes
            // place.
            zone.velocityLow = isHard ? hardest : 0;
            zone.velocityHigh = isHard ? 127 : softest;
            // Spreads the keys like a keyboard: key 24 gives -18, key 60 the centre, key 102 gives
            // 21.
            zone.pan = int8_t((key - 60) / 2);
        }
    }
}

bool makeElectricPiano(const std::filesystem::path& folder)
{
    Instrument instrument(folder, "Electric Piano");
    // 14 keys from 24 to 102, each soft and hard: 28 samples.
    addStrokes(instrument, {24, 102}, tine);
    return instrument.save({{kControlVelocityXFade, hardest - softest}, {kControlXFadeType, linear},
        {kControlVoices, 64}, {kControlLevelFixed, -40}, {kControlEnv2Release, 45}});
}

bool makeFingerBass(const std::filesystem::path& folder)
{
    Instrument instrument(folder, "Finger Bass");
    // 11 keys, up to 84 only; the highest zone serves the keys above.
    addStrokes(instrument, {24, 84}, pluck);
    return instrument.save({{kControlVelocityXFade, hardest - softest}, {kControlXFadeType, linear},
        {kControlVoices, 32}, {kControlLevelFixed, -40}, {kControlEnv2Release, 36}});
}

// Adds one stereo sample for each key, which is repeated as long as the key is held.
void addTones(Instrument& instrument, Keys keys, Samples (*sound)(int key))
{
    for (int key = keys.lowest; key <= keys.highest; key += Keys::distance) {
        auto& zone = instrument.add(std::to_string(key), key, sound(key), kBusStereo).data;
        keys.spread(zone);
        zone.loopFlags = kLoopOn;
        zone.loopStart = 0;
        // The loop covers the whole sample. That works because ensemble() and drawbars() fit whole
        // periods into their length; a sound with an attack or a decay would jump at the seam.
        zone.loopEnd = zone.sampleEnd;
    }
}

bool makeWarmPad(const std::filesystem::path& folder)
{
    Instrument instrument(folder, "Warm Pad");
    addTones(instrument, {30, 96}, ensemble);
    // Unlike the other instruments, the pad also sets an attack.
    return instrument.save(
        {{kControlVoices, 64}, {kControlLevelFixed, -24}, {kControlEnv2Attack, 46}, {kControlEnv2Release, 68}});
}

bool makeOrgan(const std::filesystem::path& folder)
{
    Instrument instrument(folder, "Organ");
    addTones(instrument, {30, 96}, drawbars);
    return instrument.save({{kControlVoices, 64}, {kControlLevelFixed, -6}, {kControlEnv2Release, 30}});
}

// Uses the standard drum keys.
bool makeDrumKit(const std::filesystem::path& folder)
{
    Instrument instrument(folder, "Drum Kit");
    // Created before the table, because the entries for the hats store its address.
    auto& hats = instrument.addGroup();
    hats.data.voices = 1;  // a closed hi-hat cuts off the open one
    const struct {
        int key;
        const char* name;
        int8_t volume, pan;
        Samples samples;
        // Stays null for drums that do not cut each other off.
        CSamplerGroup* group = nullptr;
    } drums[] = {
        {36, "Kick", 1, 0, kick()},
        {37, "Side Stick", -4, -10, sideStick()},
        {38, "Snare", 0, -6, snare()},
        {39, "Clap", -2, 12, clap()},
        {41, "Tom 1", -3, 45, tom(78)},
        {42, "Hat Closed", -7, -30, hat(0.09), &hats},
        {43, "Tom 2", -3, 32, tom(94)},
        {44, "Hat Pedal", -9, -30, hat(0.06), &hats},
        {45, "Tom 3", -3, 16, tom(112)},
        {46, "Hat Open", -7, -30, hat(0.8), &hats},
        {47, "Tom 4", -3, 0, tom(134)},
        {48, "Tom 5", -3, -16, tom(158)},
        {49, "Crash", -4, 40, crash()},
        {50, "Tom 6", -3, -32, tom(186)},
        {51, "Ride", -4, 35, ride()},
        {54, "Tambourine", -9, 25, tambourine()},
        {56, "Cowbell", -9, 20, cowbell()},
        {70, "Shaker", -12, -45, shaker()},
    };
    // Second drums, edges and rims, as drum modules and MIDI files play them.
    constexpr struct {
        // The key to add, the drum it borrows from and the shift in semitones. The second value
        // must be a key of the table above, otherwise the entry has no effect.
        int key, like, semitones;
    } others[] = {{22, 42, 0}, {26, 46, 0}, {35, 36, -1}, {40, 38, 1}, {52, 49, -3}, {53, 51, 5}, {55, 49, 4},
        {57, 49, -1}, {59, 51, -1}};
    for (const auto& drum : drums) {
        auto& zone = instrument.add(drum.name, drum.key, drum.samples);
        zone.group = drum.group;
        // Lets a drum play to its end although the key is released early.
        zone.data.flags |= kZoneOneShot;
        // Replaces the -6 dB that add() has set. Volume, pan, flag and group have to be assigned
        // before the loop below, which copies them to the second drums.
        zone.data.volume = drum.volume;
        zone.data.pan = drum.pan;
        for (const auto& other : others)
            if (other.like == drum.key)
                instrument.addKey(zone, other.key, other.semitones);
    }
    return instrument.save({{kControlVoices, 32}, {kControlVolume, -8}, {kControlLevelFixed, -40}});
}

}  // namespace

int main(int argc, char** argv)
{
    if (argc != 3) {
        std::fprintf(stderr, "usage: makeInstruments FOLDER TRACK\n");
        return 1;
    }
    // Stops at the first failure and returns 1, which tells the build that the step has failed.
    // The track comes last, so it is written only if the instruments were.
    if (makeElectricPiano(argv[1]) && makeFingerBass(argv[1]) && makeWarmPad(argv[1]) && makeOrgan(argv[1])
        && makeDrumKit(argv[1]) && makeBackingTrack(argv[2]))
        return 0;
    std::fprintf(stderr, "The instruments cannot be written to %s.\n", argv[1]);
    return 1;
}
