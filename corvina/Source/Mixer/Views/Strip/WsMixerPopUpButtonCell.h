// A button of a channel strip that opens a menu. A second click soon after the first closes that again and is a double
// click, if the button has an action for those. Main thread only.
//
//     m_output->menu = [this] { return editor().outputMenu(); };
#pragma once

#include <QMenu>
#include <functional>
#include <memory>

#include "corvina/Source/Mixer/Views/Strip/WsMixerButtonCell.h"

class WsMixerPopUpButtonCell : public WsMixerButtonCell {
public:
    // Called whenever the menu opens. Null for none.
    std::function<std::unique_ptr<QMenu>()> menu;

    // Opens any menu below a cell. It goes with the cell's view. Null when there is nothing to open.
    static QMenu* popUp(std::unique_ptr<QMenu> menu, const Cell& cell);

    bool isClickable() const override { return true; }
    void click(Click click = Click::Single) override { perform(click); }

protected:
    void perform(Click click) override;

private:
    class SecondPress;
};
