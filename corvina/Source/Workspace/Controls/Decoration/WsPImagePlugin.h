// A picture on the stage. Each node can have its own; one that inherits the picture inherits how it is fitted too.
#pragma once

#include "corvina/Source/Workspace/Controls/Decoration/PictureLoader.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTImageItem.h"

class WsPImageModel;
class WsRenderHost;
class WsRenderNode;

class WsPImagePlugin : public WsPSDPlugin {
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);

    // The current node's own picture, as the bytes of an image file; empty if there is none.
    QByteArray imageData() const;
    void setImageData(const QByteArray& data);
    bool stretchToFit() const;
    void setStretchToFit(bool stretches);

    QSizeF prototypeUnitSize() const override { return {12, 12}; }
    QVariantMap objectType() const override;
    WsStageLayer layer() const override;
    void teardown() override;

    // ---- Offered: Corvina does not call these ----

    // State after the last tick. Read it on the calculate thread, or while that thread is paused.
    const WsRTImageItem& imageItem() const { return m_imageItem; }

protected:
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;
    WsRTSimpleItem& simpleItem() override { return m_imageItem; }
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    WsPImageModel& model() const;
    void resetSettingsDict();

    // Used only by the calculate thread.
    WsRTImageItem m_imageItem;
    PictureLoader m_loader {*this};
    bool m_isStretched = false;  // the picture that shows
};
