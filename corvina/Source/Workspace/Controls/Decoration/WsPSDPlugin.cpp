/*
 * Lays out the frame that pictures and texts share, and keeps its visibility in the model. In
 * calculateFrame() the frame's pieces and the room for the content come from the same stretch, so
 * they match at each size of the control.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPlugin.h"

#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPluginModel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTScalableItem.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/archives/Coder.h"

namespace {

WsStretch stretchTo(const QSizeF& unitSize)
{
    // The stretch takes half sizes, measured from the centre: a control of 12 by 12 units gives 6
    // blocks each way.
    const QSizeF half = unitSize * measures::block / 2;
    return measures::textFrame.stretchToHalfSize(float(half.width()), float(half.height()));
}

}  // namespace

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
    // This has to follow the base class's decoding, because the setter works on pluginModel().
    // Without the key, the model's own value stays.
    if (control && coder.containsValueForKey("hideBackground"))
        setHideBackground(coder.decodeBoolForKey("hideBackground"));
    return control;
}

QRectF WsPSDPlugin::roomInFrame() const
{
    constexpr float drawBorder = 0.001F;
    const auto& frame = measures::textFrame;
    const auto stretch = stretchTo(unitSize());
    // The clamp to 0 keeps a very small frame from giving a rectangle with negative width or
    // height.
    const QPointF corner(std::max(frame.mainXOffset * stretch.xFactor - drawBorder, 0.F),
        std::max(frame.mainYOffset * stretch.yFactor - drawBorder, 0.F));
    return {-corner, corner};
}

QRectF WsPSDPlugin::calculateFrame(const WsMatrix& drawMatrix)
{
    auto& item = simpleItem();
    item.isSelected = isSelectedPlugin();
    item.hideBackground = hideBackground();
    item.contentMatrix = drawMatrix;
    item.setPieces(measures::textFrame.pieces(drawMatrix, stretchTo(unitSize())));
    return roomInFrame();
}
