// A button whose look consists of pictures: one for each state, chosen by a number of the default JxResourceProvider.
// Main thread only.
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

// A momentary button is down while it is pressed; a toggle changes with each click and stays so.
enum class JxButtonStyle { Momentary = 0, Toggle = 2 };

class JxButtonCell : public Cell {
public:
    // What the caller keeps with the button.
    int tag = 0;
    QVariant representedObject;
    // Shows the button's context menu at that point of the screen; the view calls it.
    std::function<void(const QPoint& position)> showContextMenu;

    // ---- How the button is drawn; after a change in a window that is shown, call setNeedsDisplay() ----

    JxButtonStyle style = JxButtonStyle::Momentary;
    int imageID = kImage_None;  // the button itself, from its upper left corner on
    QPointF imageInset;
    bool centersImageHorizontally = false;
    bool centersImageVertically = false;
    int contentImageID = kImage_None;  // lies on its middle, moved by contentOffset
    QPointF contentOffset;
    int rightImageID = kImage_None;    // stands at the right end of the title
    double disabledAlpha = 1;

    bool showsTitle = true;
    QString alternateTitle;            // while it is on and pressed
    std::optional<QFont> titleFont;    // else that of the view
    std::optional<QColor> titleForegroundColor;
    Qt::Alignment titleAlignment = Qt::AlignHCenter;
    double leftTitleInset = 0;
    double rightTitleInset = 0;
    double verticalTitleInset = 0;

    // Looks disabled while its window is inactive.
    bool showsDisabledWhenNotMainWindow = false;
    // A window is inactive when another one has the keyboard. With `true` the windows that belong to it don't count.
    static void setInactiveWindowMode(bool ignoresOwnWindows) { s_ignoresOwnWindows = ignoresOwnWindows; }

    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    bool isOn() const { return m_isOn; }
    void setOn(bool isOn);

    // The state that the button is in, and the one that is drawn.
    JxState dfState() const;
    virtual JxState dfDisplayState() const;
    QSizeF titleSize() const;

    bool isClickable() const override { return true; }
    void click(Click click = Click::Single) override;
    QString accessibleValue() const override;

protected:
    // The picture of that number; by default the provider's.
    virtual Picture image(int id, JxState state) const;
    // That of the button itself.
    virtual Picture imageForDisplayState(JxState state) { return image(imageID, state); }
    // Whether a momentary button shows that the mouse is over it.
    virtual bool showsMouseOver() const { return false; }
    void draw(QPainter& painter) override;

private:
    bool isWindowActive() const;
    QFont font() const;
    void drawTitle(QPainter& painter, JxState state, double alpha) const;

    static inline bool s_ignoresOwnWindows = false;
    QString m_title;
    bool m_isOn = false;
};

constexpr bool isDisabled(JxState state) { return state == JxState::OffDisabled || state == JxState::OnDisabled; }

void setUpJxButtonCell(
    JxButtonCell& cell, JxButtonStyle style, int imageID, bool showsDisabledWhenNotMainWindow = false);
