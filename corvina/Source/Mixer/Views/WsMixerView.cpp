/*
 * Shows one strip view per data source and keeps them in step. reloadData() fetches the data
 * sources by index, reuses the views that already show them and then gives the strips a common
 * layout. Selection, dragging and layout come from TileView, whose hooks are answered here by
 * asking the data source. Keys go first to the control that has them in the selected strip, then
 * to the mixer. Dragged files are turned into a drop target, which decides both the guides that
 * are shown and what the drop does; dragged plug-ins are handed to the strip under the mouse.
 */
#include "corvina/Source/Mixer/Views/WsMixerView.h"

#include <QDragEnterEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"
#include "corvina/Source/Mixer/Views/Strip/PlugInDragData.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"
#include "corvina/Source/Mixer/Views/WsMixerDataSource.h"
#include "platform/ui/CellAccessibility.h"
#include "platform/ui/FileDrag.h"

namespace {

constexpr int edgeWidth = 7;  // width of the area in which files are dropped next to a strip instead of into it

// A strip for screen readers. Pressing it selects it.
class AccessibleStrip : public AccessibleCellView {
public:
    using AccessibleCellView::AccessibleCellView;

    QString text(QAccessible::Text kind) const override
    {
        return kind == QAccessible::Description ? WsMixerView::tr("channel strip") : AccessibleCellView::text(kind);
    }
    QAccessible::State state() const override
    {
        auto state = AccessibleCellView::state();
        state.selectable = true;
        state.selected = strip()->isSelected();
        const auto* mixer = static_cast<const WsMixerView*>(strip()->parentWidget());
        // While a control in the strip has the keys, the strip itself does not claim the focus.
        state.focused = mixer->hasFocus() && mixer->selectedTile() == strip() && !strip()->cellWithKeys();
        return state;
    }
    QStringList actionNames() const override { return {pressAction()}; }
    void doAction(const QString& name) override
    {
        // Takes the same way as a selection wanted by the strip itself: newStrip() connects this
        // signal to the mixer's selection.
        if (name == pressAction())
            emit strip()->selectionWanted();
    }

private:
    WsChannelStripView* strip() const { return static_cast<WsChannelStripView*>(widget()); }
};

// Without strips, it tells how to add one, as the text in their place does.
class AccessibleMixer : public QAccessibleWidget {
public:
    explicit AccessibleMixer(QWidget* view) : QAccessibleWidget(view, QAccessible::Grouping) {}

    QString text(QAccessible::Text kind) const override
    {
        const auto* mixer = static_cast<const WsMixerView*>(widget());
        return kind == QAccessible::Description && mixer->tiles().isEmpty() ? mixer->emptyText()
                                                                            : QAccessibleWidget::text(kind);
    }
};

void showStripsToScreenReaders()
{
    // Qt asks by class name, so these names must match the classes. Null leaves an object to Qt's
    // other factories.
    QAccessible::installFactory([](const QString& className, QObject* object) -> QAccessibleInterface* {
        if (className == "WsChannelStripView")
            return new AccessibleStrip(static_cast<WsChannelStripView*>(object));
        if (className == "WsMixerView")
            return new AccessibleMixer(static_cast<QWidget*>(object));
        return nullptr;
    });
}

}  // namespace

WsMixerView::WsMixerView(WsMixerDataSource& dataSource, QWidget* parent) : TileView(parent), m_dataSource(dataSource)
{
    // A static is initialized once, so a second mixer does not install the factory again.
    static const bool isAccessible = (showStripsToScreenReaders(), true);
    Q_UNUSED(isAccessible);
    setAccessibleName(tr("mixer"));
    setAcceptDrops(true);
    connect(this, &TileView::selectionDidChange, this, &WsMixerView::updateLibraryIndicators);
    connect(this, &TileView::selectionDidChange, this, &WsMixerView::tellScreenReadersOfSelection);
}

// ---- Strips ----

