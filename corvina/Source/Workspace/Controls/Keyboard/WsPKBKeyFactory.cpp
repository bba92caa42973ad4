/*
 * Turns a note and its offset in the row into a mesh, a draw matrix and the message that a click
 * sends. The mesh is chosen in the constructor from the board's range at that time, so a new range
 * needs new keys. updateCalc() asks the board model whether the key is down and queues the render
 * item when its matrix changes. A mouse press goes both to the board, which makes the key move,
 * and to the controller assigned to the plugin; mouseUp() ends both.
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBKeyFactory.h"

#include <algorithm>

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBBoardModel.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

namespace {

struct KeyKind {
    // Of white keys: the end of the mesh's name, in the middle of the board, at its start and at its end.
    const char* shape = "";
    const char* startShape = "";
    const char* endShape = "";
    // Of black keys: how far beside the gap between two white keys it stands. They lean away from their group's middle.
    float shift = 0;
};

// The index is the note modulo 12, so note 60 finds the first entry, C. The entries without shapes
// are the black keys.
constexpr KeyKind keyKinds[12] = {
    {"C", "C", "N"},
    {.shift = -0.002712F},
    {"D", "Ds", "Df"},
    {.shift = 0.0022788F},
    {"E", "N", "E"},
    {"F", "F", "N"},
    {.shift = -0.0037212F},
    {"G", "Gs", "Gf"},
    {.shift = 0},
    {"A", "As", "Af"},
    {.shift = 0.0037212F},
    {"B", "N", "B"},
};

QString meshNameOfKey(int note, const WsPKBBoardModel& board)
{
    if (WsPKBBoardModel::isBlackKey(note))
        return QStringLiteral("PianoKeyBlack");
    const auto& kind = keyKinds[note % 12];
    QLatin1String shape(note == board.startKey() ? kind.startShape : kind.shape);
    // D becomes PianoKeyWhiteDs as the first key, PianoKeyWhiteDf as the last and PianoKeyWhiteD
    // in between. The comparison matters only if one key is both first and last: a special start
    // shape then wins.
    if (note == board.endKey() - 1 && shape == kind.shape)
        shape = QLatin1String(kind.endShape);
    return "PianoKeyWhite" + shape;
}

}  // namespace

// meshName() reads m_keyTypeItem, so that member must stay declared before m_meshKey. A black key
// moves half a pitch to the left of the offset it is given: C sharp after a first C gets 1 pitch
// and stands at 0.5, before its shift.
WsPKBKeyFactory::WsPKBKeyFactory(int note, float offset, WsPKBBoardModel& board, WsPKBPlugin& keyboard)
    : m_keyboardModel(board),
      m_keyboardPlugin(keyboard),
      m_keyID(note),
      m_offset(WsPKBBoardModel::isBlackKey(note) ? offset - measures::key::pitch / 2 : offset),
      m_keyTypeItem(meshNameOfKey(note, board), WsPKBBoardModel::isBlackKey(note)),
      m_meshKey(WsGLMeshInstance::createTestedObjectNamedWithMesh("Key", WsGLMesh::meshForName(meshName())))
{
}

void WsPKBKeyFactory::teardown() { m_keyboardPlugin.deleteRenderItem(m_keyTypeItem); }

float WsPKBKeyFactory::totalOffset() const { return m_offset + std::abs(keyKinds[m_keyID % 12].shift); }

void WsPKBKeyFactory::updateCalc(const WsMatrix& row, bool regenerate)
{
    using namespace measures::key;
    auto matrix = WsMatrix::translation(m_offset + keyKinds[m_keyID % 12].shift, 0).then(row);
    // The mesh is placed before the press is applied, so hit testing does not change while the key
    // is down.
    m_meshKey->setDrawMatrix(matrix);
    m_keyTypeItem.isPressed = m_keyboardModel.isKeyDown(m_keyID);
    if (m_keyTypeItem.isPressed) {
        const float downPercent = isBlack() ? blackShare : 1;
        // The key turns about its own origin and sinks before it is moved to its place in the row.
        // In the opposite order it would turn about the origin of the row.
        matrix = WsMatrix::rotationX(downPercent * pushAngle)
                     .then(WsMatrix::translation(0, downPercent * pushDepth))
                     .then(matrix);
    }
    // The exchange stores the new matrix even when regenerating, so the next tick compares with
    // what was queued. A press always shows up here, since it alters the matrix.
    if (std::exchange(m_keyTypeItem.keyMatrix, matrix) != matrix || regenerate)
        m_keyboardPlugin.addRenderItem(m_keyTypeItem);
}

QRectF WsPKBKeyFactory::viewBoundsRect() const
{
    return m_meshKey->viewBoundsRectInWorkspace(*m_keyboardPlugin.standardWorkspace());
}

void WsPKBKeyFactory::mouseDownWithHitEvent(const WsMouseEvent& event)
{
    // A velocity of 0 would end the note.
    const int velocity = std::clamp(int(std::lround(event.pressure() * 127)), 1, 127);
    // The key goes down on the board even without an assigned controller. In that case nothing is
    // sent, and m_playedNote stays empty.
    m_keyboardModel.keyDownWithVelocity(m_keyID, float(velocity) / 127);
    const auto assigned = m_keyboardPlugin.workspaceManager().controllerForPluginIdentity(m_keyboardPlugin.identity());
    if (!assigned)
        return;
    m_playedNote =
        WsController::controllerWithNote(assigned->port(), assigned->channelID(), uint8_t(m_keyID), uint8_t(velocity));
    WsWorkspaceManager::sendNoteMessage(*m_playedNote);
}

void WsPKBKeyFactory::mouseUp()
{
    m_keyboardModel.keyUp(m_keyID);
    // Taking the note out makes a second mouseUp() send nothing. Value 0 is the velocity that ends
    // a note in MIDI.
    if (auto note = std::exchange(m_playedNote, std::nullopt)) {
        note->setValue(0);
        WsWorkspaceManager::sendNoteMessage(*note);
    }
}
