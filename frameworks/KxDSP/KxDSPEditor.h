// A plug-in's controls as its window works them; the widgets are the host's. CPlugIn::MakeEditorNSView returns one,
// which belongs to the plug-in and is valid until CloseEditor. Positions run from 0 to the limit, and may be finer than
// the control's values. Main thread only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

class KxDSPEditor {
public:
    virtual ~KxDSPEditor() = default;

    virtual int32_t limit(int32_t control) = 0;
    virtual int32_t position(int32_t control) = 0;
    virtual int32_t defaultPosition(int32_t control) = 0;
    virtual std::string text(int32_t control, int32_t position) = 0;
    virtual std::optional<int32_t> positionOfText(int32_t control, const std::string& text) = 0;

    // The user has moved the control: sets it, and tells the plug-in's host.
    virtual void move(int32_t control, int32_t position) = 0;

    // Changes when texts may have changed though positions have not.
    virtual uint32_t revision() const { return 0; }
};
