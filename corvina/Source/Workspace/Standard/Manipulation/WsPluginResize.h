// Resizes the selected controls by a handle of the one that is dragged: with Shift in proportion, with Option about
// their centres. A grouped plate keeps its proportions unless Shift is held, and scales the controls on it.
#pragma once

#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginManipulate.h"

// By a corner or by an edge.
class WsPluginResize : public WsPluginManipulate {
public:
    // Null for a control that is locked, and for a code that is no handle.
    static std::shared_ptr<WsPluginManipulate> pluginResizeWithHandle(
        WsSelectionHandle handle, Control plugin, Controls objects, const WsMouseEvent& event);

    // Where a handle lies, seen from the middle of its control: each of x and y is -1, 0 or 1.
    using Side = QPoint;
    WsPluginResize(Side side, int alignmentFlags, Control plugin, Controls objects, const WsMouseEvent& event);

protected:
    void continueWithEvent(const WsMouseEvent& event) override;
    QString undoName() const override { return tr("Resize Screen Controls"); }
    // How far the handle has been dragged, with snapping.
    QPointF adjustDiffWithEvent(const WsMouseEvent& event);

private:
    bool resizeProportionally(const WsMouseEvent& event) const;
    static bool resizeFromCenter(const WsMouseEvent& event);
    QRectF rectWithProperSizing(const WsPluginFactory& control, const QSizeF& size, const WsMouseEvent& event) const;
    QRectF anchored(const QSizeF& size, const QRectF& start) const;
    QRectF adjustToProportionalSizeFromRect(QSizeF size, const QRectF& start) const;
    bool setPluginToRect(WsPluginFactory& control, const QRectF& rect) const;
    void resizeHeldPlugin(WsPluginFactory& held, const QPointF& from, const QPointF& to, const QSizeF& factors) const;

    const Side m_side;
};

// By the handle on the edge of a label, which gives the label more or less of the control.
class WsPluginResizeMidPoint : public WsPluginResize {
public:
    WsPluginResizeMidPoint(Control plugin, Controls objects, const WsMouseEvent& event);

protected:
    void continueWithEvent(const WsMouseEvent& event) override;
};
