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

    // These functions replace the cells and select the first button. There is one divider fewer than there are buttons.
    void setButtonCellsAndDividerCells(ButtonCells buttons, ButtonCells dividers);
    // Buttons as large as their pictures.
    void configForButtonCells(const std::vector<WsImageSet>& buttons, WsImageSet divider);

    // To set its title, or to disable it. `index` counts only buttons.
    WsSwitchButtonCell& buttonCell(int index) const { return *m_buttonCells.at(size_t(index)); }
    WsSwitchButtonCell& dividerCell(int index) const { return *m_dividerCells.at(size_t(index)); }

    int selectedIndex() const { return m_selectedIndex; }
    // If no button has the index, all are switched off.
    void setSelectedIndex(int index);

    bool showsDisabledWhenNotMainWindow() const;
    void setShowsDisabledWhenNotMainWindow(bool showsDisabled);
    // True if the click that activates the window also switches.
    void setAcceptsFirstMouse(bool accepts) { m_acceptsFirstMouse = accepts; }

    QSize sizeHint() const override;

    // ---- Offered: Corvina does not call these ----

    // Buttons with titles, which share the control's width.
    void configureAsSegmentedTextButtonSwitch(
        WsImageSet leftCap, WsImageSet rightCap, WsImageSet segment, WsImageSet divider, int buttonCount);
    // The tool tip also covers the divider after the button. An empty text removes it.
    void setToolTipForButtonCellWithIndex(const QString& text, int index);

signals:
    // Emitted when the user clicks a button, even if it is already selected.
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
    QDeadlineTimer m_activatingClick;  // a click before this expires is the one that activated the window
};
