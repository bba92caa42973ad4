// Moving screen controls other than with the mouse, and putting them back.
#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"

// Moves one control to an absolute location and takes its holding plugins along by the same
// distance. Nothing happens, and no undo step is registered, if the model has no control, the
// distance is zero or the target would not lie fully within the unit area.
void WsStandardWorkspace::setPluginModelToRenderLocationUndoString(
    const Model& model, const QPointF& location, const QString& name)
{
    const auto* control = model->plugin();
    const auto way = location - model->renderLocation();
    if (!control || way.isNull() || !encloses({{0, 0}, unitSize()}, {location, model->unitSize()}))
        return;
    Locations locations {{model, location}};
    // The members shift by the distance rather than to the location, so the arrangement keeps its
    // shape. Only the main control has been checked against the unit area.
    if (control->constrainedResize())
        for (const auto& member : control->holdingPlugins())
            locations.emplace_back(member->pluginModel(), withoutRoundingError(member->renderLocation() + way));
    placeAt(locations, name);
}

// Each model goes into the list once, even if a member is selected together with the control that
// holds it. A second entry would make placeAt record its old location after the first move, and
// undo would end at the wrong place.
void WsStandardWorkspace::moveSelectedObject(const QPointF& offset)
{
    if (!viewState()->isInLayoutState())
        return;
    Models models;
    const auto add = [&](const Control& control) {
        if (std::ranges::count(models, control->pluginModel()) == 0)
            models.push_back(control->pluginModel());
    };
    for (const auto& control : keyPluginElementsSet()) {
        add(control);
        if (control->constrainedResize())
            std::ranges::for_each(control->holdingPlugins(), add);
    }
    moveObjectModelsByOffset(models, offset);
}

// The move is all or nothing: the first control that would leave its bounds returns before placeAt
// is reached, so a selection is never pulled apart at an edge. Models without a control are passed
// over.
void WsStandardWorkspace::moveObjectModelsByOffset(const Models& models, const QPointF& offset)
{
    Locations locations;
    for (const auto& model : models) {
        if (!model->plugin())
            continue;
        // On a shelf y grows towards the viewer, which is downwards.
        const QPointF way(offset.x(), model->plugin()->sitsOnShelf() ? -offset.y() : offset.y());
        const auto location = withoutRoundingError(model->renderLocation() + way);
        const QRectF place(location, model->unitSize());
        const auto shelf = model->shelf();
        // Only a move towards larger y is held against the height of the shelf, so a control that
        // already stands too high can still be moved sideways or back. The background shelf has no
        // such limit here.
        const bool leavesView =
            way.y() > 0 && shelf && !shelf->isBackgroundShelf() && place.bottom() > shelf->maxHeightRespectingBounds();
        if (leavesView || !encloses({{0, 0}, unitSize()}, place))
            return;
        locations.emplace_back(model, location);
    }
    if (!locations.empty())
        placeAt(locations, tr("Nudge Object"));
}

// By the time of an undo other controls may lie on a plate, so each one returns to its own place.
void WsStandardWorkspace::placeAt(const Locations& locations, const QString& name)
{
    Locations before;
    {
        const std::unique_lock lock(m_viewItemsRWLock);
        for (const auto& [model, location] : locations) {
            before.emplace_back(model, model->renderLocation());
            if (auto* control = model->plugin())
                control->setRenderLocation(location);
        }
    }
    // Regrouping waits until every control has its new location, as it would otherwise work on a
    // half-moved layout.
    regroupBackgroundObjects();
    m_threads->updateTrackingRects = true;
    // Undo runs this same method with the old locations, and that call registers the way back, so
    // redo needs no code of its own. For a move from x 1 to 3, the undo step holds 1 and the redo
    // step holds 3.
    registerUndo([=](WsStandardWorkspace& stage) { stage.placeAt(before, name); }, name);
}

void WsStandardWorkspace::revertPluginDictForPluginModel(
    const std::vector<WsPluginPlace>& places, const QString& name, WsPluginModel& model)
{
    model.performRevertPluginsToPointsAndSizes(places, name);
    {
        // The view lock is taken before the selection lock inside the calls below.
        // keyPluginElementsObjectTypes uses the same order, and reversing it in one place could
        // deadlock.
        const std::unique_lock lock(m_viewItemsRWLock);
        _removeAllKeyPluginElements();
        for (const auto& place : places) {
            auto* control = place.model->plugin();
            if (!control)
                continue;
            control->setUnitRect(place.unitRect);
            // An unchanged label is not set again, because that would hide it on a control that is too low for it.
            if (const auto label = place.originalLabelLocation; label && label != control->labelLocation())
                control->setLabelLocation(*label);
            // The selection was emptied above and is rebuilt from the saved flags. The quiet
            // methods are used, so a single selectionChanged at the end announces the result.
            if (place.isSelected)
                _selectPlugin(self(control));
        }
    }
    regroupBackgroundObjects();
    selectionChanged();
}
