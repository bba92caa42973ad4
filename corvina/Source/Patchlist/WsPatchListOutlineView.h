// The patch list's tree. Its rows share the height of the pane, within limits. Main thread only.
#pragma once

#include <QTreeView>

class WsPatchListOutlineView : public QTreeView {
    Q_OBJECT
public:
    explicit WsPatchListOutlineView(QWidget* parent = nullptr);

    // Of a row that can be played, without the gap to the next one.
    int cellHeight() const { return m_cellHeight; }
    // Whether the list, or the name that is edited in it, has the keyboard.
    bool hasKeyboard() const;
    // Rows as they show, counted from the top. A number past an end stands for the first or the last row.
    int shownRowOf(QModelIndex index) const;
    QModelIndex indexOfShownRow(int row) const;
    // All but the concert.
    void selectAll() override;
    // Typing does nothing: a letter must not change the patch.
    void keyboardSearch(const QString& /*text*/) override {}

signals:
    void becameFirstResponder();

protected:
    void doItemsLayout() override;
    void resizeEvent(QResizeEvent* event) override;
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    void drawBranches(QPainter* painter, const QRect& rect, const QModelIndex& index) const override;
    void focusInEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    int m_cellHeight = 22;
};
