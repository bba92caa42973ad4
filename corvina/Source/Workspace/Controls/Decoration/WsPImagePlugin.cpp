/*
 * Stores a picture and its fit in a node's settings and turns them into a render item in the
 * calculate pass. Both setters skip a call that changes nothing, register undo through the model
 * while the old value can still be read, store the new value and end in resetSettingsDict(). The
 * getters read the node's own settings, whereas the calculate pass reads the effective ones, which
 * can be inherited.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"

#include "corvina/Source/Workspace/Controls/Decoration/NodeSettings.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureQuad.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImageController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPImageModel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSimple.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

using namespace settingKeys;

std::unique_ptr<WsRenderNode> WsPImagePlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderImage>(workspace);
}

std::shared_ptr<WsPluginModel> WsPImagePlugin::newModel() const { return make<WsPImageModel>(); }

std::shared_ptr<WsPluginController> WsPImagePlugin::newController() { return make<WsPImageController>(*this); }

WsPImageModel& WsPImagePlugin::model() const { return static_cast<WsPImageModel&>(*pluginModel()); }

void WsPImagePlugin::teardown()
{
    // The loader is built on this plugin, so its work is cancelled before the base class takes the
    // plugin down.
    m_loader.cancel();
    WsPSDPlugin::teardown();
}

WsStageLayer WsPImagePlugin::layer() const { return WsRenderImage::layer; }

QVariantMap WsPImagePlugin::objectType() const
{
    auto type = WsPSDPlugin::objectType();
    type[WsPluginObjectNameKey] = "Image";
    type[WsPluginImageNameKey] = "Image";
    type[WsPluginObjectPrimaryLookupKey] = imageKey;
    return type;
}

QByteArray WsPImagePlugin::imageData() const
{
    return PictureFiles::dataOfSetting(NodeSettings(performanceDict()).own(imageKey));
}

void WsPImagePlugin::setImageData(const QByteArray& data)
{
    const NodeSettings settings(performanceDict());
    // Setting the same bytes again, or clearing a node that has no picture, would otherwise leave
    // an undo step that changes nothing.
    if (!settings || data == imageData())
        return;
    model().setImageData(data);
    settings.override(PictureFiles::settingForData(data), imageKey);
    resetSettingsDict();
}

bool WsPImagePlugin::stretchToFit() const { return NodeSettings(performanceDict()).own(stretchKey).toBool(); }

void WsPImagePlugin::setStretchToFit(bool stretches)
{
    const NodeSettings settings(performanceDict());
    if (!settings || stretches == stretchToFit())
        return;
    model().setStretchToFit(stretches);
    settings.store(stretches, stretchKey);
    resetSettingsDict();
}

void WsPImagePlugin::resetSettingsDict()
{
    // A node with a picture of its own gets a definite fit beside it, even if that is false.
    // Without a picture the companion is an invalid QVariant, so that the fit is not decided apart
    // from the picture.
    NodeSettings(performanceDict()).setCompanion(imageData().isEmpty() ? QVariant() : stretchToFit(), stretchKey);
    setNeedsCalculate();
}

void WsPImagePlugin::calculateWithIntervalTransformMatrixRegenerate(double, const WsMatrix& drawMatrix, bool)
{
    const NodeSettings settings(performanceDict());
    // Texture and fit change together. While the loader returns no texture, the item keeps its
    // last one and m_isStretched keeps the fit that belongs to it.
    if (const auto texture = m_loader.textureForData(PictureFiles::dataOfSetting(settings.effective(imageKey)))) {
        m_imageItem.setTexture(*texture);
        m_isStretched = settings.effectiveCompanion(stretchKey).toBool();
    }
    const QRectF room = calculateFrame(drawMatrix);
    m_imageItem.vertArray = {pictureQuad(room, m_imageItem.tex.get(), m_isStretched), crossOver(room)};
    m_imageItem.updateVBO = true;
    m_imageItem.isInLayoutMode = viewState()->isInLayoutState();
    queueRenderItem(m_imageItem, WsRenderClass::of<WsPImagePlugin>());
}
