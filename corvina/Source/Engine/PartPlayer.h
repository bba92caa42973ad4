// Plays incoming events through the parts of the current node. Remembers where each held key sounds, so that its
// note-off gets there even if the transposition, the layers or the patch have changed. The same holds for pedals, the
// pitch wheel and pressure until they are released: a chord held by the pedal rings on in its patch while the next key
// plays the new one. Breath, pressure, expression and modulation shape the notes of a former patch as long as their
// keys are held. What several keyboards hold on one instrument lasts until the last of them lets go. Polyphonic
// pressure goes where its key was played last, also after the note-off.
//
// New parts first receive the state of the pedals: a sustain or soft pedal that is down, breath, pressure, and the
// position of an expression or foot pedal that has moved since the concert was opened. Events that follow a program
// change on its port wait for the new parts.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "corvina/Source/Engine/ExpressionPedals.h"
#include "corvina/Source/Engine/HeldNotes.h"
#include "corvina/Source/Engine/PatchChangeQueue.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Mappings/WsController.h"
#include "platform/base/Published.h"
#include "platform/midi/CEv.h"

class MappingPlayer;

class PartPlayer {
public:
    // A program change that selects a patch. The receiver must call didAnswer(), even if no patch was selected.
    struct PatchRequest {
        int program = 0;
        uint64_t number = 0;
    };

    // All but `wake` are called on the MIDI thread: they must neither lock nor allocate.
    struct Outputs {
        std::function<void(const PartDestination& destination, const CEv& event)> send;
        // Brings a strip back to the expression that it had before a pedal moved it.
        std::function<void(int32_t strip)> restoreExpression;
        std::function<void(PatchRequest request)> selectPatch;
        // The last held key or sustain pedal was released.
        std::function<void()> released;
        // Whether keys or sustain pedals are held from now on on external instruments of former patches.
        std::function<void(bool isHolding)> holdOutside;
        // The controller transform of a part has turned `input` into `output`.
        std::function<void(const WsController& input, const WsController& output)> transformed;
        // Has the MIDI thread call runRequests() soon.
        std::function<void()> wake;
    };
    explicit PartPlayer(Outputs outputs);

    // Handles events before the parts do. Call before anything is played.
    void setMappingPlayer(MappingPlayer* mappings) { m_mappings = mappings; }

    // ---- One thread at a time, outside the MIDI thread

    // Replaces what is played. endsOthers: release held notes on strips that the new performance does not use.
    void perform(std::unique_ptr<const Performance> performance, bool endsOthers = false);
    // Call when the performance that results from this request and all earlier ones is playing. Releases the events
    // that waited for it.
    void didAnswer(const PatchRequest& request);

    // ---- Any thread

    // Whether any part sounds for a held key or sustain pedal. Hits of a trigger that sends no note-offs are not held.
    bool isHolding() const { return m_isHolding; }
    // Has the MIDI thread release everything that is held, and forget the pedals. Expression pedals and what they have
    // set may stay as they are. The caller resets the strips.
    void endAll(bool forgetsExpression = true);
    // The controllers that are then 0 in all strips, besides pedals that are switched on and off.
    static constexpr std::array resetByPanic {midi::Modulation, midi::Foot};
    // Has the instruments outside get their programs and values again, as one of them may have lost its power
    // unnoticed.
    void renewOutsideInstruments();
    // The transposition of a keyboard in semitones. Keyboards beyond the 64th cannot be transposed.
    int32_t transposition(int32_t keyboardIndex) const;
    void setTransposition(int32_t keyboardIndex, int32_t semitones);
    // Ignores a step that would leave no playable key.
    void transposeBy(int32_t keyboardIndex, int32_t semitones);
    void wake() const { m_outputs.wake(); }
    const ExpressionPedals& expressionPedals() const { return m_expressionPedals; }

    // ---- The MIDI thread, inside a pass of midiGracePeriod()

