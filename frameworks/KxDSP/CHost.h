// The library's plug-ins use this interface to call their host. Main thread only, unless noted.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "frameworks/KxCore/core/AudioBusFormat.h"

class CFileRef;
class MDAudioDataProvider;

// Why a plug-in reports a changed control. The host negates the hint if it has caused the change itself.
namespace AutomationHint {
enum : int32_t { UserMoved = 2, PlugInMoved = 3, ChannelGroupChanged = 9, ChannelBypassChanged = 10 };
}

// Requests to the host, sent as control numbers. They are handled on the main thread, with some delay.
namespace HostRequest {
enum : int32_t {
    MetronomeOff = -10000,
    MetronomeOn = -9999,
    TakeTempo = -9995,      // stores the song's new tempo (control 14, 40 to 240), which the song clock already has
    KeepSettings = -9990,   // settings that are not controls have changed and must be saved
    FileHasChanged = -9989  // the plug-in plays the new contents of a file that was written anew
};
}

// The song position at one frame.
struct KxDSPSongPosition {
    bool isPlaying = false;
    double tempo = 120;  // quarter notes per minute
    double beats = 0;    // in beats of the meter, since the start of the song; negative in the count-in before it
    int32_t beatsPerBar = 4;
    int32_t beatUnit = 4;
    const void* leader = nullptr;  // see KxDSPSongClock::lead()
    bool followsOutside = false;   // the beat comes from another machine, so no song can lead
    uint32_t jumps = 0;            // changes when the song starts or jumps
    double nextTempo = 120;        // with this and the following, another song would start
    int32_t nextBeatsPerBar = 4;
    int32_t nextBeatUnit = 4;
    bool isCountIn = false;  // in the bar before a song starts or jumps

    double beatsPerSecond() const { return tempo * beatUnit / 240; }
    friend bool operator==(const KxDSPSongPosition&, const KxDSPSongPosition&) = default;
};

// The song's clock: click, MIDI clock, loops and tempo-synced plug-ins all take their beat from it. Real-time safe.
// Positions are those that Process receives. Requests take effect at exactly their position, also if it is in a later
// block.
class KxDSPSongClock {
public:
    virtual ~KxDSPSongClock() = default;
    virtual KxDSPSongPosition songPosition(int32_t position) const = 0;

    // Starts the clock, or moves it: at `position` the song is at `beats`. `leader` is the host of the plug-in that
    // plays the song; it is only compared.
    virtual void lead(const void* leader, int32_t position, double beats) = 0;
    // The clock stays as it is. The song leads it when the present leader has ended, or the next one if no song leads.
    virtual void leadNext(const void* leader) = 0;
    // Stops the clock at `position`, or now, unless another song leads it by then, or recorded loops sound. Also
    // cancels what this leader has requested for later.
    virtual void endLead(const void* leader, std::optional<int32_t> position) = 0;
    // The metronome clicks for a bar from `position` on, even if it is off. MIDI Start waits until then.
    virtual void countIn(const void* leader, int32_t position) = 0;

    // Recorded loops that keep time with the clock. If it plays only for them, it stops when the last one has gone, so
    // that the next first take gives the tempo again.
    enum class Loop { Gone, Silent, Sounding };
    virtual void changeLoop(Loop before, Loop now) = 0;
    // Starts the clock for a first take that has ended at `position` and gives the tempo.
    virtual void startWithLoop(int32_t position, double bpm) = 0;
    // Recorded loops that are heard have a common time, in quarter notes since a bar. Call it for each block in which
    // one is repeated and heard, with the position of its end, the time then, the length after which this is the same,
    // and the loop's tempo.
    virtual void loopWasHeard(int32_t end, double quarters, double length, double bpm) = 0;
    // The common time at `position`. Nothing if no such loop is heard.
    virtual std::optional<double> timeOfLoops(int32_t position) const = 0;
    // One press can start several loops, which then begin with the first one. Call it for each of them with the time at
    // which that begins, in a block between these positions and in the next one, which returns the earliest time.
    virtual std::optional<double> timeToBegin(int32_t position, int32_t end, double quarters) = 0;
    // Whether other loops than one's own played on in the last block, even if nobody heard them.
    virtual bool othersPlay(Loop own) const = 0;
    // Starts the clock again in time with them, if it was stopped.
    virtual void startForLoops() = 0;
    // Starts the clock again if the user has stopped it while the other machine that it follows plays on. Returns true
    // until it has the machine's beat.
    virtual bool returnsToOutside() = 0;

    // Call it before a song starts to lead: it begins in the tempo of its patch, whatever was set meanwhile.
    virtual void returnToTempoOfPatch() = 0;
    virtual bool isMetronomeOn() const = 0;
    virtual void setMetronomeOn(bool isOn) = 0;
    // Call it when a song with a metronome of its own begins, and when it ends. The metronome is on until the last one
    // has ended, or longer if the user had switched it on before. Returns whether this has switched it.
    bool songNeedsMetronome(bool isNeeded)
    {
        if (isNeeded) {
            ++m_numSongsWithMetronome;
            if (isMetronomeOn())
                return false;
            m_isMetronomeOfSongs = true;
        } else if (--m_numSongsWithMetronome > 0 || !m_isMetronomeOfSongs.exchange(false)) {
            return false;
        }
        setMetronomeOn(isNeeded);
        return true;
    }
    // Instead, when such a song is removed while it plays, and can no longer tell the program.
    void removeSongWithMetronome()
    {
        if (songNeedsMetronome(false))
            m_hasSwitchedOff = true;
    }
    // Whether that has switched the metronome off since the last call.
    bool takeSwitchedOff() { return m_hasSwitchedOff.exchange(false); }

private:
    std::atomic<int32_t> m_numSongsWithMetronome = 0;
    std::atomic<bool> m_isMetronomeOfSongs = false;
    std::atomic<bool> m_hasSwitchedOff = false;
};

