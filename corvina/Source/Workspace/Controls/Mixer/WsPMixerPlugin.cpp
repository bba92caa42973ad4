/*
 * Connects a mixer control to its item, the object that supplies the type, sizes, label and
 * controller, and passes questions about these on to it. An item is adopted when the control is
 * initialised or converted, and is tied to the control before it replaces the old one. A
 * conversion first only notes the wanted type; the next calculation of the dynamics swaps the
 * items, and the main thread then makes the new controller. When the size or the label changes,
 * the item's label location is stored in the model and the label is hidden if the control has
 * become too low for it.
 */
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"

#include <algorithm>
#include <limits>

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/model/archives/Coder.h"

// ---- Life cycle ----

WsPMixerPlugin::WsPMixerPlugin(std::shared_ptr<WsPMixerItem> item) : m_mixerItem(std::move(item)) {}

WsPMixerPlugin::~WsPMixerPlugin() = default;

std::shared_ptr<WsPluginModel> WsPMixerPlugin::pluginModelInRectSitsOnShelfShelfShelfManager(
    QRectF rect, bool sitsOnShelf, std::shared_ptr<WsShelf> shelf, WsShelfManager& shelfManager) const
{
    const auto& type = mixerItem()->type();
    const auto model = std::static_pointer_cast<WsPMixerModel>(
        WsPluginOpenGL::pluginModelInRectSitsOnShelfShelfShelfManager(rect, sitsOnShelf, shelf, shelfManager));
    const auto view = shelfManager.backingShelf()->standardWorkspace()->viewState();
    model->setLabelLocation(float(type.textUnitSize.height()) * view->buildingBlockSize());
    if (type.sitsOnShelf) {
        model->setShowParameterName(false);
        model->setShowParameterValue(false);
    }
    return model;
}

void WsPMixerPlugin::initWithModelInStandardWorkspace(
    const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace)
{
    WsPluginOpenGL::initWithModelInStandardWorkspace(model, workspace);
    const auto item = mixerItem();
    if (const auto proposed = item->defaultController()) {
        workspaceManager().createAssignmentForPluginIdentityAndControllerOutputController(identity(), *proposed);
        // Tells the item directly. The control's own learnedController() could pass it on to the
        // base class as well.
        item->learnedController(*proposed);
    }
}

void WsPMixerPlugin::initWithModel(const std::shared_ptr<WsPluginModel>& model)
{
    WsPluginOpenGL::initWithModel(model);
    // A control without a theme takes the name of the current one and keeps it, so theme() still
    // finds the same theme after the current one changes.
    if (const auto* current = themeEngine().currentTheme(); current && themeName().isEmpty())
        m_themeName = current->name();
    adoptItem(mixerItem());
}

// Other threads see the item only when it has its control.
void WsPMixerPlugin::adoptItem(const std::shared_ptr<WsPMixerItem>& item)
{
    item->initWithMixerPlugin(*this);
    item->setDefaultsForMixerItem();
    m_mixerItem = item;
    reloadSettings();
    // Needs m_mixerItem, and comes before setScalingFactor(), which leaves room only for a label
    // that shows.
    autohideLabel();
    setScalingFactor(1);
    setNeedsUpdateMatrix();
}

std::shared_ptr<WsPluginController> WsPMixerPlugin::newController() { return mixerItem()->newController(*this); }

void WsPMixerPlugin::didEnterWorkspace()
{
    observeEngine();
    WsPluginOpenGL::didEnterWorkspace();
}

void WsPMixerPlugin::teardown()
{
    if (!standardWorkspace())
        return;
    m_pressedItem.reset();
    mixerItem()->teardown();
    resetDueFeedback(std::numeric_limits<float>::infinity());
    {
        // Both change under one lock, so a thread that holds it sees neither half done. It is
        // released before the base class is torn down.
        const std::lock_guard lock(m_mlock);
        setObservesOutputActivity(false);
        m_display = {};
    }
    WsPluginOpenGL::teardown();
}

