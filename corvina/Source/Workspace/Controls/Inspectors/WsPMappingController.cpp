/*
 * Shows and edits what a screen control drives in the document's current node. The methods find
 * the mappings by the plugin's identity, and the selected one through currentMappingIndex().
 * Changes to the list of mappings go to the node, changes of a range to the mixer model, and
 * learned hardware to the plugin. While the inspector is awake, notifications about mappings,
 * nodes, values and learning lead back to reloadValues(), updateGraph() or showInputInGraph(), so
 * the form and the graph follow changes made elsewhere.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"

#include <QBoxLayout>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"
#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerModel.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "platform/ui/Form.h"
#include "platform/ui/literalTitle.h"

namespace {

// What the mapping drives, such as "Organ: Volume".
QString textOf(const WsParameterMapping& mapping)
{
    // A target with the same name as the parameter is left out, so "Volume" does not become
    // "Volume: Volume".
    const auto target = mapping.targetName();
    return target.isEmpty() || target == mapping.name() ? mapping.name() : target + ": " + mapping.name();
}

// A mapping of the concert replaces those of patches that do not override it.
QString noteOnPatches(WsConcert& concert, const Key& identity)
{
    // The first patch that qualifies supplies the text, and the search ends there. Just the
    // mapping at index 0 is examined, and a patch that overrides its parent is passed over because
    // it keeps its own mapping.
    for (const auto& patch : concert.patches()) {
        const auto mapping = patch->mappingForPluginIdentityAtIndex(identity, 0);
        const auto driving = mapping ? mapping->parameterMapping() : nullptr;
        if (driving && driving->kind() != WsMapping::Kind::None && !patch->overrideParentMappingForIdentity(identity))
            return WsPMappingController::tr(
                "“%1” uses this control for “%2”. What you choose here replaces that in all patches.")
                .arg(titleOf(*patch->engineNode()), textOf(*driving));
    }
    return {};
}

}  // namespace

std::shared_ptr<WsAbstractNode> WsPMappingController::node() const
{
    return document() ? document()->currentNode() : nullptr;
}

// ---- Mappings ----

WsMappings WsPMappingController::parameterMappings() const
{
    const auto current = node();
    return current ? current->virtualMappingsForPluginIdentity(plugin()->identity()) : WsMappings();
}

bool WsPMappingController::isInDefaultMappingState() const
{
    // An empty list, as when there is no current node, does not count as the default state. That
    // takes exactly one slot that drives nothing.
    const auto mappings = parameterMappings();
    return mappings.size() == 1 && mappings.first()->kind() == WsMapping::Kind::None;
}

int WsPMappingController::currentMappingIndex() const
{
    // The stored index can lie beyond the list after mappings were removed or another node became
    // current. With three mappings, a stored 5 reads as 2. For an empty list the upper bound is
    // raised from -1 to 0, as std::clamp must not get an upper bound below the lower one.
    return std::clamp<int>(m_currentMappingIndex, 0, std::max<int>(int(parameterMappings().size()) - 1, 0));
}

void WsPMappingController::setCurrentMappingIndex(int index)
{
    willReloadValues();
    // Stored as given. Readers go through currentMappingIndex(), which limits it to the mappings
    // that exist.
    m_currentMappingIndex = index;
    didReloadValues();
    updateGraph();
}

std::shared_ptr<WsParameterMapping> WsPMappingController::parameterMappingAtIndex(int index) const
{
    // The result is null for a mapping of another class, so callers have to test it.
    return std::dynamic_pointer_cast<WsParameterMapping>(parameterMappings().value(index));
}

std::shared_ptr<WsParameterMapping> WsPMappingController::currentParameterMapping() const
{
    return parameterMappingAtIndex(currentMappingIndex());
}

void WsPMappingController::removeMappingAtIndex(int index)
{
    const auto current = node();
    const auto mapping = parameterMappings().value(index);
    if (!current || !mapping)
        return;
    // Keeps the same mapping selected when one before it goes: with 2 selected, removing 0 makes
    // it 1. If the selected mapping itself goes, the index stays and the next mapping takes its
    // place, or the last one through the limit in currentMappingIndex().
    if (m_currentMappingIndex > index)
        --m_currentMappingIndex;
    const auto identity = plugin()->identity();
    // Removing a mapping can leave an empty slot. Unless it is the only one, delete the slot, too.
    const auto count = parameterMappings().size();
    if (mapping->kind() != WsMapping::Kind::None)
        current->removeVirtualMappingAtIndexForPluginIdentity(index, identity);
    // The size is compared with the count from before the removal. If it has dropped, the slot is
    // already gone, and deleting at this index again would hit the following mapping. A slot that
    // was empty from the start skips the removal and is deleted here.
    if (count > 1 && parameterMappings().size() == count)
        current->deleteVirtualMappingAtIndexForPluginIdentity(index, identity);
}

void WsPMappingController::moveMappingAtIndexToIndex(int from, int to)
{
    const auto current = node();
    if (!current)
        return;
    // The selection stays with its mapping, while those between the two places shift by one.
    // Moving 0 to 2 turns a selected 1 into 0, and moving 3 to 1 turns a selected 1 into 2. This
    // is done before the node changes, so that a reload set off by the move already finds the
    // right index.
    if (m_currentMappingIndex == from)
        m_currentMappingIndex = to;
    else if (from < m_currentMappingIndex && m_currentMappingIndex <= to)
        --m_currentMappingIndex;
    else if (to <= m_currentMappingIndex && m_currentMappingIndex < from)
        ++m_currentMappingIndex;
    current->moveVirtualMappingAtIndexToIndexForPluginIdentity(from, to, plugin()->identity());
}

QString WsPMappingController::mappingText() const
{
    const auto identity = plugin()->identity();
    auto mapping = parameterMappings().value(currentMappingIndex());
    // While the parent's mapping is in force, the node's own slot is not what the control drives,
    // so the text describes the first effective mapping instead.
    if (const auto current = node(); current && current->isParentMappingInForceForIdentity(identity))
        mapping = current->effectiveParameterMappingsForPluginIdentity(identity).value(0);
    const auto driving = mapping ? mapping->parameterMapping() : nullptr;
    // With nothing to drive, the text is the last step of the path that the target browser has for
    // this slot, or empty if it has none.
    if (!driving || driving->kind() == WsMapping::Kind::None) {
        const auto path = WsMappingParentItem::browserPathForMappingPluginAtIndexDocument(
            mapping, identity, currentMappingIndex(), *document());
        return path.isEmpty() ? QString() : path.last().text;
    }
    return textOf(*driving);
}

QString WsPMappingController::reachNote() const
{
    const auto current = node();
    const auto concert = document() ? document()->concert() : nullptr;
    // With fewer than two patches there is no difference between one patch and all of them, so no
    // note is needed.
    if (!current || !concert || concert->patchCount() < 2)
        return {};
    if (current->isConcert())
        return noteOnPatches(*concert, plugin()->identity());
    // What is inherited counts just while the parameters are inactive. Once the node overrides its
    // parent, the cases further down describe its own mapping.
    const auto inherited = parametersActive() ? nullptr : overriddenNode();
    if (inherited && inherited->isConcert())
        return tr("It is mapped to “%2” in all patches. To change that, first click “%1”, the top row, and then this "
                  "control.")
            .arg(concert->name(), mappingText());
    if (inherited)
        return tr(
            "It is mapped to “%2” in all patches of “%1”. To change that, first click “%1” in the Patch List, and then "
            "this control.")
            .arg(titleOf(*inherited->engineNode()), mappingText());
    // A channel strip that belongs to a set or patch limits the mapping to that node. This is
    // worth a note if the strip ignores MIDI input, and otherwise the note stays empty. A strip of
    // the concert, or a mapping without a strip, goes on to the general note at the end.
    const auto mapping = std::dynamic_pointer_cast<WsChannelBasedParameterMapping>(currentParameterMapping());
    const auto channel = mapping ? mapping->channel() : nullptr;
    if (const auto owner = channel ? channel->parent() : nullptr; owner && !owner->isConcert()) {
        return channel->ignoresMIDIInput()
            ? tr("Works in “%1” only, as the song is there. To have it in all patches, click its channel strip.")
                  .arg(titleOf(*owner->engineNode()))
            : QString();
    }
    return tr("Works in “%1” only. For all patches, first click “%2”, the top row, and then this control.")
        .arg(titleOf(*current->engineNode()), concert->name());
}

QString WsPMappingController::songNote() const
{
    const auto mapping = std::dynamic_pointer_cast<WsActionParameterMapping>(currentParameterMapping());
    // NumberOfActions stands for no action here, as it equals none of the three that are compared
    // next.
    const auto action = mapping ? mapping->action() : WsAction::NumberOfActions;
    if (action != WsAction::PlayStop && action != WsAction::Play && action != WsAction::Continue)
        return {};
    return tr("Starts the metronome, and no song. For a song, choose its channel strip in the list, then Playback and "
              "Play.");
}

// Null when nothing is inherited.
std::shared_ptr<WsAbstractNode> WsPMappingController::overriddenNode() const
{
    const auto current = node();
    return current ? current->nodeOverridingForObjectType(plugin()->extendedObjectType()) : nullptr;
}

QString WsPMappingController::overrideMappingText() const
{
    // A null node, when nothing is inherited, gets the general title, as does a parent that is
    // neither concert nor set.
    const auto overridden = overriddenNode();
    if (overridden && overridden->isConcert())
        return tr("Override Concert Mapping");
    return overridden && overridden->isSet() ? tr("Override Set Mapping") : tr("Override Parent Mapping");
}

QString WsPMappingController::overrideMappingTooltip() const
{
    const auto overridden = overriddenNode();
    if (overridden && overridden->isConcert())
        return tr("This control is mapped at the Concert level");
    return overridden && overridden->isSet() ? tr("This control is mapped at the Set level") : QString();
}

// ---- The range ----

WsPMixerModel* WsPMappingController::mixerModel() const
{
    // Null for a control with another kind of model. The range setters then do nothing.
    return plugin() ? dynamic_cast<WsPMixerModel*>(plugin()->pluginModel().get()) : nullptr;
}

int WsPMappingController::lowestValue() const
{
    // Without a mapping both limits are 0, here and in highestValue().
    const auto mapping = currentParameterMapping();
    return mapping ? mapping->minLongValue() : 0;
}

int WsPMappingController::highestValue() const
{
    const auto mapping = currentParameterMapping();
    return mapping ? mapping->maxLongValue() : 0;
}

int WsPMappingController::rangeLow() const
{
    const auto mapping = currentParameterMapping();
    return mapping ? mapping->rangeLow() : 0;
}

int WsPMappingController::rangeHigh() const
{
    const auto mapping = currentParameterMapping();
    return mapping ? mapping->rangeHigh() : 0;
}

bool WsPMappingController::rangeIsFlipped() const
{
    const auto mapping = currentParameterMapping();
    return mapping && mapping->rangeIsFlipped();
}

// The model announces the change of the mapping, and parameterMappingChanged() follows.
void WsPMappingController::setRangeLowForMappingIndex(int low, int index)
{
    if (auto* model = mixerModel())
        model->setRangeLowForMappingIndex(low, index);
}

void WsPMappingController::setRangeHighForMappingIndex(int high, int index)
{
    if (auto* model = mixerModel())
        model->setRangeHighForMappingIndex(high, index);
}

void WsPMappingController::setRangeIsFlippedForMappingIndex(bool isFlipped, int index)
{
    if (auto* model = mixerModel())
        model->setRangeIsFlippedForMappingIndex(isFlipped, index);
}

bool WsPMappingController::usePopupRange() const
{
    const auto mapping = currentParameterMapping();
    return mapping && mapping->usePopupRange();
}

QStringList WsPMappingController::rangeArray() const
{
    constexpr int mostValues = 12;
    const auto mapping = currentParameterMapping();
    QStringList titles;
    // The limits are inclusive, so a difference of 11 makes twelve titles and one of 12 gives an
    // empty list.
    if (!mapping || highestValue() - lowestValue() >= mostValues)
        return titles;
    for (int value = lowestValue(); value <= highestValue(); ++value) {
        const auto title = mapping->editingStringForLongValue(value);
        // A value without a text still gets an entry. Skipping it would break the rule that the
        // title at index i belongs to lowestValue() + i.
        titles.append(literalTitle(title.isEmpty() ? QStringLiteral("---") : title));
    }
    return titles;
}

// ---- Learning ----

// What a set or patch inherits cannot be learned there.
WsLearnSupport WsPMappingController::canEnableLearnMode() const
{
    return plugin() && parametersActive() ? WsLearnSupport::ControllerLearns : WsLearnSupport::None;
}

bool WsPMappingController::isLearning() const
{
    const auto* learn = learnController();
    return learn && learn->learnModeEnabled();
}

void WsPMappingController::setIsLearning(bool isLearning)
{
    if (auto* learn = learnController())
        learn->setLearnModeEnabled(isLearning);
}

void WsPMappingController::handleLearnedEventNotification(const WsController& learned)
{
    if (plugin())
        plugin()->learnedController(learned);
}

void WsPMappingController::observeLearnMode()
{
    // Both notifications simply reload, as isLearning() asks the learn controller for the state
    // anew.
    auto& center = NotificationCenter::defaultCenter();
    observeWhileAwake(center.addObserver(WsDocument::learnEnabledNotification, document(), [this] { reloadValues(); }));
    observeWhileAwake(
        center.addObserver(WsDocument::learnDisabledNotification, document(), [this] { reloadValues(); }));
}

// ---- The panes ----

void WsPMappingController::addOverrideMappingRow(Form& form)
{
    // The title and the tooltip come from properties, so that they can name the level that the
    // mapping is inherited from.
    form.checkBox(tr("Override Parent Mapping"), "overrideParent")
        .titleFrom("overrideMappingText")
        .toolTipFrom("overrideMappingTooltip")
        .enabled("isOverrideParentEnabled")
        .shown("isOverrideParentShown");
}

WsBrowserController* WsPMappingController::browserController() const
{
    auto* window = document() ? document()->mainWindowController() : nullptr;
    return window ? &window->browserController() : nullptr;
}

std::unique_ptr<QWidget> WsPMappingController::withTargets(
    std::unique_ptr<QWidget> form, int frame, Beside beside) const
{
    constexpr int formWidth = 280, leastHeight = 120;
    auto* browser = browserController() ? browserController()->browser() : nullptr;
    // Without a browser to show, the caller gets its form back unchanged.
    if (!browser)
        return form;
    auto view = std::make_unique<QWidget>();
    auto* layout =
        new QBoxLayout(beside == Beside::Yes ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom, view.get());
    layout->setContentsMargins({});
    layout->setSpacing(0);
    if (beside == Beside::Yes)
        form->setFixedWidth(formWidth);
    // The layout is installed on the view, so the view becomes the parent of the widgets added and
    // deletes them. The form therefore has to be released here, and the place created below needs
    // no other owner.
    layout->addWidget(form.release(), 0, Qt::AlignTop);
    auto* place = new WsBrowserPlace(*browser, WsBrowser::BackgroundType(frame));
    place->setMinimumHeight(leastHeight);
    // The stretch of 1 against 0 for the form gives all spare room to the targets.
    layout->addWidget(place, 1);
    return view;
}

void WsPMappingController::awakeLayoutInspector()
{
    WsPAttributesController::awakeLayoutInspector();
    observeLearnMode();
}

void WsPMappingController::awakeEditInspector()
{
    WsPAttributesController::awakeEditInspector();
    observeLearnMode();
    auto& center = NotificationCenter::defaultCenter();
    // Observe all nodes, because another one may be played by now.
    observeWhileAwake(
        center.addObserver(WsAbstractNode::effectiveMappingChangedNotification, [this](const auto& change) {
            // Changes of other controls arrive here as well, and the identity sorts them out.
            if (plugin() && change.identity == plugin()->identity())
                parameterMappingChanged(change.isNewMapping);
        }));
    observeWhileAwake(center.addObserver(WsCorvinaEngine::parameterValueChangedNotification,
        document()->corvinaEngine(), [this](const auto& change) { showInputInGraph(change.mapping); }));
    // Else an edit in the graph panel would store the former patch's graph in the new one.
    observeWhileAwake(
        center.addObserver(WsCorvinaEngine::currentNodeChangedNotification, document()->corvinaEngine(), [this] {
            // Cancelling has to come before updateGraph(), while the panel still holds the graph
            // that was being edited.
            if (hasGraphPanel())
                WsGraphPanelController::sharedInstance().cancelPopUpEditing();
            updateGraph();
        }));
    m_editInspectorJustOpened = true;
}

void WsPMappingController::destroyEditInspector()
{
    // The panel is a shared instance that outlives this inspector, and would otherwise go on
    // showing its graph.
    if (hasGraphPanel())
        WsGraphPanelController::sharedInstance().clearGraph();
    m_thumbnails.clear();
    WsPAttributesController::destroyEditInspector();
}

void WsPMappingController::parameterMappingChanged(bool /*isNewMapping*/)
{
    // A new mapping and a change to an existing one are handled alike. The range setters rely on
    // this to refresh the form, as they do not reload it themselves.
    reloadValues();
    updateGraph();
}