std::vector<WsChannelStripView*> WsMixerView::channelStripViews() const
{
    std::vector<WsChannelStripView*> strips;
    // This cast, like the others from tiles to strips in this class, relies on reloadData()
    // setting nothing but strips as tiles.
    for (auto* tile : tiles())
        strips.push_back(static_cast<WsChannelStripView*>(tile));
    return strips;
}

// Compares addresses, so it finds a strip only for the very object that the strip was made with.
WsChannelStripView* WsMixerView::channelStripViewForDataSource(const WsChannelStripDataSource& dataSource) const
{
    for (auto* strip : channelStripViews())
        if (strip->dataSource().get() == &dataSource)
            return strip;
    return nullptr;
}

WsChannelStripView* WsMixerView::selectedChannelStripView() const
{
    return static_cast<WsChannelStripView*>(selectedTile());
}

WsChannelStripView* WsMixerView::newStrip(const std::shared_ptr<WsChannelStripDataSource>& dataSource)
{
    auto* strip = new WsChannelStripView(dataSource, this);
    // The index is looked up when the signal comes, as the strip may have moved since it was made.
    // Its selection replaces the former one.
    connect(strip, &WsChannelStripView::selectionWanted, this,
        [this, strip] { setSelectionIndexes({int(tiles().indexOf(strip))}); });
    // Else the inspector would show that nothing is selected.
    connect(strip, &WsChannelStripView::wasUsed, this, [this, strip] {
        // An existing selection stays, even if it is of other strips.
        if (selectionIndexes().isEmpty())
            emit strip->selectionWanted();
    });
    connect(strip, &WsChannelStripView::jumpWanted, this, &WsMixerView::jumpWanted);
    connect(strip, &WsChannelStripView::visibilityMenuWanted, this, &WsMixerView::visibilityMenuWanted);
    return strip;
}

void WsMixerView::reloadData()
{
    // Views are found again by the address of their data source. If A and B are shown and the data
    // source now has B and C, B keeps its view and C gets a new one. This works only as long as
    // the data source returns the same object for the same strip.
    QHash<const WsChannelStripDataSource*, QWidget*> present;
    for (auto* strip : channelStripViews())
        present.insert(strip->dataSource().get(), strip);
    QList<QWidget*> strips;
    for (int index = 0; index < m_dataSource.numberOfChannelStrips(); ++index) {
        const auto dataSource = m_dataSource.channelStripDataSourceAtIndex(index);
        auto* strip = present.value(dataSource.get());
        strips.append(strip ? strip : newStrip(dataSource));
    }
    // Must come before the updates below, which go through the tiles.
    setTiles(strips);
    updateNumShownSlots();
    updateAll(&WsChannelStripView::updateGroupingPart);  // and the number, which depends on the position
    update();
}

void WsMixerView::setVisibleMask(quint32 mask)
{
    m_visibleMask = mask;
    updateNumShownSlots();
}

// A section is visible on all strips if one of them has it, and so is a free slot if one of them has room.
void WsMixerView::updateNumShownSlots()
{
    // Takes two passes, as the common mask and the highest counts are known only once all strips
    // have been asked.
    const auto strips = channelStripViews();
    quint32 mask = 0;
    int plugIns = 0, mostPlugIns = 0;
    int sends = 0, mostSends = 0;
    for (const auto* strip : strips) {
        const auto& source = *strip->dataSource();
        mask |= strip->effectiveVisibleMaskForMask(m_visibleMask);
        // Slots below the base are not counted, neither among the used ones nor among those there
        // are.
        plugIns = std::max(plugIns, source.numUsedPlugInSlots() - source.plugInSlotBase());
        mostPlugIns = std::max(mostPlugIns, source.numInsertSlots() - source.plugInSlotBase());
        sends = std::max(sends, source.numUsedSendSlots());
        mostSends = std::max(mostSends, source.numSendSlots());
    }
    for (auto* strip : strips) {
        strip->setVisibleMask(mask);
        // One more than the fullest strip uses, but not more than the roomiest has. If two strips
        // use 2 and 4 slots, both show 5; if the roomiest has just 4, they show 4.
        strip->setNumShownPlugInSlots(std::min(plugIns + 1, mostPlugIns));
        strip->setNumShownSendSlots(std::min(sends + 1, mostSends));
    }
    updateSize();
}

