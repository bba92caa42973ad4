// The channel strips of the mixer, side by side, all with the same sections and numbers of slots. The user selects them
// with the mouse or the arrow keys, drags them to other positions, and drops files onto or between them. Main thread
// only.
#pragma once

#include <QPointer>
#include <vector>

#include "corvina/Source/Engine/PollTimer.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"
#include "frameworks/Tessel/TileView.h"

class PlugInDragData;
class WsMixerDataSource;

class WsMixerView : public TileView {
    Q_OBJECT
public:
    // The data source must outlive the view.
    explicit WsMixerView(WsMixerDataSource& dataSource, QWidget* parent = nullptr);

    // Shows the strips of the data source. Strips that are already shown keep their state, including the selection.
    void reloadData();
    // Shown while there are no strips.
    void setEmptyText(const QString& text);
    const QString& emptyText() const { return m_emptyText; }
    std::vector<WsChannelStripView*> channelStripViews() const;
    // Null if the strip is not shown.
    WsChannelStripView* channelStripViewForDataSource(const WsChannelStripDataSource& strip) const;
    WsChannelStripView* selectedChannelStripView() const;

    // The visible sections: see ChannelStripVisible. Sections that no strip has take no space.
    void setVisibleMask(quint32 mask);
    // Call when a strip uses more or fewer slots.
    void updateNumShownSlots();

    // Calls `update` on all strips.
    void updateAll(void (WsChannelStripView::*update)());

signals:
    // The user has clicked next to the strips while none is selected.
    void clickedBeside();
    void doubleClickedBeside();
    // The view got the keyboard focus without a click, and nothing is selected.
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
    void focusOutEvent(QFocusEvent* event) override;
    // Tab leads through the controls of the selected strip.
    bool focusNextPrevChild(bool next) override;
    void keyPressEvent(QKeyEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    // Where dragged files would go.
    struct DropTarget {
        int index = -1;  // of the strip, or of the one after the insertion point; -1 for nowhere
        bool isIntoStrip = false;
        bool isAudio = false;
        friend bool operator==(const DropTarget&, const DropTarget&) = default;
    };

    WsChannelStripView* newStrip(const std::shared_ptr<WsChannelStripDataSource>& dataSource);
    void updateLibraryIndicators();
    void tellScreenReadersOfSelection();
    void selectBeside(int direction, bool extends);
    DropTarget dropTargetFor(const QStringList& paths, QPoint point) const;
    void showDropTarget(const DropTarget& target);
    void dragPlugIn(const PlugInDragData& plugIn, QDragMoveEvent& event);
    // Null if there is no strip at this point.
    WsChannelStripView* stripAt(QPoint point) const;
    // The space after the last strip.
    QRect endRect() const;

    WsMixerDataSource& m_dataSource;
    QString m_emptyText;
    quint32 m_visibleMask = ChannelStripVisible::All;
    DropTarget m_dropTarget;
    QPointer<WsChannelStripView> m_stripUnderPlugIn;
    QPointer<const PlugInDragData> m_draggedPlugIn;
    // Meters have their own timer: the idle notification pauses while the mouse is down, just when a fader is moved.
    PollTimer m_levelTimer {[this] { updateAll(&WsChannelStripView::updateLevels); }};
};
