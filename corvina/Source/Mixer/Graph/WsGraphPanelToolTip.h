// Shows the input and output under the mouse while it is near the graph. A small window that belongs to the graph's
// widget and ignores the mouse. Main thread only.
#pragma once

#include <QLabel>

class WsGraphPanelToolTip : public QLabel {
    Q_OBJECT
public:
    explicit WsGraphPanelToolTip(QWidget* owner);

    void setInputLabelInputValueOutputLabelOutputValue(
        const QString& inputLabel, const QString& inputValue, const QString& outputLabel, const QString& outputValue);
    // Shows the text below this point of the screen, slightly to the right.
    void showToolTipAt(QPoint mouse);
    void hideToolTip() { hide(); }
};