void WsMixerView::updateAll(void (WsChannelStripView::*update)())
{
    for (auto* strip : channelStripViews())
        (strip->*update)();
}

// ---- Levels ----

void WsMixerView::showEvent(QShowEvent* event)
{
    // Levels are polled only while the mixer is visible.
    m_levelTimer.start();
    TileView::showEvent(event);
}

void WsMixerView::hideEvent(QHideEvent* event)
{
    m_levelTimer.stop();
    TileView::hideEvent(event);
}

// ---- Moving ----

bool WsMixerView::canReorderTile(QWidget* tile) const
{
    // The data source knows strips by their position, so the tile is turned into its index.
    return m_dataSource.canReorderStripAtIndex(int(tiles().indexOf(tile)));
}

bool WsMixerView::canMoveTileToIndex(QWidget* tile, int index) const
{
    return m_dataSource.canMoveStripToIndex(*static_cast<WsChannelStripView*>(tile)->dataSource(), index);
}

void WsMixerView::didMoveTileFromIndexToIndex(QWidget* /*tile*/, int from, int to)
{
    m_dataSource.didMoveStripFromIndexToIndex(from, to);
}

// ---- Selection ----

void WsMixerView::tileSelectionDidChange(QWidget* tile, bool isSelected)
{
    auto& strip = *static_cast<WsChannelStripView*>(tile);
    strip.setSelected(isSelected);
    // Keys are sent to the selected strip only, so a strip that is no longer selected must not
    // keep a control with keys.
    if (!isSelected && strip.cellWithKeys())
        strip.setCellWithKeys(nullptr);
}

void WsMixerView::tellScreenReadersOfSelection()
{
    auto* strip = selectedChannelStripView();
    // Without the focus there is nothing to tell. With strips but no selection there is nothing to
    // name; with no strips at all, the mixer itself is announced, whose description is then the
    // empty text.
    if (!hasFocus() || (!strip && !tiles().isEmpty()))
        return;
    // A control that has the keys is handed to its strip again, in place of a focus event for the
    // strip as a whole.
    if (const auto cell = strip ? strip->cellWithKeys() : nullptr)
        return strip->setCellWithKeys(cell);
    QAccessibleEvent event(strip ? static_cast<QWidget*>(strip) : this, QAccessible::Focus);
    QAccessible::updateAccessibility(&event);
    // The focus event is about one strip only, so the number of selected strips is told as well.
    if (const auto count = selectionIndexes().size(); count > 1)
        announce(tr("%1 channel strips selected").arg(count));
}

void WsMixerView::updateLibraryIndicators()
{
    const auto* selected = selectedChannelStripView();
    // Without a selection, `selected` is null and the indicator goes from every strip.
    for (auto* strip : channelStripViews())
        strip->setShowsLibraryIndicator(strip == selected);
}

void WsMixerView::mousePressEvent(QMouseEvent* event)
{
    const bool isBeside = indexOfTileAt(event->position().toPoint()) < 0;
    if (isBeside && event->button() == Qt::RightButton) {
        emit visibilityMenuWanted(event->globalPosition().toPoint());
        return;
    }
    // Tested before TileView handles the press, which may change the selection: the signal is for
    // clicks made while nothing was selected.
    if (isBeside && selectionIndexes().isEmpty())
        emit clickedBeside();
    TileView::mousePressEvent(event);
}

void WsMixerView::mouseDoubleClickEvent(QMouseEvent* event)
{
    // Qt sends this event in place of the second press. On a strip it therefore counts as a press,
    // or quick clicks on a control would lose every other one.
    if (event->button() == Qt::LeftButton && indexOfTileAt(event->position().toPoint()) < 0)
        emit doubleClickedBeside();
    else
        mousePressEvent(event);
}

