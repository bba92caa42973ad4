/*
 * Runs the part of a drag that moving and resizing share. A factory picks the subclass, and the
 * constructor records the places at the press, from which later steps compute. During the drag
 * performWithEvent() lets the subclass place the controls, which asks adjustDiffWithRect() where
 * features snap. finishWithEvent() then frees the shelf, notes whether something changed and
 * merges plates. registerUndoName() comes last, as it uses both results and removes the merged
 * plates.
 */
#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginManipulate.h"

#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginMove.h"
#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginResize.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/undo/UndoManager.h"

namespace {

bool holdsCommand(const WsMouseEvent& event) { return event.modifierFlags() & Qt::ControlModifier; }

}  // namespace

// ---- Beginning ----

std::shared_ptr<WsPluginManipulate> WsPluginManipulate::pluginManipulateWithHandle(
    WsSelectionHandle handle, Control pressed, const std::optional<Controls>& objects, const WsMouseEvent& event)
{
    using enum WsSelectionHandle;
    const auto& workspace = *pressed->standardWorkspace();
    const auto plate = workspace.backgroundObjectForPlugin(*pressed);
    // A control on a grouped plate hands the press over to the plate. The handle belonged to the
    // control, so it is dropped and the plate is moved, not resized.
    if (plate && plate != pressed && plate->constrainedResize() && handle != JustCreated && !holdsCommand(event)) {
        pressed = plate;
        handle = None;
    }
    if (!pressed->shelf())
        return nullptr;
    auto controls = objects ? *objects : workspace.arrangingElements(holdsCommand(event));
    // This relies on the order of the enum: values from TopLeft on count as resize handles. A null
    // result is passed on as it is, so a locked control does not fall back to a move.
    if (pressed->allowsResize() && handle >= TopLeft)
        return WsPluginResize::pluginResizeWithHandle(handle, pressed, std::move(controls), event);
    return std::make_shared<WsPluginMove>(pressed, std::move(controls), event);
}

WsPluginManipulate::WsPluginManipulate(Control plugin, Controls objects, int alignmentFlags, const WsMouseEvent& event)
    : m_plugin(std::move(plugin)),
      m_standardWorkspace(*m_plugin->standardWorkspace()),
      m_shelf(m_plugin->shelf()),
      m_isDrop(event.dragAndDropEvent()),
      m_originalRect(m_plugin->unitRect()),
      m_pressedAt(event.location()),
      m_alignmentFlags(alignmentFlags),
      m_flipConstrainedBehavior(holdsCommand(event)),
      m_operationSet(std::move(objects)),
      m_boundsTable(m_plugin->undoDictionaryForSet(m_operationSet).places),
      m_x {.lastOrigin = float(event.location().x())},
      m_y {.lastOrigin = float(event.location().y())}
{
    // The table also covers controls on the plates, so this set can be larger than m_operationSet.
    // Each member has a record that original() can find.
    for (const auto& place : m_boundsTable)
        m_workingObjectsSet.push_back(Object::self(place.model->plugin()));
    m_shelf->setManipulationStyle(alignmentFlags);
}

// Frees the shelf when a drag is dropped without finishWithEvent(). After a normal end this does
// nothing.
WsPluginManipulate::~WsPluginManipulate() { releaseShelf(); }

void WsPluginManipulate::releaseShelf()
{
    if (std::exchange(m_endedEvent, true))
        return;
    m_shelf->setManipulationStyle(0);
    m_shelf->setDragPlugin(nullptr);
}

WsPluginManipulate::Controls WsPluginManipulate::operationSet() const
{
    auto controls = m_operationSet;
    std::erase_if(controls, std::mem_fn(&WsPluginFactory::isTornDown));
    return controls;
}

WsPluginManipulate::Controls WsPluginManipulate::carriedBy(const WsPluginFactory& control) const
{
    // Command inverts the plate's own setting. A grouped plate gives true != false and takes its
    // controls along; with Command it is true != true, and they stay.
    auto held = control.constrainedResize() != m_flipConstrainedBehavior ? control.holdingPlugins() : Controls();
    // A control that came onto the plate after the press has no recorded place, so original()
    // could not serve it.
    std::erase_if(held, [this](const Control& member) { return std::ranges::count(m_workingObjectsSet, member) == 0; });
    return held;
}

