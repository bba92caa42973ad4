#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/UI/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"

namespace {

// A coordinate from an archive. No stage is that large.
double blocks(double value)
{
    return std::isfinite(value) ? std::clamp(value, -1e6, 1e6) : 0;
}

}  // namespace

void WsPluginModel::initWithRectInShelf(const QRectF& rect, const std::shared_ptr<WsShelf>& shelf)
{
    setRenderLocation(rect.topLeft());
    setUnitSize(rect.size());
    regenerateIdentity();
    setShelf(shelf);
}

void WsPluginModel::regenerateIdentity()
{
    setPluginIdentity(std::make_shared<WsPluginIdentity>());
}

void WsPluginModel::setPlugin(WsPluginFactory* plugin)
{
    if (plugin == m_plugin)
        return;
    auto* old = std::exchange(m_plugin, plugin);
    // In this order, as an empty shelf would leave the stage.
    if (m_shelf && plugin)
        m_shelf->addPlugin(plugin);
    if (m_shelf && old)
        m_shelf->removePlugin(old);
}

void WsPluginModel::setShelf(const std::shared_ptr<WsShelf>& shelf)
{
    if (shelf == m_shelf)
        return;
    const auto old = std::exchange(m_shelf, shelf);
    if (old && m_plugin)
        old->removePlugin(m_plugin);
    if (shelf && m_plugin)
        shelf->addPlugin(m_plugin);
}

UndoScope WsPluginModel::undoScope() const
{
    return { m_plugin && m_plugin->standardWorkspace() ? m_plugin->workspaceManager().document() : nullptr };
}

void WsPluginModel::undoInControl(const std::function<void(WsPluginFactory&)>& step)
{
    if (!m_plugin || !m_plugin->standardWorkspace())
        return;
    willReloadValues();
    step(*m_plugin);
    didReloadValues();
}

void WsPluginModel::willReloadValues()
{
    m_plugin->controller()->willReloadValues();
    m_plugin->reloadAttributeDictionary();
}

void WsPluginModel::didReloadValues()
{
    m_plugin->controller()->didReloadValues();
}

void WsPluginModel::encodeWithCoder(Coder& coder) const
{
    coder.encodeObjectForKey(renderLocation(), "RenderLocation");
    coder.encodeObjectForKey(unitSize(), "UnitSize");
    coder.encodeObjectForKey(pluginIdentity(), "pluginIdentity");
    coder.encodeBoolForKey(!m_shelf || m_shelf->isBackgroundShelf(), "isOnPanel");
    coder.encodeIntForKey(m_shelf ? int(m_shelf->row()) : m_shelfRow, "shelfRow");
    // Shelves that were moved stand between the rows.
    if (m_shelf)
        coder.encodeObjectForKey(m_shelf->uuidString(), "shelfUUID");
    if (!m_pluginData.isEmpty()) {
        coder.encodeObjectForKey(m_pluginData, "pluginData");
        coder.encodeFloatForKey(m_shelfRotation, "shelfRotation");
    }
}

std::shared_ptr<Object> WsPluginModel::initWithCoder(Coder& coder)
{
    QPointF location(coder.decodeFloatForKey("RenderLocationX"), coder.decodeFloatForKey("RenderLocationY"));
    QSizeF size(coder.decodeFloatForKey("UnitSizeWidth"), coder.decodeFloatForKey("UnitSizeHeight"));
    if (coder.containsValueForKey("RenderLocation")) {
        location = coder.decodeObjectForKey("RenderLocation").toPointF();
        size = coder.decodeObjectForKey("UnitSize").toSizeF();
    }
    setRenderLocation({blocks(location.x()), blocks(location.y())});
    setUnitSize({std::max(blocks(size.width()), 1.0), std::max(blocks(size.height()), 1.0)});

    setPluginIdentity(coder.decodeObjectForKey<WsPluginIdentity>("pluginIdentity"));
    (void)satisfied(pluginIdentity() != nullptr, "[self pluginIdentity]");

    const auto& stage = stageOfCoder(coder);
    if (!stage.shelfManager())
        throw ArchiveError(QStringLiteral("The archive is damaged: a screen control has no shelf to stand on."));
    auto& shelves = *stage.shelfManager();
    if (coder.decodeBoolForKey("isOnPanel"))
        setShelf(shelves.backingShelf());
    else if (const auto shelf = shelves.shelfWithUUID(coder.decodeObjectForKey("shelfUUID").toString()))
        setShelf(shelf);
    else if (coder.containsValueForKey("isOnPanel"))
        setShelf(shelves.createShelfAtRow(std::clamp(coder.decodeIntForKey("shelfRow"), 0, 1'000'000)));

    if (coder.containsValueForKey("pluginData")) {
        m_pluginData = coder.decodeObjectForKey("pluginData").toByteArray();
        m_shelfRow = coder.decodeIntForKey("shelfRow");
        m_shelfRotation = coder.decodeFloatForKey("shelfRotation");
    }
    return self(this);
}
