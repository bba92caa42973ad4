// The workspace's button that zooms in while all of the stage is in view, and otherwise fits the stage into the view.
// Its owner handles the click. Main thread only.
#pragma once

#include <QToolButton>

class WsInstantZoomificationButton : public QToolButton {
    Q_OBJECT
public:
    explicit WsInstantZoomificationButton(bool isMaxedOut, QWidget* parent = nullptr);

    // Updates the picture. `isMaxedOut`: all of the stage is in view.
    void resetImage(bool isMaxedOut);

private:
    bool m_zoomedOut;
};
