// What is written to the driver for each kind of setting, and how it is read back.
#include <gmock/gmock.h>

#include <cstring>

#include "kxapogeesupport/core/SimulatedApogee.h"
#include "platform/base/Bytes.h"

namespace {

using apogee::Model;
using bytes::fourCC;
using testing::ElementsAre;

constexpr auto kInput = AudioSide::Input;
constexpr auto kOutput = AudioSide::Output;
// Marks a write without a channel number. Channel numbers count from 0, so −1 is not one of them.
constexpr int kWhole = -1;

// One call of setMakersProperty(), with its data read as a number so that a row of the table can
// state it.
struct Written {
    uint32_t code;
    AudioSide side;
    int channel;  // or kWhole
    int32_t value;

    bool operator==(const Written&) const = default;
    // GoogleTest finds this function by argument-dependent lookup and uses it to show both lists
    // when a comparison fails.
    friend void PrintTo(const Written& written, std::ostream* to)
    {
        // Goes from the top byte (shift 24) down to the lowest (shift 0), so that the code appears
        // as its four characters and not as a number.
        for (int byte = 3; byte >= 0; --byte)
            *to << char(written.code >> (8 * byte));
        *to << (written.side == kInput ? " input " : " output ") << written.channel << " = " << written.value;
    }
};

// Notes what is written and then passes it on to the simulated interface. A test can therefore
// check both the exact writes and the value that is read back afterwards.
class Recorder : public apogee::SimulatedDevice {
public:
    using SimulatedDevice::SimulatedDevice;
    std::vector<Written> written;

    bool setMakersProperty(
        uint32_t code, AudioSide side, std::optional<uint32_t> channel, std::span<const uint8_t> data) override
    {
        // Starts at 0 because the data can be shorter than four bytes; the rest then stays 0. Of
        // longer data only the first number is noted: the 16 bytes of "AEmc" in the next test but
        // one would appear as 1.
        int32_t value = 0;
        std::memcpy(&value, data.data(), std::min(sizeof value, data.size()));
        written.push_back({code, side, channel ? int(*channel) : kWhole, value});
        // The write is noted even if the model does not have the property; the result still tells
        // the caller about that.
        return SimulatedDevice::setMakersProperty(code, side, channel, data);
    }
};

// One call of apogee::write() with `value` and `channel`, and the writes that must follow from it,
// in this order. Settings of the whole interface pass channel 0 here, but their writes carry
// kWhole.
struct Case {
    Model model;
    const char* setting;
    int channel;
    int32_t value;
    std::vector<Written> written;
};

// The positions of a setting often differ from the driver's numbers. Dither position 5 goes to the
// input side as 7, but 11 goes to the output side as 17. Levels lose their sign (−20 is written as
// 20), and "LoopSyncDisable" is inverted (1 is written as 0). Meter position 2 needs two writes,
// first "AEme" and then "AEmi", while 0 needs only the first. Rows with an empty list must write
// no maker's property at all, yet still succeed and read back.
const Case kCases[] {
    {Model::Ensemble, "UnitIdentify", 0, 1, {{fourCC("AEbb"), kInput, kWhole, 1}}},
    {Model::Ensemble, "GeneralMeterDisplaySelect", 0, 0, {{fourCC("AEme"), kInput, kWhole, 0}}},
    {Model::Ensemble, "GeneralMeterDisplaySelect", 0, 2,
        {{fourCC("AEme"), kInput, kWhole, 1}, {fourCC("AEmi"), kInput, kWhole, 1}}},
    {Model::Ensemble, "GeneralMeterDisplaySelect", 0, 3,
        {{fourCC("AEme"), kInput, kWhole, 1}, {fourCC("AEmi"), kInput, kWhole, 0}}},
    {Model::Ensemble, "GeneralClockSelect", 0, 1, {{fourCC("AEck"), kInput, kWhole, 2}}},
    {Model::Ensemble, "GeneralDitherUV22HRSelect", 0, 5, {{fourCC("AEua"), kInput, kWhole, 7}}},
    {Model::Ensemble, "GeneralDitherUV22HRSelect", 0, 11, {{fourCC("AEua"), kOutput, kWhole, 17}}},
    {Model::Ensemble, "GeneralDitherUV22HRSelect", 0, 0, {{fourCC("AEua"), kOutput, kWhole, 0}}},
    {Model::Ensemble, "GeneralSampleRateConversionSelect", 0, 2, {{fourCC("AEca"), kInput, kWhole, 9}}},
    {Model::Ensemble, "GeneralSampleRateConversionSelect", 0, 5, {{fourCC("AEca"), kOutput, kWhole, 29}}},
    {Model::Ensemble, "GeneralSampleRateSelect", 0, 4, {{fourCC("AEco"), kOutput, kWhole, 176400}}},
    {Model::Ensemble, "GeneralOpticalOutFormatSelect", 0, 1, {{fourCC("AEoo"), kOutput, kWhole, 1}}},
    {Model::Ensemble, "LoopSyncDisable", 0, 1, {{fourCC("AEle"), kInput, kWhole, 0}}},
    {Model::Ensemble, "InputsAnalogGainOnChannel", 3, 40, {{fourCC("AEmg"), kInput, 3, 40}}},
    {Model::Ensemble, "InputsAnalogGainSelectOnChannel", 7, 1, {{fourCC("AErl"), kInput, 7, 1}}},
    {Model::Ensemble, "OutputsAnalogLineGainSelectOnChannel", 7, 1, {{fourCC("AErl"), kOutput, 7, 1}}},
    {Model::Ensemble, "OutputsHeadphone1SourceSelect", 0, 12, {{fourCC("AEh2"), kOutput, kWhole, 9}}},
    {Model::Ensemble, "OutputsHeadphone1Level", 0, -128, {{fourCC("AEl2"), kInput, kWhole, 128}}},
    {Model::Ensemble, "OutputsMainLevel", 0, -20, {{fourCC("AEl3"), kInput, kWhole, 20}}},
    {Model::Ensemble, "OutputsMainFormatSelect", 0, 2, {{fourCC("AEog"), kOutput, kWhole, 6}}},
    {Model::Duet, "InputsAnalogPreAmpsGroupInputs", 0, 1,
        {{fourCC("AEgp"), kInput, 0, 1}, {fourCC("AEgp"), kInput, 1, 1}}},
    {Model::Duet, "OutputsAnalogLineGainSelectOnMainChannel", 0, 2, {{fourCC("AErl"), kOutput, kWhole, 2}}},
    {Model::Duet, "MuteBehavior", 0, 3, {{fourCC("AEmc"), kOutput, kWhole, 1}}},
    {Model::Duet, "OutputsMainLevel", 0, -33, {}},
    {Model::Duet, "Mute", 0, 1, {}},
};

}  // namespace

