// Shows what a mapping drives as the way to it in the browser: icons and names, with an arrow from each to the next.
// The cell's value is a MappingPath. The tool tip shows a truncated path in full. Main thread only.
#pragma once

#include "corvina/Source/Workspace/Controls/Inspectors/ActionCell.h"

class WsMappingPathCell : public ActionCell {
    Q_OBJECT
public:
    using ActionCell::ActionCell;

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    bool helpEvent(QHelpEvent* event, QAbstractItemView* view, const QStyleOptionViewItem& option,
        const QModelIndex& index) override;
};
