// What each kind of hardware does with each kind of target, as one table.
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "pelionpro/core/PnCallbacks.h"

namespace {

constexpr int32_t nextPatch = 2;
constexpr int32_t masterMute = 8;

// A target that performs nothing and notes its calls instead: runs counts them, and last keeps
// whether the latest value was on.
struct CountedAction : WsParameterMapping {
    explicit CountedAction(int32_t action) : action(action) {}
    Kind kind() const override { return Kind::Action; }
    int32_t midiStatus() const override { return 32; }
    int32_t index() const override { return action; }
    // The master mute has the two values 0 and 1. The next patch has just 0, which makes it
    // something to trigger rather than to switch.
    int32_t maxLongValue() const override { return action == masterMute; }
    bool needsMomentaryFeedback() const override { return true; }
    void executeActionFromControllerWithValue(const std::optional<WsController>&, int32_t value) override
    {
        ++runs;
        // Reduced to 0 or 1, so that 127 and 1 compare alike with the table.
        last = value > 0;
    }

    const int32_t action;
    int runs = 0;
    int last = 0;
};

using Values = std::vector<int>;

}  // namespace

TEST(ControllerRules, eachKindOfHardwareMovesEachKindOfTarget)
{
    using enum WsController::Type;
    constexpr int32_t knob = 20;
    // The lists of a row are as long as what is sent, as one value is read after each message. For
    // the button that reports its release, 127 takes the volume from 90 to 0, the release leaves
    // it, and the next 127 takes it to 127. Under the trembling foot the mute changes at 64, but
    // 64 and 65 select no patch; 67 does, once.
    const struct {
        const char* name;
        int32_t controllerID;
        WsController::Type type;
        Values sent;
        // After each message: the volume, from 90; the mute; the mute while "Momentary" is checked; how often the next
        // patch was selected so far; and whether the master is muted.
        Values volume, mute, heldMute, patches, masterMute;
    } rules[] = {
        {"knob", knob, Absolute, {20, 60, 70, 127, 10}, {20, 60, 70, 127, 10}, {0, 0, 1, 1, 0}, {0, 0, 1, 1, 0},
            {0, 0, 1, 1, 2}, {0, 0, 1, 1, 0}},
        {"button", knob, ButtonSingle, {127, 127, 127}, {0, 127, 0}, {1, 0, 1}, {1, 0, 1}, {1, 2, 3}, {1, 0, 1}},
        {"button that reports its release", knob, ButtonMomentary, {127, 0, 127, 0}, {0, 0, 127, 127}, {1, 1, 0, 0},
            {1, 0, 1, 0}, {1, 1, 2, 2}, {1, 1, 0, 0}},
        {"button that switches by itself", knob, ButtonAlternate, {127, 0, 127, 0}, {127, 0, 127, 0}, {1, 0, 1, 0},
            {1, 0, 1, 0}, {1, 2, 3, 4}, {1, 0, 1, 0}},
        {"sustain pedal", midi::Sustain, Absolute, {127, 0, 127, 0}, {127, 0, 127, 0}, {1, 0, 1, 0}, {1, 0, 1, 0},
            {1, 1, 2, 2}, {1, 1, 0, 0}},
        {"half-damper pedal", midi::Sustain, Absolute, {40, 80, 127, 90, 30, 0}, {40, 80, 127, 90, 30, 0},
            {0, 1, 1, 1, 0, 0}, {0, 1, 1, 1, 0, 0}, {0, 1, 1, 1, 1, 1}, {0, 1, 1, 1, 1, 1}},
        {"half-damper pedal under a trembling foot", midi::Sustain, Absolute, {62, 64, 63, 65, 67, 62, 59},
            {62, 64, 63, 65, 67, 62, 59}, {0, 1, 0, 1, 1, 0, 0}, {0, 1, 0, 1, 1, 0, 0}, {0, 0, 0, 0, 1, 1, 1},
            {0, 0, 0, 0, 1, 1, 1}},
    };
    for (const auto& rule : rules) {
        // New for each row, so that the volume starts from 90 and nothing is muted.
        MappedConcert concert;
        // Maps a new control to the target in a patch of its own, selects that patch so that the
        // mapping applies, and reads the target after each message.
        const auto afterEach = [&](const std::shared_ptr<WsMapping>& target, bool isMomentary, auto read) {
            const auto node = concert.addPatch("Patch");
            const auto control = concert.addControl(rule.controllerID, rule.type);
            addMapping(*node, control, target)->setMomentaryType(isMomentary);
            concert.changeTo(node);
            Values values;
            for (const int value : rule.sent) {
                // For this type the number in the table is not used; its entries only say how
                // often to press.
                if (rule.type == ButtonSingle)
                    concert.pressAgain(rule.controllerID);
                else
                    concert.turn(rule.controllerID, value);
                values.push_back(read());
            }
            // The next call adds a control with the same ID, which must not share the hardware
            // with this one.
            concert.document.hardwareSetup()->removePluginIdentity(control);
            return values;
        };
        // Read from the audio engine's document, so the mute has to have arrived there.
        const auto muteOf = [&](const auto& strip) {
            return int(PnStripGetParam(concert.document.pelionDocument(), strip->instID(), -1, kPnMute));
        };
        const auto strip = concert.add(WsChannelType::Instrument, concert.patch);
        // A strip of its own, because the run before may end muted, as the one of the plain button
        // does, while this one must begin unmuted.
        const auto held = concert.add(WsChannelType::Instrument, concert.patch);
        const auto next = make<CountedAction>(nextPatch);
        const auto silence = make<CountedAction>(masterMute);
        // The volume has its 7-bit value in the upper bits: 90 is stored as 90 << 24, and the
        // shift brings back 90.
        EXPECT_EQ(afterEach(valueOf(strip, kPnVolume), false, [&] { return int(strip->longVolume() >> 24); }),
            rule.volume) << rule.name;
        EXPECT_EQ(afterEach(valueOf(strip, kPnMute), false, [&] { return muteOf(strip); }), rule.mute) << rule.name;
        EXPECT_EQ(afterEach(valueOf(held, kPnMute), true, [&] { return muteOf(held); }), rule.heldMute) << rule.name;
        EXPECT_EQ(afterEach(next, false, [&] { return next->runs; }), rule.patches) << rule.name;
        EXPECT_EQ(afterEach(silence, false, [&] { return silence->last; }), rule.masterMute) << rule.name;
    }
}