// A sound file that is open for reading. Not real-time safe; use it from one thread at a time.
class KxDSPSoundFile {
public:
    virtual ~KxDSPSoundFile() = default;

    // Frames are at the requested sample rate, not the file's.
    int64_t numFrames = 0;
    int32_t numChannels = 0;
    struct Marker {
        std::string name;
        int64_t frame = 0;
    };
    std::vector<Marker> markers;  // as in the file

    // Reads the first two channels; mono is copied to both. On failure, returns false and fills both with silence.
    virtual bool read(int64_t start, std::span<float> left, std::span<float> right) = 0;

    // Opens the same file once more, to read elsewhere in it, but without its markers. This object must outlive the new
    // one. Returns null if the file has changed.
    virtual std::unique_ptr<KxDSPSoundFile> openAgain() = 0;
};

class CHost {
public:
    virtual ~CHost() = default;

    // Reports a changed control. Real-time safe. Negative control numbers are requests: HostRequest.
    virtual void AutomationEvent(int32_t control, int32_t hint) = 0;
    virtual void ParameterChanged(int32_t /*control*/) {}

    // Null if there is no song clock.
    virtual KxDSPSongClock* GetSongClock() { return nullptr; }
    // False while its channel strip is silenced, as that of a patch that was left can be. Real-time safe.
    virtual bool isHeard() const { return true; }

    // Returns null if the file is not a sound file or is empty. This and the next two are thread-safe, but not
    // real-time safe.
    virtual std::unique_ptr<KxDSPSoundFile> OpenSoundFile(const std::string& /*path*/, double /*sampleRate*/)
    {
        return nullptr;
    }
    // Writes a new file to the user's folder and returns its path; "" on failure. `supply` is called in order for all
    // frames, interleaved.
    using SoundSupply = std::function<void(int64_t start, std::span<float> samples)>;
    virtual std::string WriteSoundFile(
        double /*sampleRate*/, int32_t /*channels*/, int64_t /*frames*/, const SoundSupply& /*supply*/)
    {
        return {};
    }
    // Tells the host that settings which are being saved refer to such a file.
    virtual void SoundFileIsStored(const std::string& /*path*/) {}
    // Alerts the user about a file error. `path` is "" if a file could not be written.
    virtual void SoundFileFails(const std::string& /*path*/) {}

    using FileFilter = int (*)(void* context, const CFileRef*, int);

    // Access to sampler instruments. The result is a number or the address of an object.
    enum class SamplerRequest : int32_t {
        NewInstrument = 0,
        DeleteInstrument = 1,
        LoadInstrument = 2,  // the object is a CFileRef
        IncRefCount = 3,
        DecRefCount = 4,
        FirstZone = 5,
        DeleteMarkedObjects = 6,
        NextObject = 7,
        VelocityLow = 8,  // for zones, like those up to UnmarkObject
        VelocityHigh = 9,
        Volume = 10,
        VolumeKeyScale = 11,
        SampleFile = 12,
        FileRef = 13,  // for sample files; writes to the CFileRef at `value`
        KeyLow = 14,
        KeyHigh = 15,
        RootKey = 16,
        PitchOff = 17,
        MarkObject = 18,
        UnmarkObject = 19,
        Channels = 20,  // for sample files, like the next three
        Frames = 21,
        SampleRate = 22,
        ReadAudioData = 23  // writes floats to `value`
    };

    // ---- Offered: Corvina does not call these ----

    virtual float GetTuningReference() { return 0; }
    virtual int32_t HostCapability() { return 1; }

    // Properties of the channel at `index` in the list that Process receives for a bus of that format. Thread-safe.
    virtual float GetChannelAngle(TAudioBusFormat, int32_t /*index*/) { return kNoAngle; }
    virtual const char* GetChannelLabelFor(TAudioBusFormat, int32_t /*index*/) { return nullptr; }
    virtual int32_t GetChannelSlot(TAudioBusFormat, int32_t /*index*/) { return -1; }

    // The caller owns the results of the next two.
    virtual MDAudioDataProvider* CreateAudioDataProvider(const CFileRef&) { return nullptr; }
    virtual CFileRef* CopyProjectFolder() { return nullptr; }
    virtual int32_t OpenFileDialog(int32_t /*type*/, int32_t /*options*/, const char* /*prompt*/, FileFilter,
        void* /*context*/, CFileRef* /*chosen*/)
    {
        return 0;
    }
    virtual bool SaveFileDialog(int32_t /*type*/, const char* /*prompt*/, CFileRef* /*chosen*/) { return false; }
    virtual intptr_t SamplerAccess(SamplerRequest, void* /*instrument*/, void* /*object*/, void* /*value*/)
    {
        return 0;
    }
};
