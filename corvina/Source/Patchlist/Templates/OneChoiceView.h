// A list that always has a selected row: a click beside the rows keeps it, and one with Ctrl works as without. Main
// thread only.
#pragma once

#include <QListView>

class OneChoiceView : public QListView {
public:
    using QListView::QListView;

protected:
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index, const QEvent*) const override
    {
        return index.isValid() ? QItemSelectionModel::ClearAndSelect : QItemSelectionModel::NoUpdate;
    }
};
