// What the engine plays with just now. The process thread brings it up to date; other threads read it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "corvina/Source/Engine/WsTimeSignature.h"
#include "pelionpro/core/PnTypes.h"

class WsCorvinaEngine;
class WsHardwareSetup;

class WsCorvinaConfiguration {
public:
    // Why the configuration is brought up to date.
    enum UpdateMode { Ordinary = 0, PatchChange = 1, ConcertOrPortsChanged = 2 };

    // The engine outlives it.
    explicit WsCorvinaConfiguration(WsCorvinaEngine& engine) : m_engine(engine) {}

    // Keeps the configuration as it is. One thread may lock it several times, and before the workspace's lock.
    void lockConfiguration() { m_lock.lock(); }
    void unlockConfiguration() { m_lock.unlock(); }

    // The concert's project, whose strips are played; null before it is open. Also on threads that play.
    PNDOCUMENT pelionDocument() const { return m_pelionDocument; }
    // When this returns, no event is on its way to the one before.
    void setPelionDocument(PNDOCUMENT document);

    // The layout's assignments, which say what the keyboards are. From the next update on.
    void setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup);

    // The current tempo in beats per minute, and the current metre.
    float tempo() const { return m_tempo; }
    WsTimeSignature timeSignature() const { return m_timeSignature; }
    // The concert takes its tempo from MIDI clock.
    bool followsMIDITempo() const;
    // The next update sets the tempo that the current node asks for. Other updates leave the tempo alone.
    void setDidSetNewTempo(bool didSet) { m_didSetNewTempo = didSet; }

    // By how many semitones the keyboard of that number is transposed just now. Also on threads that play.
    int32_t getTransposeOffsetForKeyboardIndex(int32_t index) const;
    void setTransposeOffsetForKeyboardIndex(int32_t offset, int32_t index);

    // Takes over what the current node says, and has its parts played. On the process thread.
    void update(UpdateMode mode);

private:
    WsCorvinaEngine& m_engine;
    std::recursive_mutex m_lock;
    std::shared_ptr<WsHardwareSetup> m_hardwareSetup;
    std::atomic<PNDOCUMENT> m_pelionDocument = nullptr;
    std::atomic<float> m_tempo = 120;
    std::atomic<WsTimeSignature> m_timeSignature;
    std::atomic<bool> m_didSetNewTempo = false;
};
