/*
 * Keeps the patch selector's list in step with its mapping and draws it. Setters, notifications
 * and new performance data only raise flags or ask for a calculation; the next tick on the
 * calculate thread does the work. There updateDisplay() finds the mapping, rebuilds or refills the
 * display where needed and marks the current node, after which the display scrolls and lays out
 * its rows. A click takes the opposite way: it sets the current node of the mapping, and the list
 * follows through the mapping's notification.
 */
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Lists/WsConcertListMapping.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSController.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSModel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSelector.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/model/undo/UndoManager.h"

std::unique_ptr<WsRenderNode> WsPSSPlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderSelector>(workspace);
}

WsStageLayer WsPSSPlugin::layer() const { return WsRenderSelector::layer; }

std::shared_ptr<WsPluginModel> WsPSSPlugin::newModel() const { return make<WsPSSModel>(); }
std::shared_ptr<WsPluginController> WsPSSPlugin::newController() { return make<WsPSSController>(*this); }
// The cast holds because newModel() creates a WsPSSModel.
WsPSSModel& WsPSSPlugin::model() const { return static_cast<WsPSSModel&>(*pluginModel()); }

QVariantMap WsPSSPlugin::objectType() const
{
    auto type = WsPluginOpenGL::objectType();
    type[WsPluginObjectNameKey] = "Selector";
    type[WsPluginImageNameKey] = "Selector";
    type[WsPluginObjectPrimaryLookupKey] = nodeColor::key;
    type[WsPluginObjectSelectorTypeKey] = true;
    return type;
}

// A new selector lists the concert, on all nodes.
void WsPSSPlugin::initWithModelInStandardWorkspace(
    const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace)
{
    WsPluginOpenGL::initWithModelInStandardWorkspace(model, workspace);
    auto& document = *workspaceManager().document();
    // Lives until the end of the method, so that giving the new selector its default mapping does
    // not become an undo step of its own.
    const UndoRegistrationDisabled quiet(document.undoManager());
    document.layoutProxyNode()->setMappingAtIndexForPluginIdentity(
        WsConcertListMapping::mappingWithEngine(document.corvinaEngine()), 0, identity());
}

void WsPSSPlugin::didEnterWorkspace()
{
    WsPluginOpenGL::didEnterWorkspace();
    observeWorkspaceThread(WsCorvinaEngine::workspaceEffectiveParameterChangedNotification, [this](const auto& change) {
        // The notification also arrives for other plugins' mappings, so the identity decides
        // whether this selector is meant.
        if (change.identity != identity())
            return;
        // Raised before the calculation is requested, so that the requested tick finds it.
        m_needsMapping = true;
        setNeedsCalculate();
    });
}

void WsPSSPlugin::teardown()
{
    // Observers go first, then the mapping and the display. Names in the display delete their
    // render items through the selector's workspace, so this happens before the base class's
    // teardown.
    m_listObservations.clear();
    m_listMapping.reset();
    m_display.reset();
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(m_selectorItem);
    WsPluginOpenGL::teardown();
}

// ---- Settings ----

int WsPSSPlugin::songDisplayMode() const { return model().songDisplayMode(); }

void WsPSSPlugin::setSongDisplayMode(int mode)
{
    model().setSongDisplayMode(mode);
    setNeedsCalculate();
}

int WsPSSPlugin::displayPatchesAndSets() const { return model().displayPatchesAndSets(); }

void WsPSSPlugin::setDisplayPatchesAndSets(int mode)
{
    model().setDisplayPatchesAndSets(mode);
    setNeedsCalculate();
}

int WsPSSPlugin::itemsToDisplay() const { return model().itemsToDisplay(); }

void WsPSSPlugin::setItemsToDisplay(int count)
{
    // Limits the count before it reaches the model: 0 becomes 1 and 80 becomes 50.
    model().setItemsToDisplay(qBound(1, count, WsPSSModel::mostItems));
    setNeedsCalculate();
}

TextAlignment WsPSSPlugin::patchJustification() const { return model().patchJustification(); }

void WsPSSPlugin::setPatchJustification(TextAlignment alignment)
{
    model().setPatchJustification(alignment);
    setNeedsCalculate();
}

TextAlignment WsPSSPlugin::setJustification() const { return model().setJustification(); }

