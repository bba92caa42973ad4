// The icon picker of the inspectors: a grid of large light cells that opens to the right of it. Main thread only.
#pragma once

#include "frameworks/KxCore/ui/JxIconPicker.h"

class WsIconPicker : public JxIconPicker {
    Q_OBJECT
public:
    explicit WsIconPicker(QWidget* parent = nullptr);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    static QPoint offsetForWidth(int width) { return {width + 2, 2}; }

    QPoint m_offsetBeside = offsetForWidth(width());
};
