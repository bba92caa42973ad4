// A button that consists of pictures: those of its image sets for the state that it is in. It is the cell of
// WsButtonControl and of WsSwitchControl. Main thread only.
//
//     auto up = add(std::make_shared<WsSwitchButtonCell>());
//     up->setImageID(WsImageSet::OctaveUp);
//     up->isContinuous = true;
//     up->action = [this](Click) { scrollRight(1); };
#pragma once

#include <QColor>
#include <QFont>
#include <QTimer>
#include <chrono>
#include <optional>

#include "corvina/Source/UI/Cells/WsImageSets.h"
#include "frameworks/KxCore/ui/JxButtonCell.h"

class WsSwitchButtonCell : public Cell {
public:
    WsSwitchButtonCell();

    // ---- How it acts ----

    // A toggle shows whether it is on; a momentary button only whether it is pressed.
    JxButtonStyle buttonType = JxButtonStyle::Momentary;
    bool sendsAction = true;
    bool actsOnMouseDown = false;
    bool actsOnMouseUp = true;
    // Repeats its action while it is held.
    bool isContinuous = false;
    std::chrono::milliseconds periodicDelay {400};
    std::chrono::milliseconds periodicInterval {150};
    // Acts when the mouse goes down, and neither follows the mouse nor toggles.
    bool popUpMode = false;
    // Leaves clicks with the Meta key to the view.
    bool ignoresControlClick = false;

    // Called when the cell has been turned on or off, pressed or let go, enabled or disabled.
    std::function<void()> didChangeState;
    // Shows the cell's context menu; the view calls it.
    std::function<void()> showContextMenu;
    // Called whenever the cell asks to be drawn anew.
    std::function<void()> willRedraw;

    // ---- How it looks; after a change in a window that is shown, call setNeedsDisplay() ----

    WsImageSet editedImageID = WsImageSet::None;   // in place of imageID() while the edited flag is set
    WsImageSet contentImageID = WsImageSet::None;  // on the middle, moved by contentOffset
    WsImageSet rightImageID = WsImageSet::None;    // at the right end of the title
    QPointF imageInset;
    QPointF contentOffset;
    bool centersImageHorizontally = false;
    bool centersImageVertically = false;
    Picture buttonImage;  // any other picture, at buttonImageInset in the view
    QPointF buttonImageInset;
    bool shouldDrawButtonImage = false;
    bool drawsContent = true;
    double disabledAlpha = 1;

    bool showsTitle = false;
    QString alternateTitle;  // while it is on and pressed
    std::optional<QFont> titleFont;
    std::optional<QColor> titleForegroundColor;
    Qt::Alignment titleAlignment = Qt::AlignHCenter;
    double leftTitleInset = 6;
    double rightTitleInset = 6;
    double verticalTitleInset = 2;

    // Looks disabled while its window is inactive.
    bool showsDisabledWhenNotMainWindow = true;
    // A window is inactive unless it has the keyboard, or else unless it or a window that belongs to it has.
    enum class InactiveWindowMode { NotKey, NotMain };
    static void setInactiveWindowMode(InactiveWindowMode mode) { s_inactiveWindowMode = mode; }

    // ---- Each of these redraws ----

    WsImageSet imageID() const { return m_imageID; }
    void setImageID(WsImageSet set);
    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    bool isOn() const { return m_isOn; }
    void setOn(bool isOn);
    void setHighlighted(bool isHighlighted);
    // As Cell's, and calls didChangeState.
    void setEnabled(bool isEnabled);
    void setEditedFlag(bool isEdited);
    // Whether the mouse is over the cell, for a view that wants that shown.
    void setMouseOver(bool isMouseOver);

    JxState dfState() const;
    // The state whose pictures are drawn.
    JxState dfDisplayState() const;
    // That of the picture now.
    virtual QSizeF cellSize() const;
    QSizeF titleSize() const;

    bool isClickable() const override { return true; }
    void click(Click click = Click::Single) override;

protected:
    virtual Picture imageForDisplayState(JxState state);

    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;

private:
    bool isWindowActive() const;
    bool isMouseInWindowButtons() const;
    QFont font() const;
    void drawTitle(QPainter& painter, JxState state, double alpha) const;
    void redraw();
    void stateWasSet(bool hasChanged);
    void sendAction();

    static inline InactiveWindowMode s_inactiveWindowMode = InactiveWindowMode::NotKey;
    WsImageSet m_imageID = WsImageSet::None;
    QString m_title;
    bool m_isOn = false;
    bool m_isEdited = false;
    bool m_isMouseOver = false;
    Click m_mouseDownClick = Click::Single;
    QTimer m_repeat;
};
