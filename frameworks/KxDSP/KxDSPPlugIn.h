// The host's interface to a plug-in of the library. CDSPLibLoader creates it; the host then calls SetHost,
// SelectConfiguration, SetSampleRate, SetBlockSize and Start. Most plug-ins derive from ControlledPlugIn.
//
// Threads: Process, SetBlockFloats and MidiEvent are called on the real-time thread; control values, limits and texts
// are thread-safe; everything else is called on the main thread. Controls are numbered from 1.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "frameworks/KxCore/core/AudioBusFormat.h"

class CHost;
class KxDSPDataSource;
class KxDSPEditor;

// Arguments for processing one block. The lists contain the channels of all buses, each bus in the order of
// channelOrder(). Output buffers may equal input buffers.
struct KxDSPProcessRecord {
    int32_t position = 0;  // wraps around, see WrappedPosition.h
    int32_t frames = 0;
    float** inputs = nullptr;
    float** outputs = nullptr;
};

struct KxDSPMidiEvent {
    int32_t time = 0;
    uint8_t status = 0;  // status byte without the channel
    uint8_t channel = 0;
    uint8_t data1 = 0;
    uint8_t data2 = 0;
    float value = 0;
};

// Points with coordinates from 0 to 1. The arrays are owned by the plug-in, and valid until the next call.
struct KxDSPPath {
    std::span<float> x;
    std::span<float> y;
};

class KxDSPPlugIn {
public:
    virtual ~KxDSPPlugIn() = default;

    // ---- Setup

    void SetHost(CHost* host) { m_host = host; }
    using MessageCallback = void (*)(void* refCon, unsigned long message);
    void SetMessageCallback(MessageCallback callback, void* refCon)
    {
        m_messageCallback = callback;
        m_messageRefCon = refCon;
    }

    virtual int32_t GetNumConfigurations() const = 0;
    virtual int32_t GetNumInputBuses(int32_t /*configuration*/) const { return IsGenerator() ? 0 : 1; }
    virtual int32_t GetNumOutputBuses(int32_t /*configuration*/) const { return 1; }
    virtual TAudioBusFormat GetInputBusFormat(int32_t configuration, int32_t bus) const = 0;
    virtual TAudioBusFormat GetOutputBusFormat(int32_t configuration, int32_t bus) const = 0;
    virtual void SelectConfiguration(int32_t configuration) = 0;

    virtual void SetSampleRate(float) {}
    // SetBlockSize: the maximum block size for Process. SetMaxFrames: the device's buffer size.
    virtual void SetBlockSize(int32_t /*frames*/) {}
    virtual void SetMaxFrames(int32_t /*frames*/) {}
    virtual void SetTempo(double /*bpm*/) {}
    virtual void SetOnBus(bool) {}
    // Returns 0 if the plug-in is ready to process.
    virtual int32_t Start() { return 0; }
    // Called when processing has ended, until Prime() is called. Ends any recording of the plug-in.
    virtual void Stop() {}

    // ---- Properties

    virtual std::string GetName() const = 0;
    virtual std::string GetMenuName() const { return GetName(); }
    virtual std::string GetCategory() const { return {}; }
    virtual bool IsGenerator() const { return false; }
    virtual int32_t GetLatency() const { return 0; }  // in frames; thread-safe
    // Other properties, by the host's selector; negative: the host uses its default. Thread-safe.
    virtual int32_t GetInfo(int32_t /*selector*/) const { return -1; }
    virtual int32_t GetInfoCount() const { return 0; }
    virtual int32_t GetInfoAt(int32_t /*index*/) const { return 0; }

    // ---- Processing

    // Resets the audio state. Not called during processing.
    virtual void Prime() {}
    virtual void TouchMemory() {}
    virtual void Process(const KxDSPProcessRecord& block) = 0;
    // Sets the tuning, in cents for each of the 128 keys.
    virtual void SetBlockFloats(const float*) {}
    virtual void MidiEvent(const KxDSPMidiEvent&) {}
    virtual void SetFreezeBypass() {}
    virtual void DelFreezeBypass() {}
    virtual void Idle() {}
    // In percent; below 100: there is more work to do in Idle.
    virtual double GetIdleLoad() const { return 100; }

