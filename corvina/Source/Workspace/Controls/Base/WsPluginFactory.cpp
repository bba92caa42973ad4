/*
 * Takes a screen control from its creation to its removal from the stage, and handles its place,
 * settings and update requests in between. A new control gets a model made from a rectangle and
 * enters the stage at once; one read by initWithCoder() gets its stored model and enters later,
 * through didEnterWorkspace(). Place and identity live in the model, and the functions here read
 * and write them there. Requests for an update set an atomic flag and then notify the stage, so
 * they can come from either thread. teardown() undoes the links between control, model, inspector
 * and stage.
 */
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"

#include <QMenu>
#include <algorithm>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Selection/WsPGLSelectionBox.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"
#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/values/GeometryText.h"

// ---- Life cycle ----

std::shared_ptr<WsPluginFactory> WsPluginFactory::pluginOfClassNamed(const QString& name)
{
    const auto* info = ClassRegistry::find(name);
    if (const auto item = WsPMixerItem::itemOfClass(info))
        return construct<WsPMixerPlugin>(item);
    // The name may come from a file or another program, so only screen controls are created. A mixer control needs an
    // item.
    const auto* base = info;
    while (base && base != ClassRegistry::infoOf<WsPluginFactory>())
        base = base->base;
    // A null base means that the name is unknown or that the walk ended without meeting
    // WsPluginFactory. It is tested first, so info is not null when create is read. The walk also
    // justifies the static cast below.
    if (!base || !info->create || info == ClassRegistry::infoOf<WsPMixerPlugin>())
        return nullptr;
    return std::static_pointer_cast<WsPluginFactory>(info->create());
}

WsPluginFactory::WsPluginFactory() = default;

WsPluginFactory::~WsPluginFactory() = default;

void WsPluginFactory::initWithRectInShelfStandardWorkspace(
    const QRectF& rect, const std::shared_ptr<WsShelf>& shelf, WsStandardWorkspace& workspace)
{
    m_standardWorkspace = &workspace;
    initWithModelInStandardWorkspace(
        pluginModelInRectSitsOnShelfShelfShelfManager(rect, sitsOnShelf(), shelf, *workspace.shelfManager()),
        workspace);
}

std::shared_ptr<WsPluginModel> WsPluginFactory::pluginModelInRectSitsOnShelfShelfShelfManager(
    QRectF rect, bool sitsOnShelf, std::shared_ptr<WsShelf> shelf, WsShelfManager& shelfManager) const
{
    // The new shelf goes to the row at the middle of the rectangle: y 4 and height 3 give 5.5, so
    // row 5. moveTop() keeps the height, so the rectangle given to the model then runs from 1 to
    // 4. Any other shelf, or none, is passed on with the rectangle unchanged.
    if (shelf && sitsOnShelf && shelf->isBackgroundShelf()) {
        shelf = shelfManager.createShelfAtRow(int(rect.y() + rect.height() / 2));
        rect.moveTop(1);
    }
    const auto model = newModel();
    model->initWithRectInShelf(rect, shelf);
    return model;
}

void WsPluginFactory::initWithModelInStandardWorkspace(
    const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace)
{
    m_standardWorkspace = &workspace;
    initWithModel(model);
    didEnterWorkspace();
}

void WsPluginFactory::initWithModel(const std::shared_ptr<WsPluginModel>& model)
{
    m_pluginModel = model;
    // The model is attached before newController() runs, so that an inspector can already read the
    // control while it is constructed.
    model->setPlugin(this);
    m_controller = newController();
}

std::shared_ptr<WsPluginController> WsPluginFactory::newController() { return make<WsPluginController>(*this); }

void WsPluginFactory::setController(const std::shared_ptr<WsPluginController>& controller)
{
    // The new inspector is in place before the old one is cut off. destroyViews() precedes
    // setPlugin(nullptr) because the hooks that it runs may still use the control. Passing the
    // present inspector again changes nothing.
    if (const auto old = m_controller.exchange(controller); old && old != controller) {
        old->destroyViews();
        old->setPlugin(nullptr);
    }
}

