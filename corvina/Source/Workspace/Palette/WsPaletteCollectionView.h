// The entries of the palette, in rows. At most one is selected. Main thread only.
#pragma once

#include <QVariantMap>
#include <algorithm>

#include "platform/ui/CellView.h"

class WsDocument;
class WsPaletteCollectionViewItem;

class WsPaletteCollectionView : public CellView {
    Q_OBJECT
public:
    using Item = std::shared_ptr<WsPaletteCollectionViewItem>;

    explicit WsPaletteCollectionView(WsDocument& document, QWidget* parent = nullptr);
    WsDocument& document() const { return m_document; }

    // An item that is no longer shown is not selected any more.
    void setContent(const QList<Item>& content);

    // Null for none.
    const Item& selectedItem() const { return m_selectedItem; }
    void setSelectedItem(const Item& item);
    // The same, as a click does: the view gets the keyboard.
    void selectItem(const Item& item);
    void scrollToSelectedItem();

signals:
    void selectionChanged();
    // The user wants this on the stage, and to go on there.
    void objectWanted(const QVariantMap& creation, bool refocuses);
    void deleteWanted();

protected:
    void layoutCells() override;
    void drawBackground(QPainter& painter) override;
    void resizeEvent(QResizeEvent* event) override;
    // All other keys are left to the window.
    void keyPressEvent(QKeyEvent* event) override;

private:
    int cellWidth() const;
    int columns() const { return std::max(1, width() / cellWidth()); }
    void updateHeight();

    WsDocument& m_document;
    Item m_selectedItem;
};
