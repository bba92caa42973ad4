// Shows an entry of the palette as a picture with a name. It can be dragged onto the stage; a double click adds it there
// at once. Main thread only.
#pragma once

#include "platform/base/NotificationName.h"
#include "platform/ui/CellView.h"

class WsPaletteCollectionView;
class WsPaletteCollectionViewItem;

class WsPluginPrototype : public Cell {
public:
    // Sent by the document when a drag out of the palette begins and ends.
    struct PaletteDrag {
        bool showDragOutlines = false;
    };
    static constexpr NotificationName<PaletteDrag> dragFromPaletteNotification {"Drag From Palette Notification"};

    static constexpr QSize size {92, 106};
    static constexpr int minWidth = 56;

    explicit WsPluginPrototype(std::shared_ptr<WsPaletteCollectionViewItem> item);

    bool isClickable() const override { return true; }
    bool isSelected() const override;
    // Adds the control without moving the keyboard focus to the stage.
    void click(Click click = Click::Single) override;

    // ---- Offered: Corvina does not call these ----

    const std::shared_ptr<WsPaletteCollectionViewItem>& collectionViewItem() const { return m_item; }

protected:
    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;

private:
    WsPaletteCollectionView& collectionView() const;
    QRectF iconFrame() const;
    QRectF labelFrame() const;
    void startDrag();

    const std::shared_ptr<WsPaletteCollectionViewItem> m_item;
    QPointF m_mouseDownPoint;
    QPointF m_lastPoint;
    bool m_isDoubleClick = false;
    bool m_hasDragged = false;
};
