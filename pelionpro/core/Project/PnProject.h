// A project: the object behind PNDOCUMENT. It holds the strips and, while it is active and the engine is running, a
// ProjectSound that plays them. Main thread only, unless noted.
//
// Each section below has a file of its own, such as PnProjectSettings.cpp. The first ones are in PnProject.cpp.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"
#include "pelionpro/core/Files/FileCollector.h"
#include "pelionpro/core/Listening/FeedbackWatch.h"
#include "pelionpro/core/Listening/Tuner.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/ProjectData.h"
#include "pelionpro/core/Project/ProjectSound.h"
#include "pelionpro/core/Project/Solo.h"
#include "pelionpro/core/Time/Metronome.h"
#include "pelionpro/core/Time/Transport.h"
#include "pelionpro/core/Tuning/ProjectTuning.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Published.h"

struct PnProgress {
    double value = 0;
    std::string text;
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
        std::function<void(const PnProgress&)> progress;
        std::function<void()> audioDeviceAdded;
        std::function<void()> audioDeviceRemoved;
        std::function<void()> plugInsReloaded;
        std::function<void(double)> tempo;
        std::function<void(bool)> playStop;
        std::function<void(const PnParameterChange&)> parameterChange;
        std::function<void(std::span<const PnStripChange>)> stripChange;
        std::function<void()> feedbackDetected;
    } callbacks;

    pelion::SongData song;        // tempo as reported to plug-ins; the meter is in the transport
    pelion::Transport transport;  // thread-safe
    pelion::ProjectTuning tuning;
    HandoffQueue<PnParameterChange> parameterChanges { 1023 };  // added by any thread
    std::string path;           // path of the concert, or empty
    pelion::FileCopies copies;  // copies of its files, to which the saved project refers
    std::map<std::string, std::string> originals;  // see ProjectData
    std::set<std::string> filesNotCopied;          // of which the last save has told the user, or an earlier one
    pelion::UsedFiles knownFiles;  // all files that it has used since it was opened, as undo may restore them
    std::map<std::string, std::string> foundPlaces;            // of these files, by PnDocumentFindMovedFiles()
    std::set<std::string> chosenFiles;                         // that the user himself has chosen since it was opened
    std::optional<pelion::FileCollector::Kinds> consolidates;  // if set, overrides the flags for the next save
    // The path that the saved project uses for a file: that of its copy, if there is one.
    std::string storedPath(const std::string& file) const;
    AutosavedSounds autosavedSounds;
    void* nsDocument = nullptr;
    std::vector<uint8_t> interfaceSettings;  // see PnApogee.h

    pelion::ProjectData data(bool isBackup = false) const;  // see PnDocumentGetData()
    // Replaces everything. Calls `isCancelled` before each strip; if it returns true, removes all and returns false.
    bool setData(pelion::ProjectData data, const std::function<bool()>& isCancelled = {});
    void clear();

    // ---- Strips

    const pelion::Strips& strips() const { return m_strips; }
    pelion::Strip* find(int32_t instance) const;
    // Returns null if the strip exists already or the limit is reached.
    pelion::Strip* create(int32_t type, int32_t index);
    void remove(int32_t instance);
    // Loads everything except the strip's number. Plug-ins that are already there keep playing.
    void fill(pelion::Strip& strip, pelion::StripData data);

    // The thread-safe part of a strip; null if the strip has never existed.
    pelion::LiveStrip* live(int32_t instance) const;

    // ---- Settings

    // These change a setting and update the engine.
    void setNumChannels(pelion::Strip& strip, int32_t count);
    void setInput(pelion::Strip& strip, const PnStripInput& input);
    void setInputBypassed(pelion::Strip& strip, bool isBypassed);
    void setInputCut(pelion::Strip& strip, bool isCut);
    void setOutput(pelion::Strip& strip, const PnStripOutput& output);
    void setSend(pelion::Strip& strip, size_t send, const PnSend& value);
    void setActive(pelion::Strip& strip, bool isActive, int32_t milliseconds);
    std::atomic<bool> holdsOutside = false;  // see PnStripsHoldOutside()
    bool setParam(pelion::Strip& strip, int32_t slot, int32_t index, int32_t value);
    // Call it after a solo has changed. Any thread, inside an EnginePass.
    void applySolo(CDriver* engine) const;
    // See PnStripsWake().
    void wakeAhead(std::span<const int32_t> instances);
    void setPanLaw(int32_t law);
    void setTempo(double bpm);
    void setMetronome(const pelion::MetronomeSettings& settings);

    // ---- Listening: the tuner and feedback protection

    void setTuner(const pelion::TunerSettings& settings);
    std::atomic<float> tunedFrequency = 0;  // any thread
    // Call it after feedback protection has changed for any strip.
    void updateFeedbackWatches();
    void feedbackCame(pelion::Strip& input, uint32_t channels) const;

    // ---- Own sounds, while another sound is compared with them

    // The strip's own settings, even while another sound is being compared.
    pelion::StripData dataOf(const pelion::Strip& strip) const;
    // While another sound is compared: takes over what events have set in plug-ins, also to the value that was heard.
    void takeMoves(pelion::Strip& strip) const;
    pelion::StripData heardDataOf(const pelion::Strip& strip) const;

    // ---- Plug-ins

    // Replaces the plug-in in a slot. Returns false if it cannot be loaded. The data of unknown plug-ins are kept.
    bool setPlugIn(pelion::Strip& strip, size_t slot, std::optional<pelion::PlugInData> plugIn);

    // See PnInsertRearrange. The moves must be valid.
    void rearrange(std::span<const PnSlotMove> moves);
    // Ends what loopers are recording, so that it belongs to their settings.
    void endTakes();
    // Loads plug-ins that were not installed when the project was opened.
    void loadMissing();
    // Called when an instrument file was loaded or has failed. Returns true if the user must be told about a failure.
    bool instrumentCame(const std::string& file);

    // ---- The engine

    void engineDidStart();
    void engineWillStop();
    void engineDidReset();
    void setActiveProject(bool isActive);
    // Whether a plug-in plays, such as a song, even if it is silent at the moment.
    bool isPlaying() const;

    // ---- Reports to the program

    void idle();
    // Part of idle().
    void reportChanges();

