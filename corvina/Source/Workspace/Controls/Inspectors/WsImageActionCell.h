// Shows a Picture in its own size, paler while the cell is disabled. Main thread only.
#pragma once

#include "corvina/Source/Workspace/Controls/Inspectors/ActionCell.h"

class WsImageActionCell : public ActionCell {
    Q_OBJECT
public:
    using ActionCell::ActionCell;

    // Default: left-aligned, vertically centred.
    void setImageAlignment(Qt::Alignment alignment) { m_imageAlignment = alignment; }
    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    Qt::Alignment m_imageAlignment = Qt::AlignLeft | Qt::AlignVCenter;
};
