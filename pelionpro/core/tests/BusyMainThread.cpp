// What a player does is heard while the main thread makes no idle call, as when a concert is saved.
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Eventually.h"

namespace {

// Plays samplers and records the null device's output, so a change to a strip is judged by how
// loud the result is.
struct BusyMainThread : testing::Test, Stage {
    void set(int32_t strip, int32_t index, int32_t value)
    {
        PnSendCorvinaEvent(document, strip, {.status = midi::SetParameter, .data1 = index, .value = value});
    }
    void wait(double seconds) const
    {
        const double end = now() + seconds;
        EXPECT_TRUE(eventually([&] { return now() >= end; }));
    }
    // The first 0.1 s keeps sound from before the last change out of the 0.2 s that are recorded.
    double peak()
    {
        wait(0.1);
        devices.nullDevice().record(file());
        wait(0.2);
        devices.nullDevice().stopRecording();
        return measure().peak;
    }
};

}  // namespace

TEST_F(BusyMainThread, bypassAndSoloAct)
{
    const int32_t piano = addSampler(0);
    const int32_t other = addSampler(1);
    play(0.1);
    press(piano, 69);
    // Bypass is set on the piano itself but solo on the other strip, so either one at 1 must
    // silence the piano.
    for (const auto& [strip, index] : {std::pair(piano, kPnBypass), std::pair(other, kPnSolo)}) {
        set(strip, index, 0);
        press(piano, 69);
        EXPECT_GT(peak(), 0.05) << index;
        set(strip, index, 1);
        EXPECT_LT(peak(), 1e-4) << index;
        set(strip, index, 0);
    }
    // No key is pressed after solo goes off, so the earlier note must still be sounding.
    EXPECT_GT(peak(), 0.05);
}

TEST_F(BusyMainThread, stripsThatAreSilencedOrAsleepAreWoken)
{
    const int32_t piano = addSampler(0);
    const int32_t aux = PnStripCreate(document, kPnAuxStrip, 0);
    PnStripCreate(document, kPnBusStrip, 0);
    // The piano is heard only through the aux, so both strips must wake.
    PnStripSetOutput(document, piano, {PnStripOutput::Bus, 0});
    PnStripSetInput(document, aux, {PnStripInput::Bus, 0});
    const std::array strips {piano, aux};
    for (const int32_t strip : strips) {
        PnStripSetActive(document, strip, false);
        PnStripSilence(document, strip);
    }
    play(4);
    press(piano, 69);
    EXPECT_LT(peak(), 1e-4);
    // It only waits a moment for others who change strips.
    EXPECT_TRUE(eventually([&] {
        // Waking can give up, so each try repeats it; the join lets it finish before the key is
        // pressed.
        std::thread([&] { PnStripsWake(document, strips); }).join();
        press(piano, 69);
        return peak() > 0.05;
    }));
}
