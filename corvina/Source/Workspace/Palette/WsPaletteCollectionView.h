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

    // An item that is not in the new content is deselected.
    void setContent(const QList<Item>& content);

    // Null if there is none.
    const Item& selectedItem() const { return m_selectedItem; }
    void setSelectedItem(const Item& item);
    // Selects an item as a click does: the view also gets the keyboard focus.
    void selectItem(const Item& item);
    void scrollToSelectedItem();

signals:
    void selectionChanged();
    // Emitted when the user wants to add this to the stage. `refocuses`: the stage then gets the keyboard focus.
    void objectWanted(const QVariantMap& creation, bool refocuses);
    void deleteWanted();

protected:
    void layoutCells() override;
    void drawBackground(QPainter& painter) override;
    void resizeEvent(QResizeEvent* event) override;
    // Leaves all other keys to the window.
    void keyPressEvent(QKeyEvent* event) override;

private:
    int cellWidth() const;
    int columns() const { return std::max(1, width() / cellWidth()); }
    void updateHeight();

    WsDocument& m_document;
    Item m_selectedItem;
};