void WsMixerView::focusInEvent(QFocusEvent* event)
{
    using enum Qt::FocusReason;
    // A click selects by itself, and a window that becomes active again should not change the
    // selection, so neither of these reasons counts as coming here by keyboard.
    const bool hasCome = event->reason() == TabFocusReason || event->reason() == BacktabFocusReason
        || event->reason() == ShortcutFocusReason || event->reason() == OtherFocusReason;
    // Comes before the announcement below, which is queued and so finds the selection that the
    // receiver has made by then.
    if (hasCome && selectionIndexes().isEmpty())
        emit selectionWanted();
    updateAll(&WsChannelStripView::updateKeyRing);
    // After this event, Qt announces the mixer itself.
    if (!tiles().isEmpty())
        QMetaObject::invokeMethod(this, &WsMixerView::tellScreenReadersOfSelection, Qt::QueuedConnection);
}

void WsMixerView::focusOutEvent(QFocusEvent* event)
{
    updateAll(&WsChannelStripView::updateKeyRing);
    TileView::focusOutEvent(event);
}

bool WsMixerView::focusNextPrevChild(bool next)
{
    // Tab first steps through the controls of the selected strip. Only when there is no further
    // step, or no strip to step through, does the focus go on to the next widget.
    auto* strip = hasFocus() && isVisible() ? selectedChannelStripView() : nullptr;
    if (!strip || !strip->stepThroughCells(next))
        return TileView::focusNextPrevChild(next);
    // The step has led from a control back to the strip as a whole, which must now be announced in
    // its place.
    if (!strip->cellWithKeys())
        tellScreenReadersOfSelection();
    return true;
}

// The same control of the next strip gets the keys.
void WsMixerView::selectBeside(int direction, bool extends)
{
    const auto* strip = selectedChannelStripView();
    // Fetched before the selection moves, because deselecting the strip takes the keys from its
    // control.
    const auto cell = strip ? strip->cellWithKeys() : nullptr;
    moveSelection(direction, extends);
    // At the end of the row the selection may stay where it is; then the control keeps the keys.
    if (auto* next = selectedChannelStripView(); cell && next != strip)
        next->setCellWithKeys(next->cellLike(*cell));
}

void WsMixerView::keyPressEvent(QKeyEvent* event)
{
    auto* strip = selectedChannelStripView();
    // The strip gets only keys without modifiers, so Shift with an arrow key extends the selection
    // even while a control has the keys. The keypad flag is ignored because macOS sets it for
    // arrow keys.
    if (strip && !(event->modifiers() & ~Qt::KeypadModifier) && strip->performKey(event->key())) {
        if (!strip->cellWithKeys())
            tellScreenReadersOfSelection();
        return;
    }
    switch (event->key()) {
    // Up and Down end here even without a selected strip, so they are not passed on to the scroll
    // area around the mixer.
    case Qt::Key_Up:
        if (strip)
            strip->moveLibraryIndicatorUp();
        return;
    case Qt::Key_Down:
        if (strip)
            strip->moveLibraryIndicatorDown();
        return;
    case Qt::Key_Left:
    case Qt::Key_Right:
        return selectBeside(event->key() == Qt::Key_Left ? -1 : 1, event->modifiers() & Qt::ShiftModifier);
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
        emit deleteWanted();
        return;
    default:
        // Without a strip there is no channel whose menu could have a shortcut. A key that nobody
        // takes goes to QWidget, which leaves it to the parent.
        if (!strip
            || !plugInChannelStripMenuKeyEquivalent(*strip->dataSource()->currentEditor().currentChannel(), *event))
            QWidget::keyPressEvent(event);
    }
}

// ---- Files ----

