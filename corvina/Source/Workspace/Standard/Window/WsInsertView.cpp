/*
 * Lays out the stage with its scroll bars, zoom slider and zoom button, and keeps them in step
 * with a single WsZoom. Wheel, scroll bars, slider and button first change m_zoom, then call
 * performScrollSettings(), which hands the visible rectangle to the workspace and sets the
 * controls from m_zoom again. A resized stage enters one step earlier, at updateSizes(). While a
 * picture replaces the stage, m_zoom and the controls go on changing, and the workspace catches up
 * in replaceShotWithContext().
 */
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"

#include <QGridLayout>
#include <QPainter>
#include <QScrollBar>
#include <QWheelEvent>

#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Drawing/WsThemeColor.h"
#include "corvina/Source/UI/Views/WsInstantZoomificationButton.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "frameworks/Tessel/theme.h"
#include "pelionpro/ui/CPnZoomSlider.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// Scroll bars count in whole numbers, so the length of a bar, range plus page step, is divided
// into this many steps.
constexpr int scrollerSteps = 10'000;
constexpr int sliderLength = 80;

// Frames the lower left corner, where the horizontal scroll bar begins.
class ScrollerCorner : public QWidget {
public:
    ScrollerCorner() { setFixedWidth(16); }

protected:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        painter.setPen(WsThemeColor::browserCornerBorderColor());
        painter.drawLine(rect().topLeft(), rect().topRight());
        painter.drawLine(rect().topRight(), rect().bottomRight());
    }
};

}  // namespace

WsInsertView::WsInsertView(WsStandardWorkspaceController& controller, QWidget* parent)
    : QWidget(parent),
      m_controller(controller),
      m_performanceView(new WsPerformanceView(controller, this)),
      m_horizScroller(newScroller(Qt::Horizontal, tr("Scroll left or right"))),
      m_vertScroller(newScroller(Qt::Vertical, tr("Scroll up or down"))),
      m_vertSlider(new CPnZoomSlider(Qt::Vertical)),
      m_zoomButton(new WsInstantZoomificationButton(true)),
      m_corner(new ScrollerCorner)
{
    m_vertSlider->setAccessibleName(tr("Zoom level"));
    m_vertSlider->setFocusPolicy(Qt::NoFocus);
    m_vertSlider->setFixedHeight(sliderLength);
    m_zoomButton->setFocusPolicy(Qt::NoFocus);
    // The layout must keep the cell of the hidden view, since paintEvent() draws the picture into
    // the geometry that the view has there.
    auto policy = m_performanceView->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    m_performanceView->setSizePolicy(policy);

    // Adding the widgets to the layout makes this view their parent, so those created above
    // without one are deleted with it.
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setSpacing(0);
    // Covers two rows, beside the vertical scroll bar and the slider. Only row 0 stretches, so the
    // bar takes up the change in height and the slider keeps its own.
    grid->addWidget(m_performanceView, 0, 0, 2, 1);
    grid->addWidget(m_vertScroller, 0, 1, Qt::AlignHCenter);
    grid->addWidget(m_vertSlider, 1, 1, Qt::AlignHCenter);
    auto* bottom = new QHBoxLayout;
    bottom->addWidget(m_corner);
    bottom->addWidget(m_horizScroller);
    grid->addLayout(bottom, 2, 0);
    grid->addWidget(m_zoomButton, 2, 1);
    grid->setRowStretch(0, 1);
    grid->setColumnStretch(0, 1);
    setFocusProxy(m_performanceView);

    // The resizing of the stage itself is watched, because its size also changes when the scroll
    // bars around it come and go.
    m_performanceView->installEventFilter(this);
    connect(&controller, &WsStandardWorkspaceController::didUpdateViewState, this, &WsInsertView::updateVisibleParts);
    // updateVisibleParts() does nothing while the slider is held, so what it put off is done on
    // release.
    connect(m_vertSlider, &QSlider::sliderReleased, this, &WsInsertView::updateVisibleParts);
    connect(m_performanceView, &WsPerformanceView::wantsScrolling, this, &WsInsertView::scrollByXAndY);
    m_depthObservation = NotificationCenter::defaultCenter().addObserver(
        WsPreferences::updateViewingDepthNotification, [this] { updateViewDepth(); });
    connect(m_vertSlider, &CPnZoomSlider::used, this, &WsInsertView::hitZoomSlider);
    connect(m_zoomButton, &QToolButton::clicked, this, &WsInsertView::toggleMaxInMaxOut);
}

