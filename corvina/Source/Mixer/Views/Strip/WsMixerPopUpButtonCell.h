// A button of a channel strip that opens a menu. If it has a double-click action, a second click soon after the first
// closes the menu and runs that action. Main thread only.
//
//     m_output->menu = [this] { return editor().outputMenu(); };
#pragma once

#include <QMenu>
#include <functional>
#include <memory>

#include "corvina/Source/Mixer/Views/Strip/WsMixerButtonCell.h"

class WsMixerPopUpButtonCell : public WsMixerButtonCell {
public:
    // Called each time the menu opens. May return null for no menu.
    std::function<std::unique_ptr<QMenu>()> menu;

    // Opens any menu below a cell. The menu is deleted with the cell's view. Returns null if there is nothing to open.
    static QMenu* popUp(std::unique_ptr<QMenu> menu, const Cell& cell);

    bool isClickable() const override { return true; }
    void click(Click click = Click::Single) override { perform(click); }

protected:
    void perform(Click click) override;

private:
    class SecondPress;
};
