// Holds the view of the stage, with its scroll bars, zoom slider and zoom button. While the view is not in the window,
// a picture of the stage takes its place. Main thread only.
#pragma once

#include <QImage>
#include <QWidget>

#include "corvina/Source/Workspace/Standard/Window/WsZoom.h"
#include "platform/model/observing/Observation.h"

class CPnZoomSlider;
class QScrollBar;
class WsInstantZoomificationButton;
class WsPerformanceView;
class WsStandardWorkspaceController;

class WsInsertView : public QWidget {
    Q_OBJECT
public:
    explicit WsInsertView(WsStandardWorkspaceController& controller, QWidget* parent = nullptr);

    WsPerformanceView* performanceView() const { return m_performanceView; }
    const WsZoom& zoom() const { return m_zoom; }

    // Whether all of the stage is in view. Setting false does nothing.
    bool isMaxedOut() const { return m_zoom.isMaxedOut(); }
    void setMaxedOut(bool isMaxedOut);
    void toggleMaxInMaxOut();
    // See WsZoom::scrollBy().
    void scrollByXAndY(double stepsX, double stepsY);

    // Takes a picture of the stage, for replaceContextWithShot(). Returns false while a picture is shown. Zooming does
    // not affect the stage while the picture is shown.
    bool cacheContextShot();
    void replaceContextWithShot();
    void replaceShotWithContext();

    // ---- Offered: Corvina does not call these ----

    // In full screen a note is shown in place of the picture.
    void setInFullScreenMode(bool isFullScreen);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QScrollBar* newScroller(Qt::Orientation axis, const QString& name);
    void scrollerWasUsed(QScrollBar& scroller, int action);
    void hitZoomSlider();
    void updateSizes();
    void performScrollSettings();
    void updateScrollers();
    void updateVisibleParts();
    void updateViewDepth();

    WsStandardWorkspaceController& m_controller;
    WsZoom m_zoom;
    WsPerformanceView* m_performanceView;
    QScrollBar* m_horizScroller;
    QScrollBar* m_vertScroller;
    CPnZoomSlider* m_vertSlider;
    WsInstantZoomificationButton* m_zoomButton;
    QWidget* m_corner;
    Observation m_depthObservation;

    QImage m_contentImage;
    bool m_showingShot = false;
    bool m_inFullScreenMode = false;
};
