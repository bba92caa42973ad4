// Which devices a host can offer, and what becomes of the one that was chosen.
#include <gmock/gmock.h>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/tests/TestDevice.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/base/Settings.h"

namespace {

using testing::ElementsAre;
using testing::Optional;

constexpr auto kOutput = AudioSide::Output;
constexpr auto kInput = AudioSide::Input;
// The transport type that Core Audio gives to devices that are part of the machine.
constexpr uint32_t kBuiltIn = bytes::fourCC("bltn");

// Gives each test its own set of devices, of which the null device is there from the start. The
// configuration is static, so it is reset before and after.
class DriverList : public testing::Test {
protected:
    DriverList()
    {
        CMDConfiguration::reset();
        settings::install(nullptr);
    }
    ~DriverList() override { CMDConfiguration::reset(); }

    std::shared_ptr<TestDevice> add(std::string name, uint32_t outputs, uint32_t inputs, uint32_t transport = 0)
    {
        auto device = std::make_shared<TestDevice>(std::move(name), outputs, inputs, transport);
        devices.add(device);
        return device;
    }
    // Walks through the list until there is no entry for an index, so it sees what the last scan
    // found and not what was added since.
    static std::vector<std::string> names(AudioSide side)
    {
        std::vector<std::string> all;
        for (int i = 0; GetCoreAudioDriverInfo(i, side); ++i)
            all.push_back(GetCoreAudioDriverName(i, side));
        return all;
    }

    AudioDevices devices;
    // Initialised from the devices, so it has to be declared after them.
    const std::string nullName = devices.nullDevice().name();
};

}  // namespace

// Uses no fixture, so there are no AudioDevices to scan. An index without an entry still gives a
// name, and a search gives -1.
TEST(DriverListWithoutSystem, isEmpty)
{
    EXPECT_EQ(ScanCoreAudioDrivers(), 0);
    EXPECT_EQ(GetCoreAudioDriverName(0, kOutput), "---");
    EXPECT_EQ(FindCoreAudioDriver("System Default", kOutput), -1);
    EXPECT_EQ(FindCoreAudioDriver(nullptr, kOutput), -1);
}

TEST_F(DriverList, hasOneEntryForBothSidesOfADevice)
{
    CMDConfiguration::SelectFeature(kFeatureSeparateInputDevice, true);
    const auto duplex = add("Stage Box", 2, 2);
    const auto output = add("Speakers One", 2, 0);
    const auto input = add("Microphone", 0, 1);
    // Each side has three entries. Devices with both sides come first and share an index; after
    // them the same index means a different device on each side, as 2 does here.
    EXPECT_EQ(ScanCoreAudioDrivers(), 3);
    EXPECT_THAT(names(kOutput), ElementsAre("Stage Box", nullName, "Speakers One"));
    EXPECT_THAT(names(kInput), ElementsAre("Stage Box", nullName, "Microphone"));
    const auto* entry = GetCoreAudioDriverInfo(0, kOutput);
    EXPECT_EQ(entry->outputDevice, duplex->id());
    EXPECT_EQ(entry->inputDevice, duplex->id());
    EXPECT_TRUE(entry->isSameDevice);
    EXPECT_EQ(GetCoreAudioDriverInfo(2, kOutput)->apogeeModel, 4);
    EXPECT_EQ(DriverDeviceID(2, kOutput), output->id());
    EXPECT_EQ(DriverDeviceID(2, kInput), input->id());
    EXPECT_EQ(DriverDeviceID(3, kInput), 0U);
}