QScrollBar* WsInsertView::newScroller(Qt::Orientation axis, const QString& name)
{
    auto* scroller = new QScrollBar(axis);
    scroller->setAccessibleName(name);
    // This signal comes from actions on the bar and not from setValue(), so updateScrollers() can
    // set the bars without ending up here again.
    connect(scroller, &QScrollBar::actionTriggered, this,
        [this, scroller](int action) { scrollerWasUsed(*scroller, action); });
    return scroller;
}

// ---- Zooming and scrolling ----

void WsInsertView::setMaxedOut(bool isMaxedOut)
{
    if (!isMaxedOut)
        return;
    m_zoom.maxOut();
    updateSizes();
}

void WsInsertView::toggleMaxInMaxOut()
{
    if (isMaxedOut())
        m_zoom.maxIn();
    else
        m_zoom.maxOut();
    performScrollSettings();
}

void WsInsertView::scrollByXAndY(double stepsX, double stepsY)
{
    m_zoom.scrollBy(stepsX, stepsY);
    performScrollSettings();
}

void WsInsertView::wheelEvent(QWheelEvent* event)
{
    // An ordinary wheel reports 120 for a notch, which makes 1 step. Finer devices give fractions:
    // 30 makes 0.25.
    const auto steps = QPointF(event->angleDelta()) / QWheelEvent::DefaultDeltasPerStep;
    scrollByXAndY(steps.x(), steps.y());
}

// Positions run from 0 to 1 over the part that can be scrolled, and a page is the share of the
// stage in view. With a quarter in view, a click beside the knob moves by 0.25 and an arrow by
// 0.025. Near an end the result can lie below 0 or above 1 when it goes to setPosition().
void WsInsertView::scrollerWasUsed(QScrollBar& scroller, int action)
{
    const auto axis = scroller.orientation();
    const double page = m_zoom.proportion(axis);
    double position = m_zoom.position(axis);
    switch (action) {
    case QScrollBar::SliderPageStepSub: position -= page; break;
    case QScrollBar::SliderPageStepAdd: position += page; break;
    case QScrollBar::SliderSingleStepSub: position -= page / 10; break;
    case QScrollBar::SliderSingleStepAdd: position += page / 10; break;
    // Dragging and jumps to an end have already moved sliderPosition(), though not yet value():
    // 3750 of 7500 gives 0.5. A bar with nothing to scroll has the maximum 0, hence the lower
    // bound for the divisor.
    default: position = double(scroller.sliderPosition()) / std::max(scroller.maximum(), 1);
    }
    m_zoom.setPosition(axis, position);
    performScrollSettings();
}

void WsInsertView::hitZoomSlider()
{
    m_zoom.setSliderValue(m_vertSlider->doubleValue());
    performScrollSettings();
}

bool WsInsertView::eventFilter(QObject* receiver, QEvent* event)
{
    if (receiver == m_performanceView && event->type() == QEvent::Resize)
        updateSizes();
    // The event is not consumed, so the stage still handles its own resizing.
    return false;
}

void WsInsertView::updateSizes()
{
    WsViewState::updateScreenSize();  // the window may have come to another one
    // Qt measures widgets in logical units: 800 x 600 at a ratio of 2 are 1600 x 1200 pixels.
    const auto pixels = QSizeF(m_performanceView->size()) * m_performanceView->devicePixelRatio();
    if (const auto* workspace = m_controller.standardWorkspace())
        m_zoom.setSizes(workspace->trueViewSize(), pixels, workspace->viewDisplaySize());
    performScrollSettings();
}

void WsInsertView::performScrollSettings()
{
    constexpr QRectF wholeScreen(0, 0, 1, 1);  // the stage keeps its proportions there by itself
    // Full screen does not touch m_zoom, so the former section can return afterwards.
    if (auto* workspace = m_controller.standardWorkspace(); workspace && !m_showingShot)
        workspace->setPercentRect(m_controller.isFullScreen() ? wholeScreen : m_zoom.percentRect());
    updateScrollers();
}

