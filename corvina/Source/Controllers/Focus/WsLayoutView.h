// Divides the main window into four regions: left, right, and between them top centre and bottom centre. The user can
// drag the dividers. The regions are fitted into the window, but never become smaller than their minimum size. Their
// sizes are saved with the concert. Main thread only.
//
//     auto* view = new WsLayoutView(document);
//     view->setContentForView(view->leftView(), patchList, {277, 0});
//     view->showRegion(WsLayoutRegionBottomCenter, false, true);
#pragma once

#include <QWidget>

#include "corvina/Source/Models/WsWindowMode.h"

class WsDocument;

enum WsLayoutRegion {
    WsLayoutRegionLeft,
    WsLayoutRegionTopCenter,
    WsLayoutRegionBottomCenter,
    WsLayoutRegionRight,
};

class WsLayoutSubview : public QWidget {
    Q_OBJECT
public:
    explicit WsLayoutSubview(QWidget* parent);

    // If locked, the user can neither move the divider nor hide the region.
    bool locked() const { return m_locked; }
    void setLocked(bool locked) { m_locked = locked; }

    // Whether the pane in this region shows the keyboard focus, which is indicated by the gap around it.
    bool showsFocus() const;

    // Zero means no minimum. Applied by the next WsLayoutView::correctViewFrames().
    int minWidth() const { return m_minSize.width(); }
    int minHeight() const { return m_minSize.height(); }
    void setMinSize(QSize minSize) { m_minSize = minSize; }

private:
    bool m_locked = false;
    QSize m_minSize{0, 0};
};

class WsLayoutView : public QWidget {
    Q_OBJECT
public:
    explicit WsLayoutView(WsDocument* document, QWidget* parent = nullptr);

    WsLayoutSubview* leftView() const { return m_leftView; }
    WsLayoutSubview* topCenterView() const { return m_topCenterView; }
    WsLayoutSubview* bottomCenterView() const { return m_bottomCenterView; }
    WsLayoutSubview* rightView() const { return m_rightView; }
    WsLayoutSubview* viewOfRegion(WsLayoutRegion region) const;

    // Replaces the content of the region, and takes ownership of the new one. The old content is hidden.
    void setContentForView(WsLayoutSubview* region, QWidget* content, QSize minSize);
    // The top centre cannot be hidden.
    void showRegion(WsLayoutRegion region, bool isShown, bool locked);
    // In full screen mode only the top centre is visible, without the gap that indicates the focus.
    void setFillsScreen(bool fillsScreen) { m_fillsScreen = fillsScreen; }
    // Fits the regions into the window, or enlarges the window if it is too small.
    void correctViewFrames();

    // The sizes that are stored in the concert: one set for layout mode, another for all other modes.
    void saveSizesForWindowMode(WsWindowMode mode);
    void recallSizesForWindowMode(WsWindowMode mode);

    // ---- Offered: Corvina does not call these ----

    bool bottomViewIsExpanded() const { return m_bottomViewIsExpanded; }
    // If set, the bottom centre keeps its position when the left region is shown or hidden.
    void setBottomViewIsExpanded(bool isExpanded) { m_bottomViewIsExpanded = isExpanded; }

signals:
    void dividerMoved();
    // The user wants to hide this region, or to show it again.
    void dividerDoubleClicked(WsLayoutSubview* region);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    int minimumCenterWidth() const;
    QSize largestSizeOnScreen() const;
    int sizeOf(const WsLayoutSubview* region) const;
    void setSizeOf(WsLayoutSubview* region, int size);
    int largestSizeOf(const WsLayoutSubview* region) const;
    int distanceFromBorder(const WsLayoutSubview* region, QPoint point) const;
    WsLayoutSubview* dividerAt(QPoint point) const;
    void updateCursor(QPoint point);

    WsDocument* m_document;
    WsLayoutSubview* m_leftView;
    WsLayoutSubview* m_topCenterView;
    WsLayoutSubview* m_bottomCenterView;
    WsLayoutSubview* m_rightView;
    WsLayoutSubview* m_currentResizingView = nullptr;
    int m_mouseDownOffset = 0;
    bool m_bottomViewIsExpanded = false;
    int m_bottomViewIndent = 0;  // distance from the left edge of the top centre
    bool m_isInWindow = false;
    bool m_drawsFocusRing;
    bool m_fillsScreen = false;
};
