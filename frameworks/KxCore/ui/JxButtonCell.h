// A button whose look consists of pictures: one for each state, chosen by a number of the default JxResourceProvider.
// Main thread only.
//
//     auto piano = add(std::make_shared<JxButtonCell>());
//     setUpJxButtonCell(*piano, JxButtonStyle::Toggle, keywordImage);
//     piano->setTitle(tr("Piano"));
//     piano->action = [this](Click) { search(); };
#pragma once

#include <QFont>
#include <QMarginsF>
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
    // Shows the button's context menu at that point of the screen.
    std::function<void(const QPoint& position)> showContextMenu;

    // How the button is drawn. After a change in a window that is shown, call setNeedsDisplay().
    JxButtonStyle style = JxButtonStyle::Momentary;
    int imageID = kImage_None;         // the button itself
    int contentImageID = kImage_None;  // lies on its middle, moved by contentOffset
    QPointF contentOffset;
    int rightImageID = kImage_None;    // stands at its right end
    bool showsTitle = true;
    std::optional<QFont> titleFont;    // else that of the view
    QMarginsF titleInset;
    double disabledOpacity = 1;
    // Whether it looks disabled while its window is inactive.
    bool showsDisabledWhenInactive = false;
    // A window is inactive when another one has the keyboard. With `true` the windows that belong to it don't count.
    static void setInactiveWindowMode(bool ignoresOwnWindows) { s_ignoresOwnWindows = ignoresOwnWindows; }

    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    bool isOn() const { return m_isOn; }
    void setOn(bool isOn);

    // The state that is drawn now.
    JxState displayState() const;

    bool isClickable() const override { return true; }
    void click(Click click = Click::Single) override;
    QString accessibleValue() const override;

protected:
    // The picture of that number; by default the provider's.
    virtual Picture image(int id, JxState state) const;
    void draw(QPainter& painter) override;

private:
    bool isWindowActive() const;

    static inline bool s_ignoresOwnWindows = false;
    QString m_title;
    bool m_isOn = false;
};

void setUpJxButtonCell(
    JxButtonCell& cell, JxButtonStyle style, int imageID, bool showsDisabledWhenInactive = false);
