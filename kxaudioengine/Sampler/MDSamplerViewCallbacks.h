// The interface between the sampler's editor and the sampler. Main thread only.
//
// In the editor, LFO rates range from 0 to 254: note values in the lower half, frequencies in the upper half. All other
// positions are the same as in the sampler.
#pragma once

#include "frameworks/KxDSP/CSamplerView.h"
#include "kxaudioengine/Engine/EngineTypes.h"

class MDSampler;

class MDSamplerViewCallbacks : public CSamplerViewCallbacks {
public:
    explicit MDSamplerViewCallbacks(MDSampler& owner) : m_owner(owner) {}

    Long GetControlValueLimit(Long control) override;
    Long GetControlValueDefault(Long control) override;
    Long GetControlValue(Long control) override;
    void SetControlValue(Long control, Long position) override;
    std::string GetControlValueString(Long control, Long position) override;
    std::string GetControlUnit(Long control) override;
    std::string GetControlName(Long control) override;
    std::string GetControlNameConstPtr(Long control, bool isShort) override;
    std::optional<Long> MapStringToFaderPosition(Long control, const std::string& text) override;
    Long GetControlFlags(Long control) override;
    void ManagerRequestA(Long a, Long b, Long c) override;
    void ManagerRequestB(Long a, Long b, Long c) override;
    Long GetActiveVoiceCount() override;
    bool QueryEditorOption() override;
    void SendAutomation(Long control, Long hint) override;

private:
    MDSampler& m_owner;
};

// `owner` is an MDSampler. The caller owns the result.
CSamplerViewCallbacks* MakeSamplerViewCallbacks(void* owner);

Long editorPositionOf(Long control, Long samplerPosition);
Long samplerPositionOf(Long control, Long editorPosition);
