// Item delegate for a column of check boxes with pictures from the default JxResourceProvider. A click toggles the box
// (Qt::CheckStateRole) without changing the selection. Main thread only.
//
//     table->setItemDelegateForColumn(favorites, new JxFavoriteTableCell(checkBoxImage, table));
#pragma once

#include <QPersistentModelIndex>
#include <QStyledItemDelegate>

#include "frameworks/KxCore/ui/JxResourceProvider.h"

class QAbstractItemView;

class JxFavoriteTableCell : public QStyledItemDelegate {
public:
    JxFavoriteTableCell(int imageID, QAbstractItemView* table);

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    const int m_imageID;
    QAbstractItemView* const m_table;
    QPersistentModelIndex m_pressedBox;
    bool m_isPressed = false;  // pressed, with the mouse over it
};
