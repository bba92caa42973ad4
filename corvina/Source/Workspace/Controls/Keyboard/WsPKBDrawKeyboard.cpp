/*
 * Lays out a keyboard control in space and queues its changed parts for rendering. calculate()
 * builds one coordinate system centred on the keys, and places the case, the keys and the rows of
 * zones in it. Notes arrive from the board model through the listener methods, which update the
 * zones and request a calculation; the keys ask the board themselves whether they are down. The
 * meshes for hit testing get their matrices on the same path, so the mouse methods depend on an
 * earlier calculation.
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBDrawKeyboard.h"

#include <algorithm>

#include "corvina/Source/Workspace/Controls/Keyboard/WsKeyboardLayerFiller.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

WsPKBDrawKeyboard::WsPKBDrawKeyboard(WsPKBBoardModel& board, WsPKBPlugin& keyboard)
    : m_keyboardModel(board),
      m_keyboardPlugin(keyboard),
      m_zoneCoordinator(keyboard),
      m_simulatedZoneCoordinator(keyboard)
{
    const auto mesh = WsGLMesh::meshForPath(keyboard.themeEngine().meshPathInCurrentThemeForKey("Keyboard Case"));
    // The names stand in the order of CasePiece, because the pieces are later looked up with that
    // enum. A new piece needs the same position in both.
    std::ranges::transform(
        std::array {"KeyArea", "LCaseL", "LCaseSizeable", "LCaseR", "RCaseL", "RCaseSizeable", "RCaseR"},
        m_caseMeshes.begin(), [&](auto name) { return WsGLMeshInstance::createTestedObjectNamedWithMesh(name, mesh); });
    board.setListener(this);
    updateBoardKeys();
}

// The board model outlives this object and would otherwise keep a dangling listener. Items on the
// stage are not removed here, so teardown() has to come first.
WsPKBDrawKeyboard::~WsPKBDrawKeyboard() { m_keyboardModel.setListener(nullptr); }

void WsPKBDrawKeyboard::teardown()
{
    // The list is already empty when the first key is torn down. A key that is still held
    // elsewhere lives on through its shared pointer.
    for (const auto& key : std::exchange(m_boardKeys, {}))
        key->teardown();
    m_zoneCoordinator.clearKeyZones();
    m_simulatedZoneCoordinator.clearKeyZones();
    m_keyboardPlugin.deleteRenderItem(m_keyboardItem);
    if (m_keyboardPlugin.isInWorkspace())
        m_keyboardPlugin.setGlowNeedsRender();
}

// ---- Keys and zones ------------------------------------------------------------------------------------------------

void WsPKBDrawKeyboard::updateBoardKeys()
{
    for (const auto& key : std::exchange(m_boardKeys, {}))
        key->teardown();
    int whiteKeys = 0;
    for (int note = m_keyboardModel.startKey(); note < m_keyboardModel.endKey(); ++note) {
        // The offset counts the white keys so far. On a board that starts with C, C gets 0, C
        // sharp and D both get one pitch, and D sharp and E both get two. A black key thus
        // receives the edge of the white key after it, as the key's constructor expects.
        const float offset = float(whiteKeys) * measures::key::pitch;
        m_boardKeys.push_back(std::make_shared<WsPKBKeyFactory>(note, offset, m_keyboardModel, m_keyboardPlugin));
        whiteKeys += m_boardKeys.back()->isWhite();
    }
}

const WsPKBZoneCoordinator& WsPKBDrawKeyboard::zoneCoordinator() const
{
    return m_keyboardPlugin.viewState()->isInLayoutState() ? m_simulatedZoneCoordinator : m_zoneCoordinator;
}

void WsPKBDrawKeyboard::setSimulateLayerCount(int count)
{
    // An unchanged count keeps the existing placeholders, so repeated calls cost next to nothing.
    if (std::ssize(m_simulatedZoneCoordinator.keyZoneArray()) == count)
        return;
    WsPKBZoneCoordinator::Layers fillers;
    // For a count of 3, rows 1 and 2 are plain fillers and row 3 is the one with a label. A count
    // of 0 leaves no placeholders.
    for (int row = 1; row <= count; ++row)
        fillers << (row < count ? WsKeyboardLayerFiller::fillerLayer() : WsKeyboardLayerFillerWithLabel::fillerLayer());
    m_simulatedZoneCoordinator.matchZones(fillers);
}

void WsPKBDrawKeyboard::pushKeyWithVelocity(int note, float velocity)
{
    // Only the zones of real layers receive notes, so placeholders never light up. A zone just
    // records the note, and the calculation requested below makes it visible.
    for (const auto& zone : m_zoneCoordinator.keyZoneArray())
        zone->pushKeyWithVelocity(note, velocity);
    m_keyboardPlugin.setNeedsCalculate();
}

void WsPKBDrawKeyboard::releaseKey(int note)
{
    for (const auto& zone : m_zoneCoordinator.keyZoneArray())
        zone->releaseKey(note);
    m_keyboardPlugin.setNeedsCalculate();
}

void WsPKBDrawKeyboard::panic()
{
    m_keyboardModel.panic();
    for (const auto& zone : m_zoneCoordinator.keyZoneArray())
        zone->panic();
    m_keyboardPlugin.setNeedsCalculate();
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsPKBDrawKeyboard::calculate(
    double interval, const WsMatrix& transform, bool regenerate, std::optional<float> layerSpace)
{
    // 61 keys from C to C include 36 white ones, so the board's origin lies 18 pitches left of the
    // control's centre.
    const float keysWidth = float(m_keyboardModel.whiteKeyCount()) * measures::key::pitch;
    const auto board = WsMatrix::translation(-keysWidth / 2, 0, -0.055F).then(transform);
    // The case does not depend on notes, so it is laid out only on regeneration. The keys are
    // visited each time, and each decides for itself whether it must be queued.
    if (regenerate)
        calculateCase(board);

    const auto row = WsMatrix::translation(0.012F, 0).then(board);
    for (const auto& key : m_boardKeys)
        key->updateCalc(row, regenerate);

    const auto* shown = &zoneCoordinator();
    // Both sets are visited, so that the one no longer shown disappears when the mode changes.
    // Hiding a hidden zone returns early and costs little.
    for (auto* zones : {&m_zoneCoordinator, &m_simulatedZoneCoordinator}) {
        if (zones == shown && layerSpace)
            calculateLayers(
                *zones, interval, WsMatrix::translation(0, 0.051F, -0.1925F).then(board), regenerate, *layerSpace);
        else
            std::ranges::for_each(zones->keyZoneArray(), &WsPKBKeyZone::hide);
    }
}

// The ends keep their size. The pieces between them and the keys stretch to the control's width, up to a limit.
void WsPKBDrawKeyboard::calculateCase(const WsMatrix& board)
{
    using namespace measures::keyboardCase;
    using M = WsMatrix;
    constexpr float innerWidth = innerEnd - keyAreaEnd, outerWidth = 0.003382F, widestSide = 0.04F;
    // Half the control's width, divided by the scaling factor so that it can be compared with the
    // unscaled measures of the keys and the case.
    const float halfWidth = float(m_keyboardPlugin.unitSize().width()) * WsPKBPlugin::meshUnitsPerBlock
        / (2 * m_keyboardPlugin.scalingFactor());
    const float halfKeys = (float(m_keyboardModel.whiteKeyCount()) * measures::key::pitch + 0.001F) / 2;
    // Below the limit, halfKeys + innerWidth + side + outerWidth equals halfWidth, so the case
    // fills the control exactly. Once side reaches 0.04, a wider control leaves space beside the
    // case.
    const float side = std::min(halfWidth - outerWidth - halfKeys - innerWidth, widestSide);

    const M middle = M::translation(halfKeys, 0).then(board);
    // A sign of -1 means the left side and 1 the right. The inner piece is only moved, so that it
    // begins where the stretched key area ends.
    const auto inner = [&](float sign) { return M::translation(sign * (halfKeys - keyAreaEnd), 0); };
    const auto outer = [&](float sign) {
        return M::translation(sign * (halfKeys + innerWidth + side - sizeableEnd), 0);
    };
    // The piece is first moved so that its inner edge lies at 0; only then does scaling leave that
    // edge in place. The last step puts it against the inner piece.
    const auto sizeable = [&](float sign) {
        return M::translation(-sign * innerEnd, 0)
            .then(M::scale(side / (sizeableEnd - innerEnd), 1, 1))
            .then(M::translation(sign * (halfKeys + innerWidth), 0));
    };
    // The render item and the mesh instance get the same matrix, so clicks meet the case where it
    // is drawn.
    const auto place = [&](CasePiece piece, M& matrix, const M& fromMiddle) {
        matrix = fromMiddle.then(middle);
        m_caseMeshes[piece]->setDrawMatrix(matrix);
    };
    place(KeyArea, m_keyboardItem.keyAreaMatrix, M::scale(halfKeys / keyAreaEnd, 1, 1));
    // L and R at the end of a name count within one side: the outer piece is LCaseL on the left,
    // but RCaseR on the right.
    place(LCaseL, m_keyboardItem.lCaseLMatrix, outer(-1));
    place(LCaseSizeable, m_keyboardItem.lCaseSizeableMatrix, sizeable(-1));
    place(LCaseR, m_keyboardItem.lCaseRMatrix, inner(-1));
    place(RCaseL, m_keyboardItem.rCaseLMatrix, inner(1));
    place(RCaseSizeable, m_keyboardItem.rCaseSizeableMatrix, sizeable(1));
    place(RCaseR, m_keyboardItem.rCaseRMatrix, outer(1));
    // Selection is copied only here, so a change of it becomes visible with the next regeneration.
    m_keyboardItem.isSelected = m_keyboardPlugin.isSelectedPlugin();
    m_keyboardPlugin.addRenderItem(m_keyboardItem);
}

void WsPKBDrawKeyboard::calculateLayers(
    WsPKBZoneCoordinator& zones, double interval, const WsMatrix& frame, bool regenerate, float space)
{
    zones.calculateLevels(m_keyboardModel.startKey(), m_keyboardModel.endKey());
    for (size_t i = 0; const auto& zone : zones.keyZoneArray()) {
        // A zone without visible keys gets no place, but is still calculated below, because that
        // is where it hides itself. For the others the place must come first, since their matrices
        // are built from it.
        if (const auto [lowest, count] = zone->drawRange(); count > 0)
            zone->setPlace({locationOfKey(lowest), locationOfKey(lowest + count),
                zones.offsetForKeyZoneWithSpace(i, space), zones.heightWithSpace(space)});
        zone->calculateLayers(interval, frame, regenerate);
        ++i;
    }
}

// Also valid for the note after the last key.
float WsPKBDrawKeyboard::locationOfKey(int note) const
{
    // For 13 keys from note 48, note 61 gives index 13, one past the last key, and so the location
    // one pitch after it. The note must not lie below the start key, as the unsigned index would
    // wrap round to the right end. The board needs at least one key.
    const auto index = size_t(note - m_keyboardModel.startKey());
    return index < m_boardKeys.size() ? m_boardKeys[index]->totalOffset()
                                      : m_boardKeys.back()->totalOffset() + measures::key::pitch;
}

QRectF WsPKBDrawKeyboard::boundsOfCase() const
{
    const auto& workspace = *m_keyboardPlugin.standardWorkspace();
    // The two outermost pieces span everything between them.
    return m_caseMeshes[LCaseL]->viewBoundsRectInWorkspace(workspace)
        | m_caseMeshes[RCaseR]->viewBoundsRectInWorkspace(workspace);
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

// Among three neighbours is always a black key, which stands higher than the white ones.
QRectF WsPKBDrawKeyboard::boundsOfKeys() const
{
    QRectF bounds;
    // Three keys from each end are enough, as the union of their rectangles spans the row. The
    // minimum keeps the index valid on a board with fewer keys.
    for (size_t i = 0; i < std::min<size_t>(3, m_boardKeys.size()); ++i)
        bounds |= m_boardKeys[i]->viewBoundsRect() | m_boardKeys[m_boardKeys.size() - 1 - i]->viewBoundsRect();
    return bounds;
}

std::shared_ptr<WsPKBKeyFactory> WsPKBDrawKeyboard::detectHitObject(const WsMouseEvent& event) const
{
    // This spares most events outside the keyboard a hit test against every key.
    if (!boundsOfKeys().contains(event.location()))
        return nullptr;
    std::shared_ptr<WsPKBKeyFactory> nearest;
    float nearestDepth = WsGLMesh::noHit;
    // The comparison is strict: a key that is not hit returns noHit and never replaces the start
    // value, and of two equal depths the earlier key, which is the lower note, stays.
    for (const auto& key : m_boardKeys)
        if (const float depth = key->hitDepthForEvent(event); depth < nearestDepth)
            std::tie(nearest, nearestDepth) = std::pair(key, depth);
    return nearest;
}

bool WsPKBDrawKeyboard::isEventInCase(const WsMouseEvent& event) const
{
    return std::ranges::any_of(m_caseMeshes, [&](const auto& piece) { return piece->isPointInEvent(event); });
}
