// The transform graph of the current mapping, in the graph panel.
#include <algorithm>
#include <cmath>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/RelationGraph.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsGenericPlugInFormatter.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerModel.h"
#include "platform/model/application/UserSettings.h"

namespace {

constexpr int highestInput = 127;
constexpr QSize thumbnailSize(17, 17);

// The mixer can move the first target beyond the range that the control covers. The control then stands at an end.
float valueOfFirst(const WsParameterMapping& first) { return std::clamp(first.floatValue(), 0.F, 1.F); }

// Whether the second of two switches has to be inverted to keep its state. A trigger, such as Return to Start, has
// none.
bool needsFlip(const WsParameterMapping& first, const WsParameterMapping& other)
{
    const bool differs = valueOfFirst(first) != other.floatValue();
    return differs != first.rangeIsFlipped() && !other.rangeIsFlipped() && !other.needsMomentaryFeedback();
}

// The graph with which a target follows the first one of its control.
std::optional<TransformGraph> graphFromFirst(const WsParameterMapping& first, const TransformGraph& graphOfFirst,
    const WsParameterMapping& other, MappingRelation relation)
{
    // Offset moves the first target's graph; the other relations start from where the control stands on it.
    const bool startsFromValue = relation == MappingRelation::Offset || first.rangeIsFlipped();
    const float start = startsFromValue ? valueOfFirst(first) : first.inputFloatValue();
    const auto graph = relationGraph(relation, start, other.floatValue(), graphOfFirst);
    // The graph leads from the first target's value, which falls as the control rises if its range is inverted.
    return graph && first.rangeIsFlipped() ? xInvert(*graph) : graph;
}

}  // namespace

bool WsPMappingController::hasGraphPanel() const { return WsGraphPanelController::graph().delegate() == this; }

// All graphs share one panel, so it may show that of a channel.
void WsPMappingController::openGraphPanel()
{
    if (!canOpenGraph())
        return;
    WsGraphPanelController::graph().setDelegate(this);
    updateGraph();
    WsGraphPanelController::sharedInstance().openGraphPanel();
}

void WsPMappingController::updateGraph()
{
    if (!hasGraphPanel())
        return;
    auto& panel = WsGraphPanelController::sharedInstance();
    const auto mapping = currentParameterMapping();
    if (!mapping || !mappingIsSelected() || !canOpenGraph())
        return panel.closeGraphPanel();
    auto& graph = WsGraphPanelController::graph();
    const auto preset = mapping->graphPresetPath();
    panel.setGraphXminXmaxYminYmaxWithPreset(
        scalingGraphForMapping(*mapping), 0, highestInput, mapping->rangeLow(), mapping->rangeHigh(), preset);
    panel.setCurrentGraphPreset(preset);
    graph.setYFormatter(std::make_shared<WsGenericPlugInFormatter>(mapping));
    graph.setYAxisLabel(mapping->name());
    panel.setTitle(mapping->name());
    QList<TransformGraph> others;
    const int count = int(parameterMappings().size());
    for (int index = 0; index < count; ++index)
        if (const auto other = parameterMappingAtIndex(index); other && index != currentMappingIndex())
            others.append(scalingGraphForMapping(*other));
    graph.setBackgroundGraphs(others);
    showInputInGraph(mapping);
}

void WsPMappingController::showInputInGraph(const std::shared_ptr<WsMapping>& moved) const
{
    if (!hasGraphPanel() || !moved)
        return;
    const auto mapping = currentParameterMapping();
    if (!mapping || !moved->isEqual(*mapping))
        return;
    if (const auto input = mapping->inputController())
        WsGraphPanelController::graph().setStatusInput(int(std::lround(input->objectValue() * highestInput)));
}

// ---- Graphs and their pictures ----

TransformGraph WsPMappingController::scalingGraphForMapping(const WsParameterMapping& mapping) const
{
    return WsCorvinaConfiguration::scalingGraphForMappingAndAssignment(mapping, controller());
}

TransformGraph WsPMappingController::defaultGraph() const
{
    const auto mapping = currentParameterMapping();
    return mapping ? WsCorvinaConfiguration::defaultGraphForMappingAndAssignment(*mapping, controller())
                   : TransformGraph();
}

Picture WsPMappingController::graphImageForMapping(const WsParameterMapping& mapping) const
{
    const auto graph = mapping.scalingGraph();
    const bool isDark =
        !graph.isEmpty() && graph != WsCorvinaConfiguration::defaultGraphForMappingAndAssignment(mapping, controller());
    const auto drawn = std::ranges::find_if(
        m_thumbnails, [&](const Thumbnail& other) { return other.isDark == isDark && other.graph == graph; });
    if (drawn != m_thumbnails.end())
        return drawn->picture;
    constexpr size_t mostThumbnails = 64;  // dragging a graph creates many
    if (m_thumbnails.size() >= mostThumbnails)
        m_thumbnails.clear();
    const auto picture = WsEditableGraph::getImageForPointsWithSizeDark(graph, thumbnailSize, isDark);
    m_thumbnails.push_back({graph, isDark, picture});
    return picture;
}

