/*
 * Draws a picture in place of a cell's own check mark and text, and toggles the model's check
 * state with the mouse. The constructor hooks the delegate into the mouse events; a press stores
 * its cell in m_pressedBox, moves and the release are compared with that cell, and paint() uses
 * the same two fields to choose the pressed picture.
 */
#include "frameworks/KxCore/ui/JxFavoriteTableCell.h"

#include <QAbstractItemView>
#include <QMouseEvent>
#include <QPainter>

JxFavoriteTableCell::JxFavoriteTableCell(int imageID, QAbstractItemView* table)
    : QStyledItemDelegate(table), m_imageID(imageID), m_table(table)
{
    // An item view gets its mouse events through its viewport, so a filter on the table itself
    // would miss them.
    table->viewport()->installEventFilter(this);
}

void JxFavoriteTableCell::paint(
    QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    auto ground = option;
    initStyleOption(&ground, index);
    // The style still draws the background and the selection, but no text or check mark that would
    // lie beneath the picture.
    ground.features &= ~(QStyleOptionViewItem::HasCheckIndicator | QStyleOptionViewItem::HasDisplay);
    m_table->style()->drawControl(QStyle::CE_ItemViewItem, &ground, painter, m_table);

    const bool isOn = index.data(Qt::CheckStateRole).toInt() == Qt::Checked;
    const bool isPressed = m_isPressed && index == m_pressedBox;
    const auto state = isPressed ? (isOn ? JxState::OnPressed : JxState::OffPressed)
                                 : (isOn ? JxState::On : JxState::Off);
    const auto box = JxResourceProvider::defaultResourceProvider().imageForIDAndState(m_imageID, state);
    QRect frame(QPoint(), box.size());
    frame.moveCenter(option.rect.center());
    painter->setOpacity(index.flags() & Qt::ItemIsEnabled ? 1 : 0.5);
    box.draw(*painter, frame);
    // The view goes on to use the same painter for other cells.
    painter->setOpacity(1);
}

QSize JxFavoriteTableCell::sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    const auto box = JxResourceProvider::defaultResourceProvider().imageForID(m_imageID);
    return QStyledItemDelegate::sizeHint(option, index).expandedTo(box.size());
}

// Handles mouse events before the table does, as that would select the row.
bool JxFavoriteTableCell::eventFilter(QObject* receiver, QEvent* event)
{
    const auto type = event->type();
    // The second press of a quick double click arrives as MouseButtonDblClick. Counting it as a
    // press lets two quick clicks toggle twice.
    const bool isPress = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
    if (!(isPress || type == QEvent::MouseMove || type == QEvent::MouseButtonRelease)
        || receiver != m_table->viewport())
        return QStyledItemDelegate::eventFilter(receiver, event);

    const auto& mouse = static_cast<const QMouseEvent&>(*event);
    const auto index = m_table->indexAt(mouse.position().toPoint());
    if (isPress) {
        // Outside the cells the index is invalid and has no flags, so such a press goes on to the
        // table as well.
        if (mouse.button() != Qt::LeftButton || m_table->itemDelegateForIndex(index) != this
            || !(index.flags() & Qt::ItemIsEnabled))
            return false;
        m_table->setFocus();
        m_pressedBox = index;
    }
    if (!m_pressedBox.isValid())
        return false;
    // A copy, as the release clears the member before the last use below. Being persistent, it
    // follows its row if setData() makes the model move rows.
    const QPersistentModelIndex box = m_pressedBox;
    const bool isOver = index == box;
    const bool isClicked = isOver && type == QEvent::MouseButtonRelease;
    m_isPressed = isOver && !isClicked;
    if (type == QEvent::MouseButtonRelease)
        m_pressedBox = QModelIndex();
    if (isClicked) {
        const bool isOn = box.data(Qt::CheckStateRole).toInt() == Qt::Checked;
        m_table->model()->setData(box, isOn ? Qt::Unchecked : Qt::Checked, Qt::CheckStateRole);
    }
    m_table->update(box);
    return true;
}