TEST_F(DriverList, joinsWhatIsPartOfTheMachine)
{
    devices.add(std::make_shared<TestDevice>("Built-in Output", 2, 0, kBuiltIn));
    devices.add(std::make_shared<TestDevice>("Built-in Digital", 2, 0, kBuiltIn));
    const auto input = std::make_shared<TestDevice>("Built-in Input", 0, 2, kBuiltIn);
    devices.add(input);
    ScanCoreAudioDrivers();
    // Both outputs are joined with the one input, whose name is shortened to what follows the
    // common beginning.
    EXPECT_THAT(names(kOutput), ElementsAre("Built-in Output/Input", "Built-in Digital/Input", nullName));
    EXPECT_EQ(GetCoreAudioDriverInfo(0, kOutput)->inputDevice, input->id());
}

TEST_F(DriverList, findsWhatTheSystemPrefersAndElseWhatIsPartOfTheMachine)
{
    const auto first = add("First", 2, 2);
    ScanCoreAudioDrivers();
    // The name "System Default" asks for what the system prefers, while null asks for what is part
    // of the machine. As there is no such device yet, null ends at the null device.
    EXPECT_EQ(GetCoreAudioDriverName(FindCoreAudioDriver("System Default", kOutput), kOutput), "First");
    EXPECT_EQ(GetCoreAudioDriverName(FindCoreAudioDriver(nullptr, kOutput), kOutput), nullName);
    EXPECT_EQ(FindCoreAudioDriver("Second", kOutput), -1);
    EXPECT_EQ(FindCoreAudioDriver("", kOutput), -1);
    add("Third", 2, 0);
    devices.remove(first->id());
    // There was no scan since the devices changed, and a search looks only at the list.
    EXPECT_EQ(GetCoreAudioDriverName(FindCoreAudioDriver("System Default", kOutput), kOutput), nullName)
        << "the preferred device is not in the list yet";
    devices.add(std::make_shared<TestDevice>("Speakers", 2, 0, kBuiltIn));
    ScanCoreAudioDrivers();
    EXPECT_EQ(GetCoreAudioDriverName(FindCoreAudioDriver(nullptr, kOutput), kOutput), "Speakers")
        << "rather than the null device, though that has inputs, too";
}

TEST_F(DriverList, findsTheChosenOneOfTwoEqualDevicesWhateverTheirNames)
{
    const auto chosen = add("Interface", 2, 2), other = add("Interface-2", 2, 2);
    // The hardware tells the two apart when their names do not.
    chosen->hardware = "S1";
    other->hardware = "S2";
    // Scans before each search, so every step below sees the devices as they are at that moment. A
    // device that is not found gives 0.
    const auto found = [&](const char* name) {
        ScanCoreAudioDrivers();
        return GetCoreAudioDriverAudioDeviceID(FindCoreAudioDriver(name, kOutput), kOutput);
    };
    EXPECT_EQ(found("Interface"), chosen->id());
    devices.remove(chosen->id());
    // The remaining device is not taken, as its name is still "Interface-2".
    EXPECT_EQ(found("Interface"), 0U);
    other->deviceName = "Interface";
    EXPECT_EQ(found("Interface"), other->id()) << "it may be a replacement";
    chosen->deviceName = "Interface-2";
    devices.add(chosen);
    // The two have now exchanged their names. The first one is found under the name it was chosen
    // by, and the second under the other name, which neither of them has chosen.
    EXPECT_EQ(found("Interface"), chosen->id());
    EXPECT_EQ(found("Interface-2"), other->id());
    RememberCoreAudioDriver(0, kOutput);
    EXPECT_EQ(found(GetCoreAudioDriverName(0, kOutput).c_str()), GetCoreAudioDriverAudioDeviceID(0, kOutput))
        << "the user has chosen another one";
}