TEST(ApogeeProperties, areWrittenWhereTheDriverHasThemAndReadBack)
{
    for (const auto& [model, setting, channel, value, written] : kCases) {
        SCOPED_TRACE(testing::Message() << setting << " = " << value);
        // A new device for each row keeps earlier values and earlier writes out of the comparison.
        Recorder device(model);
        const auto* property = apogee::find(model, setting);
        // Must be an assertion that ends the test, because the pointer is dereferenced next.
        ASSERT_TRUE(property);
        EXPECT_TRUE(apogee::write(device, *property, value, channel));
        // Compares the whole list, so an additional, missing or reordered write fails too.
        EXPECT_EQ(device.written, written);
        EXPECT_EQ(apogee::read(device, *property, channel), value);
    }
}

TEST(ApogeeProperties, ofUnknownNumbersReadAsTheFirstPosition)
{
    apogee::SimulatedDevice ensemble(Model::Ensemble), duet(Model::Duet);
    // Writes the driver's number directly, past the settings table. No position stands for 18 on
    // the output side, so the setting must read as 0.
    apogee::writeNumber(ensemble, fourCC("AEua"), kOutput, {}, 18);
    EXPECT_EQ(apogee::read(ensemble, *apogee::find(Model::Ensemble, "GeneralDitherUV22HRSelect")), 0);
    // A mixture that belongs to no position of "MuteBehavior". Unlike the dither setting, this one
    // must then read as −1, not as 0.
    const std::array<int32_t, 4> pattern {1, 1, 0, 1};
    duet.setMakersProperty(
        fourCC("AEmc"), kOutput, {}, {reinterpret_cast<const uint8_t*>(pattern.data()), sizeof pattern});
    EXPECT_EQ(apogee::read(duet, *apogee::find(Model::Duet, "MuteBehavior")), -1);
}

// A setting that reads as 0 could be stored, and 0 dB is the full level.
TEST(ApogeeProperties, thatTheDriverDoesNotTellReadAsNone)
{
    // The plain base class of SimulatedDevice, without the properties that the subclass stores.
    const NullDevice other;
    for (const auto model : {Model::Ensemble, Model::Duet})
        for (const auto& property : apogee::properties(model))
            EXPECT_EQ(apogee::read(other, property), std::nullopt) << property.name;
}
