// The outline of a selected screen control and the handles with which it is resized. Each drawn control owns one.
//
// The calculate thread computes and queues it; any thread but those that play may ask where its handles are.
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
    // Of the class that the control names; null for a control that is not drawn.
    static std::shared_ptr<WsPGLSelectionBox> selectionBoxWithPlugin(WsPluginFactory& control);
    explicit WsPGLSelectionBox(WsPluginOpenGL& control) : m_plugin(control) {}
    virtual ~WsPGLSelectionBox() = default;
    // While the control is still on its stage.
    void teardown();

    // Computes the item anew with `regenerate`, or when the control has moved. `transform` is the stage's matrix.
    void calculateBoxesWithTransformMatrixRenderMatrixRegenerate(
        const WsMatrix& transform, const WsMatrix& renderMatrix, bool regenerate);
    const WsSelectionBoxItem& selectionBoxItem() const { return m_selectionBoxItem; }
    // Shows the item as it is now, and hides it.
    void addBox();
    void removeBox();

    // Corners come first. A control that is drawn without handles is tested all the same.
    WsSelectionHandle hitHandleForEvent(const WsMouseEvent& event) const;
    virtual bool isPointInEvent(const WsMouseEvent& event) const;
    // The handles that show, in pixels.
    WsTrackingRects trackingRects() const;

    // Half the side of a handle, in units of the stage.
    float cornerBoxInset() const;
    // How high the handles on the left and on the right are.
    float labelLocation() const;
    // Whether there are handles between the corners.
    virtual bool showNonproportionalScalers() const;

protected:
    struct Handle {
        WsSelectionHandle code;
        glPoint3f center;  // among the control's own points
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