    void play(WsMIDIPortReference port, const CEv& event);
    // Plays a channel message that has already passed the mappings.
    void playInParts(const MIDIInput& input, const CEv& event);
    // Plays a note of a mapping. Its note-off waits for keyboards that hold the same key there, and theirs for it.
    void playPastParts(const PartDestination& destination, const CEv& note);
    // Sends a mapping's bank or program to an instrument outside.
    void chooseSound(const PartDestination& destination, const CEv& event);
    // For a message that the parts of this patch do not hear. Notes and pedals that were pressed through the parts are
    // released where they sound, and channels that a wheel has moved before take its position in the next patch in
    // which it drives them. isHeardOtherwise: the parts follow it from another input.
    void letGo(const MIDIInput& input, const CEv& event, bool isHeardOtherwise = false);
    // Tells channels that this control has moved before where it stands now. Those of other patches hear it when they
    // are played again.
    void catchUp(const MIDIInput& input, const CEv& event);
    // Call when a patch has reset the expression of a strip from `former` to the saved value. If the pedal had set the
    // former value, the strip returns to the position of the pedal.
    void expressionWasRestored(int32_t strip, int32_t former);
    // The result of the last runRequests() in this pass.
    const Performance* performance() const { return m_performance; }
    // Call when the port goes offline or is suspended: releases what is held there.
    void endPort(WsMIDIPortReference port);
    // Call when the expression pedals and modulation wheels at this port, or the one with this controller number, will
    // not come back. What they have moved returns to its own expression. endPort() leaves it where it is.
    void forgetPedals(WsMIDIPortReference port, std::optional<int32_t> controller = {});
    // Call when another concert plays from now on. It may choose other programs on the instruments outside, so these
    // get theirs again when this player goes on.
    void leaveOutsideInstruments();
    // Carries out requests of other threads; play() calls it, too. Returns what is being played, or null.
    const Performance* runRequests();

private:
    struct HeldControl {
        MIDIInput input;
        midi::Kind message {};
        int32_t controller = 0;  // of a control change; the key of its pressure; -1 for other messages
        PartDestination destination;
        int32_t soundingController = 0;  // or key
        bool isDown = false;     // a sustain pedal
        bool isTold = false;     // while an event is played: its destination already has it
        int32_t value = 0;       // of the last event that the destination has followed
    };

    // Where a key was played last.
    struct LastSound {
        MIDIInput input;
        int32_t key = 0;
        PartDestination destination;
        int32_t soundingKey = 0;
    };
    // How often this input has pressed a key again without a note-off from it.
    struct Repeats {
        MIDIInput input;
        int32_t key = 0;
        int32_t count = 0;
    };
    // A sustain or soft pedal that is not at rest.
    struct HeldPedal {
        MIDIInput input;
        CEv event;
    };
    // Where a control was left that stays there.
    struct Position {
        MIDIInput input;
        CEv event;
        uint64_t lastMove = 0;  // see m_moves
    };
    // A channel that an expression pedal or modulation wheel has moved.
    struct MovedChannel {
        MIDIInput input;
        CEv event;  // the pedal's last one
        uint32_t channelNumber = 0;
        PartDestination destination;
        int32_t controller = 0;  // as the channel received it; atRest if the channel no longer depends on the pedal
        int32_t value = 0;       // as the channel received it
        uint64_t lastMove = 0;   // see m_moves
        bool isBehind = false;   // the channel has not received that event
        bool isForgotten = false;  // see forgetPedals()

        static constexpr int32_t atRest = -1;
        bool isOf(const Part& part) const;
        // Whether both move the same thing. A strip has one expression for all channels.
        bool sharesControllerWith(const MovedChannel& other) const
        {
            return controller == other.controller
                && (destination.strip < 0 ? destination == other.destination
                                          : destination.strip == other.destination.strip);
        }
        // Whether the control of this event has moved the channel `other`.
        bool isBy(const CEv& move, const MIDIInput& from, const PartDestination& other) const
        {
            return destination == other && input == from && move.isController(event.data1);
        }
    };
    // An instrument outside that has been in play, and the sound that was chosen last.
    struct Greeted {
        PartDestination destination;
        int32_t connection = 0;
        int32_t program = -1, bank = -1, fineBank = -1;  // -1: unknown
    };
    struct NumberedPerformance {
        std::unique_ptr<const Performance> performance;
        uint64_t number = 0;
    };

    bool isInPlay(const MIDIInput& input, const PartDestination& destination) const;
    // What the mappings do with a control: see MappingPlayer. Only while there is a performance.
    bool drivesParts(const MIDIInput& input, const CEv& event) const;
    bool isMappedToExpressionOf(int32_t strip, const MIDIInput& input, const CEv& event) const;

    // ---- A new performance, or the end of what is held

    void endWhatPlaysElsewhere();
    void endEverything(bool forgetsExpression);
    void handOverPedals();
    void handOver(const MIDIInput& input, const CEv& event);
    void requestPatch(WsMIDIPortReference port, int program);
    void releaseWaitingEvents(uint64_t answered);
    void updateHolding();

    // ---- Keys

    void run(WsMIDIPortReference port, const CEv& event);
    void press(const MIDIInput& input, const CEv& event);
    void release(const MIDIInput& input, const CEv& event);
    void pressKey(const MIDIInput& input, const CEv& event);
    void forgetSounds(const MIDIInput& input, int32_t key);
    void countRepeat(const MIDIInput& input, int32_t key);
    bool sendsNoteOffs(const MIDIInput& input) const;
    void endNote(const HeldNote& note, CEv noteOff);
    template <typename Which>
    void endNotesWhere(Which which);

