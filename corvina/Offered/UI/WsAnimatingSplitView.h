// Two panes, side by side or one above the other, with an invisible divider that the user drags. One pane at a time can
// be collapsed; until it is expanded again, a picture of it is shown in its place. Main thread only.
#pragma once

#include <QPointer>
#include <QVariantAnimation>
#include <QWidget>
#include <array>
#include <optional>

class QLabel;

class WsAnimatingSplitView : public QWidget {
    Q_OBJECT
public:
    // Horizontal for panes side by side.
    explicit WsAnimatingSplitView(Qt::Orientation orientation, QWidget* parent = nullptr);

    // Takes ownership of the panes, and gives each half of the space. Call it once.
    void setPanes(QWidget* first, QWidget* second);

    // A locked view has no divider and ignores the mouse. The next layout closes the gap.
    bool locked() const { return m_locked; }
    void setLocked(bool locked);
    int dividerThickness() const { return m_locked ? 0 : 3; }

    // The pane that a double click on the divider collapses or expands. If the panes are side by side, this pane
    // (default: the second) keeps its width when the view is resized.
    virtual QWidget* viewToCollapse() const { return nullptr; }

    // The length of the first pane if it is viewToCollapse(), otherwise the negated length of the second. Setting it
    // accepts both forms.
    int splitterPosition() const;
    void setSplitterPosition(int position, bool animate);

    bool isSubviewCollapsed(const QWidget* pane) const;
    // Collapses the pane with this index (0 or 1), or expands it to its previous length. First completes a running
    // animation, and expands the other pane if it is collapsed.
    struct Move {
        bool animate = true;
        bool lock = false;
    };
    void collapseViewAtIndex(bool collapse, size_t index, Move move);
    bool isAnimating() const { return m_animation.state() == QAbstractAnimation::Running; }

protected:
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    int along(QSize size) const { return m_orientation == Qt::Horizontal ? size.width() : size.height(); }
    int along(QPoint point) const { return along(QSize(point.x(), point.y())); }
    int room() const { return std::max(along(size()) - dividerThickness(), 0); }
    int firstLengthAt(int position) const;
    QRect frameOfPane(size_t index, int firstLength) const;
    bool isOnDivider(QPoint point) const;
    void layOut(int firstLength);

    void moveTo(int position, bool animate);
    void finishMove();
    void animationFinished();
    void showPictureOfPane(size_t index);

    const Qt::Orientation m_orientation;
    std::array<QPointer<QWidget>, 2> m_panes;
    QWidget* m_divider;  // only for its cursor
    int m_firstLength = 0;
    int m_secondLength = 0;
    bool m_locked = false;
    std::optional<int> m_grip;  // where the mouse holds the divider

    QVariantAnimation m_animation;  // from 0 to 1
    int m_firstLengthBeforeMove = 0;
    int m_targetPosition = 0;

    QLabel* m_imageView;
    std::optional<size_t> m_collapsedIndex;  // the pane for which the image view stands
    std::optional<int> m_uncollapsedPosition;
    bool m_restore = false;  // the running move ends with the real pane
};
