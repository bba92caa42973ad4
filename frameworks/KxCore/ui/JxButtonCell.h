// A button drawn with pictures, one for each state, from the default JxResourceProvider. Main thread only.
//
//     auto piano = add(std::make_shared<JxButtonCell>());
//     setUpJxButtonCell(*piano, JxButtonStyle::Toggle, keywordImage);
//     piano->setTitle(tr("Piano"));
//     piano->action = [this](Click) { search(); };
#pragma once

#include <QColor>
#include <QFont>
#include <QVariant>
#include <functional>
#include <optional>

#include "frameworks/KxCore/ui/JxResourceProvider.h"
#include "platform/ui/Cell.h"

class QPoint;

// Momentary: on while pressed. Toggle: each click switches it on or off.
enum class JxButtonStyle { Momentary = 0, Toggle = 2 };

class JxButtonCell : public Cell {
public:
    // User data.
    int tag = 0;
    QVariant representedObject;
    // Shows the button's context menu at a screen position; called by the view.
    std::function<void(const QPoint& position)> showContextMenu;

    // ---- Appearance. Call setNeedsDisplay() after changes ----

    JxButtonStyle style = JxButtonStyle::Momentary;
    int imageID = kImage_None;  // background, placed at the upper left corner
    QPointF imageInset;
    bool centersImageHorizontally = false;
    bool centersImageVertically = false;
    int contentImageID = kImage_None;  // drawn in the centre, moved by contentOffset
    QPointF contentOffset;
    int rightImageID = kImage_None;    // drawn at the right end of the title
    double disabledAlpha = 1;

    bool showsTitle = true;
    QString alternateTitle;            // shown while it is on and pressed
    std::optional<QFont> titleFont;    // default: the view's font
    std::optional<QColor> titleForegroundColor;
    Qt::Alignment titleAlignment = Qt::AlignHCenter;
    double leftTitleInset = 0;
    double rightTitleInset = 0;
    double verticalTitleInset = 0;

    // Looks disabled while its window is inactive.
    bool showsDisabledWhenNotMainWindow = false;
    // A window is inactive if another one has the focus. With `true`, its own child windows do not count.
    static void setInactiveWindowMode(bool ignoresOwnWindows) { s_ignoresOwnWindows = ignoresOwnWindows; }

    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    bool isOn() const { return m_isOn; }
    void setOn(bool isOn);

    // The actual state, and the one that is displayed.
    JxState dfState() const;
    virtual JxState dfDisplayState() const;

    bool isClickable() const override { return true; }
    void click(Click click = Click::Single) override;
    QString accessibleValue() const override;

    // ---- Offered: Corvina does not call these ----

    QSizeF titleSize() const;

protected:
    // Returns the picture for an id; by default from the resource provider.
    virtual Picture image(int id, JxState state) const;
    // The background picture.
    virtual Picture imageForDisplayState(JxState state) { return image(imageID, state); }
    // Whether a momentary button is highlighted while the mouse is over it.
    virtual bool showsMouseOver() const { return false; }
    void draw(QPainter& painter) override;

private:
    bool isWindowActive() const;
    QFont font() const;
    void drawTitle(QPainter& painter, JxState state) const;

    static inline bool s_ignoresOwnWindows = false;
    QString m_title;
    bool m_isOn = false;
};

constexpr bool isDisabled(JxState state) { return state == JxState::OffDisabled || state == JxState::OnDisabled; }

void setUpJxButtonCell(
    JxButtonCell& cell, JxButtonStyle style, int imageID, bool showsDisabledWhenNotMainWindow = false);
