/*
 * Measures the stage by keeping itself busy: every calculation counts a tick, queues the item and
 * requests the next calculation, while the render node counts a frame for each drawn item. About
 * once a second the calculate thread writes both counts into the text. Item copies share one
 * DebugDisplay, through which the frame count, the text and the edited lights pass between
 * threads.
 */
#include "corvina/Source/Workspace/Controls/Debug/WsPDebugPlugin.h"

#include "corvina/Source/Workspace/Controls/Debug/WsPDebugController.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderNode.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

namespace {

constexpr QSizeF textureSize(256, 256);

class WsRenderDebug : public WsRenderNode {
public:
    using WsRenderNode::WsRenderNode;

protected:
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override
    {
        drawing::useProgram(gl, renderer.shaders.TextureRect);
        for (const auto& item : glItems().rtItems<WsRTDebugItem>()) {
            ++item.display->frameCount;
            drawing::loadMatrix(gl, item.displayMatrix);
            item.display->text->updateInContextObj(gl);
            item.display->text->bindAndDrawInContextObj(gl);
            // Comes after the text is drawn, because it can replace the model-view matrix. The
            // next item loads its own.
            item.display->lights.apply(gl);
        }
    }
};

}  // namespace

std::unique_ptr<WsRenderNode> WsPDebugPlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderDebug>(workspace);
}

WsPDebugPlugin::WsPDebugPlugin()
{
    // Copying an item copies only this pointer, so a queued clone still sees later changes to the
    // lights and adds to the same frame count.
    m_item.display = std::make_shared<DebugDisplay>();
    m_item.display->text = std::make_shared<WsTextAutoSizing>(TextureTarget::Rectangle, textureSize);
    m_item.display->text->setTextLines(2);
}

std::shared_ptr<WsPluginController> WsPDebugPlugin::newController() { return make<WsPDebugController>(*this); }

QString WsPDebugPlugin::displayString() const { return m_item.display->text->displayString(); }

void WsPDebugPlugin::teardown()
{
    if (standardWorkspace()) {
        // The item is taken out of drawing before its text is handed over for release, and both
        // steps need the workspace, so they precede the teardown of the base class.
        standardWorkspace()->deleteRenderDrawItem(m_item);
        standardWorkspace()->glDeallocHelper()->addAndReleaseObject(m_item.display->text);
    }
    WsPluginOpenGL::teardown();
}

void WsPDebugPlugin::countTick(double interval)
{
    // With ticks of 0.25 seconds, the fourth brings the time to 1, so the first number is 4 and
    // counting starts again from 0.
    ++m_tickCount;
    m_countedTime += interval;
    if (m_countedTime < 1)
        return;
    m_countedTime = 0;
    // The exchange reads and clears the frame count in one step, so a frame drawn at the same
    // moment falls into this count or the next and is not lost.
    m_item.display->text->setString(
        QStringLiteral("%1\n%2").arg(std::exchange(m_tickCount, 0)).arg(m_item.display->frameCount.exchange(0)));
}

void WsPDebugPlugin::calculateWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& drawMatrix, bool regenerate)
{
    countTick(interval);
    if (regenerate) {
        const QSizeF size = unitSize() * measures::block;
        m_item.displayMatrix = drawMatrix;
        m_item.isSelected = isSelectedPlugin();
        // The draw matrix has its origin at the middle of the control, so the rectangle runs from
        // minus half the size to plus half.
        m_item.display->text->setTargetRectTextureSize({{-size.width() / 2, -size.height() / 2}, size}, textureSize);
    }
    queueRenderItem(m_item, WsRenderClass::of<WsPDebugPlugin>());
    // Without this request the calculation would stop as soon as nothing else changed, and the
    // numbers would stand still.
    setNeedsCalculate();
}