private:
    // Plug-ins are created before the MIDI lock is taken, as some take seconds, and then swapped in while it is held.
    using NewPlugIns = std::map<size_t, std::unique_ptr<pelion::PlugInSlot>>;  // by slot; null: empty slot
    bool make(const pelion::Strip& strip, int32_t channels, pelion::PlugInSlot& plugIn);
    // Adds replacements for plug-ins whose number of input channels will change.
    void makeFitting(pelion::Strip& strip, int32_t channels, NewPlugIns& plugIns);
    // Songs and loops play on, except in the slot for which the user has chosen another plug-in.
    void replace(pelion::Strip& strip, NewPlugIns plugIns, std::optional<size_t> chosen = {});
    void fitPlugIns(pelion::Strip& strip);
    void play(pelion::Strip& strip, size_t slot);
    void take(pelion::Strip& strip, size_t slot);
    void move(std::span<const PnSlotMove> moves, pelion::Strip& origin, pelion::Strip& target);
    bool changesOrder(std::span<const PnSlotMove> moves) const;
    void updateSound();
    void updateTuner();
    void updateSolo();
    void applyTempo();
    void reportTime();
    void reportFeedback();
    void endListening();
    void showProgress();
    // While another sound is compared: sets the parameter in the strip's own sound, too.
    static void moveOwnSound(pelion::Strip& strip, int32_t slot, int32_t index);

    pelion::Strips m_strips;
    std::vector<pelion::UnknownChunk> m_unknown;
    bool m_isActive = false;
    uint64_t m_progressShown = 0;  // microseconds
    std::unique_ptr<pelion::ProjectSound> m_sound;
    std::unique_ptr<pelion::Metronome> m_metronome;  // exists together with m_sound
    pelion::MetronomeSettings m_metronomeSettings;
    std::unique_ptr<pelion::Tuner> m_tuner;  // exists while the tuner is on and m_sound exists
    pelion::TunerSettings m_tunerSettings;
    // by input strip; exist together with m_sound
    std::map<int32_t, std::unique_ptr<pelion::FeedbackWatch>> m_feedbackWatches;
    struct Playing {
        bool transport = false;
        bool songs = false;
        bool operator==(const Playing&) const = default;
    };
    Playing m_reportedPlaying;
    bool m_hasSongMoved = false;  // its Play button, by itself
    Published<pelion::SoloRouting> m_soloRouting;

    static constexpr size_t kMostStrips = 256;  // of each type
    std::array<std::array<std::atomic<pelion::LiveStrip*>, kMostStrips>, kPnNumStripTypes> m_live {};
    std::vector<std::unique_ptr<pelion::LiveStrip>> m_liveStrips;
};

namespace pelion {

// Returns null if there is no such strip or slot, or the slot is empty. The document may be null, too.
PlugInSlot* slotAt(PNDOCUMENT document, int32_t instance, int32_t slot);

}  // namespace pelion
