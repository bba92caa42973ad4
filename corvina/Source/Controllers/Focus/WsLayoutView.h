// Divides the main window into four regions: one on the left, one on the right, and between them the top centre above
// the bottom centre. The user drags the gaps between them. It fits the regions into the window, never lets one get
// smaller than its content needs, and keeps their sizes in the concert. Main thread only.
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

    // Whether the user can neither move its divider nor hide it.
    bool locked() const { return m_locked; }
    void setLocked(bool locked) { m_locked = locked; }

    // Whether it has the keyboard focus; the gap around it shows that.
    bool showsFocus() const { return m_showsFocus; }
    void setShowsFocus(bool showsFocus);

    // Zero for none. It counts from the next WsLayoutView::correctViewFrames() on.
    int minWidth() const { return m_minSize.width(); }
    int minHeight() const { return m_minSize.height(); }
    void setMinSize(QSize minSize) { m_minSize = minSize; }

private:
    bool m_locked = false;
    bool m_showsFocus = false;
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

    // Fills the region with the content, which it takes, and hides what was in it.
    void setContentForView(WsLayoutSubview* region, QWidget* content, QSize minSize);
    // The top centre is always shown.
    void showRegion(WsLayoutRegion region, bool isShown, bool locked);
    // While this is set, the bottom centre stays where it is when the left region is shown or hidden.
    bool bottomViewIsExpanded() const { return m_bottomViewIsExpanded; }
    void setBottomViewIsExpanded(bool isExpanded) { m_bottomViewIsExpanded = isExpanded; }
    // On a full screen there is nothing but the top centre, without the gap that shows the keyboard focus.
    void setFillsScreen(bool fillsScreen) { m_fillsScreen = fillsScreen; }
    // Fits the regions into the window; a window that is too small for them grows.
    void correctViewFrames();

    // The sizes that the concert keeps: one set for layout mode, one for all others.
    void saveSizesForWindowMode(WsWindowMode mode);
    void recallSizesForWindowMode(WsWindowMode mode);

signals:
    void dividerMoved();
    // The user asks to hide this region, or to show it again.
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
    int largestHeightOnScreen() const;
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
    int m_bottomViewIndent = 0;  // from the left edge of the top centre
    bool m_isInWindow = false;
    bool m_drawsFocusRing;
    bool m_fillsScreen = false;
};