TEST_F(DriverList, tellsANewDeviceFromTheOldOnes)
{
    CMDConfiguration::SelectFeature(kFeatureSeparateInputDevice, true);
    // The preferred output is "Box" at index 0, and the preferred input is "Microphone" at any
    // other index.
    CMDConfiguration::SetGetStringPreferenceCB([](ESelector, int index) { return index ? "Microphone" : "Box"; });
    ScanCoreAudioDrivers();
    EXPECT_EQ(RescanCoreAudioDrivers(), nullptr);
    // Nothing is new, and the preferred output is not there, so no device is selected.
    EXPECT_EQ(gCoreAudio, -1);
    add("Microphone", 0, 1);
    // Returns the entry of the device that has appeared, and selects it for its side because it is
    // the preferred one.
    const auto* entry = RescanCoreAudioDrivers();
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(entry->name, "Microphone");
    EXPECT_EQ(GetCoreAudioDriverName(gCoreAudio2, kInput), "Microphone");
    const auto box = add("Box", 2, 0);
    entry = RescanCoreAudioDrivers();
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(entry, GetCoreAudioDriverInfo(gCoreAudio, kOutput));
    devices.remove(box->id());
    // A device that disappears is not a new one, so there is nothing to return.
    EXPECT_EQ(RescanCoreAudioDrivers(), nullptr);
}

TEST_F(DriverList, knowsWhoCanPlayTheCommonRate)
{
    // A format with the rate 0 leaves it to the ranges. 8000 to 96000 includes 44100, and 48000 to
    // 96000 does not, but the last case still can because the device already runs at that rate.
    struct Case {
        std::vector<double> formats;
        std::vector<AudioRange<double>> ranges;
        double current;
        bool can;
    };
    const std::vector<Case> cases {
        { { 48000, 44100 }, {}, 48000, true },
        { { 48000 }, {}, 44100, false },
        { { 0 }, { { 8000, 96000 } }, 48000, true },
        { { 0 }, { { 48000, 96000 } }, 48000, false },
        { { 0 }, { { 48000, 96000 } }, 44100, true },
    };
    for (const auto& [formats, ranges, current, can] : cases) {
        const auto device = add("Device", 2, 0);
        device->supportedRates = formats;
        device->rateRanges = ranges;
        device->currentRate = current;
        ScanCoreAudioDrivers();
        const int index = FindCoreAudioDriver("Device", kOutput);
        ASSERT_GE(index, 0);
        EXPECT_EQ(GetCoreAudioDriverInfo(index, kOutput)->can44100, can) << formats.front() << " " << current;
        // Expected in every case, also where can44100 is false.
        EXPECT_TRUE(CoreAudioCan44100(index, kOutput));
        // Each round adds a device with the same name, so the last one has to go first.
        devices.remove(device->id());
    }
}

TEST_F(DriverList, keepsTheChoiceInTheSettings)
{
    const auto device = add("Box", 2, 2);
    // An entry of someone else in the same dictionary, which has to survive the changes below.
    settings::setValue("AudioHardwarePreferences", Setting::Dictionary { { "Other", 1 } });
    EXPECT_EQ(GetCurrentCoreAudioDeviceNameFromUserDefaults(kInput), std::nullopt);
    SetCurrentCoreAudioDeviceNameFromUserDefaults("Box", kInput);
    SetCurrentCoreAudioAudioDeviceIDFromUserDefaults(device->id(), kInput);
    EXPECT_THAT(GetCurrentCoreAudioDeviceNameFromUserDefaults(kInput), Optional(std::string("Box")));
    const Setting all = settings::value("AudioHardwarePreferences");
    EXPECT_EQ(all["CurrentCoreAudioInputDeviceName"].toString(), "Box");
    // The UID was not passed in: it is stored along with the ID of the device.
    EXPECT_EQ(all["CurrentCoreAudioInputDeviceUID"].toString(), "test Box");
    EXPECT_EQ(all["CurrentCoreAudioInputDeviceID"].toInt(), int(device->id()));
    EXPECT_EQ(all["Other"].toInt(), 1);
    // No name means no choice, so the entry is taken back.
    SetCurrentCoreAudioDeviceNameFromUserDefaults(std::nullopt, kInput);
    EXPECT_EQ(GetCurrentCoreAudioDeviceNameFromUserDefaults(kInput), std::nullopt);
}