WsMixerView::DropTarget WsMixerView::dropTargetFor(const QStringList& paths, QPoint point) const
{
    // A default target has index -1, which means that the drop is refused.
    if (paths.isEmpty())
        return {};
    int index = indexOfTileAt(point);
    if (index < 0) {
        // Beside the strips, files go after the last one.
        index = int(tiles().size());
    } else {
        const auto* tile = tiles()[index];
        // Take a strip at x = 100 that is 80 wide, so that right() is 179. Points from 173 on are
        // after it, points up to 106 are before it, and 107 to 172 are inside.
        if (point.x() > tile->geometry().right() - edgeWidth) {
            ++index;
        } else if (point.x() >= tile->x() + edgeWidth) {
            const auto& editor = static_cast<const WsChannelStripView*>(tile)->dataSource()->currentEditor();
            // A strip takes a single file, so only the last path is tested, and dropEvent() loads
            // that same one. If the strip can't load it, the index stays as it is and the search
            // below starts with the place before this strip.
            if (editor.canLoadCSTFromPath(paths.last()))
                return {index, true, false};
            if (editor.canLoadAudioFileAtPath(paths.last()))
                return {index, true, true};
        }
    }
    // Insert new strips among those of the node.
    for (; index >= 0; --index) {
        // Moves left until the data source agrees. With three strips of the node followed by two
        // others, a drop at the end tries 5 and 4 before it gets to 3. At the same place, CST
        // files take precedence over audio files.
        if (m_dataSource.canDropCSTsWithPathsAtIndex(paths, index))
            return {index, false, false};
        if (m_dataSource.canDropAudioFilesWithPathsAtIndex(paths, index))
            return {index, false, true};
    }
    return {};
}

void WsMixerView::showDropTarget(const DropTarget& target)
{
    // Move events come in quick succession, mostly with the same target; then nothing needs to be
    // redrawn.
    if (std::exchange(m_dropTarget, target) == target)
        return;
    using Guide = WsChannelStripView::DropGuide;
    const int count = int(tiles().size());
    // An insertion point is marked by both its neighbours: for index 2, strip 1 shows the guide
    // after it and strip 2 the one before it. After the last strip, paintEvent() frames the free
    // space instead, and the strip shows a guide only if there is no such space.
    const bool isBetween = target.index >= 0 && !target.isIntoStrip;
    for (int index = 0; index < count; ++index) {
        auto guide = Guide::None;
        if (target.isIntoStrip && index == target.index)
            guide = target.isAudio ? Guide::Instrument : Guide::Setting;
        else if (isBetween && index == target.index)
            guide = Guide::Before;
        else if (isBetween && index == target.index - 1 && (target.index < count || endRect().isEmpty()))
            guide = Guide::After;
        static_cast<WsChannelStripView*>(tiles()[index])->setDropGuide(guide);
    }
    // For an insertion at the end the index equals the count, so the last strip is scrolled to.
    if (isBetween && count > 0)
        scrollTileToVisible(tiles()[std::min(target.index, count - 1)]);
    // The frame in the free space is painted by the mixer, not by a strip.
    update();
}

QRect WsMixerView::endRect() const
{
    // right() is the last column inside a QRect, so the free space starts one further. If the
    // strips fill the view, the result is empty; without strips it is the whole view.
    const int end = tiles().isEmpty() ? 0 : tiles().last()->geometry().right() + 1;
    return {end, 0, width() - end, height()};
}

void WsMixerView::setEmptyText(const QString& text)
{
    if (std::exchange(m_emptyText, text) != text)
        update();
}

void WsMixerView::paintEvent(QPaintEvent* /*event*/)
{
    if (tiles().isEmpty() && !m_emptyText.isEmpty()) {
        constexpr int margin = 12;
        QPainter painter(this);
        painter.setPen(palette().color(QPalette::PlaceholderText));
        painter.drawText(
            rect().adjusted(margin, margin, -margin, -margin), Qt::AlignCenter | Qt::TextWordWrap, m_emptyText);
    }
    // The rest is only for an insertion after the last strip. Without strips that is index 0,
    // which gets past this test too.
    if (m_dropTarget.index < 0 || m_dropTarget.isIntoStrip || m_dropTarget.index < tiles().size())
        return;
    // The painter of the text is gone by now, as a widget can have only one active painter.
    QPainter painter(this);
    painter.setPen(QPen(WsMixerResourceProvider::sharedInstance().colorWithID(MixerColor::RulerLine), 2));
    // The line is 2 wide, so the frame is inset to stay within the free space.
    painter.drawRect(endRect().adjusted(1, 1, -1, -1));
}

