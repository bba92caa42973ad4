// A project: the object behind PNDOCUMENT. It holds the strips; while it is the active one and there is an engine, it
// also has them played (ProjectSound). Main thread, but for live().
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/PnPlugIn.h"
#include "pelionpro/core/ProjectData.h"
#include "pelionpro/core/ProjectSound.h"
#include "platform/base/HandoffQueue.h"

struct PnProgress {
    double value = 0;
    std::string text;
};

struct WantedValue {
    PnStripChange where;
    int32_t value = 0;
};

class PnProject {
public:
    PnProject();
    ~PnProject();
    PnProject(const PnProject&) = delete;
    PnProject& operator=(const PnProject&) = delete;

    struct Callbacks {
        PnNameCallback pluginWindowTitle;
        PnNameCallback channelStripName;
        std::function<void(const PnProgress&)> startupText;
        std::function<void()> audioDeviceAdded;
        std::function<void()> audioDeviceRemoved;
        std::function<void(double)> tempo;
        std::function<void(std::span<const PnStripChange>)> stripChange;
    } callbacks;

    pelion::SongData song;
    std::string path;           // of the concert, or empty
    void* nsDocument = nullptr;

    pelion::ProjectData data() const;
    // Replaces everything.
    void setData(pelion::ProjectData data);
    void clear();

    // ---- Strips

    const pelion::Strips& strips() const { return m_strips; }
    pelion::Strip* find(int32_t instance) const;
    // Null when there is one already, or too many.
    pelion::Strip* create(int32_t type, int32_t index);
    void remove(int32_t instance);

    // The strip as any thread may use it; null when there never was one.
    pelion::LiveStrip* live(int32_t instance) const;
    // A value that only the main thread can set. Any thread; dropped when too many wait.
    void setSoon(const PnStripChange& where, int32_t value) { (void)m_wanted.tryAdd({ where, value }); }

    // Changes a strip's settings, and lets the engine follow.
    void setNumChannels(pelion::Strip& strip, int32_t count);
    void setInput(pelion::Strip& strip, const PnStripInput& input);
    void setInputBypassed(pelion::Strip& strip, bool isBypassed);
    void setOutput(pelion::Strip& strip, const PnStripOutput& output);
    void setSend(pelion::Strip& strip, size_t send, const PnSend& value);
    void setPanLaw(int32_t law);
    void setTempo(double bpm);
    void setActive(pelion::Strip& strip, bool isActive, int32_t milliseconds);
    bool setParam(pelion::Strip& strip, int32_t slot, int32_t index, int32_t value);

    pelion::StripData dataOf(const pelion::Strip& strip) const;
    // All but its number, and its name on request.
    void fill(pelion::Strip& strip, pelion::StripData data);

    // ---- Plug-ins

    // Puts a plug-in into the slot, in place of what was there. False when it cannot be loaded; an unknown one is kept.
    bool setPlugIn(pelion::Strip& strip, size_t slot, std::optional<pelion::PlugInData> plugIn);

    // ---- The engine

    void engineDidStart();
    void engineWillStop();
    void engineDidReset();
    void setActiveProject(bool isActive);
    void idle();
    // An instrument file has been loaded, or could not be. True when the user has to be told of that.
    bool instrumentCame(const std::string& file);

private:
    void load(pelion::Strip& strip, size_t slot);
    void unload(pelion::Strip& strip, size_t slot);
    void updateSound();
    void updateSolo();
    void reportChanges();
    void showProgress();

    HandoffQueue<WantedValue> m_wanted { 255 };

    pelion::Strips m_strips;
    std::vector<pelion::UnknownChunk> m_unknown;
    bool m_isActive = false;
    uint64_t m_progressShown = 0;  // microseconds
    std::unique_ptr<pelion::ProjectSound> m_sound;

    static constexpr size_t kMostStrips = 256;  // of each type
    std::array<std::array<std::atomic<pelion::LiveStrip*>, kMostStrips>, kPnNumStripTypes> m_live {};
    std::vector<std::unique_ptr<pelion::LiveStrip>> m_liveStrips;
};
