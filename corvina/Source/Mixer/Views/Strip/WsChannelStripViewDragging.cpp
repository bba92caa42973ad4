// Dragging plug-ins out of their slots with Ctrl: to another slot, as a copy while Ctrl is held, or out of the program,
// which removes them.
#include <QApplication>
#include <QCursor>
#include <QDrag>
#include <QTimer>
#include <QWindow>
#include <algorithm>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Views/Strip/PlugInDragData.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripController.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"
#include "corvina/Source/Mixer/Views/Strip/WsMixerButtonCell.h"
#include "platform/model/archives/PropertyList.h"

namespace {

// If no widget accepts a drag, Qt reports the same result for releasing the button and for pressing Escape. This class
// tells them apart: only a release has a position.
class DragRelease : public QObject {
public:
    // Event filters that were installed before the drag do not get these events.
    DragRelease()
    {
        // The zero delay puts the filter in place once the event loop runs again, which is the
        // loop inside QDrag::exec. Creating the object just before exec is therefore enough, and
        // QObject takes the filter away again when the object is destroyed.
        QTimer::singleShot(0, this, [this] { QCoreApplication::instance()->installEventFilter(this); });
    }

    bool isOutsideOfProgram() const
    {
        // This reads m_place without a check, so it may run only after the test for a position in
        // the return statement below.
        const auto isThere = [&](const QWindow* window) {
            return window->isVisible() && window->frameGeometry().contains(*m_place);  // including the title bar
        };
        return m_place && std::ranges::none_of(QGuiApplication::topLevelWindows(), isThere);
    }

protected:
    bool eventFilter(QObject* /*receiver*/, QEvent* event) override
    {
        // The position is taken at the moment of the release, since the pointer can move on before
        // exec returns.
        if (event->type() == QEvent::MouseButtonRelease)
            m_place = QCursor::pos();
        // The event goes on to its receiver, so the drag still ends as usual.
        return false;
    }

private:
    // Stays empty until a button is released, and so also after Escape. An empty place counts as
    // not outside.
    std::optional<QPoint> m_place;
};

Qt::DropAction actionFor(Qt::KeyboardModifiers keys)
{
    return keys & Qt::ControlModifier ? Qt::CopyAction : Qt::MoveAction;
}

}  // namespace

PlugInDragData::PlugInDragData(WsChannelStripView& strip, int slot) : m_strip(&strip), m_slot(slot)
{
    // The written data holds the slot alone. The strip is passed on as a pointer, which has a
    // meaning only within this program.
    setData(type, writePropertyList(QVariantMap {{"slot", slot}}, PropertyListFormat::Binary));
}

// ---- The source of a drag ------------------------------------------------------------------------------------------

void WsChannelStripView::startDraggingInsertForSlot(int slot)
{
    // The equalizer thumbnail starts its drags here as well, with whatever slot its plug-in has at
    // that time. An empty slot or one without a cell starts no drag.
    const auto plugIn = m_dataSource->currentPlugInForSlot(slot);
    const auto cell = insertForSlot(slot);
    if (!plugIn || !cell)
        return;
    // A patch change during the drag can replace the strips, so keep this object.
    const auto dataSource = m_dataSource;
    // The parent of the strip is the source of the drag, because the strip itself may be gone
    // before the drag ends.
    auto* drag = new QDrag(parentWidget());
    drag->setMimeData(new PlugInDragData(*this, plugIn->slot()));
    drag->setPixmap(dragImage(cell));
    // Keeps the image under the pointer where the cell was gripped: with the pointer at (30, 112)
    // and the cell at (4, 100) the hot spot is (26, 12).
    drag->setHotSpot((mapFromGlobal(QCursor::pos()) - cell->frame().topLeft()).toPoint());
    const DragRelease release;
    drag->exec(Qt::CopyAction | Qt::MoveAction, Qt::MoveAction);
    // From here on only local variables are used, as this strip may have been replaced. The
    // comparison keeps a different plug-in, which came into the slot during the drag, from being
    // removed.
    if (release.isOutsideOfProgram() && dataSource->currentPlugInForSlot(plugIn->slot()) == plugIn)
        dataSource->currentEditor().setCurrentPlugInForSlot(nullptr, plugIn->slot());
}

void WsChannelStripView::setDraggedSlotLooksEmpty(int slot, bool looksEmpty)
{
    // Only the look of the cell changes, not the channel, so updateInsertForSlot can restore it
    // from the data source at any time.
    const auto insert = insertForSlot(slot);
    if (!looksEmpty || !insert)
        return updateInsertForSlot(slot);
    insert->setTitle({});
    insert->setState(0);
    // An empty slot counts as loaded, as in updateInsert, so the cell does not keep the look of a
    // missing plug-in.
    insert->setPluginLoaded(true);
}

// ---- The target of a drag ------------------------------------------------------------------------------------------

