// Draws and clicks the check boxes of a table's column, whose pictures come from the default JxResourceProvider. A
// click switches the box (Qt::CheckStateRole) and leaves the selection alone. Main thread only.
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
    bool m_isPressed = false;  // and the mouse is over it
};
