// The tuner listens to the node that is shown. Optionally, the instrument is muted meanwhile.
#include "corvina/tests/Mixer/ShownMixer.h"

namespace {

class TunedInputs : public ShownMixer {
protected:
    Channel addGuitar(const std::shared_ptr<WsAbstractNode>& node)
    {
        auto guitar = add(WsChannelType::Audio, node);
        guitar->setInputIndexIsBus(0, false);
        settle();
        return guitar;
    }
};

TEST_F(TunedInputs, takesAwayOneInputAtATimeAndAlwaysGivesItBack)
{
    // Read when the tuner takes an input; without it the tuner listens and leaves the input alone.
    setSetting("BypassWhileTuning", true);
    EXPECT_FALSE(pane.setTunerEnabled(true)) << "there is nothing to tune";
    const auto guitar = addGuitar(patch);
    const auto bassPatch = addPatch("Bass");
    const auto bass = addGuitar(bassPatch);
    // The bass was added last, but its patch is not the one shown.
    ASSERT_EQ(pane.channelForTuning(), guitar);
    EXPECT_TRUE(pane.setTunerEnabled(true));
    EXPECT_TRUE(guitar->isBypassingInput());

    // The tuner stays on and moves to the newly shown node, so the bypass has to move with it.
    select(bassPatch);
    settle();
    ASSERT_EQ(pane.channelForTuning(), bass);
    EXPECT_TRUE(pane.isTunerEnabled());
    EXPECT_FALSE(guitar->isBypassingInput());
    EXPECT_TRUE(bass->isBypassingInput());

    // Switched off while the bass is still bypassed: giving the input back must not depend on the
    // setting as it is now.
    setSetting("BypassWhileTuning", false);
    bass->setInputIndexIsBus(-1, false);
    EXPECT_FALSE(pane.isTunerEnabled()) << "there is nothing left to tune";
    EXPECT_FALSE(bass->isBypassingInput());
}

// Such as one to his amplifier, and one to front of house.
TEST_F(TunedInputs, areMutedInAllChannelStripsOfTheInstrument)
{
    setSetting("BypassWhileTuning", true);
    // One of them belongs to the concert instead of the patch and is muted along with the patch's
    // own.
    const auto amplifier = addGuitar(patch), frontOfHouse = addGuitar(patch), shared = addGuitar(document.concert());
    const auto voice = addGuitar(patch), keyboard = addGuitar(patch);
    for (const auto& strip : {amplifier, frontOfHouse, shared, keyboard})
        strip->setInputIndexIsBus(1, false);
    for (const auto& strip : {amplifier, frontOfHouse, shared})
        strip->setNumChannels(1);  // input 2
    // The index counts in units of the channel's width: index 1 is input 2 for one channel, but
    // the pair 3 and 4 for two. Comparing indexes alone would mute the keyboard.
    keyboard->setNumChannels(2);   // inputs 3 and 4
    for (const bool isOn : {true, false}) {
        // The result tells whether the switch succeeded, not whether the tuner is on, so it is
        // true for both.
        EXPECT_TRUE(pane.setTunerEnabled(isOn));
        for (const auto& strip : {amplifier, frontOfHouse, shared})
            EXPECT_EQ(strip->isBypassingInput(), isOn);
        EXPECT_FALSE(voice->isBypassingInput());
        EXPECT_FALSE(keyboard->isBypassingInput());
    }
}

TEST_F(TunedInputs, passesOverABusWhileThereIsAnInstrument)
{
    const auto delay = add(WsChannelType::Aux, patch);
    delay->setInputIndexIsBus(0, true);
    settle();
    EXPECT_EQ(pane.channelForTuning(), delay);
    // Added after the aux channel, so the kind of input decides and not the order.
    const auto guitar = addGuitar(patch);
    EXPECT_EQ(pane.channelForTuning(), guitar);
}

}  // namespace
