// Resizes the selected controls by a handle of the one that is dragged: with Shift in proportion, with Option about
// their centres. A grouped plate keeps its proportions unless Shift is held, and scales the controls on it.
#pragma once

#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginManipulate.h"

// Resizes by a corner or by an edge.
class WsPluginResize : public WsPluginManipulate {
public:
    // Null if the control is locked, or the code is not a handle.
    static std::shared_ptr<WsPluginManipulate> pluginResizeWithHandle(
        WsSelectionHandle handle, Control plugin, Controls objects, const WsMouseEvent& event);

    // The position of a handle relative to the middle of its control: x and y are -1, 0 or 1.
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

// Resizes the label: drags its edge, which gives the label more or less of the control's height.
class WsPluginResizeMidPoint : public WsPluginResize {
public:
    WsPluginResizeMidPoint(Control plugin, Controls objects, const WsMouseEvent& event);

protected:
    void continueWithEvent(const WsMouseEvent& event) override;
};
