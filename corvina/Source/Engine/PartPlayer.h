// Plays what comes in through the parts of the current node. It remembers where each held key sounds, so that its end
// finds the way there whatever has changed since: transposition, layers, the patch. The same holds for pedals, the
// pitch wheel and pressure, until they are back at rest: a chord that is held by the pedal rings on in its patch while
// the next key plays the new one.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Mappings/WsController.h"
#include "platform/base/Published.h"
#include "platform/midi/CEv.h"

class PartPlayer {
public:
    // All but `wake` are called on the MIDI thread, and so neither lock nor allocate.
    struct Outputs {
        std::function<void(const PartDestination& destination, const CEv& event)> send;
        std::function<void(int program)> selectPatch;
        // No key and no sustain pedal is held any more.
        std::function<void()> released;
        // A part has got the first controller as the second one.
        std::function<void(const WsController& input, const WsController& output)> transformed;
        // Has the MIDI thread call attend() soon.
        std::function<void()> wake;
    };
    explicit PartPlayer(Outputs outputs);

    // ---- One thread at a time, outside the MIDI thread

    // What is played from now on. With `endsOthers` what is held ends now where this does not play.
    void perform(std::unique_ptr<const Performance> performance, bool endsOthers = false);

    // ---- Any thread

    // Whether a key or the sustain pedal is held that something sounds for.
    bool isHolding() const { return m_isHolding; }
    // Ends, on the MIDI thread, all that is held.
    void endAll();
    // By how many semitones a keyboard is transposed. Keyboards beyond the 64th are not.
    int32_t transposition(int32_t keyboardIndex) const;
    void setTransposition(int32_t keyboardIndex, int32_t semitones);

    // ---- The MIDI thread, inside a pass of WsMIDIEvents()

    void play(WsMIDIPortReference port, const CEv& event);
    // The port is silent from now on: ends what is held there.
    void endPort(WsMIDIPortReference port);
    // Does what other threads have asked for.
    void attend();

private:
    struct HeldNote {
        MIDIInput input;
        int32_t key = 0;
        PartDestination destination;
        int32_t soundingKey = 0;
        bool takesPressure = true;
    };
    struct HeldControl {
        MIDIInput input;
        midi::Kind message {};
        int32_t controller = 0;  // of a control change
        PartDestination destination;
        int32_t soundingController = 0;
        bool isDown = false;     // a sustain pedal
        bool isTold = false;     // while an event is played: its destination has got it
    };

    void press(const MIDIInput& input, const CEv& event);
    void release(const MIDIInput& input, const CEv& event);
    void pressHeldKey(const MIDIInput& input, const CEv& event);
    void control(const MIDIInput& input, const CEv& event);
    void hold(const HeldControl& control);
    bool runsModeMessage(const MIDIInput& input, const CEv& event);
    void send(const PartDestination& destination, CEv event) const;
    template <typename Which>
    void endNotesWhere(Which which);
    template <typename Which>
    void endControlsWhere(Which which);
    void updateHolding();

    const Outputs m_outputs;
    Published<Performance> m_performance;
    std::array<std::atomic<int32_t>, 64> m_transpositions {};
    std::atomic<bool> m_isHolding = false;
    std::atomic<bool> m_endsAll = false;
    std::atomic<bool> m_endsOthers = false;

    // Of the MIDI thread. They never grow.
    std::vector<HeldNote> m_notes;
    std::vector<HeldControl> m_controls;
};
