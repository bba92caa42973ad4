// An LV2 plug-in as a node of the engine. Its description answers all questions; the code is loaded by Load. Threads:
// see MDPlug.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "frameworks/KxAudioUnitSupport/Instance.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "kxaudioengine/Engine/PlugIns/AutomationListener.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "platform/base/HangWatch.h"

namespace lv2 {
class OwnWindow;
}

namespace pelion {

class Transport;
struct Lv2PlugIn;

class Lv2Node final : public MDPlug {
public:
    explicit Lv2Node(std::shared_ptr<const Lv2PlugIn> plugIn);
    ~Lv2Node() override;

    // The song that the plug-in follows; set before it plays. Without one it hears the engine's tempo.
    const Transport* transport = nullptr;
    // Of the concert that is being read or written: files in there are found again when it moves. Main thread.
    static std::filesystem::path concertFolder;

    const lv2::PlugIn& about() const { return m_about; }
    // It hangs, and is played no more. Nobody may run its code again, also not that of its window.
    bool isStuck() const { return flags & kPlugStuck; }
    // Gives it a file for one of PlugIn::files, and tells the paths that all of them have, or "".
    bool playFile(size_t property, const std::string& path);
    std::vector<std::string> playedFiles() const;

    // Null when it has none, or it fails. To be closed before the node ends. A parent is a window of the X server.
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
    Long GetProgram() override { return m_program; }
    Long SetProgram(Long program) override;
    // The size, and then the bytes of the same moment.
    Long GetSettings(void* settings) override;
    Long SetSettings(const void* settings, Long size, Long mode) override;
    Long SettingsCompatible(const void* settings) override;
    Long GetUsedFiles(std::vector<CFileRef>& files) override;
    using MDPlug::GetUsedFiles;

    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long UnLoad() override;
    Long Prime() override;
    Long Idle() override;
    void SetTempo(float tempo) override { m_tempo = tempo; }
    void MidiEvent(const MidiRegion* event, bool live) override;
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;

private:
    struct Form {
        Long inputs = 0;
        Long outputs = 0;
        Long outputBuses = 1;
    };
    // A control as numbers from 0 to the limit show it; the port's own value is finer.
    class Scale;

    const lv2::Port* portOf(short control) const;
    Scale scaleOf(short control) const;
    Long formatOfExtraBus(Long bus) const;
    bool finishWork(std::chrono::milliseconds longest);
    bool restore(const std::function<bool(lv2::Instance&)>& change, bool overlaps);
    bool take(const lv2::Settings& stored, const std::filesystem::path& folder);
    Long takePreset(Long program, const lv2::Settings& controls);
    void takeWaiting();
    bool beginAnew();
    Long reportedLatency() const;
    void forgetEvents();
    lv2::Settings settings() const;
    void keepMissing(const lv2::Settings& stored, const std::vector<std::string>& files);

    lv2::SongPosition songPosition();
    void tellPosition();
    void tellEvents(Long begin, Long frames);
    void tellMidi(int32_t frame, const MidiRegion& event);
    void hear(const MDPlugInputBusList* inputs, Long done, Long frames);
    void whisper(lv2::Instance& instance, Long frames) const;
    void sound(const MDPlugOutputBusList& outputs, Long done, Long frames);

    const std::shared_ptr<const Lv2PlugIn> m_plugIn;
    const lv2::PlugIn& m_about;
    std::vector<Form> m_forms;
    // By their ports: the signal's channels, and an instrument's further outputs.
    std::vector<size_t> m_inputs;
    std::vector<size_t> m_outputs;
    int m_latencyPort = -1;

    lv2::Instance::Controls m_controls;
    // Two where a mono effect works on stereo.
    std::vector<std::unique_ptr<lv2::Instance>> m_instances;
    std::unique_ptr<HangWatch> m_watch;
    bool m_hasToldStuck = false;
    AutomationListener m_listener;
    Long m_rate = 44100;
    Long m_longestBlock = 0;
    Long m_program = 0;
    std::vector<uint8_t> m_snapshot;
    mutable lv2::Settings m_lastSettings;  // for when it is stuck, and cannot be asked
    // What it gets when it has loaded what it was given before. Until then it plays on.
    std::optional<lv2::Settings> m_waitingSettings;
    std::filesystem::path m_waitingFolder;  // of their concert
    std::optional<Long> m_waitingProgram;
    lv2::Settings m_waitingControls;  // that stand otherwise than in this preset
    // A file that is not there now is stored again, unless the plug-in has been given another one in the meantime.
    struct MissingFile {
        lv2::StateProperty property;
        lv2::UsedFile file;
        std::vector<uint8_t> inItsPlace;
    };
    std::vector<MissingFile> m_missingFiles;

    std::atomic<float> m_tempo = 120;
    std::atomic<Long> m_latency = 0;
    std::atomic<bool> m_mustTellPosition = true;
    std::atomic<bool> m_isBroken = false;  // it has made samples that are no numbers, and must begin anew
    std::atomic<bool> m_hasOldEvents = false;  // from before it began anew
    uint64_t m_lastRepair = 0;

    // The playing thread's.
    std::vector<MidiRegion> m_events;
    lv2::SongPosition m_toldPosition;
    uint32_t m_toldChange = 0;
};

}  // namespace pelion
