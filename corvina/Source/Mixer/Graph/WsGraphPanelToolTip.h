// The input and output under the mouse, beside it while it is near the graph. A small window that belongs to the widget
// that it tells of and never gets the mouse. Main thread only.
#pragma once

#include <QLabel>

class WsGraphPanelToolTip : public QLabel {
    Q_OBJECT
public:
    explicit WsGraphPanelToolTip(QWidget* owner);

    void setInputLabelInputValueOutputLabelOutputValue(
        const QString& inputLabel, const QString& inputValue, const QString& outputLabel, const QString& outputValue);
    // Below that point of the screen, and a little to the right.
    void showToolTipAt(QPoint mouse);
    void hideToolTip() { hide(); }
};
