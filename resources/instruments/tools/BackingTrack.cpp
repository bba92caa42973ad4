/*
 * Composes a short song in memory and writes it as a 16-bit stereo WAVE file. Band goes through
 * the bars and places synthesised sounds at beat positions in one shared Mix, which adds them up
 * sample by sample. When the last bar is done, the mix is limited and faded out. The file is then
 * created, filled with the audio, given its markers and closed, in this order, and the first
 * failure ends the sequence. The section table, the bar constants and the chord list describe the
 * same eleven bars and have to be changed together.
 */
#include "BackingTrack.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numbers>

#include "Sounds.h"
#include "kxfiles/Source/CAudioFileIO.h"

using namespace sounds;

namespace {

constexpr double tempo = 96;
constexpr int beatsPerBar = 4;
// 60 / 96 = 0.625 s. The tempo is a double, so nothing is truncated.
constexpr double secondsPerBeat = 60 / tempo;
constexpr double beatsOfRing = 2;  // for the decay after the last bar

struct Section {
    const char* name;
    int bars;
};
constexpr Section sections[] = {{"Intro", 2}, {"Verse", 4}, {"Chorus", 4}, {"Ending", 1}};
// The first bar of each section, counted from 0, and the total. They must match the lengths above:
// 2, 2 + 4 = 6, 6 + 4 = 10, 10 + 1 = 11. The markers are computed from the table, the arrangement
// from these constants.
constexpr int verse = 2, chorus = 6, ending = 10, numBars = 11;

// MIDI keys: one for the bass and four for the chord above it.
struct Chord {
    int bass;
    std::array<int, 4> keys;
};
constexpr Chord a {33, {52, 55, 60, 64}}, f {29, {53, 57, 60, 64}}, c {36, {52, 55, 59, 62}}, g {31, {50, 55, 57, 62}};
constexpr std::array<Chord, numBars> chords {a, f, a, f, c, g, f, g, a, c, f};

// A stereo mix with the length of the song.
class Mix {
public:
    // (11 * 4 + 2) beats * 0.625 s * 44100 = 1267875 frames, with two samples each.
    Mix() : m_samples(2 * size_t((numBars * beatsPerBar + beatsOfRing) * secondsPerBeat * rate)) {}

    struct Note {
        double beat;
        double length = 8;  // in beats; a sound may end earlier
        double level = 1;
        double pan = 0;  // from -1 to 1
        double attack = 0;
    };
    // Adds a sound to what is already there. A mono sound stops at its end, a stereo sound is
    // repeated until the note ends. The sound must not be empty, and the note must begin within
    // the mix, because the number of remaining frames is an unsigned difference.
    void add(const Samples& sound, const Note& note, size_t channels = 1)
    {
        const auto start = size_t(note.beat * secondsPerBeat * rate);
        // The release follows the nominal length instead of shortening it: 1.4 beats are 0.875 s
        // at full level, then 0.08 s of fading. A slow attack lengthens the release by the same
        // time.
        const double release = 0.08 + note.attack, length = note.length * secondsPerBeat + release;
        const auto numFrames = std::min(size_t(length * rate), m_samples.size() / 2 - start);
        for (size_t i = 0; i < numFrames && (channels == 2 || i < sound.size()); ++i) {
            const double time = double(i) / rate;
            const double begin = note.attack > 0 ? std::min(time / note.attack, 1.0) : 1;
            const double gain = note.level * begin * std::clamp((length - time) / release, 0.0, 1.0);
            for (size_t side : {0, 1}) {
                // Panning only attenuates the far side: 0.3 gives 0.7 on the left and 1 on the
                // right, 0 leaves both at 1.
                const double share = std::min(1 + (side == 0 ? -note.pan : note.pan), 1.0);
                const float sample = sound[(i * channels + (channels == 2 ? side : 0)) % sound.size()];
                m_samples[2 * (start + i) + side] += float(gain * share * sample);
            }
        }
    }

    // Returns the mix with soft-clipped peaks and a fade-out.
    Samples finished() const
    {
        // Works on a copy, as the method leaves the mix unchanged.
        auto samples = m_samples;
        // 2 beats are 55125 frames. The integer division in the loop gives both samples of a frame
        // the same gain. As tanh stays within 1, the result stays within 0.5.
        const double fade = beatsOfRing * secondsPerBeat * rate;
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = float(0.5 * std::tanh(samples[i]) * std::min(double((samples.size() - i) / 2) / fade, 1.0));
        return samples;
    }

private:
    Samples m_samples;
};

class Band {
public:
    // Call it once for each Band: the mix accumulates, so a second call would add the song on top
    // of itself.
    Samples play()
    {
        for (int bar = 0; bar < numBars; ++bar) {
            keys(bar);
            if (bar >= verse)
                bass(bar);
            drums(bar);
        }
        return m_mix.finished();
    }

private:
    static double beatOf(int bar) { return bar * beatsPerBar; }
    static bool isChorus(int bar) { return bar >= chorus && bar < ending; }

