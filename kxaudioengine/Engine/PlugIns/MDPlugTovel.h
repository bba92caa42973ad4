// Wraps a plug-in of the DSP library as an engine node, and acts as its host. Threads: see MDPlug and KxDSPPlugIn.
#pragma once

#include "frameworks/KxDSP/CHost.h"
#include "kxaudioengine/Engine/PlugIns/AutomationListener.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

class KxDSPPlugIn;

class MDPlugTovel : public MDPlug, public CHost {
public:
    static constexpr uint32_t kMakerCode = 0x51554C4E;  // 'QULN'

    // If `plugIn` is null, the node returns default values and cannot be loaded.
    MDPlugTovel(uint32_t plugInID, std::unique_ptr<KxDSPPlugIn> plugIn);
    ~MDPlugTovel() override;

    // Set it before processing starts, or leave it null. Must outlive the node.
    KxDSPSongClock* songClock = nullptr;

    KxDSPPlugIn* plugIn() const { return m_plugIn.get(); }

    // ---- CPlugIn

    Long PlugName(short size, char* name) override;
    Long PlugMenuName(short size, char* name) override;
    Long PlugInfo(short selector) override;
    std::string PlugInfoText(short selector) override;

    Long GetControlName(short control, short size, char* name) override;
    Long GetControlPath(short control, short size, char* path) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long GetControlValueFromString(short control, const std::string& text, Long& value) override;
    Long GetControlFlags(short control) override;
    Long GetControlUnit(short control, short size, char* unit) override;
    Long GetControlValueLimit(short control) override;
    Long GetControlValueDefault(short control) override;
    Long GetControlValue(short control) override;
    // Changes that the plug-in reports during this call are echoes: see AutomationEvent.
    Long SetControlValue(short control, Long value) override;

    Long GetFactorySettingName(int index, short size, char* name) override;
    Long GetProgram() override;
    Long SetProgram(Long program) override;
    Long GetSettings(void* settings) override;
    Long SetSettings(const void* settings, Long size, Long mode) override;
    Long SettingsCompatible(const void* settings) override;
    Long GetUsedFiles(std::vector<CFileRef>& files) override;
    Long GetUsedFiles(const void* settings, Long size, std::vector<CFileRef>& files) override;
    Long SetUsedFiles(const std::vector<CFileRef>& files) override;

    void* MakeEditorNSView(Long kind, TGroupID group) override;
    void CloseEditor() override;
    Long ExtParsVisibilityChange(bool visible) override;
    void* MakeViewDataSource(int kind) override;
    // Lets the host draw the graphic or, with kFeatureReducedEngine, copies it into the GImage `target`. Returns 1 on
    // success.
    Long BlitMiniGraphic(Long left, Long top, Long width, Long height, void* target) override;
    Long GetXYPath(Long kind, Long& count, float** x, float** y) override;

    void SetAutomationCallBack(AutomationCallback callback, void* refCon) override;
    Long GetNumBuses(Long configuration, Long ofInput) override;
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override;

    // ---- MDPlug

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    Long Prime() override;
    void TouchMemory() override;
    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long UnLoad() override;
    void SetIO(Long inputs, Long outputs, Long configuration) override;
    void SetTempo(float tempo) override;
    Long GetRegionGate() override;
    void MidiEvent(const MidiRegion* event, bool live) override;
    Long Idle() override;
    void SetFreezeBypass() override;
    void DelFreezeBypass() override;
    void BusPlacementChanged() override;
    void* GetNodeDataSource() override;
    void SetNodeDataSource(Long kind, void* source) override;
    void SetNodeProcessing(bool remote) override;
    void HostHookA(Long value) override;
    void HostHookB(Long value) override;
    float HostQueryFloat(Long value) override;

    // ---- CHost

    // Forwards reports of changed controls. An echo is a report of the value that SetControlValue is just setting: it
    // is dropped or, with kFeatureReducedEngine, forwarded with a negated hint.
    void AutomationEvent(Long control, Long hint) override;
    void ParameterChanged(Long control) override;
    KxDSPSongClock* GetSongClock() override { return songClock; }
    bool isHeard() const override;
    std::unique_ptr<KxDSPSoundFile> OpenSoundFile(const std::string& path, double sampleRate) override;
    std::string WriteSoundFile(double sampleRate, Long channels, int64_t frames, const SoundSupply& supply) override;
    void SoundFileIsStored(const std::string& path) override;
    void SoundFileFails(const std::string& path) override;
    float GetTuningReference() override;
    float GetChannelAngle(TAudioBusFormat format, Long index) override;
    const char* GetChannelLabelFor(TAudioBusFormat format, Long index) override;
    Long GetChannelSlot(TAudioBusFormat format, Long index) override;
    MDAudioDataProvider* CreateAudioDataProvider(const CFileRef& file) override;
    CFileRef* CopyProjectFolder() override;
    Long OpenFileDialog(
        Long type, Long options, const char* prompt, FileFilter filter, void* context, CFileRef* chosen) override;
    bool SaveFileDialog(Long type, const char* prompt, CFileRef* chosen) override;
    intptr_t SamplerAccess(SamplerRequest request, void* instrument, void* object, void* value) override;

private:
    Long infoOfPlugIn(short selector) const;
    void removeGraphic();

    AutomationListener m_listener;
    std::array<float*, 22> m_inputPointers {};
    std::array<float*, kMaxOutputChannels> m_outputPointers {};
    Long m_graphicId = 0;
    std::atomic<bool> m_isGraphicDirty = true;
    std::vector<uint8_t> m_measuredSettings;
    const std::unique_ptr<KxDSPPlugIn> m_plugIn;  // declared last, as it may call its host until it is destroyed
};