void WsInsertView::updateScrollers()
{
    for (auto* scroller : {m_horizScroller, m_vertScroller}) {
        // The share is capped at 1, or the range below would get a negative maximum.
        const double shown = std::min(m_zoom.proportion(scroller->orientation()), 1.0);
        scroller->setEnabled(shown < 1);
        // The range must be set before the value, which is scaled by the new maximum and clamped
        // to it. With a quarter in view and position 0.5, the range ends at 7500, the page step is
        // 2500 and the value 3750.
        scroller->setRange(0, qRound((1 - shown) * scrollerSteps));
        scroller->setPageStep(qRound(shown * scrollerSteps));
        scroller->setValue(qRound(m_zoom.position(scroller->orientation()) * scroller->maximum()));
    }
    // Under the mouse the knob would jump, as it does not show exactly what was set.
    if (const auto value = m_zoom.sliderValue(); value && !m_vertSlider->isSliderDown())
        m_vertSlider->setDoubleValue(*value);
    m_zoomButton->resetImage(isMaxedOut());
    updateVisibleParts();
}

// While performing, scroll bars that have nothing to scroll leave their room to the stage.
void WsInsertView::updateVisibleParts()
{
    if (m_vertSlider->isSliderDown())
        return;  // it would move away from under the mouse
    const auto mode = m_controller.windowMode();
    // Layout mode keeps its bars even when nothing can be scrolled. Changing them resizes the
    // stage, which leads through eventFilter() back to updateSizes().
    const bool canScroll = mode != WsWindowMode::FullScreen && !(isPerforming(mode) && isMaxedOut());
    for (auto* scroller : {m_horizScroller, m_vertScroller})
        scroller->setVisible(canScroll);
    m_corner->setVisible(canScroll && mode != WsWindowMode::Layout);  // in layout mode the tool bar fills it
    m_vertSlider->setHidden(mode == WsWindowMode::FullScreen);
    auto policy = m_zoomButton->sizePolicy();
    // A hidden zoom button keeps its place beside visible scroll bars, and gives it up together
    // with them.
    policy.setRetainSizeWhenHidden(canScroll);
    m_zoomButton->setSizePolicy(policy);
    m_zoomButton->setHidden(isPerforming(mode));
}

void WsInsertView::updateViewDepth()
{
    auto* workspace = m_controller.standardWorkspace();
    if (!workspace)
        return;
    workspace->viewState()->updatePrefValues();
    m_controller.resetViewState();
    workspace->invalidateDrawing();
}

// ---- The picture ----

bool WsInsertView::cacheContextShot()
{
    // The stage is hidden now, so the picture taken before is kept.
    if (m_showingShot)
        return false;
    m_contentImage = m_performanceView->snapshot();
    return true;
}

// cacheContextShot() has to come first, as this shows whatever picture was stored last.
void WsInsertView::replaceContextWithShot()
{
    m_showingShot = true;
    m_performanceView->hide();
    update();
}

void WsInsertView::replaceShotWithContext()
{
    // The flag must fall before performScrollSettings(), which otherwise would withhold from the
    // workspace what was zoomed in the meantime.
    m_showingShot = false;
    m_performanceView->show();
    performScrollSettings();
}

void WsInsertView::setInFullScreenMode(bool isFullScreen)
{
    m_inFullScreenMode = isFullScreen;
    update();
}

void WsInsertView::paintEvent(QPaintEvent*)
{
    if (!m_showingShot)
        return;
    QPainter painter(this);
    const QRect area = m_performanceView->geometry();
    painter.fillRect(area, Qt::black);
    if (m_inFullScreenMode) {
        painter.setPen(Qt::white);
        painter.setFont(theme::font(18));
        painter.drawText(area, Qt::AlignCenter | Qt::TextWordWrap,
            tr("Workspace currently being displayed in Full Screen mode on another monitor."));
        return;
    }
    // The picture is fitted without distortion: 1600 x 900 in an area of 800 x 600 becomes 800 x
    // 450, with 75 of black above and below.
    QRect picture({}, m_contentImage.size().scaled(area.size(), Qt::KeepAspectRatio));
    picture.moveCenter(area.center());
    painter.drawImage(picture, m_contentImage);
}
