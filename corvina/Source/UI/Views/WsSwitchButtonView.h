// Base class of the controls that consist of WsSwitchButtonCells: redraws them when their window becomes active or
// inactive, and passes a request for a context menu to the cell under the mouse. Main thread only.
#pragma once

#include "platform/ui/CellView.h"

class WsSwitchButtonView : public CellView {
    Q_OBJECT
public:
    explicit WsSwitchButtonView(QWidget* parent = nullptr);

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;
};