void WsPMixerPlugin::encodeWithCoder(Coder& coder) const
{
    const auto item = mixerItem();
    WsPluginOpenGL::encodeWithCoder(coder);
    // Stored beside the item, so that initWithCoder() can check the decoded item and make a new
    // one of this class if it has to.
    coder.encodeObjectForKey(ClassRegistry::nameOf(*item), "pluginStripClass");
    coder.encodeObjectForKey(item, "mixerItem");
    coder.encodeObjectForKey(themeName(), "themeName");
}

std::shared_ptr<Object> WsPMixerPlugin::initWithCoder(Coder& coder)
{
    const auto className = coder.decodeObjectForKey("pluginStripClass").toString();
    auto item = coder.decodeObjectForKey<WsPMixerItem>("mixerItem");
    // An item that already has a control is also used elsewhere in the archive, and two controls
    // must not share one. In that case, or if the item is missing or of another class, a new item
    // of the named class takes its place.
    if (!item || item->mixerPlugin() || ClassRegistry::nameOf(*item) != className)
        item = WsPMixerItem::itemOfClass(ClassRegistry::find(className));
    if (!item) {
        logMessage("A screen control of the unknown type \"%s\" is left out.", qPrintable(className));
        return nullptr;
    }
    // Set before the base class decodes, because overrides such as typeName() and minSize() use
    // the item without a null check and would fail if they were called during that time.
    m_mixerItem = item;
    m_themeName = coder.decodeObjectForKey("themeName").toString();
    if (!WsPluginOpenGL::initWithCoder(coder))
        return nullptr;
    // WsPMixerModel stores these settings; finding the key among the control's own values marks an
    // older archive.
    if (coder.containsValueForKey("showObjectName"))
        decodeOlderSettings(coder);
    return self(this);
}

void WsPMixerPlugin::decodeOlderSettings(Coder& coder)
{
    setShowObjectName(coder.decodeBoolForKey("showObjectName"));
    setShowPluginName(coder.decodeBoolForKey("showPluginName"));
    setShowParameterName(coder.decodeBoolForKey("showParameterName"));
    setShowChannelStripName(coder.decodeBoolForKey("showChannelStripName"));
    setShowParameterValue(coder.decodeBoolForKey("showParameterValue"));
    setCombineParameterAndValue(coder.decodeBoolForKey("combineParameterAndValue"));
    setShowTextFrame(!coder.containsValueForKey("showTextFrame") || coder.decodeBoolForKey("showTextFrame"));
    setObjectName(coder.decodeObjectForKey("objectName").toString());
}

// ---- Type ----

const ClassInfo* WsPMixerPlugin::stripClass() const { return ClassRegistry::infoOf(*mixerItem()); }

QString WsPMixerPlugin::typeName() const { return mixerItem()->type().pluginName; }

const WsPluginTheme* WsPMixerPlugin::theme() const { return themeEngine().themeForName(themeName()); }

QString WsPMixerPlugin::meshPath() const { return theme() ? theme()->meshPathForKey(typeName()) : QString(); }

bool WsPMixerPlugin::sitsOnShelf() const { return mixerItem()->type().sitsOnShelf; }

bool WsPMixerPlugin::takesAllFingers() const { return mixerItem()->type().takesAllFingers; }

QSizeF WsPMixerPlugin::prototypeUnitSize() const { return mixerItem()->type().unitSize; }

QSizeF WsPMixerPlugin::minSize() const { return mixerItem()->type().minSize; }

WsSelectionBoxClass WsPMixerPlugin::selectionBoxClass() const { return mixerItem()->type().selectionBoxClass; }

bool WsPMixerPlugin::hasObjectColor() const { return mixerItem()->hasObjectColor(); }

bool WsPMixerPlugin::isButtonType() const { return mixerItem()->isButtonType(); }

bool WsPMixerPlugin::isButtonTypeSupportingMomentary() const
{
    const auto assigned = workspaceManager().controllerForPluginIdentity(identity());
    return isButtonType() && assigned && assigned->isMomentaryType();
}

