/*
 * Draws one layer as a bar above its keys, which lights up while matching notes are held and fades
 * after the last release. The note methods change only the held keys, the level and the fade time.
 * calculateLayers() later turns this state into colours, label and matrices, and queues the item
 * if something has changed. Before that, the range must be clipped to the board and the zone's
 * place be set. Velocity runs along the depth of the bar, with the loudest notes at the back.
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBKeyZone.h"

#include <algorithm>

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoFit.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsGLMeshInstance.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

namespace {

constexpr float fadeTime = 0.5F;
constexpr float velocityAxis = 0.125F;  // the depth of a zone that takes all velocities
constexpr float frontLip = 0.0175F;

// 128 velocities take the whole 0.125, and 64 take 0.0625.
float depthOfVelocities(int count) { return velocityAxis * float(count) / 128; }

std::shared_ptr<WsGLMeshInstance> barInstance(std::string name)
{
    return WsGLMeshInstance::createTestedObjectNamedWithMesh(std::move(name), WsGLMesh::meshForName("VelocityBar"));
}

}  // namespace

WsPKBKeyZone::WsPKBKeyZone(WsPKBPlugin& keyboard, const std::shared_ptr<WsKeyboardLayer>& layer)
    : m_keyboardPlugin(keyboard), m_topMesh(barInstance("ZoneTop")), m_frontMesh(barInstance("ZoneFront"))
{
    m_layerItem.setTextRenderer(std::make_shared<WsTextAutoFit>(TextureTarget::Texture2D, QSizeF(1024, 64), true));
    setKeyboardLayer(layer);
}

void WsPKBKeyZone::teardown()
{
    // Once invisible, the zone reports empty bounds, and a later hide() finds nothing left to
    // remove.
    m_layerItem.isVisible = false;
    m_keyboardPlugin.deleteRenderItem(m_layerItem);
}

// The layer must not be null. Its name, colour and ranges are copied, so later edits of the layer
// need another call. The visible range is not clipped again here; that takes
// setStartKeyAndEndKey().
void WsPKBKeyZone::setKeyboardLayer(const std::shared_ptr<WsKeyboardLayer>& layer)
{
    m_keyboardLayer = layer;
    m_name = layer->name();
    m_color = glColor::from(layer->color());
    m_trueRange = layer->smartNoteRange();
    m_velocityRange = layer->velocityRange();
    m_needsRender = true;
}

void WsPKBKeyZone::setStartKeyAndEndKey(int startKey, int endKey)
{
    // A layer of 24 notes from 36 ends before 60; on a board that starts at 48, {48, 12} remains.
    // Without any overlap the result is {0, 0} throughout, so a zone that stays outside does not
    // ask to be redrawn.
    const int low = std::max(m_trueRange.lowest, startKey);
    const int end = std::min(m_trueRange.lowest + m_trueRange.count, endKey);
    const auto range = low < end ? WsMIDIRange {low, end - low} : WsMIDIRange {0, 0};
    m_needsRender |= std::exchange(m_drawRange, range) != range;
}

// ---- Notes ---------------------------------------------------------------------------------------------------------

void WsPKBKeyZone::pushKeyWithVelocity(int note, float velocity)
{
    const int value = int(std::lround(velocity * 127));
    // This tests the layer's whole range, not the visible part, so a note beyond the edge of the
    // board still lights the zone.
    if (!m_trueRange.contains(note) || !m_velocityRange.contains(value))
        return;
    // The level is the share of the layer's own velocity range. For 64 velocities from 64 on,
    // value 64 gives 1/64 and 127 gives exactly 1.
    m_velocity = float(value - m_velocityRange.lowest + 1) / float(m_velocityRange.count);
    // This stops a fade that is still running, as the zone is fully lit again.
    m_opaqueTime = 0;
    m_pushedKeys.insert(note);
    m_needsRender = true;
}

void WsPKBKeyZone::releaseKey(int note)
{
    // A note that was refused for its velocity is not in the set, so its release starts no fade.
    // While other keys are held, the zone stays lit.
    if (m_pushedKeys.erase(note) && m_pushedKeys.empty())
        beginFade();
}

void WsPKBKeyZone::panic()
{
    // Only a zone with held keys fades. Otherwise a dark zone would flash up and a running fade
    // would start over.
    if (!std::exchange(m_pushedKeys, {}).empty())
        beginFade();
}

// Setting the time is enough: calculateLayers() sees it and marks the zone for drawing, provided
// that the caller requests a calculation.
void WsPKBKeyZone::beginFade() { m_opaqueTime = fadeTime; }

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsPKBKeyZone::calculateLayers(double interval, const WsMatrix& frame, bool regenerate)
{
    if (m_opaqueTime > 0) {
        m_opaqueTime = std::max(m_opaqueTime - float(interval), 0.F);
        m_needsRender = true;
        // Each step of the fade requests the next one. At 0 the zone is drawn once more, fully
        // dark, and the requests stop.
        m_keyboardPlugin.setNeedsCalculate();
    }
    // The flag is read first, so that it is also cleared on regeneration.
    if (!std::exchange(m_needsRender, false) && !regenerate)
        return;
    if (m_drawRange.count == 0) {
        hide();
        return;
    }
    m_layerItem.isVisible = true;
    // The order matters: calcZone() needs the fill level from calcColors(), and for the label's
    // proportions the text set by calcLabel().
    calcColors();
    calcLabel();
    calcZone(frame);
    m_keyboardPlugin.addRenderItem(m_layerItem);
    m_keyboardPlugin.setGlowNeedsRender();
}

void WsPKBKeyZone::hide()
{
    // The flag makes the zone draw itself when it is shown again, even if nothing in it has
    // changed by then.
    m_needsRender = true;
    if (!std::exchange(m_layerItem.isVisible, false))
        return;
    m_keyboardPlugin.standardWorkspace()->removeRenderDrawItem(m_layerItem);
    m_keyboardPlugin.setGlowNeedsRender();
}

void WsPKBKeyZone::calcColors()
{
    // The fade follows half a cosine wave: with the full 0.5 left the result is 1, with 0.25 it is
    // 0.5, and with 0 it is 0.
    const float left = m_pushedKeys.empty() ? (1 - std::cos(180 * measures::degrees * m_opaqueTime / fadeTime)) / 2 : 1;
    m_layerItem.fillLevel = left * m_velocity;
    m_layerItem.fillColor = m_color.withAlpha(left * m_color.a);
    // The bar itself is coloured only at full level, which takes the highest velocity of the
    // layer's range and a held key; otherwise it is transparent. Comparing with 1 is exact,
    // because that level is a number divided by itself.
    m_layerItem.barColor = m_layerItem.fillLevel == 1 ? m_layerItem.fillColor : m_color.withAlpha(0);
}

bool WsPKBKeyZone::showTextOnTop() const
{
    const auto shelf = m_keyboardPlugin.shelf();
    // Without a shelf the text stays on the front.
    return shelf && shelf->rotationAngle() > 45 * measures::degrees;
}

void WsPKBKeyZone::calcLabel()
{
    auto& text = *m_layerItem.textRenderer;
    const bool isOnTop = showTextOnTop();
    // The exchange stores the new side before the names are compared. The text is rendered again
    // only if the side or the name differs.
    if (std::exchange(m_layerItem.showTextOnTop, isOnTop) == isOnTop && text.displayString() == m_name)
        return;
    text.setShowTextOnTop(isOnTop);
    text.setString(m_name);
    m_layerItem.textChanged = true;
}

// The bar, its fill and its front are each a grid of pieces: caps around a middle that is stretched.
void WsPKBKeyZone::calcZone(const WsMatrix& frame)
{
    using namespace measures::zone;
    using M = WsMatrix;
    const auto& [start, end, rowOffset, rowHeight] = m_place;
    const float length = end - start - 2 * width;
    const float reach = depthOfVelocities(m_velocityRange.count);
    // The back edge lies at 0 for velocities 64 to 127, and at 0.0625 for 0 to 63, so two such
    // layers share the depth without overlap.
    const float back = velocityAxis - depthOfVelocities(m_velocityRange.lowest) - reach;
    const float stretch = reach / depth + 1;
    const float level = m_layerItem.fillLevel;

    const M bottom = M::translation(0, cap);
    const M middle = M::scale(1, rowHeight / height, 1).then(bottom);
    const M top = M::translation(0, rowHeight - height + cap);
    const M centre = M::scale(length / width + 1, 1, 1);
    const M right = M::translation(length, 0);
    const M origin = M::translation(start + width, rowOffset, back).then(frame);
    // Fills the array in a fixed order: three rows of the left cap, the given rows of the centre,
    // three rows of the right cap. That makes 8 matrices for the bar, 7 for the fill and 9 for the
    // front, and the arrays must have room for them.
    const auto place = [&](auto& matrices, const M& layer, std::initializer_list<M> rowsOfCentre) {
        const M placed = layer.then(origin);
        auto piece = matrices.begin();
        for (const M& row : {bottom, middle, top})
            *piece++ = row.then(placed);
        for (const M& row : rowsOfCentre)
            *piece++ = row.then(centre).then(placed);
        for (const M& row : {bottom, middle, top})
            *piece++ = row.then(right).then(placed);
    };
    place(m_layerItem.barMatrices, M::scale(1, 1, stretch), {bottom, top});
    // The shift makes up for the scaling, so that the plane at z = depth stays where it is at
    // every level. The fill thus grows from the front to the back, and at level 0 it shrinks to
    // that plane.
    place(m_layerItem.fillMatrices,
        M::scale(1, 1, stretch * level).then(M::translation(0, 0, depth * stretch * (1 - level))), {top});
    place(m_layerItem.frontMatrices, M::translation(0, 0, reach), {bottom, middle, top});
    // Index 4 is the second row of the centre: the top of the bar here, but the middle of the
    // front in the next line, where the centre has three rows.
    m_topMesh->setDrawMatrix(m_layerItem.barMatrices[4]);
    m_frontMesh->setDrawMatrix(m_layerItem.frontMatrices[4]);

    m_layerItem.rowOffset = rowOffset;
    // Only the row and the frame go into this matrix, because the label's vertices already contain
    // the zone's position along the keys and in depth.
    m_layerItem.labelMatrix = M::translation(0, rowOffset).then(frame);
    calcLabelVertices(back, back + reach + frontLip);
}

void WsPKBKeyZone::calcLabelVertices(float back, float front)
{
    using measures::zone::cap;
    const auto& [start, end, rowOffset, rowHeight] = m_place;
    const float length = end - start - 2 * measures::zone::width;
    // An empty text would have no proportions, so at least 1 by 1 is assumed.
    const QSizeF text = m_layerItem.textRenderer->calculatedTexSize().expandedTo({1, 1});
    const QSizeF texture = m_layerItem.textRenderer->size();

    // Keeps the text's proportions: the quad also shows the empty texture around the text.
    const auto quad = [&](const QSizeF& room, const std::array<glPoint3f, 4>& corners) {
        // The result has the shape of the room and just encloses the text. For a text of 200 by 40
        // in a room ten times as wide as high, it is 400 by 40; in a texture 1024 wide, du is then
        // about 0.195. The lower bound helps with zones so short that the room's width would be
        // zero or negative.
        const QSizeF shown = room.expandedTo({1e-4, 1e-4}).scaled(text, Qt::KeepAspectRatioByExpanding);
        const auto du = float(shown.width() / texture.width() / 2), dv = float(shown.height() / texture.height() / 2);
        const auto vertex = [&](size_t i, float u, float v) {
            return WsSpaceVertex {corners[i].x, corners[i].y, corners[i].z, 0.5F + u, 0.5F + v};
        };
        // The corners must come in this order: left and right of the lower or nearer edge, then
        // right and left of the other. Otherwise the text is mirrored or upside down.
        return WsSpaceQuad {vertex(0, -du, dv), vertex(1, du, dv), vertex(2, du, -dv), vertex(3, -du, -dv)};
    };
    const float y = rowHeight + 2 * cap, topLeft = start + 0.034F, topRight = end - 0.0275F;
    m_layerItem.labelVertices.onTop = quad({length - 0.05F, front - back},
        {{{topLeft, y, front}, {topRight, y, front}, {topRight, y, back}, {topLeft, y, back}}});
    const float left = start + 0.009F, right = end - cap;
    m_layerItem.labelVertices.inFront = quad({length, rowHeight},
        {{{left, cap, front}, {right, cap, front}, {right, rowHeight + cap, front}, {left, rowHeight + cap, front}}});
    m_layerItem.labelVertsChanged = true;
}

QRectF WsPKBKeyZone::viewBoundsRect() const
{
    // The meshes keep their last matrices after hiding, so without this test a hidden zone would
    // still report its old bounds.
    if (!m_layerItem.isVisible)
        return {};
    return m_topMesh->viewBoundsRectInWorkspace(*m_keyboardPlugin.standardWorkspace()) | frontBoundsRect();
}

QRectF WsPKBKeyZone::frontBoundsRect() const
{
    if (!m_layerItem.isVisible)
        return {};
    return m_frontMesh->viewBoundsRectInWorkspace(*m_keyboardPlugin.standardWorkspace());
}
