// Hides a change of a window's content behind a picture of the window, which then fades out. There is one such overlay
// at a time. Main thread only.
//
//     auto& transition = WsTransitionController::sharedInstanceWithWindow(window());
//     transition.show();
//     rearrangePanes();
//     transition.fadeOut();
#pragma once

#include <QPointer>

#include "frameworks/KxCore/ui/JxSingleton.h"

class WsTransitionWindow;

class WsTransitionController : public QObject, public JxSingleton<WsTransitionController> {
    Q_OBJECT
public:
    static WsTransitionController& sharedInstanceWithWindow(QWidget* window);

    // Closes the previous overlay, and takes the picture for a new one unless the window is null.
    void setWindow(QWidget* window);
    // These do nothing if there is no overlay, or it has closed.

    void show();
    void fadeOut();
    // Closes the overlay at once.
    void abort();

    // ---- Offered: Corvina does not call these ----

    // Null if there is none, or it has closed.
    WsTransitionWindow* transitionWindow() const;

private:
    QPointer<WsTransitionWindow> m_transitionWindow;
};