const WsPluginPlace& WsPluginManipulate::original(const WsPluginFactory& control) const
{
    // The control must have a record, as the result of the search is dereferenced unchecked.
    return *std::ranges::find(m_boundsTable, control.pluginModel(), &WsPluginPlace::model);
}

// ---- Dragging ----

bool WsPluginManipulate::isDrag(const WsMouseEvent& event) const
{
    constexpr double slip = 3;  // pixels
    // The horizontal and vertical distances are added: 2 and 1 pixels are still a click, 2 and 2
    // are a drag.
    return event.dragAndDropEvent() || (event.location() - m_pressedAt).manhattanLength() > slip;
}

void WsPluginManipulate::performWithEvent(const WsMouseEvent& event)
{
    if (m_plugin->isTornDown())
        return;
    continueWithEvent(event);
    m_shelf->setDragPlugin(dragPlugin());
}

WsPluginManipulate::Control WsPluginManipulate::dragPlugin() const
{
    // The same test as in carriedBy(): when the plate would take its controls along, it is the one
    // shown as dragged.
    const auto plate = m_standardWorkspace.backgroundObjectForPlugin(*m_plugin);
    return plate && plate->constrainedResize() != m_flipConstrainedBehavior ? plate : m_plugin;
}

// Detects the crossing by comparing the features' sides of the guide with those of the previous
// call. Moving right towards a guide at 10, an edge at 9.5 is only below it; at 10.2 it is above,
// which it was not before, so it sticks. It then stays stuck until the guide changes, no feature
// finds one, or snapping is off.
bool WsPluginManipulate::Stickiness::advance(float origin, float guide, const std::vector<float>& features, bool snaps)
{
    // Sides noted for another guide say nothing about this one.
    if (guide != lastGuide || features.empty())
        sticks = wasBelow = wasAbove = false;
    if (snaps) {
        const bool isBelow = std::ranges::any_of(features, [=](float feature) { return feature <= guide; });
        const bool isAbove = std::ranges::any_of(features, [=](float feature) { return feature >= guide; });
        // Only a crossing in the direction of the movement counts: reaching the low side when
        // moving down or left, the high side when moving up or right.
        sticks |= (origin <= lastOrigin && isBelow != wasBelow) || (origin >= lastOrigin && isAbove != wasAbove);
        wasBelow = isBelow;
        wasAbove = isAbove;
    } else {
        sticks = false;
    }
    lastGuide = guide;
    lastOrigin = origin;
    return sticks;
}

WsPluginManipulate::Snap WsPluginManipulate::adjustDiffWithRect(const QRectF& rect, const WsMouseEvent& event)
{
    using namespace WsAlignmentFlag;
    // Goes into the call as the features that may snap; afterwards it is read as those that found
    // a guide.
    int flags = m_alignmentFlags;
    const auto guide = m_shelf->restrictRectIgnoringPluginsOfType(rect, m_workingObjectsSet, flags);
    const auto found = [flags](std::initializer_list<std::pair<int, float>> features) {
        std::vector<float> positions;
        for (const auto& [flag, position] : features)
            if (flags & flag)
                positions.push_back(position);
        return positions;
    };
    const auto x = WsSpan::horizontal(rect), y = WsSpan::vertical(rect);
    const auto label = m_plugin->sitsOnShelf() ? std::nullopt : m_plugin->textUnitHeight();
    const float labelLine = label ? float(m_plugin->renderLocation().y()) + *label : 0;
    const auto xs = found({{LeftEdge, x.low}, {RightEdge, x.high}, {HorizontalCenter, x.center}});
    const auto ys = found({{BottomEdge, y.low}, {TopEdge, y.high}, {VerticalCenter, y.center}, {LabelLine, labelLine}});

    // Both keys together switch snapping off; one alone does not.
    const bool isFree = event.trueModifierFlags().testFlags(Qt::AltModifier | Qt::ControlModifier);
    const bool snaps = !isFree && guide != QPointF(x.low, y.low);
    const bool sticksX = m_x.advance(x.low, float(guide.x()), xs, snaps);
    const bool sticksY = m_y.advance(y.low, float(guide.y()), ys, snaps);
    // The axes stick independently, so a control can slide along a vertical guide. On a stuck axis
    // this is the position of the feature, not of the origin, and the caller must allow for that
    // by the returned flags.
    const QPointF snapped(sticksX ? guide.x() : rect.x(), sticksY ? guide.y() : rect.y());
    return {snapped - m_originalRect.topLeft() - m_mouseDragDelta,
        flags & ((sticksX ? Horizontal : 0) | (sticksY ? Vertical : 0))};
}