Picture WsPMappingController::mappingGraphImage() const
{
    const auto mapping = currentParameterMapping();
    return mapping ? graphImageForMapping(*mapping) : Picture();
}

// ---- Edits in the panel ----

void WsPMappingController::setEditableGraph(const TransformGraph& graph, const QString& presetPath)
{
    if (auto* model = mixerModel())
        model->setGraphWithPresetIsRelativeGraphForMappingIndex(graph, presetPath, false, currentMappingIndex());
}

// The target takes at once the value that the new graph gives for the present input.
void WsPMappingController::editableGraphDidChange(const TransformGraph& graph)
{
    const auto mapping = currentParameterMapping();
    if (!mapping)
        return;
    const auto input = mapping->inputController();
    const auto before = mapping->longValue();
    setEditableGraph(graph, {});
    if (!input)
        return;
    document()->corvinaEngine()->mappingEngine().sendThroughMapping(mapping, input->objectValue());
    rememberValueChange(mapping, before, mapping->longValue());
}

// Undo has one step for each drag, from the first value to the last.
void WsPMappingController::rememberValueChange(
    const std::shared_ptr<WsParameterMapping>& mapping, int32_t before, int32_t after)
{
    const auto action = document()->undoManager()->state();
    if (before == after)
        return;
    if (m_valueChange && m_valueChange->action == action && m_valueChange->mapping == mapping
        && m_valueChange->after == before) {
        m_valueChange->after = after;
        return;
    }
    m_valueChange = std::make_shared<ValueChange>(ValueChange {mapping, before, after, action});
    registerUndoOf(m_valueChange, *document());
}

// If the target has been moved after the edit, perhaps to silence it, undo does not change its value.
void WsPMappingController::registerUndoOf(const std::shared_ptr<ValueChange>& change, WsDocument& document)
{
    document.undoManager()->registerUndo(&document, [change](WsDocument& edited) {
        if (change->mapping->longValue() == change->after)
            edited.corvinaEngine()->mappingEngine().sendValue(change->mapping, change->before);
        std::swap(change->before, change->after);
        registerUndoOf(change, edited);
    });
}

bool WsPMappingController::editableGraphWasReset()
{
    setRangeHigh(highestValue());
    setRangeLow(lowestValue());
    editableGraphDidChange({});
    return true;
}

void WsPMappingController::presetSelectedWithGraph(const QString& path, const TransformGraph& graph)
{
    setEditableGraph(graph, path);
}

// ---- Further mappings ----

void WsPMappingController::makeGraphForMapping(const WsMapping& mapping)
{
    const auto mappings = parameterMappings();
    const auto found = std::ranges::find_if(mappings, [&](const auto& other) { return other->isEqual(mapping); });
    if (found != mappings.end())
        relateToFirstMapping(int(found - mappings.begin()),
            MappingRelation(UserSettings::standard().intForKey("DefaultMappingRelationType")));
}

int WsPMappingController::relationType() const
{
    const auto mapping = currentParameterMapping();
    return mapping ? mapping->relationType() : 0;
}

void WsPMappingController::setRelationType(int type)
{
    const auto mapping = currentParameterMapping();
    if (!mapping)
        return;
    mapping->setGraphIsRelative(false);  // or else undo would also take back the choice before it
    relateToFirstMapping(currentMappingIndex(), MappingRelation(type));
    mapping->setRelationType(type);
}

void WsPMappingController::relateToFirstMapping(int index, MappingRelation relation)
{
    const auto first = parameterMappingAtIndex(0);
    const auto other = parameterMappingAtIndex(index);
    auto* model = mixerModel();
    if (index == 0 || !model || !first || !other || !first->supportsMappingRelation()
        || !other->supportsMappingRelation())
        return;
    if (first->isBinary() && other->isBinary()) {
        if (needsFlip(*first, *other))
            model->setRangeIsFlippedForMappingIndex(true, index);
    } else if (!first->isBinary() && !other->isBinary()) {
        if (const auto graph = graphFromFirst(*first, scalingGraphForMapping(*first), *other, relation))
            model->setGraphWithPresetIsRelativeGraphForMappingIndex(*graph, {}, true, index);
    }
    other->setRelationType(int(relation));  // last, because undoing the graph also restores the relation
}
