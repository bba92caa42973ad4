// A part of a CellView: a button, a slot, a meter, a tab. It draws itself and handles the mouse, but is not a widget,
// so that hundreds of cells are cheap. All coordinates are those of the view. Main thread only.
//
//     class MuteCell : public Cell {
//         void draw(QPainter& painter) override { Picture::named("Mute").draw(painter, frame()); }
//     };
#pragma once

#include <QPointF>
#include <QRectF>
#include <QString>
#include <functional>
#include <memory>

class CellView;
class QPainter;

// Drag: a click with Ctrl held. Alternate: with Alt or Shift, as many window managers reserve Alt.
enum class Click { Single, Double, Drag, Alternate };

class Cell : public std::enable_shared_from_this<Cell> {
public:
    Cell() = default;
    virtual ~Cell() = default;
    Cell(const Cell&) = delete;
    Cell& operator=(const Cell&) = delete;

    // Called when the cell is clicked. Cells without an action ignore clicks, unless their class overrides this.
    std::function<void(Click)> action;
    QString toolTip;
    // Name for screen readers. Default: the tool tip. Cells without either are hidden from screen readers.
    QString accessibleName;
    // Role for screen readers: a title is reported as text, even if it is clickable; a tab reports whether it is
    // selected.
    bool isTitle = false;
    bool isTab = false;

    // The view that shows the cell, or null.
    CellView* view() const { return m_view; }

    // The setters redraw the cell if necessary. Hidden and disabled cells ignore clicks.
    const QRectF& frame() const { return m_frame; }
    void setFrame(const QRectF& frame);
    bool isHidden() const { return m_isHidden; }
    void setHidden(bool isHidden);
    bool isEnabled() const { return m_isEnabled; }
    void setEnabled(bool isEnabled);
    // Call this when anything else that the cell shows has changed.
    void setNeedsDisplay();

    // True while the mouse button is held on the cell and the mouse is over it.
    bool isPressed() const { return m_isPressed; }

    virtual bool isClickable() const { return bool(action); }
    virtual bool isSelected() const { return false; }
    // Clicks the cell without a mouse.
    virtual void click(Click click = Click::Single);
    // Value for screen readers.
    virtual QString accessibleValue() const { return {}; }

protected:
    friend class CellView;

    // Draws the cell, clipped to its frame.
    virtual void draw(QPainter& painter) = 0;

    // Called when the mouse button is pressed on the cell; returns whether it accepts the click. If so, mouse moves
    // follow, and finally exactly one call of stopTracking(). `mouseIsUp` is false if the click was interrupted: by a
    // dialog or menu that received the release, or because the cell was removed, hidden or disabled.
    //
    // By default, the cell looks pressed while the mouse is over it, and runs its action if the button is released
    // there. Cells that act at once, or change a value by dragging, override all three functions.
    virtual bool startTracking(QPointF point, Click click);
    virtual void continueTracking(QPointF point);
    virtual void stopTracking(bool mouseIsUp);

    void setPressed(bool isPressed);

private:
    CellView* m_view = nullptr;
    QRectF m_frame;
    Click m_click = Click::Single;
    bool m_isHidden = false;
    bool m_isEnabled = true;
    bool m_isPressed = false;
};
