// The units and the camera of the stage, and the mode that the window is in. Stored with the layout.
//
// Positions and sizes of screen controls count in blocks; a block is `buildingBlockSize` units of the stage.
// Thread-safe, but not real-time safe.
#pragma once

#include <QSizeF>
#include <atomic>

#include "corvina/Source/Models/WsWindowMode.h"
#include "platform/model/values/Object.h"

class WsViewState : public Object {
public:
    static constexpr float defaultBuildingBlockSize() { return 16; }
    static constexpr float adjustedFactor() { return 1.5F; }
    // A block in the units of meshes.
    static constexpr float blockSize() { return 0.005F; }
    static QSizeF defaultViewSize() { return {1680, 1050}; }

    // The size in pixels of the screen with the main window, as of the last update, which only the main thread can
    // make. Empty without a screen.
    static QSizeF screenSize();
    // Device pixels per logical pixel of that screen: 2 at a scale of 200 %.
    static float pixelRatio();
    static void updateScreenSize();

    WsViewState() { updatePrefValues(); }
    // Takes the viewing distance from the preferences.
    void updatePrefValues();

    WsWindowMode windowMode() const { return m_windowMode; }
    void setWindowMode(WsWindowMode mode) { m_windowMode = mode; }
    bool isInLayoutState() const { return m_windowMode == WsWindowMode::Layout; }
    bool isInEditState() const { return m_windowMode == WsWindowMode::Edit; }
    bool isInLiveState() const { return m_windowMode == WsWindowMode::FullScreen; }
    bool isPerforming() const { return ::isPerforming(m_windowMode); }
    bool enteringFullScreen() const { return m_enteringFullScreen; }
    void setEnteringFullScreen(bool isEntering) { m_enteringFullScreen = isEntering; }

    // The size that the stage is designed for.
    QSizeF viewSize() const { return sizeFrom(m_viewSize); }
    void setViewSize(const QSizeF& size) { m_viewSize = {float(size.width()), float(size.height())}; }
    // Half the stage's plane, in its units.
    QSizeF glViewSize() const { return sizeFrom(m_glViewSize); }
    void setGLViewSize(const QSizeF& size) { m_glViewSize = {float(size.width()), float(size.height())}; }
    float buildingBlockSize() const { return m_buildingBlockSize; }
    void setBuildingBlockSize(float size) { m_buildingBlockSize = size; }
    // By how much the texts of screen controls are scaled.
    void setRescaleTextFactor(float factor) { m_rescaleTextFactor = factor; }

    // How far the eye is from the stage, in its units.
    float depth() const { return m_depth * 8000 + 2000; }
    // Stage units per mesh unit. In full screen, also roughly the pixels per mesh unit.
    float scaling() const { return m_buildingBlockSize / blockSize(); }
    // A size of the view in blocks.
    QSizeF scaledSizeForSize(const QSizeF& size) const;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    static constexpr float defaultAdjustedFactor() { return adjustedFactor(); }
    static constexpr float defaultDepth() { return 0.8F; }
    bool shouldDrawOrthographic() const { return m_depth > 0.95F; }
    float targetScaling() const;
    float rescaleTextFactor() const { return m_rescaleTextFactor; }

private:
    struct Size {
        float width = 0;
        float height = 0;
    };
    static QSizeF sizeFrom(Size size) { return {size.width, size.height}; }

    std::atomic<float> m_depth;  // from 0 to 1
    std::atomic<float> m_buildingBlockSize = defaultBuildingBlockSize();
    std::atomic<float> m_rescaleTextFactor = 1;
    std::atomic<Size> m_viewSize;
    std::atomic<WsWindowMode> m_windowMode = WsWindowMode::Edit;
    std::atomic<Size> m_glViewSize;
    std::atomic<bool> m_enteringFullScreen = false;
};
