/*
 * Shows a label that is sized to the control, on a frame that can be switched off. When the text
 * matrix is reset, the frame pieces and the label area are both derived from the control's unit
 * size, so they stay aligned. Ticks only bring the background in line with the frame setting and
 * queue the item.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSTextParam.h"

#include "corvina/Source/Workspace/Controls/Mixer/WsPMSTextParamController.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderTextParam.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

std::unique_ptr<WsRenderNode> WsPMSTextParam::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderTextParam>(workspace, meshInWorkspace(workspace, "Parameter Text"));
}

const WsPMixerItemType& WsPMSTextParam::type() const
{
    static const WsPMixerItemType type {
        .pluginName = "Parameter Text",
        .objectType = {{WsPluginObjectNameKey, "Text Parameter"}},
        .typeClass = WsRenderClass::of<WsPMSTextParam>(),
        .unitSize = {12, 5},
        .canHaveColor = false,
        .isDisplayOnly = true,
        .selectionBoxClass = WsSelectionBoxClass::Plain,
    };
    return type;
}

std::shared_ptr<WsPluginController> WsPMSTextParam::newController(WsPMixerPlugin& control) const
{
    return make<WsPMSTextParamController>(control);
}

float WsPMSTextParam::labelLocation() const { return float(control().size().height() / 2); }

// The text fills the middle piece of the frame.
void WsPMSTextParam::resetTextMatrix(const WsMatrix& drawMatrix)
{
    constexpr auto& frame = measures::textFrame;
    // Half sizes, because the frame and the label area are laid out around the centre: 12 by 5
    // units give 6 by 2.5 blocks.
    const QSizeF half = control().unitSize() * measures::block / 2;
    const auto stretch = frame.stretchToHalfSize(float(half.width()), float(half.height()));
    // The offsets are stretched by the same factors as the frame, which keeps the text inside the
    // middle piece at any size.
    const QPointF corner(stretch.xFactor * frame.mainXOffset, stretch.yFactor * frame.mainYOffset);
    m_renderItem.setPieces(frame.pieces(drawMatrix, stretch));
    setLabelMatrix(drawMatrix, {-corner, corner});
    // The smallest line is defined in the mesh's units, so it is projected to the window to get
    // the limit for the name at the current view.
    const QSizeF line(half.width(), WsTextAutoSizing::smallestNameLine);
    statusTextRender().setSmallestName(
        control().standardWorkspace()->projectSizeToWindowWithSizeWithMatrix(line, drawMatrix).height());
}

void WsPMSTextParam::calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix&, bool)
{
    // The setting is read once, so the frame and the background colour agree even if it changes
    // during the tick. The colour is set only when the frame appears or disappears.
    if (const bool shows = m_shouldShowTextFrame; std::exchange(m_renderItem.drawsBackground, shows) != shows)
        statusTextRender().setBackgroundColor(shows ? Qt::black : Qt::transparent);
    queueRenderItem();
}
