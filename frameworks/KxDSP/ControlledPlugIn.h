// Base class for plug-ins whose controls are described by a table. It stores the values and implements texts, settings
// and the editor; the plug-in calls quantity() while processing.
//
// Format of the settings (32-bit big-endian numbers): 'KDSP', the plug-in's id, number of pairs, pairs of control and
// value, the paths of its files (each preceded by its length), and a CRC-32 of everything before it.
#pragma once

#include <atomic>
#include <memory>

#include "frameworks/KxDSP/ControlFlags.h"
#include "frameworks/KxDSP/KxDSPPlugIn.h"

struct KxDSPControl {
    enum class Scale { Switch, Linear, Logarithmic };

    std::string name;
    std::string path;  // path of its group
    std::string unit;
    Scale scale = Scale::Linear;
    int32_t limit = 0;  // 0: unused control number
    double minimum = 0;
    double maximum = 1;
    double initial = 0;  // default value, in the control's unit, like the two above
    int32_t flags = 0;   // ControlFlag, in addition to those that follow from the scale
    bool isStored = true;

    double quantityOf(int32_t value) const;
    int32_t valueOf(double quantity) const;
};

class ControlledPlugIn : public KxDSPPlugIn {
public:
    ~ControlledPlugIn() override;

    int32_t GetControlCount() const override { return int32_t(m_controls.size()); }
    int32_t GetControlLimit(int32_t control) const override { return described(control).limit; }
    int32_t GetControlFlags(int32_t control) const override;
    std::string GetControlName(int32_t control) const override { return described(control).name; }
    std::string GetControlPath(int32_t control) const override { return described(control).path; }
    std::string GetControlUnit(int32_t control) const override { return described(control).unit; }
    std::string GetControlValueText(int32_t control, int32_t value) const override;
    std::optional<int32_t> ParseValueText(int32_t control, const std::string& text) const override;
    float GetControlDefault(int32_t control) const override { return float(described(control).initial); }
    std::optional<int32_t> ConvertToValue(int32_t control, float quantity) const override;
    int32_t GetControlValue(int32_t control) const override;
    // Clamps the value to the limit.
    void SetControlValue(int32_t control, int32_t value) override;

    std::vector<uint8_t> GetSettings() const override;
    bool SettingsCompatible(const void* settings) const override;
    // Controls that are missing in the settings are set to their defaults; controls that are never stored keep their
    // values.
    bool SetSettings(std::span<const uint8_t> settings, int32_t flags) override;
    std::vector<std::string> GetUsedFilesOfSettings(std::span<const uint8_t> settings) const override;

    KxDSPEditor* MakeEditorView() override;
    void CloseEditor() override;

protected:
    // The table is indexed by control number, so its first entry is unused. It must outlive the plug-in.
    ControlledPlugIn(uint32_t plugInID, std::span<const KxDSPControl> controls);

    // For plug-ins that play files: the paths to save, and a callback with the saved paths after settings have been
    // loaded.
    virtual std::vector<std::string> filesToStore() const { return {}; }
    virtual void takeStoredFiles(const std::vector<std::string>& /*paths*/) {}

    // A control's value in its unit, and the number of changes so far, which must be read before the values.
    // Thread-safe.
    double quantity(int32_t control) const { return described(control).quantityOf(GetControlValue(control)); }
    uint32_t numChanges() const { return m_numChanges.load(std::memory_order_acquire); }

private:
    class Editor;
    const KxDSPControl& described(int32_t control) const;

    const uint32_t m_plugInID;
    const std::span<const KxDSPControl> m_controls;
    std::vector<std::atomic<int32_t>> m_values;
    std::atomic<uint32_t> m_numChanges = 1;
    std::unique_ptr<Editor> m_editor;
};
