// A button that is drawn with pictures: each state has its own picture in the image sets. It is the cell of
// WsButtonControl and of WsSwitchControl. Main thread only.
//
//     auto up = add(std::make_shared<WsSwitchButtonCell>());
//     up->setImageID(WsImageSet::OctaveUp);
//     up->isContinuous = true;
//     up->action = [this](Click) { scrollRight(1); };
#pragma once

#include <QTimer>
#include <chrono>

#include "corvina/Source/UI/Cells/WsImageSets.h"
#include "frameworks/KxCore/ui/JxButtonCell.h"

class WsSwitchButtonCell : public JxButtonCell {
public:
    WsSwitchButtonCell();

    // ---- How it acts ----

    bool sendsAction = true;
    bool actsOnMouseDown = false;
    bool actsOnMouseUp = true;
    // Repeats the action while the button is held.
    bool isContinuous = false;
    std::chrono::milliseconds periodicDelay {400};
    std::chrono::milliseconds periodicInterval {150};
    // Runs the action when the mouse button is pressed, and neither follows the mouse nor toggles.
    bool popUpMode = false;
    // Leaves clicks with the Meta key to the view.
    bool ignoresControlClick = false;

    // Called when the cell has been turned on or off, pressed or let go, enabled or disabled.
    std::function<void()> didChangeState;
    // Called whenever the cell is about to be redrawn.
    std::function<void()> willRedraw;

    // ---- How it looks; after a change in a window that is shown, call setNeedsDisplay() ----

    WsImageSet editedImageID = WsImageSet::None;  // replaces imageID() while the edited flag is set
    Picture buttonImage;  // an additional picture, at buttonImageInset in the view
    QPointF buttonImageInset;
    bool shouldDrawButtonImage = false;
    bool drawsContent = true;

    // ---- Each of these redraws ----

    WsImageSet imageID() const { return WsImageSet(JxButtonCell::imageID); }
    void setImageID(WsImageSet set);
    void setTitle(const QString& title);
    void setOn(bool isOn);
    void setHighlighted(bool isHighlighted);
    // Like Cell's function, but also calls didChangeState.
    void setEnabled(bool isEnabled);
    // Set by a view that shows whether the mouse is over the cell.
    void setMouseOver(bool isMouseOver);

    JxState dfDisplayState() const override;
    // The size of the present picture.
    virtual QSizeF cellSize() const;

    void click(Click click = Click::Single) override;

    // ---- Offered: Corvina does not call these ----

    void setContentImageID(WsImageSet set) { contentImageID = int(set); }
    void setRightImageID(WsImageSet set) { rightImageID = int(set); }
    void setEditedFlag(bool isEdited);

protected:
    Picture image(int set, JxState state) const override { return imageInSet(WsImageSet(set), state); }
    Picture imageForDisplayState(JxState state) override;
    bool showsMouseOver() const override { return m_isMouseOver; }

    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;

private:
    bool isMouseInWindowButtons() const;
    void redraw();
    void stateWasSet(bool hasChanged);
    void sendAction();

    bool m_isEdited = false;
    bool m_isMouseOver = false;
    Click m_mouseDownClick = Click::Single;
    QTimer m_repeat;
};
