/*
 * Turns incoming notes into presses and releases. Both update one bit per note, then tell the
 * listener. Moving an end of the board releases the held keys it cuts off through the same
 * keyUp().
 */
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBBoardModel.h"

#include <algorithm>

#include "corvina/Source/Engine/Scripts/ControllerInfo.h"

int WsPKBBoardModel::whiteKeyCount(int startKey, int endKey)
{
    int count = 0;
    // The end is exclusive: 60 to 72 gives 7.
    for (int note = startKey; note < endKey; ++note)
        count += !isBlackKey(note);
    return count;
}

void WsPKBBoardModel::setStartKey(int note)
{
    note = std::clamp(note, 0, noteCount);
    releaseKeys(m_startKey, note);
    m_startKey = note;
}

void WsPKBBoardModel::setEndKey(int note)
{
    // Note 127 is white, so the adjusted end never exceeds 128, the size of the bitset.
    note = adjustedEndKey(std::clamp(note, 0, noteCount));
    releaseKeys(note, m_endKey);
    m_endKey = note;
}

void WsPKBBoardModel::releaseKeys(int from, int to)
{
    // Does nothing when the board grows, as from then exceeds to.
    for (int note = from; note < to; ++note)
        if (m_pushedKeys[size_t(note)])
            keyUp(note);
}

void WsPKBBoardModel::keyDownWithVelocity(int note, float velocity)
{
    if (isOnBoard(note))
        m_pushedKeys.set(size_t(note));
    if (m_listener)
        m_listener->pushKeyWithVelocity(note, velocity);
}

void WsPKBBoardModel::keyUp(int note)
{
    if (note >= 0 && note < noteCount)
        m_pushedKeys.reset(size_t(note));
    if (m_listener)
        m_listener->releaseKey(note);
}

void WsPKBBoardModel::controllerEvent(const WsController& controller)
{
    if (controller.type() != WsController::Note || WsMIDIPortIgnoresNotes(controller.port()))
        return;
    // A note with value 0 counts as a release.
    if (controller.value() == 0)
        keyUp(controller.noteNumber());
    else
        keyDownWithVelocity(controller.noteNumber(), controller.objectValue());
}
