/*
 * Connects the stored settings, the drawn board, the layer bars and the pointers that play the
 * keys. Setters write to the model and raise a flag; the next calculation takes the flag, passes
 * the key range to the board model and rebuilds keys, scale and zones. Changes of node or layers
 * are likewise only noted and then handled there. Each calculation ends by publishing the bounds
 * and bars, which hit tests read from copies. Presses go through a map from pointer to key, so
 * that several fingers can share a key.
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBController.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBDrawKeyboard.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBModel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderKeyboard.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/Threads/WsThreadedNotificationObject.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/archives/Coder.h"

// ---- Life cycle ----------------------------------------------------------------------------------------------------

std::unique_ptr<WsRenderNode> WsPKBPlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderKeyboard>(workspace);
}

WsPKBPlugin::WsPKBPlugin() = default;

WsPKBPlugin::~WsPKBPlugin() = default;

std::unique_ptr<WsPMIDIModel> WsPKBPlugin::newMIDIModel() { return std::make_unique<WsPKBBoardModel>(); }

WsPKBBoardModel& WsPKBPlugin::boardModel() const { return static_cast<WsPKBBoardModel&>(midiModel()); }

std::shared_ptr<WsPluginModel> WsPKBPlugin::newModel() const { return make<WsPKBModel>(); }

std::shared_ptr<WsPluginController> WsPKBPlugin::newController() { return make<WsPKBController>(*this); }

WsPKBModel& WsPKBPlugin::model() const { return static_cast<WsPKBModel&>(*pluginModel()); }

void WsPKBPlugin::initWithModel(const std::shared_ptr<WsPluginModel>& model)
{
    WsPMIDIChannel::initWithModel(model);
    // The board model needs its key range before the drawn keyboard is built from it.
    takeRangeFromModel();
    m_keyboard = std::make_unique<WsPKBDrawKeyboard>(boardModel(), *this);
}

// Older layouts have these settings beside the model.
std::shared_ptr<Object> WsPKBPlugin::initWithCoder(Coder& coder)
{
    const auto keyboard = WsPMIDIChannel::initWithCoder(coder);
    m_hasOlderForm = keyboard && coder.containsValueForKey("startKey");
    if (m_hasOlderForm) {
        // Limits a stored number to 0 up to `most`, so a damaged layout cannot give keys outside
        // the MIDI range.
        const auto number = [&](const char* key, int most) { return qBound(0, coder.decodeIntForKey(key), most); };
        setStartKey(number("startKey", 127));
        // The older form stores the end of the range, one past the last key, instead of a size.
        // With start key 36 and end key 97 the size is 61; an end below the start gives 0. The
        // start key must already be set here.
        setKeyboardSize(std::max(number("endKey", 128) - startKey(), 0));
        model().setKeyboardSensitivity(number("keySensitivity", 127));
        setName(decodeName(coder, "Name"));
        setLayerDisplayHeight(number("layerDisplayHeight", 127));
        setEnableLayerDisplay(coder.decodeBoolForKey("enableLayerDisplay"));
    }
    return keyboard;
}

void WsPKBPlugin::didEnterWorkspace()
{
    WsPMIDIChannel::didEnterWorkspace();
    if (m_hasOlderForm)  // only now is the hardware setup that of its layout
        setKeyboardSensitivity(keyboardSensitivity());
    observeWorkspaceThread(WsCorvinaEngine::workspaceKeyboardSetupChangedNotification, [this](const auto& change) {
        // Below 0 are the layers of multitimbral instruments, which any keyboard may play.
        if (change.keyboardIndex == indexNumber() || change.keyboardIndex < 0)
            zonesChanged();
    });
    // A zone may have a copy of its layer, which posts no notification when the original changes.
    observeWorkspaceThread(
        WsKeyboardLayer::visualParameterChangedNotification, [this](NoDetails, const NotificationSender& sender) {
            const auto* layer = sender.as<WsKeyboardLayer>();
            // zonesChanged() only raises a flag, so the array stays as it is during the loop, and
            // several matches still lead to one update.
            for (const auto& zone : m_keyboard->layerZones().keyZoneArray())
                if (layer && layer->isEqual(*zone->keyboardLayer()))
                    zonesChanged();
        });
    // The observation lasts as long as the returned object, so the result has to be kept in a
    // member. Only notifications of this keyboard's own document count.
    const auto liftKeysAfter = [this](const auto& name) {
        return standardWorkspace()->calculateThreadNotifier().addObserver(
            name, workspaceManager().document(), [this] { m_keyboard->panic(); });
    };
    m_panicObservation = liftKeysAfter(WsDocument::panicNotification);
    // While another concert is active, this one does not hear which keys are released.
    m_resignObservation = liftKeysAfter(WsDocument::didResignMainNotification);
}

void WsPKBPlugin::teardown()
{
    // The observations end first, so that no panic reaches the keyboard while it is being taken
    // down.
    m_panicObservation = {};
    m_resignObservation = {};
    if (standardWorkspace() && m_keyboard) {
        // release() removes the entry from the map, so the loop takes the first one anew each time
        // instead of iterating. The keys must still exist here, as their mouseUp() ends the notes.
        while (!m_heldKeys.empty())
            release(m_heldKeys.begin()->first);
        m_keyboard->teardown();
    }
    WsPMIDIChannel::teardown();
}

// ---- Settings ------------------------------------------------------------------------------------------------------

int WsPKBPlugin::startKey() const { return model().startKey(); }

void WsPKBPlugin::setStartKey(int key)
{
    // An unchanged value causes neither an undo step nor a rebuild of the keys.
    if (key == startKey())
        return;
    // The model comes before the flag. The other way round, a calculation in between could take
    // the flag and still read the old key.
    model().setStartKey(key);
    setNeedsUpdateKeyboardSize();
}

int WsPKBPlugin::keyboardSize() const { return model().keyboardSize(); }

void WsPKBPlugin::setKeyboardSize(int size)
{
    if (size == keyboardSize())
        return;
    model().setKeyboardSize(size);
    setNeedsUpdateKeyboardSize();
}

int WsPKBPlugin::layerDisplayHeight() const { return model().layerDisplayHeight(); }

void WsPKBPlugin::setLayerDisplayHeight(int height)
{
    // There is no test for an unchanged value here, so every call asks for a rebuild.
    model().setLayerDisplayHeight(height);
    setNeedsUpdateKeyboardSize();
}

bool WsPKBPlugin::enableLayerDisplay() const { return model().enableLayerDisplay(); }

void WsPKBPlugin::setEnableLayerDisplay(bool enable)
{
    model().setEnableLayerDisplay(enable);
    setNeedsUpdateKeyboardSize();
}

QSizeF WsPKBPlugin::prototypeUnitSize() const
{
    // The width grows with the number of white keys, so that keys keep their proportions: 36 of
    // them give 86, 18 give 43. Without a model or white keys it stays 86, which also keeps
    // resetScalingFactor() from dividing by zero.
    constexpr double width = 86;
    constexpr int whiteKeysOfWidth = 36;
    const int whiteKeys = pluginModel()
        ? WsPKBBoardModel::whiteKeyCount(startKey(), WsPKBBoardModel::adjustedEndKey(startKey() + keyboardSize()))
        : 0;
    return {whiteKeys ? width * whiteKeys / whiteKeysOfWidth : width, 20};
}

void WsPKBPlugin::resetScalingFactor()
{
    const auto size = unitSize(), prototype = prototypeUnitSize();
    // The smaller ratio decides, so that the board fits in both directions. For a unit size of 43
    // by 20 and a prototype of 86 by 20 the ratios are 0.5 and 1, and the factor is 1.
    setScalingFactor(2 * float(std::min(size.width() / prototype.width(), size.height() / prototype.height())));
}

QVariantMap WsPKBPlugin::objectType() const
{
    auto type = WsPMIDIChannel::objectType();
    type[WsPluginObjectNameKey] = "Keyboard";
    type[WsPluginImageNameKey] = "Keyboard";
    type[WsPluginObjectKeyboardStartKeyKey] = startKey();
    type[WsPluginObjectKeyboardSizeKey] = keyboardSize();
    return type;
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsPKBPlugin::setNeedsUpdateKeyboardSize()
{
    // Raised before the calculation is requested, so that the calculation finds it.
    m_updateKeyboardSize = true;
    setNeedsUpdateMatrix();
}

void WsPKBPlugin::takeRangeFromModel()
{
    boardModel().setStartKey(startKey());
    // The end key is one past the last: start 36 and size 61 give 97.
    boardModel().setEndKey(startKey() + keyboardSize());
}

void WsPKBPlugin::nodeChanged()
{
    WsPMIDIChannel::nodeChanged();
    m_nodeDidChange = true;
    setNeedsCalculate();
}

void WsPKBPlugin::zonesChanged()
{
    m_zonesDidChange = true;
    setNeedsCalculate();
}

// Another node gets fresh zones. When only its layers have changed, those that stay keep theirs.
void WsPKBPlugin::updateZones()
{
    auto& zones = m_keyboard->layerZones();
    // After clearing there is nothing left to match, so every layer of the new node gets a zone
    // without old notes or fades.
    if (std::exchange(m_nodeDidChange, false))
        zones.clearKeyZones();
    m_zonesDidChange = false;
    const auto node = workspaceManager().engineNode();
    const int index = indexNumber();
    // Without a node, or with a negative index, the list is empty and all zones are removed.
    zones.matchZones(node && index >= 0 ? node->effectiveKeyboardLayersForIndex(index) : WsKeyboardLayers());
    setGlowNeedsRender();
}

void WsPKBPlugin::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& drawMatrix, bool regenerate)
{
    // The flag is lowered before the model is read. A setting that changes meanwhile raises it
    // again and is picked up by the next calculation.
    if (m_updateKeyboardSize.exchange(false)) {
        takeRangeFromModel();
        m_keyboard->setSimulateLayerCount(layerDisplayHeight());
        m_keyboard->updateBoardKeys();
        regenerate = true;
    }
    // The prototype width depends on the key range, so the scale must be renewed before it enters
    // the matrix below.
    if (regenerate)
        resetScalingFactor();
    // In layout mode, adding or removing a keyboard changes the numbers of the others.
    if (m_nodeDidChange || m_zonesDidChange || regenerate)
        updateZones();

    // Applied from left to right: first the size, then a quarter turn about the x axis, then the
    // place on the stage.
    const auto location =
        WsMatrix::scale(scalingFactor()).then(WsMatrix::rotationX(-90 * measures::degrees)).then(drawMatrix);
    // Three rows give a space of 0.06. If the display is switched off, the keyboard gets no space
    // at all instead of 0.
    const float layerSpace = float(layerDisplayHeight()) * meshUnitsPerBlock;
    m_keyboard->calculate(
        interval, location, regenerate, enableLayerDisplay() ? std::optional(layerSpace) : std::nullopt);
    // Read after calculate(), which determines where the case and the zones are in this frame.
    auto bounds = m_keyboard->boundsOfCase();
    std::vector<Bar> bars;
    for (const auto& zone : m_keyboard->layerZones().keyZoneArray()) {
        bars.push_back({zone->viewBoundsRect(), zone->frontBoundsRect(), zone->keyboardLayer()});
        bounds |= bars.back().bounds;
    }
    // The list is built aside and handed over in one step, so that other threads see either the
    // old bars or the new ones, not a part of them.
    m_bars = std::move(bars);
    m_exportedViewBounds = bounds;
}

void WsPKBPlugin::addRenderItem(WsRTItem& item) { queueRenderItem(item, WsRenderClass::of<WsPKBPlugin>()); }

void WsPKBPlugin::deleteRenderItem(const WsRTItem& item)
{
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(item);
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

bool WsPKBPlugin::isPointInEvent(const WsMouseEvent& event) const
{
    // The case counts as well, even where the base class finds no hit.
    return WsPMIDIChannel::isPointInEvent(event) || m_keyboard->isEventInCase(event);
}

// Each bar shows its front and, behind and above that, its top, which is hidden by the front of the next row.
// Pixels count upwards.
std::shared_ptr<WsKeyboardLayer> WsPKBPlugin::layerAt(const QPointF& pixel) const
{
    // Where bars overlap, the one whose lower edge is higher wins; top() is the lower edge, as
    // pixels count upwards. If one spans 100 to 130 and another 120 to 150, pixel 125 belongs to
    // the second. The loop runs over a copy, since the calculate thread may replace the list at
    // any time.
    Bar found;
    for (const auto& bar : std::vector<Bar>(m_bars))
        if (bar.bounds.contains(pixel) && (!found.layer || bar.bounds.top() > found.bounds.top()))
            found = bar;
    return found.layer;
}

bool WsPKBPlugin::hidesWithBar(const QPointF& pixel) const
{
    // Only the front counts, because the top is glass and what stands behind shows through.
    return std::ranges::any_of(std::vector<Bar>(m_bars), [&](const Bar& bar) { return bar.front.contains(pixel); });
}

// The base class only follows one press at a time. Each finger plays a key of its own.
void WsPKBPlugin::invokeMouseAction(WsMouseEvent& event)
{
    // Events without a finger come from the mouse and take the usual way. For fingers, whatever is
    // neither a press nor a drag ends the hold, so that no key stays down.
    if (!event.nsEvent().finger)
        WsPMIDIChannel::invokeMouseAction(event);
    else if (event.nsEvent().type == WsEventType::LeftMouseDown)
        mouseDown(event);
    else if (event.nsEvent().type == WsEventType::LeftMouseDragged)
        mouseDragged(event);
    else
        mouseUp(event);
}

void WsPKBPlugin::mouseDown(const WsMouseEvent& event)
{
    if (event.modifierFlags() & Qt::ControlModifier)
        return;
    if (const auto key = m_keyboard->detectHitObject(event))
        hold(event.nsEvent().finger, key, event);
}

void WsPKBPlugin::mouseDragged(const WsMouseEvent& event)
{
    const auto held = m_heldKeys.find(event.nsEvent().finger);
    // A drag only continues a press that has hit a key. A pointer that came down beside the keys,
    // or with the Control modifier, holds nothing and plays nothing when it moves onto them.
    const auto key = held == m_heldKeys.end() ? nullptr : m_keyboard->detectHitObject(event);
    // Moving within the same key does not strike it again, and beside the keys there is no hit, so
    // the last key stays down.
    if (key && key->keyID() != held->second->keyID())
        hold(event.nsEvent().finger, key, event);
}

void WsPKBPlugin::mouseUp(const WsMouseEvent& event) { release(event.nsEvent().finger); }

void WsPKBPlugin::hold(Pointer pointer, const std::shared_ptr<WsPKBKeyFactory>& key, const WsMouseEvent& event)
{
    // A pointer holds one key at most, so its previous one is let go first. The test for other
    // holders must come before the new entry, which it would otherwise find itself. If finger 2
    // joins finger 1 on a key, the key is not struck again.
    release(pointer);
    if (!isHeld(*key))
        key->mouseDownWithHitEvent(event);
    m_heldKeys[pointer] = key;
}

void WsPKBPlugin::release(Pointer pointer)
{
    // The entry leaves the map before the test, so that only other pointers count: the key comes
    // up when the last of them lets go. A pointer that holds nothing yields an empty handle, and
    // nothing happens. The handle keeps the key alive until mouseUp() has returned.
    const auto held = m_heldKeys.extract(pointer);
    if (held && !isHeld(*held.mapped()))
        held.mapped()->mouseUp();
}

bool WsPKBPlugin::isHeld(const WsPKBKeyFactory& key) const
{
    return std::ranges::any_of(m_heldKeys, [&](const auto& held) { return held.second.get() == &key; });
}
