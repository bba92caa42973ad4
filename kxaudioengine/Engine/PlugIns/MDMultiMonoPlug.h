// Runs a mono or stereo plug-in on a surround stream, with one instance for each channel or pair of channels.
//
// Channels are linked in groups whose instances share their settings: 0 to 2 are the groups A to C; group 6 + c only
// contains channel c. Control k of group g has the number g * stride + k. Threads: see MDPlug; control values may be
// set from any thread.
#pragma once

#include <functional>
#include <span>

#include "kxaudioengine/Engine/PlugIns/AutomationListener.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

inline namespace kxaudioengine {

// Location of the first group's settings within a wrapper's settings.
struct MultiMonoSettingInfo {
    Long offset = 0;
    Long size = 0;
};

}  // namespace kxaudioengine
// Returns false for damaged settings and those of other plug-ins; `info` then covers all of the bytes.
bool MultiMonoSettingGetInfo(MultiMonoSettingInfo* info, const void* settings, Long size);

class MDMultiMonoPlug : public MDPlug {
public:
    static constexpr int kNumGroups = 17;
    static constexpr short kInfoStride = 546;

    // Returns null if `makeInstance` returns null.
    using MakeInstance = std::function<std::shared_ptr<MDPlug>()>;
    static std::shared_ptr<MDMultiMonoPlug> make(MakeInstance makeInstance);
    ~MDMultiMonoPlug() override;

    void SetChannelBypass(TChannelID channel, int bypassed) override;
    Long GetChannelBypass(TChannelID channel) override;
    // Moves a channel to a group, whose settings it adopts. Ignores invalid groups.
    void SetChannelGroup(TChannelID channel, TGroupID group) override;
    TGroupID GetChannelGroup(TChannelID channel) override;

    Long PlugName(short size, char* name) override { return first().PlugName(size, name); }
    Long PlugMenuName(short size, char* name) override { return first().PlugMenuName(size, name); }
    Long PlugInfo(short selector) override;
    std::string PlugInfoText(short selector) override { return first().PlugInfoText(selector); }
    Long GetNumBuses(Long configuration, Long ofInput) override;
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override;

    Long GetControlName(short control, short size, char* name) override;
    Long GetControlPath(short control, short size, char* path) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long GetControlFlags(short control) override;
    Long GetControlUnit(short control, short size, char* unit) override;
    Long GetControlValueLimit(short control) override;
    Long GetControlValue(short control) override;
    Long SetControlValue(short control, Long value) override;
    void SetAutomationCallBack(AutomationCallback callback, void* refCon) override;

    Long GetProgram() override { return first().GetProgram(); }
    Long SetProgram(Long program) override;
    Long GetSettings(void* settings) override;
    // Accepts settings of a wrapper, or of the wrapped plug-in, which are then applied to all channels.
    Long SetSettings(const void* settings, Long size, Long mode) override;
    Long SettingsCompatible(const void* settings) override;
    Long GetUsedFiles(std::vector<CFileRef>& files) override { return first().GetUsedFiles(files); }
    Long GetUsedFiles(const void* settings, Long size, std::vector<CFileRef>& files) override;
    Long SetUsedFiles(const std::vector<CFileRef>& files) override { return first().SetUsedFiles(files); }

    // The editor stays valid when channels are regrouped.
    void* MakeEditorNSView(Long kind, TGroupID group) override;
    void CloseEditor() override;
    Long BlitMiniGraphic(Long left, Long top, Long width, Long height, void* target) override;
    Long GetXYPath(Long kind, Long& count, float** x, float** y) override;

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
        Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long UnLoad() override;
    Long Prime() override;
    Long Idle() override;
    void SetTempo(float tempo) override;
    Long GetRegionGate() override { return first().GetRegionGate(); }
    void SetFreezeBypass() override;
    void DelFreezeBypass() override;
    void setStream(MDStream* newStream) override;

private:
    // By channel slot; a stereo instance is in the first slot of its pair. Immutable after publication.
    using Instances = std::array<std::shared_ptr<MDPlug>, kNumChannelSlots>;
    class Use;
    class Editor;
    struct GroupControl {
        int group = 0;
        short control = 0;
    };
    struct Channel {
        MDMultiMonoPlug* owner = nullptr;
        Relaxed<int> group = 0;
        std::atomic<bool> isBypassed = false;
    };

    MDMultiMonoPlug(MakeInstance makeInstance, std::shared_ptr<MDPlug> first);

    MDPlug& first() const { return *(*m_instances.load())[0]; }
    std::vector<MDPlug*> allInstances() const;
    MDPlug* firstOfGroup(const Instances& instances, int group) const;
    std::optional<GroupControl> split(const Instances& instances, short control) const;
    Long setUp(std::shared_ptr<MDPlug>& instance, int slot, TAudioBusFormat format);
    void publish(Instances instances);
    void pairAnew(int slot);
    Long setInGroup(const Instances& instances, GroupControl which, Long value);
    static void instanceDidChange(void* channel, Long control, TAutoCallbackHint hint);
    std::vector<uint8_t> writeSettings();
    void setChannels(std::span<const int> groups, std::span<const uint8_t> bypassed);
    void openEditor();
    void closeInstanceEditor();

    const MakeInstance m_makeInstance;
    bool m_isStereoCapable = false;
    std::array<Channel, kNumChannelSlots> m_channels;
    std::atomic<const Instances*> m_instances;  // owned
    mutable std::atomic<int> m_numUses = 0;
    AutomationListener m_listener;
    Long m_stride = 1;
    Long m_innerControlCount = 0;
    std::vector<uint8_t> m_measuredSettings;
    struct {
        Long blockSize = 1024;
        Long sampleRate = 44100;
        Long largestBlock = 1024;
    } m_load;
    std::unique_ptr<Editor> m_editor;
};