void WsPSSPlugin::setSetJustification(TextAlignment alignment)
{
    model().setSetJustification(alignment);
    setNeedsCalculate();
}

QColor WsPSSPlugin::objectColor() const { return nodeColor::ownColor(performanceDict()); }

void WsPSSPlugin::setObjectColor(const QColor& color)
{
    // The colour belongs to the performance dictionary. Writing it to the model is passed along as
    // a function, for setOwnColor() to call.
    if (nodeColor::setOwnColor(performanceDict(), color, [&] { model().setObjectColor(color); }))
        setNeedsCalculate();
}

bool WsPSSPlugin::overrideObjectColor() const { return nodeColor::overrides(performanceDict()); }

void WsPSSPlugin::setOverrideObjectColor(bool overrides)
{
    if (nodeColor::setOverrides(performanceDict(), overrides, [&] { model().setOverrideObjectColor(overrides); }))
        setNeedsCalculate();
}

// ---- Contents ----

void WsPSSPlugin::loadPerformanceDataDict(WsMaskedDictionary&)
{
    // Other performance data can bring another mapping. The lookup itself waits for the tick,
    // because m_listMapping belongs to the calculate thread.
    m_needsMapping = true;
    setNeedsCalculate();
}

void WsPSSPlugin::followMapping()
{
    // The flag is cleared before the lookup. A change that comes in during the lookup raises it
    // again and is handled at the next tick.
    if (!m_needsMapping.exchange(false))
        return;
    const auto mappings = workspaceManager().effectiveParameterMappingsForPluginIdentity(identity());
    const auto mapping = objectIn<WsListMapping>(mappings.value(0));
    // Stores the new mapping and compares it with the old one in one step. If it is the same, its
    // observers and the list stay as they are.
    if (mapping == std::exchange(m_listMapping, mapping))
        return;
    // Raised even when there is no mapping now, because the list must then change to placeholders.
    m_needsList = true;
    m_listObservations.clear();
    if (!mapping)
        return;
    // Called from any thread, even while the selector is being destroyed.
    const auto update = [weak = std::weak_ptr(self(this))](bool hasOtherNodes) {
        // The lock keeps the selector alive until the call ends. If the selector is already gone,
        // nothing happens.
        if (const auto selector = weak.lock()) {
            if (hasOtherNodes)
                selector->m_needsList = true;
            selector->setNeedsCalculate();
        }
    };
    auto& center = NotificationCenter::defaultCenter();
    // An update means other nodes, so the list is fetched again. A change, observed below, only
    // requests a tick, in which updateDisplay() compares the current node.
    m_listObservations.push_back(
        center.addObserver(WsListMapping::updatedNotification, mapping, [update] { update(true); }));
    m_listObservations.push_back(
        center.addObserver(WsListMapping::changedNotification, mapping, [update] { update(false); }));
}

WsPSDisplay::Settings WsPSSPlugin::displaySettings() const
{
    // The order must be that of the fields in WsPSDisplay::Settings. The first three are all
    // integers, so the compiler would not notice a swap.
    return {songDisplayMode(), displayPatchesAndSets(), itemsToDisplay(), patchJustification(), setJustification()};
}

void WsPSSPlugin::updateDisplay()
{
    // Must come first, because it can raise m_needsList, which is consumed below.
    followMapping();
    const bool isInLayout = viewState()->isInLayoutState();
    const auto settings = displaySettings();
    const bool isNew = !m_display || m_display->settings() != settings;
    // A display's settings are constant, so a change of any of them takes a new display. That one
    // starts empty, which is why isNew also leads to a refill.
    if (isNew)
        m_display = std::make_unique<WsPSDisplay>(*this, settings);

    // Layout mode is treated like a missing mapping: the display gets nullopt and an empty current
    // node, and shows placeholders.
    const auto mapping = isInLayout ? nullptr : m_listMapping;
    const bool hasOtherNodes =
        m_needsList.exchange(false) || std::exchange(m_isInLayoutState, isInLayout) != isInLayout || isNew;
    // The flag has been cleared before allNodes() is read, so an update arriving meanwhile causes
    // another refill instead of being lost.
    if (hasOtherNodes)
        m_display->setDisplayObjects(mapping ? std::optional(mapping->allNodes()) : std::nullopt);
    const auto currentNode = mapping ? mapping->currentNode() : WsListValue();
    // After a refill the mark is set again even if the node is the same, since its row may be a
    // different one.
    if (hasOtherNodes || currentNode != m_currentNode)
        m_display->setCurrentNodeValue(currentNode, isInLayout);
    m_currentNode = currentNode;
}

