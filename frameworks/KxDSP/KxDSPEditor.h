// Interface between a plug-in's controls and the host's editor window. Returned by CPlugIn::MakeEditorNSView; owned by
// the plug-in and valid until CloseEditor. Positions range from 0 to the limit, and can have a finer resolution than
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

    // Call it when the user has moved a control: sets the value and notifies the plug-in's host.
    virtual void move(int32_t control, int32_t position) = 0;

    // Changes when texts may have changed without a change of positions.
    virtual uint32_t revision() const { return 0; }
};
