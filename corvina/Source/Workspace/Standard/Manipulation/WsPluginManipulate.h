// One drag in layout mode, from the press to the release: the base of WsPluginMove and WsPluginResize. It remembers
// where the controls stood, snaps to guides, merges plates that end up on each other, and registers one step of undo.
//
// The pressed control creates it and passes it the mouse events, on the thread that delivers them. All lengths are in
// blocks. Command, Option and Shift are Ctrl, Alt and Shift.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"

class WsPluginManipulate {
    Q_DECLARE_TR_FUNCTIONS(WsPluginManipulate)
public:
    using Control = std::shared_ptr<WsPluginFactory>;
    using Controls = WsPluginFactory::Controls;

    // Manipulates `objects`, or else the selection; a grouped plate replaces the controls on it. Null if the control is
    // locked.
    static std::shared_ptr<WsPluginManipulate> pluginManipulateWithHandle(
        WsSelectionHandle handle, Control pressed, const std::optional<Controls>& objects, const WsMouseEvent& event);
    WsPluginManipulate(const WsPluginManipulate&) = delete;
    virtual ~WsPluginManipulate();

    // False while the pointer is still where it was pressed, but for a slip of the hand: that is a click.
    bool isDrag(const WsMouseEvent& event) const;
    // Called for each drag, and for the release. Without an event the controls stay where the last drag has put them.
    void performWithEvent(const WsMouseEvent& event);
    void finishWithEvent(const WsMouseEvent* event);
    // Call this after the last performWithEvent(), on the main thread.
    void registerUndoName();

    // True if Command was held at the press: then grouped plates leave their controls behind, and the other plates take
    // theirs along.
    bool flipConstrainedBehavior() const { return m_flipConstrainedBehavior; }

protected:
    // `alignmentFlags`: the features that may snap, see WsAlignmentFlag.
    WsPluginManipulate(Control plugin, Controls objects, int alignmentFlags, const WsMouseEvent& event);

    virtual void continueWithEvent(const WsMouseEvent& event) = 0;
    virtual QString undoName() const = 0;
    // True if a control or a label has moved.
    virtual bool hasChangedSomething() const;
    virtual std::vector<WsShelfUndoRecord> movedShelves() const { return {}; }
    // The dragged control, with which other controls are shown as aligned.
    virtual Control dragPlugin() const;

    // The target position of the features of a proposed rectangle, relative to the point at which the pointer holds it.
    struct Snap {
        QPointF diff;
        int flags;  // features that stick to a guide; if none does, `diff` is the origin's
    };
    Snap adjustDiffWithRect(const QRectF& rect, const WsMouseEvent& event);

    // The manipulated controls, except those that undo has removed meanwhile.
    Controls operationSet() const;
    // The controls that move and scale with a plate.
    Controls carriedBy(const WsPluginFactory& control) const;
    // The place at the press, of a manipulated control or of one that a plate carries.
    const WsPluginPlace& original(const WsPluginFactory& control) const;

    const Control m_plugin;
    WsStandardWorkspace& m_standardWorkspace;
    const std::shared_ptr<WsShelf> m_shelf;  // the shelf of `m_plugin`
    const bool m_isDrop;  // the controls are being dragged onto the stage, which registers undo for them itself
    QRectF m_originalRect;
    QPointF m_mouseDragDelta;  // from the control's origin to the point that the pointer holds

private:
    // A feature that reaches or crosses a guide sticks to it until the guide is out of range.
    struct Stickiness {
        // `features` are those that have found `guide`. Returns true if they stick.
        bool advance(float origin, float guide, const std::vector<float>& features, bool snaps);

        float lastOrigin = 0;
        float lastGuide = 0;
        bool sticks = false;
        bool wasBelow = false;
        bool wasAbove = false;
    };

    void releaseShelf();
    void mergePlates();

    const QPointF m_pressedAt;  // in pixels
    const int m_alignmentFlags;
    const bool m_flipConstrainedBehavior;
    const Controls m_operationSet;
    const WsPluginPlaces m_boundsTable;  // of `m_operationSet`, and of the controls on its plates
    Controls m_workingObjectsSet;        // the controls of `m_boundsTable`
    Controls m_removeBgObjects;          // plates that were merged into others
    Stickiness m_x;
    Stickiness m_y;
    bool m_endedEvent = false;
    bool m_hasChangedSomething = false;
};
