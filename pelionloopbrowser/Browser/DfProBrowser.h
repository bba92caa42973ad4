// The columns in which the loop browser shows keywords. Their edges can be dragged. Main thread only.
#pragma once

#include "frameworks/KxCore/ui/DfBrowserControl.h"

class DfProBrowser : public DfBrowserControl {
    Q_OBJECT
public:
    static constexpr int columns = 3;

    explicit DfProBrowser(QWidget* parent = nullptr);

protected:
    QListView* createColumnView() override;
    void resizeEvent(QResizeEvent* event) override;
};
