// One drag in layout mode, from the press to the release: the base of WsPluginMove and WsPluginResize. It remembers
// where the controls stood, snaps to guides, merges plates that end up on each other, and registers one step of undo.
//
// The pressed control makes and drives it, on the thread that delivers its mouse events. All lengths are in blocks.
// Command, Option and Shift are Ctrl, Alt and Shift.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"

class WsPluginManipulate {
    Q_DECLARE_TR_FUNCTIONS(WsPluginManipulate)
public:
    using Control = std::shared_ptr<WsPluginFactory>;
    using Controls = WsPluginFactory::Controls;

    // For `objects`, or else the selection; a grouped plate stands in for its controls. Null for a handle of a control
    // that is locked.
    static std::shared_ptr<WsPluginManipulate> pluginManipulateWithHandle(
        WsSelectionHandle handle, Control pressed, const std::optional<Controls>& objects, const WsMouseEvent& event);
    WsPluginManipulate(const WsPluginManipulate&) = delete;
    virtual ~WsPluginManipulate();

    // Each drag, and the release. Without an event the controls stay where the last drag has left them.
    void performWithEvent(const WsMouseEvent& event);
    void finishWithEvent(const WsMouseEvent* event);
    // After that, on the main thread.
    void registerUndoName();

    // Command was held at the press: grouped plates leave their controls behind, and the others take them along.
    bool flipConstrainedBehavior() const { return m_flipConstrainedBehavior; }

protected:
    // `alignmentFlags`: the features that may snap, see WsAlignmentFlag.
    WsPluginManipulate(Control plugin, Controls objects, int alignmentFlags, const WsMouseEvent& event);

    virtual void continueWithEvent(const WsMouseEvent& event) = 0;
    virtual QString undoName() const = 0;
    // Whether a control, or a label, is no longer where it was.
    virtual bool hasChangedSomething() const;
    virtual std::vector<WsShelfUndoRecord> movedShelves() const { return {}; }
    // The control that others are shown to line up with.
    virtual Control dragPlugin() const;

    // Where the features of a proposed rectangle are to be, measured from where the pointer took hold.
    struct Snap {
        QPointF diff;
        int flags;  // the features that stick to a guide; without one, `diff` is that of the origin
    };
    Snap adjustDiffWithRect(const QRectF& rect, const WsMouseEvent& event);

    // Those that undo has not taken away meanwhile.
    Controls operationSet() const;
    // What moves and scales with a plate.
    Controls carriedBy(const WsPluginFactory& control) const;
    // Where a control of either of these stood at the press.
    const WsPluginPlace& original(const WsPluginFactory& control) const;

    const Control m_plugin;
    WsStandardWorkspace& m_standardWorkspace;
    const std::shared_ptr<WsShelf> m_shelf;  // that of `m_plugin`
    QRectF m_originalRect;
    QPointF m_mouseDragDelta;  // from its origin to where the pointer holds it

private:
    // A feature sticks to a guide from when it reaches or crosses it, until the guide is out of reach.
    struct Stickiness {
        // `features` are those that have found `guide`. Returns whether they stick.
        bool advance(float origin, float guide, const std::vector<float>& features, bool snaps);

        float lastOrigin = 0;
        float lastGuide = 0;
        bool sticks = false;
        bool wasBelow = false;
        bool wasAbove = false;
    };

    void releaseShelf();
    void mergePlates();

    const int m_alignmentFlags;
    const bool m_flipConstrainedBehavior;
    const Controls m_operationSet;
    const WsPluginPlaces m_boundsTable;  // of those, and of the controls on its plates
    Controls m_workingObjectsSet;        // the same controls
    Controls m_removeBgObjects;          // plates that others have swallowed
    Stickiness m_x;
    Stickiness m_y;
    bool m_endedEvent = false;
    bool m_hasChangedSomething = false;
};
