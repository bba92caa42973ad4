// Draws a row of the patch list: number, icon and name of the node. One that is skipped is a thin bar. Main thread only.
#pragma once

#include <QStyledItemDelegate>

class WsPatchListOutlineView;

class WsPatchListCell : public QStyledItemDelegate {
    Q_OBJECT
public:
    explicit WsPatchListCell(WsPatchListOutlineView& outlineView);

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    void updateEditorGeometry(
        QWidget* editor, const QStyleOptionViewItem& option, const QModelIndex& index) const override;

protected:
    bool eventFilter(QObject* editor, QEvent* event) override;

private:
    const WsPatchListOutlineView& m_outlineView;
};
