// The categories of the template chooser. Main thread only.
#pragma once

#include <QStyledItemDelegate>

#include "corvina/Source/Patchlist/Templates/OneChoiceView.h"
#include "platform/ui/ObjectModel.h"

class WsFanshowTemplateCatalog;

// A category's picture and name, with a line below.
class WsTemplateCategoryCell : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;
};

class WsFanshowTableView : public OneChoiceView {
    Q_OBJECT
public:
    explicit WsFanshowTableView(QWidget* parent = nullptr);

    // Reads the catalog again and selects its category, without emitting selectionDidChange(). Null shows nothing.
    void setDataSource(const WsFanshowTemplateCatalog* catalog);
    // As the up and down arrows do.
    void selectNeighbour(int distance);

signals:
    // Emitted when the user has chosen another category.
    void selectionDidChange(int row);

private:
    const WsFanshowTemplateCatalog* m_catalog = nullptr;
    ObjectModel m_model;  // its rows are the numbers of the categories
    bool m_isUpdatingSelection = false;
};
