#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPlugin.h"

#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPluginModel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTScalableItem.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/archives/Coder.h"

bool WsPSDPlugin::hideBackground() const { return static_cast<WsPSDPluginModel&>(*pluginModel()).hideBackground(); }

void WsPSDPlugin::setHideBackground(bool hides)
{
    static_cast<WsPSDPluginModel&>(*pluginModel()).setHideBackground(hides);
    setNeedsCalculate();
}

void WsPSDPlugin::teardown()
{
    if (isInWorkspace())
        standardWorkspace()->deleteRenderDrawItem(simpleItem());
    WsPluginOpenGL::teardown();
}

// Older layouts have the setting beside the model.
std::shared_ptr<Object> WsPSDPlugin::initWithCoder(Coder& coder)
{
    const auto control = WsPluginOpenGL::initWithCoder(coder);
    if (control && coder.containsValueForKey("hideBackground"))
        setHideBackground(coder.decodeBoolForKey("hideBackground"));
    return control;
}

QRectF WsPSDPlugin::calculateFrame(const WsMatrix& drawMatrix)
{
    constexpr float drawBorder = 0.001F;
    const auto& frame = measures::textFrame;
    const QSizeF half = unitSize() * measures::block / 2;
    const auto stretch = frame.stretchToHalfSize(float(half.width()), float(half.height()));

    auto& item = simpleItem();
    item.isSelected = isSelectedPlugin();
    item.hideBackground = hideBackground();
    item.contentMatrix = drawMatrix;
    item.setPieces(frame.pieces(drawMatrix, stretch));

    const QPointF corner(std::max(frame.mainXOffset * stretch.xFactor - drawBorder, 0.F),
        std::max(frame.mainYOffset * stretch.yFactor - drawBorder, 0.F));
    return {-corner, corner};
}