void WsMixerView::dragEnterEvent(QDragEnterEvent* event)
{
    dragMoveEvent(event);
    if (qobject_cast<const PlugInDragData*>(event->mimeData()))
        event->accept();  // accept even here: otherwise there would be no further move events
}

void WsMixerView::dragMoveEvent(QDragMoveEvent* event)
{
    if (const auto* plugIn = qobject_cast<const PlugInDragData*>(event->mimeData()))
        return dragPlugIn(*plugIn, *event);
    showDropTarget(dropTargetFor(droppedPaths(*event->mimeData()), event->position().toPoint()));
    event->setDropAction(Qt::CopyAction);
    event->setAccepted(m_dropTarget.index >= 0);
}

void WsMixerView::dragLeaveEvent(QDragLeaveEvent* /*event*/)
{
    showDropTarget({});
    // Both pointers are QPointers and turn null if their object is deleted during the drag, for
    // example when a strip goes away.
    if (m_stripUnderPlugIn && m_draggedPlugIn)
        m_stripUnderPlugIn->plugInDraggingEnded(*m_draggedPlugIn);
    m_stripUnderPlugIn = nullptr;
}

void WsMixerView::dragPlugIn(const PlugInDragData& plugIn, QDragMoveEvent& event)
{
    auto* strip = stripAt(event.position().toPoint());
    // The former strip is told that the plug-in has left before the next one hears of it, also
    // when the mouse is now beside the strips.
    if (m_stripUnderPlugIn && m_stripUnderPlugIn != strip)
        m_stripUnderPlugIn->plugInDraggingEnded(plugIn);
    m_stripUnderPlugIn = strip;
    // Kept for dragLeaveEvent(), whose event carries no data.
    m_draggedPlugIn = &plugIn;
    const auto action = strip
        ? strip->plugInDraggingUpdated(plugIn, strip->mapFrom(this, event.position()), event.modifiers())
        : Qt::IgnoreAction;
    event.setDropAction(action);
    event.setAccepted(action != Qt::IgnoreAction);
}

WsChannelStripView* WsMixerView::stripAt(QPoint point) const
{
    const int index = indexOfTileAt(point);
    return index < 0 ? nullptr : static_cast<WsChannelStripView*>(tiles()[index]);
}

void WsMixerView::dropEvent(QDropEvent* event)
{
    if (const auto* plugIn = qobject_cast<const PlugInDragData*>(event->mimeData())) {
        auto* strip = stripAt(event->position().toPoint());
        // The drag is over, so a later drag must not tell this strip that the plug-in has left.
        m_stripUnderPlugIn = nullptr;
        return event->setAccepted(
            strip && strip->performPlugInDrop(*plugIn, strip->mapFrom(this, event->position()), event->modifiers()));
    }
    const auto paths = droppedPaths(*event->mimeData());
    // Worked out anew from the place of the drop. This also asks the data source again whether it
    // takes the files there, which its accept methods count on.
    const auto target = dropTargetFor(paths, event->position().toPoint());
    // Removes the guides before files are loaded. The local target is a copy and keeps its values.
    showDropTarget({});
    bool isDone = false;
    if (target.index >= 0 && target.isIntoStrip) {
        auto& editor = static_cast<WsChannelStripView*>(tiles()[target.index])->dataSource()->currentEditor();
        // Into a strip goes the one file that was tested; for new strips, below, the data source
        // gets the whole list.
        isDone = target.isAudio ? editor.loadAudioFileAtPath(paths.last()) : editor.loadCSTFromPath(paths.last());
    } else if (target.index >= 0) {
        isDone = target.isAudio ? m_dataSource.acceptDropOfAudioFilesWithPathsAtIndex(paths, target.index)
                                : m_dataSource.acceptDropOfCSTsWithPathsAtIndex(paths, target.index);
    }
    event->setDropAction(Qt::CopyAction);
    event->setAccepted(isDone);
}
