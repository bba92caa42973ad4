#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"

#include <algorithm>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"
#include "corvina/Source/UI/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"
#include "platform/model/GeometryText.h"

WsPluginFactory::WsPluginFactory() = default;

WsPluginFactory::~WsPluginFactory()
{
    if (m_controller)
        m_controller->setPlugin(nullptr);
    if (m_pluginModel && m_pluginModel->plugin() == this) {
        m_pluginModel->setPlugin(nullptr);
        m_pluginModel->setShelf(nullptr);
    }
}

void WsPluginFactory::teardown()
{
    m_observations.clear();
    m_standardWorkspace = nullptr;
}

void WsPluginFactory::initWithRectInShelfStandardWorkspace(
    const QRectF& rect, std::shared_ptr<WsShelf> shelf, WsStandardWorkspace& workspace)
{
    auto place = rect;
    if (shelf && sitsOnShelf() && shelf->isBackgroundShelf()) {
        shelf = workspace.shelfManager()->createShelfAtRow(int(rect.y() + rect.height() / 2));
        place.moveTop(1);
    }
    const auto model = newModel();
    model->initWithRectInShelf(place, shelf);
    initWithModelInStandardWorkspace(model, workspace);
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
    model->setPlugin(this);
    m_controller = newController();
}

std::shared_ptr<WsPluginController> WsPluginFactory::newController()
{
    return make<WsPluginController>(*this);
}

void WsPluginFactory::didEnterWorkspace()
{
    observeWorkspaceThread(WsCorvinaEngine::workspaceCurrentNodeChangedNotification, [this] { nodeChanged(); });
    workspaceManager().hardwareSetup()->addPluginIdentity(identity());
    reloadAttributeDictionary();
}

NotificationCenter& WsPluginFactory::workspaceCenter() const
{
    return workspaceManager().corvinaEngine()->workspaceCenter();
}

WsWorkspaceManager& WsPluginFactory::workspaceManager() const
{
    return standardWorkspace()->workspaceManager();
}

void WsPluginFactory::setIdentity(const std::shared_ptr<WsPluginIdentity>& identity)
{
    m_pluginModel->setPluginIdentity(identity);
}

void WsPluginFactory::setUnitRect(const QRectF& rect)
{
    const QRectF place(rect.topLeft(), rect.size().expandedTo({1, 1}));
    if (!QRectF({0, 0}, standardWorkspace()->unitSize()).contains(place))
        return;
    m_pluginModel->setRenderLocation(place.topLeft());
    m_pluginModel->setUnitSize(place.size());
}

float WsPluginFactory::scalingFactor() const
{
    const auto prototype = prototypeUnitSize();
    return float(std::min(unitSize().width() / prototype.width(), unitSize().height() / prototype.height()));
}

bool WsPluginFactory::objectInSize(const QSizeF& size) const
{
    const auto rect = unitRect();
    const bool isWideEnough = rect.right() <= size.width();
    if (sitsOnShelf())
        return isWideEnough || shelf()->row() > size.height();
    return isWideEnough && rect.bottom() <= size.height();
}

int WsPluginFactory::renderOrder() const
{
    return int(shelf()->row() * 10 + 9);
}

int WsPluginFactory::sortByRenderLocation(const WsPluginFactory& other) const
{
    const auto here = unitRect();
    const auto there = other.unitRect();
    if (here.bottom() != there.bottom())
        return here.bottom() > there.bottom() ? -1 : 1;
    return here.x() == there.x() ? 0 : here.x() < there.x() ? -1 : 1;
}

QVariantMap WsPluginFactory::objectType() const
{
    QVariantMap type {
        {"WsPluginObjectUnitRectKey", textOfRect(unitRect())},
        {"WsPluginObjectPrototypeClassKey", ClassRegistry::nameOf(*this)},
        {"WsPluginObjectSitsOnShelfKey", sitsOnShelf()},
    };
    if (shelf())
        type["WsPluginObjectShelfIdentityKey"] = shelf()->uuidString();
    return type;
}

QVariantMap WsPluginFactory::extendedObjectType() const
{
    auto type = objectType();
    type["WsPluginObjectControllerClassKey"] = ClassRegistry::nameOf(*m_controller);
    type["WsPluginObjectControllerKey"] = variantOf(m_controller);
    type["WsPluginObjectIdentityKey"] = variantOf(m_pluginModel->pluginIdentity());
    return type;
}

std::shared_ptr<WsMaskedDictionary> WsPluginFactory::performanceDict() const
{
    const std::lock_guard lock(m_lock);
    return m_performanceDict;
}

void WsPluginFactory::reloadAttributeDictionary()
{
    const auto settings = workspaceManager().dictForIdentity(identity());
    const std::lock_guard lock(m_lock);
    m_performanceDict = settings;
}

QString WsPluginFactory::description() const
{
    return QStringLiteral("<%1 %2>").arg(ClassRegistry::nameOf(*this), identity().description());
}

void WsPluginFactory::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(m_pluginModel, "pluginModel");
}

std::shared_ptr<Object> WsPluginFactory::initWithCoder(Coder& coder)
{
    m_standardWorkspace = stageOfCoder(coder).standardWorkspace();
    const auto model = coder.decodeObjectForKey<WsPluginModel>("pluginModel");
    // The control would take a model of another kind for its own.
    const auto own = newModel();
    if (!model || typeid(*model) != typeid(*own) || !model->shelf() || !model->pluginIdentity() || model->plugin()) {
        logMessage("A screen control of the class %s is left out, as it has no model of its own.",
            qPrintable(ClassRegistry::nameOf(*this)));
        return nullptr;
    }
    initWithModel(model);
    return self(this);
}