WsChannelStripView::PlugInPlace WsChannelStripView::placeForPlugIn(const PlugInDragData& dragged, QPointF point) const
{
    // A slot has three zones: its top 5 pixels insert before it, its middle replaces its plug-in,
    // and its bottom 3 pixels fall through to the next slot. In a slot from y = 100 to 120, 105
    // inserts, 110 replaces and 118 goes on.
    constexpr double upperEdge = 5;
    constexpr double lowerEdge = 3;
    const auto* source = dragged.strip();
    if (!source || source->window() != window())
        return {};
    const bool isOwn = source == this;
    const int from = dragged.slot();
    const int base = m_dataSource->plugInSlotBase();
    // An instrument fits only into the instrument slot of another strip, wherever the pointer is
    // on that strip.
    if (source->hasInstrumentSlot() && from == 0)
        return isOwn || !hasInstrumentSlot() ? PlugInPlace {} : PlugInPlace {0, true};

    const int end = base + int(m_inserts.size());
    for (int slot = base; slot < end; ++slot) {
        const auto& insert = *m_inserts[size_t(slot - base)];
        const auto& frame = insert.frame();
        // Inserting directly before or after itself would leave a plug-in where it is, so both
        // places are refused on its own strip.
        if (point.y() <= frame.top() + upperEdge)
            return isOwn && (slot == from || slot == from + 1) ? PlugInPlace {} : PlugInPlace {slot, false};
        if (point.y() < frame.bottom() - lowerEdge && !insert.isHidden())
            return isOwn && slot == from ? PlugInPlace {} : PlugInPlace {slot, true};
    }
    // Below the last cell, the plug-in goes into the first slot that has no cell yet. If there is
    // none, it replaces the last one.
    if (end < m_dataSource->numInsertSlots())
        return {end, false};
    return end == base || (isOwn && from == end - 1) ? PlugInPlace {} : PlugInPlace {end - 1, true};
}

Qt::DropAction WsChannelStripView::plugInDraggingUpdated(
    const PlugInDragData& dragged, QPointF point, Qt::KeyboardModifiers keys)
{
    const auto place = placeForPlugIn(dragged, point);
    // Ctrl is read anew on each update, so pressing or releasing it during the drag switches
    // between copy and move.
    const auto action = place.slot < 0 ? Qt::IgnoreAction : actionFor(keys);
    // The source looks empty only while a drop would move the plug-in. A copy or a refused place
    // shows it again.
    if (auto* source = dragged.strip())
        source->setDraggedSlotLooksEmpty(dragged.slot(), action == Qt::MoveAction);
    showPlugInPlace(place);
    return action;
}

bool WsChannelStripView::performPlugInDrop(
    const PlugInDragData& dragged, QPointF point, Qt::KeyboardModifiers keys)
{
    const auto place = placeForPlugIn(dragged, point);
    // Restores the source slot and hides the guide before anything changes, so this also happens
    // when the drop is refused below.
    plugInDraggingEnded(dragged);
    auto* source = dragged.strip();
    // The plug-in is looked up again, as its slot may have been emptied or its strip replaced
    // since the drag began.
    const auto plugIn = source ? source->dataSource()->currentPlugInForSlot(dragged.slot()) : nullptr;
    if (place.slot < 0 || !plugIn)
        return false;
    const auto& destination = static_cast<const WsChannelStripController&>(*m_dataSource);
    // The editor of the source strip does the work, because a move also has to take the plug-in
    // out of that channel.
    auto& editor = source->editor();
    return actionFor(keys) == Qt::CopyAction
        ? editor.copyPlugInToDataSourceSlotReplacing(plugIn, destination, place.slot, place.isReplacing)
        : editor.movePlugInToDataSourceSlotReplacing(plugIn, destination, place.slot, place.isReplacing);
}

void WsChannelStripView::plugInDraggingEnded(const PlugInDragData& dragged)
{
    if (auto* source = dragged.strip())
        source->setDraggedSlotLooksEmpty(dragged.slot(), false);
    showPlugInPlace({});
}

void WsChannelStripView::showPlugInPlace(PlugInPlace place)
{
    // Stores the new place and compares the old one with it, so moving the pointer within the same
    // zone causes no new layout.
    if (std::exchange(m_plugInPlace, place) == place)
        return;
    setDropGuide(place.slot < 0 ? DropGuide::None : DropGuide::PlugIn);
    setNeedsLayout();
}

QRectF WsChannelStripView::plugInDropFrame() const
{
    constexpr double lineHeight = 2;
    // The place can be one slot past the last cell. There is no insert for it then, and the line
    // is drawn at the bottom of the last cell.
    const auto insert = insertForSlot(m_plugInPlace.slot);
    const auto frame = insert ? insert->frame() : m_inserts.empty() ? QRectF() : m_inserts.back()->frame();
    if (m_plugInPlace.isReplacing)
        return frame;
    return {frame.left(), insert ? frame.top() - 1 : frame.bottom(), frame.width(), lineHeight};
}