    // ---- Pedals, wheels and pressure

    void control(const MIDIInput& input, const CEv& event);
    void controlPart(const Part& part, const MIDIInput& input, const CEv& event);
    void controlWhereHeld(const MIDIInput& input, const CEv& event);
    bool staysInTune(const HeldControl& held, const CEv& event) const;
    void shapeNotesOfFormerPatches(const MIDIInput& input, const CEv& event);
    bool runsModeMessage(const MIDIInput& input, const CEv& event);
    void rememberPedal(const MIDIInput& input, const CEv& event);
    void forgetPedal(const MIDIInput& input, const CEv& event);
    bool hold(const HeldControl& control);
    // Whether a pedal holds the sustain of this destination. `except`: not that of this input.
    bool isSustained(const PartDestination& destination, const std::optional<MIDIInput>& except = {}) const;
    template <typename Which>
    void endControlsWhere(Which which);
    template <typename Which>
    void forgetControlsWhere(Which which);
    void bringToRest(const HeldControl& held);
    void restController(const PartDestination& destination, int32_t controller);
    void send(const PartDestination& destination, CEv event);
    void sendControl(const MIDIInput& input, const PartDestination& destination, const CEv& event);

    // ---- Controls that stay where they are put: PartPlayerPositions.cpp

    void followPositions();
    bool isNewTo(const Part& part, const Position& position) const;
    void followPosition(const Part& part, const Position& position);
    void restChangedChannels();
    void restMovedChannel(const MovedChannel& moved);
    // The channels that the control has moved before take its position later.
    void rememberMissedMove(const MIDIInput& input, const CEv& event);
    void sendMissedMoves();
    // Whether a pedal that is mapped to the expression of the same strip has moved later.
    bool hasMappingMovedSince(const MovedChannel& moved) const;
    void rememberPosition(const MIDIInput& input, const CEv& event);
    void forgetPosition(const MIDIInput& input, const CEv& event);
    // `output` is what the channel makes of the event.
    void moveChannelOf(const HeldNote& note, const CEv& event, const CEv& output);
    void rememberMovedChannel(const MovedChannel& channel);
    // The instrument has lost what pedals and wheels had set, as with a new program, and gets their positions again.
    void expectMoves(const PartDestination& destination);

    // ---- Instruments outside: PartPlayerOutside.cpp

    void setUpOutsideInstruments(bool restoresValues);
    void greet(const OutsideInstrument& instrument);
    void sendOutsideValues(const PartDestination& destination, bool areBanks, size_t& room);
    bool needsSound(const PartDestination& destination, const CEv& event);
    bool holdsFormerPatchOutside() const;

    // Of the lists, which never grow.
    static constexpr size_t mostControls = 1536;
    static constexpr size_t mostMovedChannels = 4096;
    static constexpr size_t mostOutsideInstruments = 256;

    const Outputs m_outputs;
    MappingPlayer* m_mappings = nullptr;
    Published<NumberedPerformance> m_published;
    uint64_t m_lastPublished = 0;
    std::atomic<uint64_t> m_lastAnswered = 0;
    std::array<std::atomic<int32_t>, 64> m_transpositions {};
    std::atomic<bool> m_isHolding = false;
    std::atomic<bool> m_endsAll = false;
    std::atomic<bool> m_forgetsExpression = false;  // with m_endsAll
    std::atomic<bool> m_endsOthers = false;
    std::atomic<bool> m_renewsOutside = false;

    // MIDI thread only. The lists never grow.
    const Performance* m_performance = nullptr;  // valid from runRequests() to the end of the pass
    uint64_t m_lastHandedOver = 0;
    uint64_t m_lastSetUp = 0;  // leaveOutsideInstruments() does not forget it
    bool m_isHoldingOutside = false;
    uint64_t m_lastRequest = 0;
    ExpressionPedals m_expressionPedals;
    PatchChangeQueue m_waiting;
    std::vector<OutsideInstrument> m_outsideInstruments;  // in play, with the programs that they have received
    std::vector<Greeted> m_greeted;
    std::vector<HeldPedal> m_pedals;
    std::vector<Position> m_positions;
    std::vector<MovedChannel> m_movedChannels;
    uint64_t m_moves = 0;  // numbers the movements of all controls
    HeldNotes m_notes;
    std::vector<LastSound> m_lastSounds;
    std::vector<Repeats> m_repeats;
    std::vector<HeldControl> m_controls;
};
