// The workspace's button that zooms in while all of the stage is in view, and else fits the stage into the view. Its
// owner does that when it is clicked. Main thread only.
#pragma once

#include <QToolButton>

class WsInstantZoomificationButton : public QToolButton {
    Q_OBJECT
public:
    explicit WsInstantZoomificationButton(bool isMaxedOut, QWidget* parent = nullptr);

    // Called with whether all of the stage is in view, whenever that may have changed.
    void resetImage(bool isMaxedOut);

private:
    bool m_zoomedOut;
};