    // ---- Controls. Values range from 0 to the limit, which is 0 for unused numbers

    // The highest control number + 1.
    virtual int32_t GetControlCount() const = 0;
    virtual int32_t GetControlLimit(int32_t control) const = 0;
    virtual int32_t GetControlFlags(int32_t control) const = 0;
    virtual std::string GetControlName(int32_t control) const = 0;
    virtual std::string GetControlPath(int32_t control) const = 0;
    virtual std::string GetControlUnit(int32_t control) const = 0;
    virtual std::string GetControlValueText(int32_t control, int32_t value) const = 0;
    virtual std::optional<int32_t> ParseValueText(int32_t control, const std::string& text) const = 0;
    // In the control's unit; ConvertToValue converts it to the nearest value.
    virtual float GetControlDefault(int32_t control) const = 0;
    virtual std::optional<int32_t> ConvertToValue(int32_t control, float quantity) const = 0;
    virtual int32_t GetControlValue(int32_t control) const = 0;
    virtual void SetControlValue(int32_t control, int32_t value) = 0;

    // ---- Settings

    virtual std::vector<uint8_t> GetSettings() const = 0;
    // Only needs the first kSettingsHeaderSize bytes.
    static constexpr size_t kSettingsHeaderSize = 12;
    virtual bool SettingsCompatible(const void* settings) const = 0;
    // Returns false, and changes nothing, if the data are damaged or belong to another plug-in.
    virtual bool SetSettings(std::span<const uint8_t> settings, int32_t flags) = 0;
    virtual std::optional<std::string> GetFactorySettingName(int32_t /*index*/) const { return std::nullopt; }
    virtual int32_t GetProgram() const { return 0; }
    virtual int32_t SetProgram(int32_t) { return 0; }

    virtual std::vector<std::string> GetUsedFiles() const { return {}; }
    // The files that saved settings refer to. Empty if the data are damaged or belong to another plug-in.
    virtual std::vector<std::string> GetUsedFilesOfSettings(std::span<const uint8_t> /*settings*/) const { return {}; }
    virtual int32_t SetUsedFiles(const std::vector<std::string>& /*paths*/) { return 0; }

    // ---- Displays

    virtual KxDSPEditor* MakeEditorView() { return nullptr; }
    virtual void CloseEditor() {}
    // See KxDSPDataSources.h.
    virtual KxDSPDataSource* MakeViewDataSource(int /*kind*/) { return nullptr; }
    virtual KxDSPPath GetXYPath(int32_t /*kind*/) { return {}; }

    // ---- For processing on another machine. Not used by any plug-in of this library

    static void* GetStdGUIDataSource() { return nullptr; }
    virtual void* GetNodeDataSource() { return GetStdGUIDataSource(); }
    virtual void SetNodeDataSource(void* /*source*/) {}
    virtual void SetNodeProcessing(bool /*isRemote*/) {}

    // ---- Offered: Corvina does not call these ----

    virtual int32_t GetRegionGate() const { return 0; }
    virtual void ExtParsVisibilityChange(bool /*isVisible*/) {}
    // Renders into the ImageStore and returns the image's id; 0: no image.
    virtual int32_t RenderMiniGraphic(const char* /*category*/, int32_t /*width*/, int32_t /*height*/) { return 0; }
    virtual void HostHookA(int32_t) {}
    virtual void HostHookB(int32_t) {}
    virtual float HostQueryFloat(int32_t) { return 1; }

protected:
    // Null before SetHost is called.
    CHost* host() const { return m_host; }
    // Notifies the host that the property with this selector has changed.
    void sendMessage(unsigned long selector) const
    {
        if (m_messageCallback)
            m_messageCallback(m_messageRefCon, selector);
    }

private:
    CHost* m_host = nullptr;
    MessageCallback m_messageCallback = nullptr;
    void* m_messageRefCon = nullptr;
};
