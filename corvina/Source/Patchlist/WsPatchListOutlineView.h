// The patch list's tree. The height of the rows adapts to the pane, within limits. Keys, drags and drops are passed to
// its controller. Main thread only.
#pragma once

#include <QPointer>
#include <QTreeView>
#include <memory>
#include <optional>

#include "platform/model/application/DelayedCalls.h"

class WsAbstractNode;
class WsPatchListController;
struct PatchListDropTarget;

class WsPatchListOutlineView : public QTreeView {
    Q_OBJECT
public:
    explicit WsPatchListOutlineView(QWidget* parent = nullptr);
    ~WsPatchListOutlineView() override;

    WsPatchListController* controller() const;
    void setController(WsPatchListController* controller);

    // The height of a row that can be played, without the gap to the next one.
    int cellHeight() const { return m_cellHeight; }
    // True if the list, or the name that is edited in it, has the keyboard focus.
    bool hasKeyboard() const;
    // The number of a visible row, counted from the top. Numbers beyond either end stand for the first or the last row.
    int shownRowOf(QModelIndex index) const;
    QModelIndex indexOfShownRow(int row) const;
    // Selects everything except the concert.
    void selectAll() override;
    // Disables Qt's search, because the controller has its own. A single letter must not change the patch.
    void keyboardSearch(const QString& /*text*/) override { }
    // Handles a key that quick search did not use.
    void sendDeferredKeyEvent(QKeyEvent& event) { QTreeView::keyPressEvent(&event); }

    // The picture of a patch with a badge that shows the number of dragged rows.
    static QPixmap dragImage(qsizetype count, double pixelRatio);

signals:
    void becameFirstResponder();

protected:
    void setSelection(const QRect& rect, QItemSelectionModel::SelectionFlags command) override;
    void selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) override;
    void doItemsLayout() override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    void drawBranches(QPainter* painter, const QRect& rect, const QModelIndex& index) const override;
    void focusInEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    // A finger scrolls the list. It presses the row, as the mouse does at once, when it is lifted or rests, and only
    // then can it drag.
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void startDrag(Qt::DropActions actions) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    struct Finger {
        std::unique_ptr<QMouseEvent> press;
        int scrollValue = 0;
        bool isScrolling = false;
    };
    void press(QMouseEvent& event);
    PatchListDropTarget proposedTarget(const QDropEvent& event) const;
    // A line between two rows, or a frame around one.
    QRect dropGuideFor(const PatchListDropTarget& target) const;
    void showDropGuideFor(QDragMoveEvent& event);
    void springOpenSoon(const QModelIndex& row);
    void scrollSoon(const QDragMoveEvent& event);
    void draggingEnded();

    QPointer<WsPatchListController> m_controller;
    int m_cellHeight = 22;
    QPersistentModelIndex m_selectionStart;  // Shift selects from here
    // What was selected by the last press. A program change can select another patch before the drag begins.
    QList<std::weak_ptr<WsAbstractNode>> m_pressedNodes;
    std::optional<Finger> m_finger;  // on the list, but has not pressed yet
    QPersistentModelIndex m_rowToEdit;  // when the mouse button is up, unless it drags the row
    std::optional<QRect> m_dropGuide;
    bool m_isUnderDrag = false;
    QPersistentModelIndex m_rowToSpringOpen;
    QList<QPersistentModelIndex> m_autoExpandedRows;
    DelayedCalls m_delayed;
};
