// A row of buttons of which exactly one is on, with a divider between each two. Main thread only.
//
//     modes->configForButtonCells({WsImageSet::PianoSegment, WsImageSet::ComputerKeyboardSegment},
//         WsImageSet::SegmentDivider);
//     connect(modes, &WsSwitchControl::clicked, this, &KeyboardWindow::showMode);
#pragma once

#include <QDeadlineTimer>

#include "corvina/Source/UI/Cells/WsSwitchButtonCell.h"
#include "corvina/Source/UI/Views/WsSwitchButtonView.h"

class WsSwitchControl : public WsSwitchButtonView {
    Q_OBJECT
public:
    using WsSwitchButtonView::WsSwitchButtonView;
    using ButtonCells = std::vector<std::shared_ptr<WsSwitchButtonCell>>;

    // Each of these replaces the cells and selects the first button. There is one divider fewer than buttons.
    void setButtonCellsAndDividerCells(ButtonCells buttons, ButtonCells dividers);
    // Buttons as large as their pictures.
    void configForButtonCells(const std::vector<WsImageSet>& buttons, WsImageSet divider);
    // Buttons with titles, which share the control's width.
    void configureAsSegmentedTextButtonSwitch(
        WsImageSet leftCap, WsImageSet rightCap, WsImageSet segment, WsImageSet divider, int buttonCount);

    // For its title, and to disable it. `index` is that of a button.
    WsSwitchButtonCell& buttonCell(int index) const { return *m_buttonCells.at(size_t(index)); }
    WsSwitchButtonCell& dividerCell(int index) const { return *m_dividerCells.at(size_t(index)); }
    // Also shown over the divider that follows the button. An empty text removes it.
    void setToolTipForButtonCellWithIndex(const QString& text, int index);

    int selectedIndex() const { return m_selectedIndex; }
    // An index that no button has turns all off.
    void setSelectedIndex(int index);

    bool showsDisabledWhenNotMainWindow() const;
    void setShowsDisabledWhenNotMainWindow(bool showsDisabled);
    // Whether the click that activates the window also switches.
    void setAcceptsFirstMouse(bool accepts) { m_acceptsFirstMouse = accepts; }

    QSize sizeHint() const override;

signals:
    // By the user, also on the button that is selected already.
    void clicked(int index);

protected:
    void layoutCells() override;
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    int buttonCount() const { return int(m_buttonCells.size()); }
    void divideWidth();
    void mirrorInDividers(int index);

    ButtonCells m_buttonCells;
    ButtonCells m_dividerCells;
    int m_selectedIndex = 0;
    bool m_divideFrameWidthForCells = false;
    bool m_acceptsFirstMouse = false;
    QDeadlineTimer m_activatingClick;  // a press before it has expired is the one that activated the window
};