QVariantMap WsPMixerPlugin::objectType() const
{
    const auto item = mixerItem();
    auto type = WsPluginOpenGL::objectType();
    type[WsPluginObjectMixerTypeKey] = true;
    type[WsPluginObjectMixerThemeNameKey] = themeName();
    type[WsPluginObjectPrototypeClassKey] = ClassRegistry::nameOf(*item);
    if (const auto name = objectName(); !name.isNull())
        type[WsPluginObjectMixerLabelNameKey] = name;
    // insert() replaces equal keys, so the type's entries win over those above, and the image name
    // and label height set below win over the type's.
    type.insert(item->type().objectType);
    type[WsPluginImageNameKey] = item->type().pluginName;
    type[WsPluginObjectMixerLabelHeightKey] = item->labelLocation();
    return type;
}

void WsPMixerPlugin::learnedController(const WsController& controller)
{
    // The item can turn the controller down; the base class then does not hear of it.
    if (mixerItem()->learnedController(controller))
        WsPluginOpenGL::learnedController(controller);
}

// ---- Conversion ----

void WsPMixerPlugin::convertPluginToType(const QString& type)
{
    // Makes an item only to see whether the current theme knows the type. An unknown one leaves no
    // undo step and no waiting conversion.
    if (!WsPMixerItem::itemOfClass(themeEngine().classInCurrentThemeForKey(type)))
        return;
    // Has to run before m_convertToType is set, because undo remembers wantedTypeName().
    mixerModel().convertPluginToType(type);
    m_convertToType = type;
    setNeedsCalculate();
}

void WsPMixerPlugin::convertPluginToTheme(const QString& name)
{
    m_themeName = name;
    convertPluginToType(wantedTypeName());
}

QString WsPMixerPlugin::wantedTypeName() const
{
    const QString wanted = m_convertToType;
    return wanted.isEmpty() ? typeName() : wanted;
}

void WsPMixerPlugin::calculateDynamicsWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& transform, bool regenerate)
{
    // The swap waits until the control has a workspace and happens here, in the tick, rather than
    // in the call that asked for it.
    if (const QString type = m_convertToType; !type.isEmpty() && standardWorkspace()) {
        doConvertPluginToType(type);
        m_convertToType.update([&](QString& wanted) {
            if (wanted == type)  // else the user has chosen another type meanwhile
                wanted.clear();
        });
        // The controller is made on the main thread. The weak pointer does not keep the control
        // alive until then.
        callOnMainThread([control = std::weak_ptr(self(this))] {
            if (const auto alive = control.lock())
                alive->recreatePluginController();
        });
        // The new item has not calculated its geometry yet, so it needs its matrices even if
        // nothing has moved.
        regenerate = true;
    }
    WsPluginOpenGL::calculateDynamicsWithIntervalTransformMatrixRegenerate(interval, transform, regenerate);
}

void WsPMixerPlugin::doConvertPluginToType(const QString& type)
{
    const auto item = WsPMixerItem::itemOfClass(themeEngine().classInCurrentThemeForKey(type));
    if (!item)
        return;
    const auto old = mixerItem();
    m_pressedItem.reset();
    old->teardown();
    adoptItem(item);
    resetSelectionBox();
    reloadAttributeDictionary();
    // Carries over what the old item showed, so the new one need not wait for the next change of
    // the parameter. The false keeps this from counting as a moving value.
    item->setIsMappedToParameter(old->isMappedToParameter());
    item->setStringAndValueIsValueChanging(old->displayString(), old->value(), false);
}

void WsPMixerPlugin::recreatePluginController()
{
    // The control may have left its workspace before the main thread got here.
    if (!standardWorkspace())
        return;
    setController(newController());
    standardWorkspace()->selectionChanged();
}

// ---- Geometry ----

void WsPMixerPlugin::setUnitRect(const QRectF& rect)
{
    WsPluginOpenGL::setUnitRect(rect);
    autohideLabel();
    storeLabelLocation();
}

// A parameter text has no label. It keeps the location for a type that it may be converted to.
void WsPMixerPlugin::storeLabelLocation()
{
    if (const auto item = mixerItem(); item->textUnitHeight() > 0)
        mixerModel().setLabelLocation(item->labelLocation());
}