// ---- Ending ----

void WsPluginManipulate::finishWithEvent(const WsMouseEvent* event)
{
    // The release can lie beyond the last drag, so it is applied before anything is compared or
    // merged.
    if (event)
        performWithEvent(*event);
    m_standardWorkspace.setUpdateMatrix();  // the tick then collects the tracking rectangles
    releaseShelf();
    // Stored now because registerUndoName() runs later.
    m_hasChangedSomething = hasChangedSomething();
    mergePlates();
    m_standardWorkspace.regroupBackgroundObjects();
}

bool WsPluginManipulate::hasChangedSomething() const
{
    // Goes through the controls on plates too, not only the selected ones, since a plate may have
    // carried them.
    return std::ranges::any_of(m_workingObjectsSet, [this](const Control& control) {
        const auto& place = original(*control);
        const auto isSame = [](const WsSpan& a, const WsSpan& b) { return a.low == b.low && a.length == b.length; };
        const auto rect = control->unitRect();
        return !isSame(WsSpan::horizontal(rect), WsSpan::horizontal(place.unitRect))
            || !isSame(WsSpan::vertical(rect), WsSpan::vertical(place.unitRect))
            || control->labelLocation() != place.originalLabelLocation;
    });
}

void WsPluginManipulate::mergePlates()
{
    // Compares each manipulated plate with the others on its shelf. The outer plate takes over the
    // inner one's controls at once, but the inner one is only listed here; registerUndoName()
    // removes it. The moved plate is tried as the outer one first.
    auto& groups = *m_standardWorkspace.pluginGroups();
    // Of two equal plates one must stay.
    const auto stays = [this](const Control& plate) { return std::ranges::count(m_removeBgObjects, plate) == 0; };
    const auto swallows = [&](const Control& outer, const Control& inner) {
        if (!encloses(outer->unitRect(), inner->unitRect()))
            return false;
        m_removeBgObjects.push_back(inner);
        for (const auto& control : inner->holdingPlugins())
            groups.addPluginToBackground(control, *outer);
        return true;
    };
    for (const auto& moved : operationSet())
        for (const auto& other : groups.backgroundObjectsSet())
            if (moved->isBackgroundObject() && other != moved && other->shelf() == moved->shelf() && stays(moved)
                && stays(other) && !swallows(moved, other))
                swallows(other, moved);
}

void WsPluginManipulate::registerUndoName()
{
    if (m_plugin->isTornDown())  // perhaps with its stage
        return;
    auto places = m_boundsTable;
    // A control may have vanished between the release and this call, and its place can no longer
    // be restored.
    std::erase_if(places, [](const WsPluginPlace& place) { return !place.model->plugin(); });
    if (m_hasChangedSomething)
        m_plugin->pluginModel()->registerSizeAndShapeUndo(places, undoName(), movedShelves());
    // Undo must not bring back a new plate that was dropped onto another, as it was not there before the drop.
    if (m_isDrop) {
        const UndoRegistrationDisabled withoutUndo(m_standardWorkspace.undoManager());
        auto dropped = operationSet();
        // Keeps just the dropped plates that were merged; the other dropped controls stay on the
        // stage.
        std::erase_if(
            dropped, [this](const Control& item) { return std::ranges::count(m_removeBgObjects, item) == 0; });
        m_standardWorkspace.removeViewItems(dropped);
    }
    m_standardWorkspace.removeViewItems(m_removeBgObjects);
    // Set after the removals, so that the step is named for the whole drag. A mere merge also
    // needs the name, except in a drop.
    if (m_hasChangedSomething || (!m_isDrop && !m_removeBgObjects.empty()))
        m_standardWorkspace.undoManager()->setActionName(undoName());
}