void WsPSSPlugin::mouseDown(const WsMouseEvent& event)
{
    if (event.nsEvent().clickCount > 1)  // the list has scrolled to what the first click has chosen
        return;
    const auto shelf = this->shelf();
    // The mapping is looked up afresh, because m_listMapping is reserved for the calculate thread.
    const auto mappings = workspaceManager().effectiveParameterMappingsForPluginIdentity(identity());
    const auto mapping = objectIn<WsListMapping>(mappings.value(0));
    if (!shelf || !mapping || !m_display)
        return;
    // Dividing by the scaling gives the units in which the rows were laid out, those of
    // sizeInMesh().
    const auto point = adjustedMousePointForPoint(shelf->convertPoint(event.location())) / viewState()->scaling();
    // The mouse's y grows upwards but nodeAtPoint() counts down from the top edge: with a height
    // of 6, y = 1.5 becomes 4.5.
    const auto node = m_display->nodeAtPoint({point.x(), sizeInMesh().height() - point.y()});
    // The value is empty between names and on placeholders, and then the current node stays.
    if (node != WsListValue())
        mapping->setCurrentNode(node);
}

// ---- Drawing ----

QSizeF WsPSSPlugin::sizeInMesh() const { return size() / viewState()->scaling(); }

void WsPSSPlugin::addRenderItem(WsRTItem& item) { queueRenderItem(item, WsRenderClass::of<WsPSSPlugin>()); }

void WsPSSPlugin::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& drawMatrix, bool /*regenerate*/)
{
    // Creates the display if there is none, so the lines below can use m_display without a check.
    updateDisplay();
    // While something still moves, each tick requests the next one; once the list rests, the
    // requests stop.
    if (m_display->advance(float(interval)))
        setNeedsCalculate();
    calculateFrame(drawMatrix);
    const auto size = sizeInMesh();
    // The origin of drawMatrix is the centre of the selector. For a size of 12 by 6 the upper left
    // corner is at (-6, 3).
    const auto upperLeft = drawMatrix * WsMatrix::translation(float(-size.width() / 2), float(size.height() / 2));
    // Also places the highlights in m_selectorItem, so the item is queued only afterwards.
    m_display->layOut(upperLeft, size, m_selectorItem);
    addRenderItem(m_selectorItem);
}

void WsPSSPlugin::calculateFrame(const WsMatrix& drawMatrix)
{
    constexpr const auto& frame = measures::selectorFrame;
    const float halfWidth = float(sizeInMesh().width()) / 2, halfHeight = float(sizeInMesh().height()) / 2;
    const auto stretch = frame.stretchToHalfSize(halfWidth, halfHeight);
    m_selectorItem.setPieces(frame.pieces(drawMatrix, stretch));
    m_selectorItem.isSelected = isSelectedPlugin();
    m_selectorItem.songDisplayMode = songDisplayMode();
    m_selectorItem.displayPatchesAndSets = displayPatchesAndSets();
    m_selectorItem.highlightColor = glColor::from(nodeColor::shownColor(performanceDict()));

    // The line between the columns ends a little inside the frame.
    const float shorter = 0.0025F / (measures::block * float(prototypeUnitSize().height()))
        * (frame.mainYOffset + frame.borderHeight) / frame.mainYOffset;
    // In a very low selector the subtraction could go below zero, and a negative scale would turn
    // the line upside down.
    const float length = std::max(stretch.yFactor - shorter, 0.0F);
    // How far the ends move when the line is scaled about its centre. With mainYOffset 2 and
    // length 1.5, a point at 2 goes to 3, so the top piece moves up by 1 and the bottom piece down
    // by 1.
    const float end = (length - 1) * frame.mainYOffset;
    m_selectorItem.columnMatrix = drawMatrix * WsMatrix::scale(1, length, 1);
    m_selectorItem.columnTopMatrix = drawMatrix * WsMatrix::translation(0, end);
    m_selectorItem.columnBottomMatrix = drawMatrix * WsMatrix::translation(0, -end);
}
