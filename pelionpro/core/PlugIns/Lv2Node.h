// An LV2 plug-in as a node of the engine. Queries use its description; only Load() loads its code. Threads: see MDPlug.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "frameworks/KxAudioUnitSupport/Instance.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "kxaudioengine/Engine/PlugIns/AutomationListener.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "pelionpro/core/PlugIns/KeylessSound.h"
#include "pelionpro/core/PlugIns/PortScale.h"
#include "pelionpro/core/PlugIns/WaitingSettings.h"
#include "platform/base/HangWatch.h"

namespace lv2 {
class OwnWindow;
}

namespace pelion {

class Transport;
struct Lv2PlugIn;

class Lv2Node final : public MDPlug {
public:
    // `concertFolder` is the folder of the concert that is being read or written: paths in there are stored relative to
    // it. The variable must outlive the node.
    Lv2Node(std::shared_ptr<const Lv2PlugIn> plugIn, const std::filesystem::path& concertFolder);
    ~Lv2Node() override;

    // The song that the plug-in follows. Set it before processing starts. If null, the plug-in only gets the engine's
    // tempo.
    const Transport* transport = nullptr;

    // Tells the plug-in whether its patch is played. Thread-safe.
    void setInPlay(bool isInPlay) { m_keylessSound.isInPlay = isInPlay; }
    // Whether an effect ignores new tempos. Thread-safe.
    std::atomic<bool> keepsTempo = false;

    const lv2::PlugIn& about() const { return m_about; }
    // True if the plug-in has hung or thrown an exception while processing. It is then permanently bypassed, and its
    // code must not be called again, including that of its window.
    bool isStuck() const { return flags & kPlugStuck; }
    // The plug-in's own state, which is all of its settings but the controls. Main thread.
    std::vector<uint8_t> ownState() const;
    // Lets the plug-in load a file; `property` is an index into PlugIn::files.
    bool playFile(size_t property, const std::string& path);
    // The current path for each of PlugIn::files, or "".
    std::vector<std::string> playedFiles() const;

    // Opens the plug-in's own window inside `parent`, an X window. Returns null if it has none or opening fails. Close
    // it before the node is destroyed.
    std::unique_ptr<lv2::OwnWindow> openWindow(uintptr_t parent, std::function<void(int width, int height)> resize);

    Long PlugName(short size, char* name) override;
    Long PlugInfo(short selector) override;
    std::string PlugInfoText(short selector) override;
    Long GetNumBuses(Long configuration, Long ofInput) override;
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override;

    Long GetControlName(short control, short size, char* name) override;
    Long GetControlPath(short control, short size, char* path) override;
    Long GetControlUnit(short control, short size, char* unit) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long GetControlValueFromString(short control, const std::string& text, Long& value) override;
    Long GetControlFlags(short control) override;
    Long GetControlValueLimit(short control) override;
    Long GetControlValueDefault(short control) override;
    Long GetControlValue(short control) override;
    Long SetControlValue(short control, Long value) override;
    void SetAutomationCallBack(AutomationCallback callback, void* refCon) override { m_listener = {callback, refCon}; }

    // The factory settings are the plug-in's presets.
    Long GetFactorySettingName(int index, short size, char* name) override;
    Long GetProgram() override { return m_settings.program(); }
    Long SetProgram(Long program) override;
    // Call with null to get the size, then with a buffer to get the bytes of the same state.
    Long GetSettings(void* settings) override;
    Long SetSettings(const void* settings, Long size, Long mode) override;
    Long SettingsCompatible(const void* settings) override;
    Long GetUsedFiles(std::vector<CFileRef>& files) override;
    using MDPlug::GetUsedFiles;

    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long UnLoad() override;
    Long Prime() override;
    bool ringsAfterPrime() const override { return !isStuck(); }
    std::optional<float> playSilence(Long frames) override;
    Long Idle() override;
    void SetTempo(float tempo) override { m_tempo = tempo; }
    void MidiEvent(const MidiRegion* event, bool live) override;
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    // One configuration of buses; inputs and outputs are the channels of the main bus.
    struct Form {
        Long inputs = 0;
        Long outputs = 0;
        Long outputBuses = 1;
    };

    // Null if the user cannot set this control.
    const lv2::Port* portOf(short control) const;
    std::optional<PortScale> scaleOf(short control) const;
    Long formatOfExtraBus(Long bus) const;
    bool restart();
    void warmUp();
    Long reportedLatency() const;
    lv2::Settings currentSettings() const;

    // Real-time thread.
    void dropOldEvents();
    lv2::SongPosition songPosition(Long position);
    void sendPosition(Long begin, Long frames);
    void sendEvents(Long begin, Long frames);
    void sendMidi(int32_t frame, const MidiRegion& event);
    void fillInputs(const MDPlugInputBusList* inputs, Long done, Long frames);
    // The loudest sample in the outputs of the last run. A constant is no sound.
    float peak(lv2::Instance& instance, Long frames) const;
    void feedDcUntilSilent(lv2::Instance& instance, Long frames) const;
    void copyOutputs(const MDPlugOutputBusList& outputs, Long done, Long frames);
    void endKeylessSound(const MDPlugOutputBusList& outputs, Long done, Long frames);

    const std::shared_ptr<const Lv2PlugIn> m_plugIn;
    const lv2::PlugIn& m_about;
    const std::filesystem::path& m_concertFolder;
    std::vector<Form> m_forms;
    // Indices of the ports for the main bus, followed by an instrument's further outputs.
    std::vector<size_t> m_inputs;
    std::vector<size_t> m_outputs;
    int m_latencyPort = -1;

    lv2::Instance::Controls m_controls;
    // Two when a mono effect processes stereo.
    std::vector<std::unique_ptr<lv2::Instance>> m_instances;
    std::unique_ptr<HangWatch> m_watch;
    WaitingSettings m_settings;
    bool m_hasReportedStuck = false;
    AutomationListener m_listener;
    Long m_rate = 44100;
    Long m_longestBlock = 0;
    std::vector<uint8_t> m_snapshot;

    std::atomic<float> m_tempo = 120;
    std::atomic<Long> m_latency = 0;
    std::atomic<bool> m_mustSendPosition = true;
    std::atomic<bool> m_isBroken = false;      // its output was not finite: it must be restarted
    std::atomic<bool> m_hasOldEvents = false;  // m_events are from before a restart
    bool m_mustEndNotes = false;               // before a tail can run out
    uint64_t m_lastRepair = 0;

    // Real-time thread.
    std::vector<MidiRegion> m_events;
    lv2::SongPosition m_sentPosition;
    uint32_t m_sentJumps = 0;
    double m_countedBeats = 0;    // by the plug-in, at the end of the block
    KeylessSound m_keylessSound;  // of an instrument
    Long m_playedTo = 0;  // on the engine's timeline
};

}  // namespace pelion
