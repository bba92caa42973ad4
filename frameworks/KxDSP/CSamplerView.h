// The sampler's editor: connects the sampler (through CSamplerViewCallbacks) with the host's window (as a KxDSPEditor).
// Main thread only, unless noted.
#pragma once

#include <atomic>
#include <memory>

#include "frameworks/KxDSP/KxDSPEditor.h"

// Positions are those of the editor, which has a finer resolution than the sampler for some controls.
class CSamplerViewCallbacks {
public:
    virtual ~CSamplerViewCallbacks() = default;

    virtual int32_t GetControlValueLimit(int32_t control) = 0;
    virtual int32_t GetControlValueDefault(int32_t control) = 0;
    virtual int32_t GetControlValue(int32_t control) = 0;
    virtual void SetControlValue(int32_t control, int32_t position) = 0;
    virtual std::string GetControlValueString(int32_t control, int32_t position) = 0;
    virtual std::string GetControlUnit(int32_t control) = 0;
    virtual std::string GetControlName(int32_t control) = 0;
    virtual std::string GetControlNameConstPtr(int32_t control, bool isShort) = 0;
    virtual std::optional<int32_t> MapStringToFaderPosition(int32_t control, const std::string& text) = 0;
    virtual int32_t GetControlFlags(int32_t control) = 0;

    virtual void SendAutomation(int32_t control, int32_t hint) = 0;

    // ---- Offered: Corvina does not call these ----

    // Forwarded to the host's list of instruments.
    virtual void ManagerRequestA(int32_t a, int32_t b, int32_t c) = 0;
    virtual void ManagerRequestB(int32_t a, int32_t b, int32_t c) = 0;
    virtual int32_t GetActiveVoiceCount() = 0;
    // Returns false if the options of the sampler's variant cannot be used with its instrument.
    virtual bool QueryEditorOption() = 0;
};

class CSamplerView : public KxDSPEditor {
public:
    // `category` and `variant` are 0 for the plain sampler. The view owns the callbacks.
    using MakeCallbacks = CSamplerViewCallbacks* (*)(void* sampler);
    CSamplerView(MakeCallbacks makeCallbacks, void* sampler, int32_t category, int32_t variant);

    // ---- For the sampler

    KxDSPEditor* MakeEditorNSView(int32_t kind);
    void CloseEditor() { m_isOpen = false; }
    // The sampler has moved a control. Thread-safe.
    void SetFaderPos(int32_t control, int32_t position);
    // Suspends redrawing of the window between calls with true and false. Can be nested. Thread-safe.
    void SetShellBlock(bool isBlocked);
    // The control's flags. Samplers for one kind of instrument hide all but a few controls.
    int32_t GetFaderFlags(int32_t control);

    // ---- For the window

    int32_t limit(int32_t control) override { return m_sampler->GetControlValueLimit(control); }
    int32_t position(int32_t control) override { return m_sampler->GetControlValue(control); }
    int32_t defaultPosition(int32_t control) override { return m_sampler->GetControlValueDefault(control); }
    std::string text(int32_t control, int32_t position) override;
    std::optional<int32_t> positionOfText(int32_t control, const std::string& text) override;
    void move(int32_t control, int32_t position) override;
    uint32_t revision() const override { return m_revision; }

private:
    const std::unique_ptr<CSamplerViewCallbacks> m_sampler;
    const bool m_showsFewControls;
    std::atomic<bool> m_isOpen = false;
    std::atomic<int32_t> m_numBlocks = 0;
    std::atomic<uint32_t> m_revision = 0;
};
