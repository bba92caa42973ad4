// A widget with a single button that is drawn with pictures. Its look and its action are those of its cell. Main thread
// only.
#pragma once

#include <QPointer>

#include "corvina/Source/UI/Cells/WsSwitchButtonCell.h"
#include "corvina/Source/UI/Views/WsSwitchButtonView.h"

enum class JxWindowButton;

class WsButtonControl : public WsSwitchButtonView {
    Q_OBJECT
public:
    explicit WsButtonControl(QWidget* parent = nullptr);

    WsSwitchButtonCell& cell() const { return *m_cell; }

    QSize sizeHint() const override { return m_cell->cellSize().toSize(); }

    // ---- Offered: Corvina does not call these ----

    // A button for the title bar of a JxTexturedWindow, as large as its picture.
    static WsButtonControl* windowButton(JxWindowButton type, WsImageSet image, WsImageSet edited = WsImageSet::None);

    // If this is on, the button looks different while the mouse is over it and the program is active.
    void setMouseOverEnabled(bool isEnabled);
    // A view that is redrawn whenever the button is.
    void setDisplayClientView(QWidget* view) { m_displayClientView = view; }

protected:
    void layoutCells() override { m_cell->setFrame(rect()); }
    bool event(QEvent* event) override;

private:
    void updateMouseOverState(bool isInside);

    const std::shared_ptr<WsSwitchButtonCell> m_cell = add(std::make_shared<WsSwitchButtonCell>());
    QPointer<QWidget> m_displayClientView;
    bool m_mouseOverEnabled = false;
};