void WsPluginFactory::didEnterWorkspace()
{
    m_didEnterWorkspace = true;
    observeWorkspaceThread(WsCorvinaEngine::workspaceCurrentNodeChangedNotification, [this] { nodeChanged(); });
    workspaceManager().hardwareSetup()->addPluginIdentity(identity());
    resetSelectionBox();
    resetScalingFactor();
    setNeedsUpdateMatrix();
    setNeedsCalculate();
    // The notification observed above reports later changes of the node, so the settings of the
    // present node are loaded here.
    reloadAttributeDictionary();
    if (isBackgroundObject() && shelf())
        standardWorkspace()->pluginGroups()->addNewGroupWithBackgroundPlugin({}, self(this));
}

// The last reference may be dropped on the calculate thread, so all that belongs to the main thread ends here.
void WsPluginFactory::teardown()
{
    // A second call ends here, as does one for a control that never got a stage. The steps below
    // may still need the stage, so the pointer is cleared last.
    if (!standardWorkspace())
        return;
    endEvent();
    if (const auto box = m_selectionBox.exchange(nullptr))
        box->teardown();
    m_observations.clear();
    setController(nullptr);
    m_dragDictionary = std::nullopt;
    if (m_contextMenu)
        std::exchange(m_contextMenu, nullptr)->deleteLater();  // its own item may be deleting the control
    // If the model has meanwhile been attached to another control, its link to that control must
    // stay.
    if (m_pluginModel && m_pluginModel->plugin() == this)
        m_pluginModel->setPlugin(nullptr);
    m_standardWorkspace = nullptr;
}

WsWorkspaceManager& WsPluginFactory::workspaceManager() const { return standardWorkspace()->workspaceManager(); }

std::shared_ptr<WsViewState> WsPluginFactory::viewState() const { return workspaceManager().viewState(); }

WsPluginThemeEngine& WsPluginFactory::themeEngine() const { return *workspaceManager().themeEngine(); }

bool WsPluginFactory::isInEditState() const { return viewState()->isInEditState(); }

NotificationCenter& WsPluginFactory::workspaceCenter() const
{
    return workspaceManager().corvinaEngine()->workspaceCenter();
}

void WsPluginFactory::setIdentity(const std::shared_ptr<WsPluginIdentity>& identity)
{
    m_pluginModel->setPluginIdentity(identity);
}

// ---- Kind of control ----

QVariantMap WsPluginFactory::objectType() const
{
    QVariantMap type {
        {WsPluginObjectUnitRectKey, textOfRect(unitRect())},
        {WsPluginObjectPrototypeClassKey, ClassRegistry::nameOf(*this)},
        {WsPluginObjectSitsOnShelfKey, sitsOnShelf()},
    };
    if (const auto shelf = this->shelf())
        type[WsPluginObjectShelfIdentityKey] = shelf->uuidString();
    return type;
}

QVariantMap WsPluginFactory::extendedObjectType() const
{
    auto type = objectType();
    if (const auto inspector = controller()) {
        type[WsPluginObjectControllerClassKey] = QString::fromLatin1(inspector->keys().className());
        type[WsPluginObjectControllerKey] = variantOf(inspector);
    }
    type[WsPluginObjectIdentityKey] = identity().toVariant();
    if (const auto plate = backgroundPlate())
        type[WsPluginObjectGroupIdentityKey] = plate->identity().toVariant();
    return type;
}

std::shared_ptr<WsPluginFactory> WsPluginFactory::backgroundPlate() const
{
    const auto* workspace = standardWorkspace();
    return workspace ? workspace->backgroundObjectForPlugin(*this) : nullptr;
}

WsPluginFactory::Controls WsPluginFactory::holdingPlugins() const
{
    const auto* workspace = standardWorkspace();
    return workspace && workspace->pluginGroups() ? workspace->pluginGroups()->pluginSetForBackgroundPlugin(*this)
                                                  : Controls();
}