float WsPMixerPlugin::rotationAngle() const
{
    const auto shelf = this->shelf();
    return shelf ? shelf->rotationAngle() : 0;
}

bool WsPMixerPlugin::isLabelShowing() const { return mixerItem()->isLabelShowing(); }

float WsPMixerPlugin::labelBottomLocation() const { return mixerItem()->labelBottomLocation(); }

std::optional<float> WsPMixerPlugin::labelLocation() const { return mixerItem()->labelLocation(); }

std::optional<float> WsPMixerPlugin::textUnitHeight() const { return mixerItem()->textUnitHeight(); }

void WsPMixerPlugin::setLabelLocation(float location)
{
    mixerItem()->setLabelLocation(location);
    storeLabelLocation();
    autohideLabel();
    setNeedsUpdateMatrix();
}

void WsPMixerPlugin::beginScaling() { mixerItem()->beginScaling(); }

void WsPMixerPlugin::resizePluginAndTextWithHeightDiff(float difference)
{
    mixerItem()->resizePluginAndTextWithHeightDiff(difference);
    storeLabelLocation();
    autohideLabel();
    setNeedsUpdateMatrix();
}

void WsPMixerPlugin::autohideLabel()
{
    const auto item = mixerItem();
    const auto free = unitSize().height() - item->textUnitHeight() - 1;
    // The 1 is the gap above the label. With a minimum height of 4 and a text of 2, a control 7
    // blocks high keeps its label, and one of 6 has only 3 left and hides it.
    item->setHeightHidesLabel(!sitsOnShelf() && free < minSize().height());
}

// In blocks: the label and the gap above it. On a shelf the label hangs in front of the control.
float WsPMixerPlugin::labelRoom() const
{
    const auto item = mixerItem();
    const float height = item->textUnitHeight();
    return !sitsOnShelf() && item->isLabelShowing() && height > 0 ? height + 1 : 0;
}

void WsPMixerPlugin::setScalingFactor(float factor)
{
    constexpr float smallest = 0.001F;  // lengths are divided by it
    if (const auto item = mixerItem(); item->useMixerItemScaling()) {
        const auto& type = item->type();
        const QSizeF mesh = type.controlSize / (type.sitsOnShelf ? 4 : 1) / WsViewState::blockSize();
        const QSizeF room = unitSize() - QSizeF(0, labelRoom());
        // The smaller ratio wins, so that the mesh fits both ways: room of 6 by 4 blocks for a
        // mesh of 2 by 2 gives 2, not 3. A label higher than the control makes the room negative,
        // which the lower limit catches. The factor passed in is not used for these items.
        factor = std::max(smallest, float(std::min(room.width() / mesh.width(), room.height() / mesh.height())));
        item->setTextWidthScaling(float(room.width() / type.textUnitSize.width()));
    }
    WsPluginOpenGL::setScalingFactor(factor);
}

QPointF WsPMixerPlugin::widgetLowerRightCorner() const
{
    if (sitsOnShelf() || !isLabelShowing())
        return WsPluginOpenGL::widgetLowerRightCorner();
    return {size().width(), mixerItem()->textUnitHeight() * viewState()->buildingBlockSize()};
}

QPointF WsPMixerPlugin::displayPointLocation() const
{
    // Moves the point up by half the label's room: a text of 2 blocks with its gap takes 3, which
    // makes 1.5. The item's resetTextMatrix() subtracts the point again to place the label.
    return WsPluginOpenGL::displayPointLocation() + QPointF(0, labelRoom() * viewState()->buildingBlockSize() / 2);
}

QRectF WsPMixerPlugin::viewBoundsRect() const
{
    const auto ofItem = mixerItem()->viewBoundsRect();
    return ofItem ? *ofItem : WsPluginOpenGL::viewBoundsRect();
}

bool WsPMixerPlugin::isPointInEvent(const WsMouseEvent& event) const
{
    // The item can only add to the area in which the control is hit, not take from it.
    return mixerItem()->isPointInEvent(event) || WsPluginOpenGL::isPointInEvent(event);
}
