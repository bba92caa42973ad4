/*
 * Draws a meter segment by segment, each from mesh objects chosen by its place in the meter.
 * Drawing runs in two passes: a textured one for backings and unlit lights, then a plain coloured
 * one for lit lights. Dimmed meters take part only in the first, where they are blended.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderLevelMeter.h"

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMeter.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"

using namespace drawing;

namespace {

struct Segment {
    std::string_view monoBacking, stereoBacking, mono, left, right;
};
constexpr Segment plain {"Mono Backing", "LR Backing", "Mono Color", "L Color", "R Color"};
constexpr Segment top {"Mono Top Backing", "LR Top Backing", "Mono Top Color", "L Top Color", "R Top Color"};
constexpr Segment bottom {"Mono Bot Backing", "LR Bot Backing", "Mono Bot Color", "L Bot Color", "R Bot Color"};

// Picks by number alone: of 12 segments, 1 gets the bottom objects, 11 the top ones and the rest
// the plain ones. The test for 1 comes first, so with two segments the last one is a bottom.
const Segment& objectsOf(const WsRTMeter& meter, int segment)
{
    return segment == 1 ? bottom : segment == meter.segmentCount() - 1 ? top : plain;
}

// The last two segments are red whatever the item says: of 12, 0 to 9 use segmentColors and 10 and
// 11 do not, so that array needs at least 10 entries.
glColor colorOf(const WsRTMeter& meter, int segment)
{
    constexpr glColor red {1, 0.031373F, 0.031373F, 1};
    return segment < meter.segmentCount() - 2 ? meter.segmentColors[size_t(segment)].withAlpha(1) : red;
}

}  // namespace

WsRenderLevelMeter::WsRenderLevelMeter(WsRenderHost& workspace, const std::shared_ptr<WsGLMesh>& mesh)
    : WsRenderItem(workspace, mesh)
{
    for (const Segment& segment : {plain, top, bottom})
        createObjects({segment.monoBacking, segment.stereoBacking, segment.mono, segment.left, segment.right});
    createTextureSet(workspace, {32, 32});
}

void WsRenderLevelMeter::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.LTexSpec, 1.5F);
    for (const auto& meter : dimmedItems<WsRTMeter>()) {
        const WsDimmedBlending dimmed(gl, renderer);
        drawColumns(gl, meter, meter.unlitLights, meter.rightUnlitLights);
        // The backing of a dimmed meter goes only into the depth buffer, after the lights have
        // been blended.
        const DepthOnly depthOnly(gl);
        drawBacking(gl, meter);
    }
    for (const auto& meter : normalItems<WsRTMeter>()) {
        drawBacking(gl, meter);
        drawColumns(gl, meter, meter.unlitLights, meter.rightUnlitLights);
    }

    useProgram(gl, renderer.shaders.LambertColor);
    for (const auto& meter : normalItems<WsRTMeter>())
        drawColumns(gl, meter, meter.litLights, meter.rightLitLights);
}

void WsRenderLevelMeter::drawBacking(GLContext& gl, const WsRTMeter& meter) const
{
    for (int segment = 0; segment < meter.segmentCount(); ++segment) {
        const Segment& objects = objectsOf(meter, segment);
        draw(
            gl, meter.segmentMatrices[size_t(segment)], {meter.isStereo ? objects.stereoBacking : objects.monoBacking});
    }
}

void WsRenderLevelMeter::drawColumns(
    GLContext& gl, const WsRTMeter& meter, const WsLightSet& left, const WsLightSet& right) const
{
    const auto drawColumn = [&](const WsLightSet& segments, std::string_view Segment::*column) {
        for (const int segment : segments) {
            // Stopping at the first number that is too high relies on the set running in ascending
            // order; in another order, valid segments after it would be lost.
            if (segment >= meter.segmentCount())
                break;
            gl.glColor4fv(colorOf(meter, segment).raw());
            draw(gl, meter.segmentMatrices[size_t(segment)], {objectsOf(meter, segment).*column});
        }
    };
    // A mono meter shows the left set through its mono objects and ignores the right set.
    drawColumn(left, meter.isStereo ? &Segment::left : &Segment::mono);
    if (meter.isStereo)
        drawColumn(right, &Segment::right);
}

void WsRenderLevelMeter::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& meter : selectedItems<WsRTMeter>())
        drawBacking(gl, meter);
}
