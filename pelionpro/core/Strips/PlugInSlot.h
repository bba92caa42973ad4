// What stands in a slot of a strip: a plug-in's stored data and, while there is an engine that knows it, the plug-in
// itself. Main thread.
#pragma once

#include <memory>
#include <optional>

#include "pelionpro/core/Project/ProjectData.h"
#include "pelionpro/core/Strips/LiveStrip.h"

class CDriver;
class CPlugIn;

namespace pelion {

class SlotEditing;

class PlugInSlot {
public:
    explicit PlugInSlot(PlugInData data);
    ~PlugInSlot();
    PlugInSlot(const PlugInSlot&) = delete;
    PlugInSlot& operator=(const PlugInSlot&) = delete;

    // Makes the plug-in for a signal of so many channels, with its settings. False for an unknown one, and when it
    // fails: the data stays. With `mayWiden` an effect can have more outputs than inputs.
    bool load(CDriver& engine, int32_t channels, bool mayWiden);
    // The channels that it was loaded for, and those that it passes on.
    int32_t inputChannels() const { return m_inputChannels; }
    int32_t outputChannels() const { return m_outputChannels; }
    // Keeps the settings and ends the plug-in, which plays no longer.
    void unload();

    // Null while it is not loaded.
    CPlugIn* plugIn() const { return m_live ? &m_live->node : nullptr; }
    LivePlugIn* live() const { return m_live.get(); }
    SlotEditing* editing() const { return m_editing.get(); }

    // With the settings of this moment.
    PlugInData data() const;
    // The same, but the settings may be old.
    const PlugInData& identity() const { return m_data; }
    void setSettingPath(const std::string& path) { m_data.settingPath = path; }
    // Replaces the settings by those of a file; false when they are another plug-in's.
    bool takeSetting(const PlugInData& setting, const std::string& path);

    // Becomes the other plug-in without being made anew, so that it plays on. False when it has to be.
    bool takeOver(const PlugInData& other);

    // The Playback plug-in, whose file is set with SetUsedFiles.
    bool takesAudioFiles() const;

    // A sampler plays an instrument file as soon as it is loaded.
    bool takesInstruments() const;
    void playInstrument(const std::string& path);
    // The file that it plays or waits for, or "".
    std::string instrumentPath() const;
    // An instrument file has been loaded, or could not be. Then a sampler that has no other one stays silent, and keeps
    // the path for the next time. True for a failure that the user has not been told of.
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

    PlugInData m_data;  // settings: those of the last time when it was not loaded
    // The plug-in has refused its settings, and plays with these. As long as it does, the refused ones are stored again.
    std::optional<Sound> m_soundInstead;
    std::string m_chosenInstrument;  // a file that is on its way, or has failed while nothing else plays
    std::string m_failedInstrument;  // the user knows
    int32_t m_inputChannels = 0;
    int32_t m_outputChannels = 0;
    CDriver* m_engine = nullptr;
    std::unique_ptr<LivePlugIn> m_live;
    std::unique_ptr<SlotEditing> m_editing;
};

}  // namespace pelion
