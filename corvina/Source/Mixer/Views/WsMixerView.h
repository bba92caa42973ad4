// The channel strips of the mixer, side by side, and all with the same sections and numbers of slots. The user selects
// them by click or with the arrow keys, drags them to other places, and drops files onto and between them. Main thread
// only.
#pragma once

#include <QPointer>
#include <QTimer>
#include <vector>

#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"
#include "frameworks/Tessel/TileView.h"

class PlugInDragData;
class QMimeData;
class WsMixerDataSource;

class WsMixerView : public TileView {
    Q_OBJECT
public:
    // The data source outlives the view.
    explicit WsMixerView(WsMixerDataSource& dataSource, QWidget* parent = nullptr);

    // Shows the data source's strips. Those that are there already stay as they are, selected or not.
    void reloadData();
    std::vector<WsChannelStripView*> channelStripViews() const;
    // Null for a strip that is not shown.
    WsChannelStripView* channelStripViewForDataSource(const WsChannelStripDataSource& strip) const;
    WsChannelStripView* selectedChannelStripView() const;

    // The sections to show: see ChannelStripVisible. Those that no strip has take no room.
    void setVisibleMask(quint32 mask);
    // To be called when a strip uses more or fewer slots.
    void updateNumShownSlots();

    // Of all strips.
    void updateAll(void (WsChannelStripView::*update)());

signals:
    // A click beside the strips, while none is selected.
    void clickedBeside();
    void doubleClickedBeside();
    // The user has come here without a click, and there is no selection.
    void selectionWanted();
    void visibilityMenuWanted(QPoint globalPosition);
    void jumpWanted(int outputIndex, bool isBus);
    void deleteWanted();

protected:
    bool canReorderTile(QWidget* tile) const override;
    bool canMoveTileToIndex(QWidget* tile, int index) const override;
    void didMoveTileFromIndexToIndex(QWidget* tile, int from, int to) override;
    void tileSelectionDidChange(QWidget* tile, bool isSelected) override;

    void paintEvent(QPaintEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    // Where dragged files would go.
    struct DropTarget {
        int index = -1;  // of the strip, or of the one that they would be before; -1 for nowhere
        bool isIntoStrip = false;
        bool isAudio = false;
        friend bool operator==(const DropTarget&, const DropTarget&) = default;
    };

    WsChannelStripView* newStrip(const std::shared_ptr<WsChannelStripDataSource>& dataSource);
    void updateLibraryIndicators();
    DropTarget dropTargetFor(const QMimeData& files, QPoint point) const;
    void showDropTarget(const DropTarget& target);
    void dragPlugIn(const PlugInDragData& plugIn, QDragMoveEvent& event);
    // Null beside the strips.
    WsChannelStripView* stripAt(QPoint point) const;
    // The place behind the last strip.
    QRect endRect() const;

    WsMixerDataSource& m_dataSource;
    quint32 m_visibleMask = ChannelStripVisible::All;
    DropTarget m_dropTarget;
    QPointer<WsChannelStripView> m_stripUnderPlugIn;
    QPointer<const PlugInDragData> m_draggedPlugIn;
    // The idle notification is silent while the mouse is down, and meters are needed most while a fader moves.
    QTimer m_levelTimer;
};
