// The content of a strip's slot: the saved data of a plug-in and, while the engine is running and the plug-in is
// installed, the plug-in itself. Main thread only.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "pelionpro/core/Project/ProjectData.h"
#include "pelionpro/core/Strips/LiveStrip.h"

class CDriver;
class CPlugIn;

namespace pelion {

class SlotEditing;
class Transport;

class PlugInSlot {
public:
    explicit PlugInSlot(PlugInData data);
    ~PlugInSlot();
    PlugInSlot(const PlugInSlot&) = delete;
    PlugInSlot& operator=(const PlugInSlot&) = delete;

    // Creates the plug-in with its settings for `channels` input channels. Returns false if it is not installed or
    // fails; the data are kept. With `mayWiden`, an effect can have more outputs than inputs.
    bool load(CDriver& engine, int32_t channels, bool mayWiden);
    // The number of input channels it was loaded for, and of its output channels.
    int32_t inputChannels() const { return m_inputChannels; }
    int32_t outputChannels() const { return m_outputChannels; }
    // Saves the settings and destroys the plug-in, which must no longer be processing.
    void unload();
    // Before load(): replaces the paths of songs and loops by the results of `present`.
    void findSounds(const std::function<std::string(const std::string& path)>& present);
    // Remembers what a song or loop plays that no longer processes, for playOnInPlaceOf(). data() can stop it.
    void keepPlaying();
    // After load(): songs and loops that played at unload() play on, and lead the transport again.
    void playOn(Transport& transport);
    // The same for songs and loops of `before`, whose place this takes and which no longer processes.
    void playOnInPlaceOf(PlugInSlot& before, Transport& transport);

    // Null while it is not loaded.
    CPlugIn* plugIn() const { return m_live ? &m_live->node : nullptr; }
    LivePlugIn* live() const { return m_live.get(); }
    // True while it plays a song or loop, which can be silent for a while.
    bool isPlaying() const;
    // True while a looper records a take.
    bool isRecording() const;
    SlotEditing* editing() const { return m_editing.get(); }

    // The data with current settings.
    PlugInData data() const;
    // Like data(), but the settings may be outdated. Cheaper.
    const PlugInData& identity() const { return m_data; }
    void setSettingPath(const std::string& path) { m_data.settingPath = path; }
    // Loads settings from a file; returns false if they belong to another plug-in.
    bool takeSetting(const PlugInData& setting, const std::string& path);

    // Takes over the data of `other` without recreating the plug-in, so that it keeps playing. Returns false if it must
    // be recreated.
    bool takeOver(const PlugInData& other);

    // True for the Playback plug-in, whose file is set with SetUsedFiles.
    bool takesAudioFiles() const;
    // Null for other plug-ins than Playback and Loopback, and while it is not loaded.
    LoopPlugIn* loopPlugIn() const;

    // True for samplers, which play an instrument file as soon as it is loaded.
    bool takesInstruments() const;
    void playInstrument(const std::string& path);
    // The path of the instrument that is loaded or loading, or "".
    std::string instrumentPath() const;
    // The path of the setting or instrument that was chosen last, even if it is still loading or is damaged.
    const std::string& triedPath() const;
    // Called when an instrument file was loaded or has failed. After a failure, a sampler without another instrument
    // stays silent and keeps the path for the next attempt. Returns true for a failure that was not reported to the
    // user yet.
    bool instrumentCame(const std::string& path);

private:
    void choose(const std::string& path);
    void waitFor(const std::string& path);
    struct Sound {
        std::vector<uint8_t> settings;
        std::vector<int32_t> values;
        friend bool operator==(const Sound&, const Sound&) = default;
    };
    Sound soundNow() const;
    bool apply(const PlugInData& data);
    bool restore(const PlugInData& data);

    PlugInData m_data;  // settings are only up to date while the plug-in is not loaded
    // Set if the plug-in has rejected its saved settings: the settings that it uses instead. While they are unchanged,
    // the rejected ones are preserved when saving.
    std::optional<Sound> m_soundInstead;
    std::string m_chosenInstrument;  // a file that is loading, or has failed while no other is loaded
    std::string m_failedInstrument;  // already reported to the user
    struct Playing {
        LoopPlugIn::Playing state;
        const void* leader = nullptr;  // how the clock knows it
        KxDSPSongClock* clock = nullptr;
    };
    std::optional<Playing> m_playing;  // of a song or loop while it is not loaded
    bool m_playsElsewhere = false;     // another slot plays it on
    bool m_wasLoaded = false;          // so the user knows what is wrong with it
    int32_t m_inputChannels = 0;
    int32_t m_outputChannels = 0;
    CDriver* m_engine = nullptr;
    std::unique_ptr<LivePlugIn> m_live;
    std::unique_ptr<SlotEditing> m_editing;
};

}  // namespace pelion
