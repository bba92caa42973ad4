// What a plug-in of the library asks of its host, and tells it. Main thread, unless an operation says otherwise.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "frameworks/KxCore/core/AudioBusFormat.h"

class CFileRef;
class MDAudioDataProvider;

// Why a plug-in reports a control. A host negates the hint of a change that it has asked for itself.
namespace AutomationHint {
enum : int32_t { UserMoved = 2, PlugInMoved = 3, ChannelGroupChanged = 9, ChannelBypassChanged = 10 };
}

// Requests to the host, which travel as control numbers. The main thread acts on them a little later.
namespace HostRequest {
enum : int32_t {
    MetronomeOff = -10000,
    MetronomeOn = -9999,
    HoldMetronome = -9998,     // on, whatever the user has chosen, until
    ReleaseMetronome = -9997,  // this, which has to follow
    StartSong = -9996,         // from its beginning
    TakeTempo = -9995,         // and start: control 14 is the tempo, from 40 to 240
    KeepSettings = -9990       // they have changed, though no control shows it, and are not saved yet
};
}

// The song at one frame of the sound.
struct KxDSPSongPosition {
    bool isPlaying = false;
    double tempo = 120;  // quarters a minute
    double beats = 0;    // of the meter, from the song's start
    int32_t beatsPerBar = 4;
    int32_t beatUnit = 4;

    double beatsPerSecond() const { return tempo * beatUnit / 240; }
    friend bool operator==(const KxDSPSongPosition&, const KxDSPSongPosition&) = default;
};

// Keeps the song's time. Any thread, also those that play. Positions are those that Process gets.
class KxDSPSongClock {
public:
    virtual ~KxDSPSongClock() = default;
    virtual KxDSPSongPosition songPosition(int32_t position) const = 0;
    // A song that is started soon, at the plug-in's request, counts from there, though the main thread comes later.
    virtual void startSongFrom(int32_t position) = 0;
};

// A sound file that is open for reading. One thread at a time, and none that plays.
class KxDSPSoundFile {
public:
    virtual ~KxDSPSoundFile() = default;

    // Frames are those of the sample rate that was asked for, whatever the file has.
    int64_t numFrames = 0;
    int32_t numChannels = 0;
    struct Marker {
        std::string name;
        int64_t frame = 0;
    };
    std::vector<Marker> markers;  // as they are in the file

    // The first two channels; a single one fills both. False, and silence, for what cannot be read.
    virtual bool read(int64_t start, std::span<float> left, std::span<float> right) = 0;
};

class CHost {
public:
    virtual ~CHost() = default;

    // A control has changed. From any thread, also those that play. Control numbers below 0 are requests: HostRequest.
    virtual void AutomationEvent(int32_t control, int32_t hint) = 0;
    virtual void ParameterChanged(int32_t /*control*/) {}

    // Null when nobody keeps the song's time.
    virtual KxDSPSongClock* GetSongClock() { return nullptr; }

    // Null for what is no sound file, or has no sound. Not from real-time threads, as the next two.
    virtual std::unique_ptr<KxDSPSoundFile> OpenSoundFile(const std::string& /*path*/, double /*sampleRate*/)
    {
        return nullptr;
    }
    // Writes a new file of the user's, and returns its path; "" when that fails. `supply` is asked for all frames in
    // order, with their channels side by side.
    using SoundSupply = std::function<void(int64_t start, std::span<float> samples)>;
    virtual std::string WriteSoundFile(
        double /*sampleRate*/, int32_t /*channels*/, int64_t /*frames*/, const SoundSupply& /*supply*/)
    {
        return {};
    }
    // Settings that are being stored name such a file.
    virtual void SoundFileIsStored(const std::string& /*path*/) {}
    // Tells the user. `path` is "" for a file that could not be written.
    virtual void SoundFileFails(const std::string& /*path*/) {}

    virtual float GetTuningReference() { return 0; }
    virtual int32_t HostCapability() { return 1; }

    // Of the channel at `index` in the list that Process gets for a bus of that format. Thread-safe.
    virtual float GetChannelAngle(TAudioBusFormat, int32_t /*index*/) { return kNoAngle; }
    virtual const char* GetChannelLabelFor(TAudioBusFormat, int32_t /*index*/) { return nullptr; }
    virtual int32_t GetChannelSlot(TAudioBusFormat, int32_t /*index*/) { return -1; }

    // The caller owns the results of these two.
    virtual MDAudioDataProvider* CreateAudioDataProvider(const CFileRef&) { return nullptr; }
    virtual CFileRef* CopyProjectFolder() { return nullptr; }

    using FileFilter = int (*)(void* context, const CFileRef*, int);
    virtual int32_t OpenFileDialog(int32_t /*type*/, int32_t /*options*/, const char* /*prompt*/, FileFilter,
        void* /*context*/, CFileRef* /*chosen*/)
    {
        return 0;
    }
    virtual bool SaveFileDialog(int32_t /*type*/, const char* /*prompt*/, CFileRef* /*chosen*/) { return false; }

    // Gives a plug-in the use of sampler instruments. The result is a number or an object's address.
    enum class SamplerRequest : int32_t {
        NewInstrument = 0,
        DeleteInstrument = 1,
        LoadInstrument = 2,  // the object is a CFileRef
        IncRefCount = 3,
        DecRefCount = 4,
        FirstZone = 5,
        DeleteMarkedObjects = 6,
        NextObject = 7,
        VelocityLow = 8,  // of a zone, up to UnmarkObject
        VelocityHigh = 9,
        Volume = 10,
        VolumeKeyScale = 11,
        SampleFile = 12,
        FileRef = 13,  // of a sample file, into the CFileRef at `value`
        KeyLow = 14,
        KeyHigh = 15,
        RootKey = 16,
        PitchOff = 17,
        MarkObject = 18,
        UnmarkObject = 19,
        Channels = 20,  // of a sample file, as the next three
        Frames = 21,
        SampleRate = 22,
        ReadAudioData = 23  // into the floats at `value`
    };
    virtual intptr_t SamplerAccess(SamplerRequest, void* /*instrument*/, void* /*object*/, void* /*value*/)
    {
        return 0;
    }
};
