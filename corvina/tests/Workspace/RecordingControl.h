// A screen control that writes down what the stage asks of it.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "platform/model/archives/ClassRegistry.h"

inline namespace corvina_tests {

class RecordingControl : public WsPluginOpenGL {
public:
    RecordingControl()
    {
        [[maybe_unused]] static const bool once =
            (registerClass<RecordingControl, WsPluginOpenGL>("RecordingControl"), true);
    }

    QSizeF prototypeUnitSize() const override { return {10, 10}; }
    QSizeF minSize() const override { return {1, 1}; }

    // "v" for a press, "-" for a drag, "^" for a release and "o" for a turn of the wheel.
    Guarded<QString> played;
    std::atomic<int> calculations = 0;

protected:
    void mouseDown(const WsMouseEvent&) override { note('v'); }
    void mouseDragged(const WsMouseEvent&) override { note('-'); }
    void mouseUp(const WsMouseEvent&) override { note('^'); }
    void scrollWheel(const WsMouseEvent&) override { note('o'); }
    void calculateWithIntervalTransformMatrixRegenerate(double, const WsMatrix&, bool) override { ++calculations; }

private:
    void note(char letter)
    {
        played.update([=](QString& letters) { letters += letter; });
    }
};

}  // namespace corvina_tests
