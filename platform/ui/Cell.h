// A part of a CellView: a button, a slot, a meter, a tab. It draws itself and takes the mouse, but is no widget, so
// that hundreds of them cost little. All points and rectangles are those of the view. Main thread only.
//
//     class MuteCell : public Cell {
//         void draw(QPainter& painter) override { theme::drawImage(painter, "Mute", frame()); }
//     };
#pragma once

#include <QPointF>
#include <QRectF>
#include <QString>
#include <functional>
#include <memory>

class CellView;
class QPainter;

// With Ctrl held a click is a Drag, with Alt or Shift it is the Alternate one: many window managers keep Alt for
// themselves.
enum class Click { Single, Double, Drag, Alternate };

class Cell : public std::enable_shared_from_this<Cell> {
public:
    Cell() = default;
    virtual ~Cell() = default;
    Cell(const Cell&) = delete;
    Cell& operator=(const Cell&) = delete;

    // What the cell does when it is clicked. Without an action it takes no clicks, unless its class says otherwise.
    std::function<void(Click)> action;
    QString toolTip;
    // What screen readers call the cell; without it they use the tool tip, and pass over a cell that has neither.
    QString accessibleName;
    // A title is a text to them, even if it takes clicks, and a tab tells whether it is selected.
    bool isTitle = false;
    bool isTab = false;

    // The view that shows the cell, or null.
    CellView* view() const { return m_view; }

    // Each of these redraws what it changes. A cell that is hidden or disabled takes no clicks.
    const QRectF& frame() const { return m_frame; }
    void setFrame(const QRectF& frame);
    bool isHidden() const { return m_isHidden; }
    void setHidden(bool isHidden);
    bool isEnabled() const { return m_isEnabled; }
    void setEnabled(bool isEnabled);
    // To be called when anything else has changed that the cell shows.
    void setNeedsDisplay();

    // True while the mouse button is held on the cell and the mouse is over it.
    bool isPressed() const { return m_isPressed; }

    virtual bool isClickable() const { return bool(action); }
    virtual bool isSelected() const { return false; }
    // Clicks the cell without a mouse.
    virtual void click(Click click = Click::Single);
    // The value that screen readers tell with the name.
    virtual QString accessibleValue() const { return {}; }

protected:
    friend class CellView;

    // Draws the cell within its frame; nothing appears outside of it.
    virtual void draw(QPainter& painter) = 0;

    // The button goes down on the cell, which answers whether it takes the click; after that the mouse moves, and in
    // the end stopTracking() is called, always and once. `mouseIsUp` is false when the click was broken off: by a
    // dialog or menu that got the release, or because the cell was removed, hidden or disabled.
    //
    // A plain cell looks pressed while the mouse is over it, and acts when the button is let go there. One that acts
    // at once, or changes a value with the mouse, overrides all three.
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
