// Which keys a keyboard on the stage has, and which of them are down, by the mouse or by notes that come in. On the
// calculate thread.
#pragma once

#include <bitset>

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIModel.h"

class WsPKBBoardModel : public WsPMIDIModel {
public:
    // Notified of every note, including notes that are not on the board. Velocities run from 0 to 1.
    class Listener {
    public:
        virtual void pushKeyWithVelocity(int note, float velocity) = 0;
        virtual void releaseKey(int note) = 0;

    protected:
        ~Listener() = default;
    };
    void setListener(Listener* listener) { m_listener = listener; }

    static constexpr int noteCount = 128;
    static bool isBlackKey(int note) { return note >= 0 && 0b010101001010 >> note % 12 & 1; }
    // A board cannot end with a black key: the white key after it is added.
    static int adjustedEndKey(int endKey) { return endKey + isBlackKey(endKey - 1); }
    static int whiteKeyCount(int startKey, int endKey);

    // The lowest note, and the highest note plus 1. Pressed keys that are no longer on the board are released.
    int startKey() const { return m_startKey; }
    void setStartKey(int note);
    int endKey() const { return m_endKey; }
    void setEndKey(int note);
    int whiteKeyCount() const { return whiteKeyCount(m_startKey, m_endKey); }

    bool isKeyDown(int note) const { return isOnBoard(note) && m_pushedKeys[size_t(note)]; }
    void keyDownWithVelocity(int note, float velocity);
    void keyUp(int note);
    void controllerEvent(const WsController& controller) override;
    // Clears the pressed keys without notifying the listener.
    void panic() { m_pushedKeys.reset(); }

private:
    bool isOnBoard(int note) const { return note >= m_startKey && note < m_endKey; }
    void releaseKeys(int from, int to);

    int m_startKey = 0;
    int m_endKey = 0;
    std::bitset<noteCount> m_pushedKeys;
    Listener* m_listener = nullptr;
};