    void keys(int bar)
    {
        const auto& chord = chords[size_t(bar)].keys;
        for (size_t i = 0; i < chord.size(); ++i) {
            const double pan = 0.2 * double(i) - 0.3;
            // A missing entry is created empty and rendered on first use. Chords recur, so later
            // bars find their tones ready.
            auto& tone = m_tines[{chord[i], isChorus(bar)}];
            if (tone.empty())
                tone = tine(chord[i], isChorus(bar));
            if (bar == ending) {
                // The last chord is spread, each key 0.06 beats (37.5 ms) after the one before.
                // The default length of 8 beats exceeds the 6 that remain, so the mix cuts it off.
                m_mix.add(tone, {.beat = beatOf(bar) + 0.06 * double(i), .level = 0.5, .pan = pan});
                continue;
            }
            m_mix.add(tone, {.beat = beatOf(bar), .length = 1.4, .level = 0.45, .pan = pan});
            m_mix.add(tone, {.beat = beatOf(bar) + 1.5, .length = 2.2, .level = 0.36, .pan = pan});
            // The pad sounds an octave higher. It lasts 3.8 beats plus a release of 0.23 s, about
            // 2.6 s in a bar of 2.5 s, so successive chords overlap slightly.
            if (isChorus(bar))
                m_mix.add(
                    ensemble(chord[i] + 12), {.beat = beatOf(bar), .length = 3.8, .level = 0.3, .attack = 0.15}, 2);
        }
    }

    void bass(int bar)
    {
        const int root = chords[size_t(bar)].bass;
        const auto play = [&](int key, double beat, double length, double level) {
            m_mix.add(pluck(key, isChorus(bar)), {.beat = beatOf(bar) + beat, .length = length, .level = level});
        };
        // From beat 40, 6 beats reach exactly to the end of the mix, where its fade-out takes
        // over.
        play(root, 0, bar == ending ? 6 : 1.3, 0.8);
        if (bar == ending)
            return;
        play(root, 1.5, 0.9, 0.65);
        // A fifth above the root, then the octave.
        play(root + 7, 2.5, 0.4, 0.55);
        play(root + 12, 3, 0.8, 0.55);
    }

    void drums(int bar)
    {
        const auto play = [&](const Samples& drum, double beat, double level, double pan = 0) {
            m_mix.add(drum, {.beat = beatOf(bar) + beat, .level = level, .pan = pan});
        };
        if (bar == verse || bar == chorus || bar == ending)
            play(m_crash, 0, 0.4, 0.3);
        if (bar >= verse)
            play(m_kick, 0, 0.75);
        // The last bar has only the crash and one kick; the returns here and below keep the later
        // patterns out of it and out of the intro.
        if (bar == ending)
            return;
        for (int eighth = 0; eighth < 8; ++eighth)
            play(m_hat, eighth / 2.0, eighth % 2 == 0 ? 0.3 : 0.2, -0.3);
        if (bar < verse)
            return;
        play(m_kick, 2.5, 0.65);
        for (const double beat : {1.0, 3.0})
            play(isChorus(bar) ? m_snare : m_stick, beat, 0.6, -0.05);
        if (isChorus(bar)) {
            play(m_kick, 1.5, 0.5);
            for (int sixteenth = 0; sixteenth < 16; ++sixteenth)
                play(m_shaker, sixteenth / 4.0, sixteenth % 4 == 2 ? 0.25 : 0.13, 0.5);
        }
        // A fill in the last bar before the chorus and before the ending. It grows louder: 0.175,
        // 0.25, 0.325.
        if (bar + 1 == chorus || bar + 1 == ending)
            for (const double beat : {3.25, 3.5, 3.75})
                play(m_snare, beat, 0.1 + 0.3 * (beat - 3), -0.05);
    }

    Mix m_mix;
    std::map<std::pair<int, bool>, Samples> m_tines;  // by key and hardness
    // Rendered once, when the band is constructed, and reused for each beat.
    const Samples m_kick = kick(), m_snare = snare(), m_stick = sideStick(), m_hat = hat(0.09), m_crash = crash(),
                  m_shaker = shaker();
};

// Adds the sections to a WAVE file as cue points, which other programs display, too.
bool addMarkers(CAudioFileIO& file)
{
    // A cue chunk holds the number of points and a record of 24 bytes for each. The labels refer
    // to the points by number, so both are written in the same loop.
    ByteWriter cues(ByteOrder::Little), labels(ByteOrder::Little);
    cues.write<uint32_t>(std::size(sections));
    labels.writeText("adtl");
    int bar = 0;
    for (uint32_t number = 1; const auto& section : sections) {
        // The verse begins after 2 bars: 8 beats * 0.625 s * 44100 = frame 220500.
        const auto frame = uint32_t(bar * beatsPerBar * secondsPerBeat * rate);
        cues.write<uint32_t>(number);
        cues.write<uint32_t>(frame);
        cues.writeText("data");
        cues.writeZeros(8);
        cues.write<uint32_t>(frame);
        const std::string_view name = section.name;
        labels.writeText("labl");
        // The number, the name and its terminating zero, but not the padding: "Chorus" gives 4 + 6
        // + 1 = 11, although two zeros follow it.
        labels.write<uint32_t>(uint32_t(4 + name.size() + 1));
        labels.write<uint32_t>(number++);
        labels.writeText(name);
        labels.writeZeros(name.size() % 2 == 0 ? 2 : 1);  // terminating zero and padding to an even length
        bar += section.bars;
    }
    return file.AddChunk(bytes::fourCC("cue "), cues.data(), false) == kChunkDone
        && file.AddChunk(bytes::fourCC("LIST"), labels.data(), false) == kChunkDone;
}

}  // namespace

bool makeBackingTrack(const std::filesystem::path& path)
{
    const auto samples = Band().play();
    const auto numFrames = int32_t(samples.size() / 2);
    std::filesystem::create_directories(path.parent_path());
    // Removes an earlier track first, so that the file is created afresh.
    std::filesystem::remove(path);
    CAudioFileIO file;
    return file.CreateAndOpen(CFileRef(path.c_str()), numFrames, kBusStereo, 16, rate, bytes::fourCC("WAVE")) == kFileOk
        && file.Write(samples.data(), 0, numFrames) == kFileOk && addMarkers(file) && file.Close() == kFileOk;
}
