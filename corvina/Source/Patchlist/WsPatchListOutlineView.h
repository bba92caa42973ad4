// The patch list's tree. Its rows share the height of the pane, within limits. It turns keys, drags and drops into
// calls of its controller. Main thread only.
#pragma once

#include <QPointer>
#include <QTreeView>
#include <optional>

#include "platform/model/application/DelayedCalls.h"

class WsPatchListController;
struct PatchListDropTarget;

class WsPatchListOutlineView : public QTreeView {
    Q_OBJECT
public:
    explicit WsPatchListOutlineView(QWidget* parent = nullptr);
    ~WsPatchListOutlineView() override;

    WsPatchListController* controller() const;
    void setController(WsPatchListController* controller);

    // Of a row that can be played, without the gap to the next one.
    int cellHeight() const { return m_cellHeight; }
    // Whether the list, or the name that is edited in it, has the keyboard.
    bool hasKeyboard() const;
    // Rows as they show, counted from the top. A number past an end stands for the first or the last row.
    int shownRowOf(QModelIndex index) const;
    QModelIndex indexOfShownRow(int row) const;
    // All but the concert.
    void selectAll() override;
    // The controller has its own search. A single letter must not change the patch.
    void keyboardSearch(const QString& /*text*/) override { }
    // Handles a key that quick search has had no use for.
    void sendDeferredKeyEvent(QKeyEvent& event) { QTreeView::keyPressEvent(&event); }

    // A patch with a badge that counts the dragged rows.
    static QPixmap dragImage(qsizetype count, double pixelRatio);

signals:
    void becameFirstResponder();

protected:
    void doItemsLayout() override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    void drawBranches(QPainter* painter, const QRect& rect, const QModelIndex& index) const override;
    void focusInEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void startDrag(Qt::DropActions actions) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    PatchListDropTarget proposedTarget(const QDropEvent& event) const;
    // A line between two rows, or the frame of one.
    QRect dropGuideFor(const PatchListDropTarget& target) const;
    void showDropGuideFor(QDragMoveEvent& event);
    void springOpenSoon(const QModelIndex& row);
    void scrollSoon(const QDragMoveEvent& event);
    void draggingEnded();

    QPointer<WsPatchListController> m_controller;
    int m_cellHeight = 22;
    std::optional<QRect> m_dropGuide;
    QPersistentModelIndex m_rowToSpringOpen;
    QList<QPersistentModelIndex> m_autoExpandedRows;
    DelayedCalls m_delayed;
};
