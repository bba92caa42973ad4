// A cell of a table that shows something and does something when it is double-clicked. Main thread only.
#pragma once

#include <QMouseEvent>
#include <QStyledItemDelegate>
#include <functional>

class ActionCell : public QStyledItemDelegate {
    Q_OBJECT
public:
    ActionCell(std::function<void(int row)> action, QObject* parent)
        : QStyledItemDelegate(parent), m_action(std::move(action))
    {
    }

protected:
    // Leaves single clicks to the table, which selects the row.
    bool editorEvent(QEvent* event, QAbstractItemModel*, const QStyleOptionViewItem&, const QModelIndex& index) override
    {
        if (event->type() != QEvent::MouseButtonDblClick || !(index.flags() & Qt::ItemIsEnabled))
            return false;
        m_action(index.row());
        return true;
    }

private:
    const std::function<void(int row)> m_action;
};
