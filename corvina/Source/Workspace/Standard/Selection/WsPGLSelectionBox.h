// The outline of a selected screen control and the handles with which it is resized. Each drawn control owns one.
//
// The calculate thread computes and queues it; asking for its handles is thread-safe, but not real-time safe.
#pragma once

#include <memory>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Items/WsSelectionBoxItem.h"
#include "corvina/Source/Workspace/Standard/Selection/WsSelectionHandle.h"
#include "corvina/Source/Workspace/Standard/Window/WsTrackingRects.h"

class WsMouseEvent;
class WsPluginFactory;
class WsPluginOpenGL;

class WsPGLSelectionBox {
public:
    // Creates a selection box of the class that the control names. Null for a control that is not drawn.
    static std::shared_ptr<WsPGLSelectionBox> selectionBoxWithPlugin(WsPluginFactory& control);
    explicit WsPGLSelectionBox(WsPluginOpenGL& control) : m_plugin(control) {}
    virtual ~WsPGLSelectionBox() = default;
    // Call this while the control is still on its stage.
    void teardown();

    // Updates the item if `regenerate` is set or the control has moved. `transform` is the stage's matrix.
    void calculateBoxesWithTransformMatrixRenderMatrixRegenerate(
        const WsMatrix& transform, const WsMatrix& renderMatrix, bool regenerate);
    const WsSelectionBoxItem& selectionBoxItem() const { return m_selectionBoxItem; }
    // Show the item in its present state, and hide it.
    void addBox();
    void removeBox();

    // Tests the corners first. Also finds the handles of a control that is drawn without them.
    WsSelectionHandle hitHandleForEvent(const WsMouseEvent& event) const;
    virtual bool isPointInEvent(const WsMouseEvent& event) const;
    // The visible handles, in pixels.
    WsTrackingRects trackingRects() const;

    // Half the side of a handle, in units of the stage.
    float cornerBoxInset() const;
    // The vertical position of the left and right handles.
    float labelLocation() const;
    // True if there are handles between the corners.
    virtual bool showNonproportionalScalers() const;

protected:
    struct Handle {
        WsSelectionHandle code;
        glPoint3f center;  // in the control's own coordinates
    };
    using Handles = std::vector<Handle>;

    // In the order in which the mouse tries them.
    virtual Handles handles() const;
    Handles sideHandles(float height) const;
    // Fills the item's lines and squares.
    virtual void calculateLines();
    void appendLine(const glPoint3f& from, const glPoint3f& to);
    void appendHandleSquares(const Handles& handles);
    // The point lies on the plane of the stage.
    virtual bool isPointOnHandle(const QPointF& point, const Handle& handle) const;
    // How far lines stay from the middle of a handle: 0 for a control that is drawn without them.
    float handleGap() const;
    float width() const;
    float height() const;

    WsPluginOpenGL& m_plugin;

private:
    WsSelectionBoxItem m_selectionBoxItem;
    QRectF m_oldUnitRect;
    bool m_didDrawBoxEditState = false;
};