bool WsPluginFactory::hasObjectInBackground(const WsPluginFactory& control) const
{
    return &control != this && control.backgroundPlate().get() == this;
}

// ---- Position and size ----

void WsPluginFactory::setRenderLocation(const QPointF& location)
{
    if (location != renderLocation())
        setUnitRect({location, unitSize()});
}

void WsPluginFactory::setUnitSize(const QSizeF& size)
{
    if (size != unitSize())
        setUnitRect({renderLocation(), size});
}

// A rectangle that does not fit is dropped, not moved into place: on a stage 20 wide, x 18 with
// width 3 ends at 21, so the control keeps its old place. The size is raised first, so 0.5 by 3 is
// tested and stored as 1 by 3.
void WsPluginFactory::setUnitRect(const QRectF& rect)
{
    const QRectF place(rect.topLeft(), rect.size().expandedTo({1, 1}));
    // The test below negates "it fits", so a NaN coordinate, with which these comparisons are
    // false, is refused too.
    const auto stage = standardWorkspace()->unitSize();
    // In floats, as the stage's size is computed in them.
    if (!(place.x() >= 0 && place.y() >= 0 && float(place.right()) <= float(stage.width())
            && float(place.bottom()) <= float(stage.height())))
        return;
    m_pluginModel->setRenderLocation(place.topLeft());
    m_pluginModel->setUnitSize(place.size());
    setNeedsUpdateMatrix();
}

QPointF WsPluginFactory::renderPoint() const { return renderLocation() * viewState()->buildingBlockSize(); }

QSizeF WsPluginFactory::size() const { return unitSize() * viewState()->buildingBlockSize(); }

QPointF WsPluginFactory::widgetLowerRightCorner() const
{
    return {size().width(), sitsOnShelf() ? size().height() : 0};
}

void WsPluginFactory::resetScalingFactor()
{
    // The smaller ratio is taken, so that the scaled prototype fits in both directions. With a
    // prototype of 4 by 2 and a size of 8 by 3 the ratios are 2 and 1.5, and the factor is 1.5.
    // Neither side of the prototype may be 0.
    const auto prototype = prototypeUnitSize();
    setScalingFactor(float(std::min(unitSize().width() / prototype.width(), unitSize().height() / prototype.height())));
}

void WsPluginFactory::setScalingFactor(float factor)
{
    if (m_scalingFactor.exchange(factor) != factor)
        setNeedsUpdateMatrix();
}

bool WsPluginFactory::objectInSize(const QSizeF& size) const
{
    // As y grows upwards, bottom() is the upper edge. For a control that sits on a shelf, the
    // shelf decides about the height.
    const auto rect = unitRect();
    const bool isWideEnough = rect.right() <= size.width();
    if (const auto shelf = this->shelf(); shelf && sitsOnShelf())
        return isWideEnough && shelf->objectInSize(size);
    return isWideEnough && rect.bottom() <= size.height();
}

int WsPluginFactory::renderOrder() const
{
    const auto shelf = this->shelf();
    // Row 3 gives 39 and row 4 gives 49. Without a shelf the result is 9, the same as for row 0.
    return int((shelf ? shelf->row() : 0) * 10 + 9);
}

int WsPluginFactory::sortByRenderLocation(const WsPluginFactory& other) const
{
    const auto here = unitRect();
    const auto there = other.unitRect();
    // bottom() is the upper edge, so a control that reaches up to 8 comes before one that reaches
    // up to 5. With equal upper edges the smaller x comes first; 0 means that both agree, even if
    // the sizes differ.
    if (here.bottom() != there.bottom())
        return here.bottom() > there.bottom() ? -1 : 1;
    return here.x() == there.x() ? 0 : here.x() < there.x() ? -1 : 1;
}

WsDrawingOrder WsPluginFactory::drawingOrder() const
{
    const auto rect = unitRect();
    // The signs turn higher and larger into smaller numbers: a control of 4 by 2 gives -8 for its
    // area, one of 2 by 2 gives -4. The identity tells apart controls that agree in the rest.
    return {layer(), -rect.bottom(), rect.x(), -rect.width() * rect.height(), identity()};
}

