// The tuner's face: the name of the note that sounds, its octave, a row of lights for how far it is off, and the pitch
// of the A. WsLDHUD shows it in place of the layout.
#pragma once

#include <QSizeF>
#include <atomic>
#include <functional>
#include <optional>

#include "corvina/Source/Workspace/Controls/Tuner/TunerLights.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsLDHUD.h"
#include "platform/model/observing/Observation.h"

class WsStandardWorkspace;
class WsTextAutoSizing;

// A reading of the tuner.
struct TunerReading {
    int note = 0;  // 1 to 12 for C to B; 0 for none
    float cents = 0;
    int octave = 0;
};

class WsPTunerPlugin : public WsHUDObject {
public:
    // Called at each tick, on the calculate thread. Returns nullopt while there is no tuner.
    using Source = std::function<std::optional<TunerReading>()>;

    // Main thread only. The workspace must outlive this object.
    WsPTunerPlugin(WsStandardWorkspace& workspace, Source source);
    ~WsPTunerPlugin() override;

    void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& transform, bool regenerate) override;
    void draw(GLContext& gl, WsGLRenderer& renderer) override;

private:
    void place(const WsMatrix& transform);
    void showReference();
    void show(const TunerReading& reading);

    struct Text {
        std::shared_ptr<WsTextAutoSizing> renderer;
        float center;  // in units of the mesh, upwards
        QSizeF size;
    };

    WsStandardWorkspace& m_workspace;
    const Source m_source;
    const std::array<Text, 5> m_texts;
    TunerLights m_lights;
    TunerReading m_shown {-1, 0, 0};
    WsMatrix m_renderMatrix;
    std::atomic<bool> m_hasNewReference = true;
    Observation m_referenceObservation;
};
