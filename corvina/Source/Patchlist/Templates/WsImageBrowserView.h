// The concerts side by side, with their names below them. Main thread only.
#pragma once

#include <QStyledItemDelegate>

#include "corvina/Source/Patchlist/Templates/ConcertThumbnails.h"
#include "corvina/Source/Patchlist/Templates/OneChoiceView.h"
#include "corvina/Source/Patchlist/Templates/WsTemplateDisplay.h"
#include "platform/ui/ObjectModel.h"

// Draws a concert's picture with a faint reflection, and an outline around the selected one.
class WsImageBrowserCell : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;
};

class WsImageBrowserView : public OneChoiceView, public WsTemplateDisplay {
    Q_OBJECT
public:
    explicit WsImageBrowserView(QWidget* parent = nullptr);

    void setDataSource(const WsFanshowTemplateCatalog* catalog) override;
    void reloadData() override;
    int selectedIndex() const override;
    void setSelectedIndex(int index) override;
    // From 0 to 1: how large the pictures are.
    void setZoomValue(double zoom);

protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    const WsFanshowTemplateCatalog* m_catalog = nullptr;
    ConcertThumbnails m_thumbnails;
    ObjectModel m_model;  // its rows are the numbers of the items
    bool m_isUpdatingSelection = false;
};