// ---- Settings, ticks, selection ----

void WsPluginFactory::reloadAttributeDictionary()
{
    // This can run on either thread, so the local pointer makes sure that the settings loaded are
    // the ones looked up here, even if m_performanceDict is replaced meanwhile. Without settings
    // the member becomes null and loadPerformanceDataDict() is not called, so a derived class
    // keeps what it loaded last.
    const auto settings = workspaceManager().dictForIdentity(identity());
    m_performanceDict = settings;
    if (settings)
        loadPerformanceDataDict(*settings);
}

void WsPluginFactory::setNeedsCalculate(bool needsCalculate)
{
    // The flag is set before the stage is notified, because a tick that starts right after the
    // call must already find it.
    m_needsCalculate = needsCalculate;
    if (auto* workspace = standardWorkspace())
        workspace->setNeedsCalculate();
}

void WsPluginFactory::setNeedsUpdateMatrix(bool needsUpdate)
{
    m_updateIndividualMatrix = needsUpdate;
    if (auto* workspace = standardWorkspace())
        workspace->setNeedsCalculate();
}

bool WsPluginFactory::glowIsEnabled() const { return standardWorkspace()->glowIsEnabled(); }

void WsPluginFactory::setGlowNeedsRender() { standardWorkspace()->setGlowNeedsRender(); }

void WsPluginFactory::setSelected(bool isSelected)
{
    if (m_isSelectedPlugin.exchange(isSelected) != isSelected)
        setNeedsCalculate();
}

void WsPluginFactory::resetSelectionBox()
{
    // The new box is in place before the old one is torn down, so selectionBox() does not hand out
    // a box that is being taken apart.
    if (const auto old = m_selectionBox.exchange(WsPGLSelectionBox::selectionBoxWithPlugin(*this)))
        old->teardown();
    setNeedsUpdateMatrix();
}

WsTrackingRects WsPluginFactory::trackingRects() const
{
    const auto box = selectionBox();
    return box ? box->trackingRects() : WsTrackingRects();
}

void WsPluginFactory::learnedController(const WsController& controller)
{
    workspaceManager().hardwareSetup()->assignController(identity(), controller);
    setNeedsCalculate();
}

// ---- Archives ----

// Must not contain the object's address, because archives sort controls by this text.
QString WsPluginFactory::description() const
{
    return QStringLiteral("<%1 %2>").arg(ClassRegistry::nameOf(*this), identity().description());
}

void WsPluginFactory::encodeWithCoder(Coder& coder) const { coder.encodeObjectForKey(m_pluginModel, "pluginModel"); }

std::shared_ptr<Object> WsPluginFactory::initWithCoder(Coder& coder)
{
    auto& stage = stageOfCoder(coder);
    // Serves to find out which model class this kind of control uses; it is dropped when the
    // function returns.
    const auto own = newModel();
    // If the stage already holds a model for this control, that one is used and nothing is
    // decoded.
    auto model = stage.pluginModel() ? self(stage.pluginModel()) : nullptr;
    if (!model) {
        // Older layouts call every model by the name of the base class.
        coder.setClassForClassName(ClassRegistry::infoOf(*own), "WsPluginModel");
        model = coder.decodeObjectForKey<WsPluginModel>("pluginModel");
    }
    // The control casts its model to its own kind, so no other kind is accepted.
    if (!model || typeid(*model) != typeid(*own) || !model->shelf() || !model->pluginIdentity() || model->plugin()) {
        // Nothing of the control has been set at this point. Its stage is still null, so a later
        // teardown() returns at once.
        logMessage("A screen control of the class %s is left out, as it has no model of its own.",
            qPrintable(ClassRegistry::nameOf(*this)));
        return nullptr;
    }
    // initWithModel() expects the stage to be set. Registering the identity, following the node
    // and making the selection box are left to didEnterWorkspace(), which is not called here.
    m_standardWorkspace = stage.standardWorkspace();
    stage.addControl(self(this));
    initWithModel(model);
    return self(this);
}
