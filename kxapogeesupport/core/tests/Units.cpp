// Which devices are taken for which model, and how their changes arrive.
#include <gmock/gmock.h>

#include "kxapogeesupport/core/ApogeeSetup.h"
#include "kxapogeesupport/core/SimulatedApogee.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Bytes.h"
#include "platform/base/MainThread.h"
#include "platform/base/Settings.h"
#include "platform/testing/Eventually.h"

namespace {

using apogee::Model;
using apogee::SimulatedDevice;
using testing::ElementsAre;

// An interface with a freely chosen name and maker. It is constructed as an Ensemble whatever its
// name, so a row such as "Duet" passes only if the decision rests on what name() and
// manufacturer() return.
class Named : public SimulatedDevice {
public:
    Named(std::string name, std::string maker)
        : SimulatedDevice(Model::Ensemble), m_name(std::move(name)), m_maker(std::move(maker))
    {
    }
    std::string name() const override { return m_name; }
    std::optional<std::string> manufacturer() const override { return m_maker; }

private:
    // Separate from the private member of the same name in the base class, on which uniqueId()
    // still builds.
    const std::string m_name;
    const std::string m_maker;
};

}  // namespace

TEST(ApogeeUnits, areKnownByMakerAndName)
{
    // A number after the name is accepted ("Ensemble 2"), a word before it is not ("My Ensemble"),
    // except for the maker's name in "Apogee ONE" and "Apogee GiO". Case matters: "ONE" is known,
    // "One" is not.
    const struct {
        const char* name;
        const char* maker;
        Model model;  // the only one that it is taken for
    } cases[] {{"Ensemble", "Apogee Electronics", Model::Ensemble}, {"Ensemble 2", "Apogee", Model::Ensemble},
        {"Ensemble", "Another", Model::None}, {"My Ensemble", "Apogee", Model::None}, {"Duet", "Apogee", Model::Duet},
        {"Duo", "Apogee", Model::None}, {"ONE", "Apogee", Model::One}, {"Apogee ONE", "Apogee", Model::One},
        {"One", "Apogee", Model::None}, {"Apogee GiO", "Apogee", Model::GiO}};
    for (const auto& [name, maker, expected] : cases) {
        // Each row is tried with all four models. Model::None is not among them, so a row that
        // expects it must be refused four times.
        for (const auto model : {Model::Ensemble, Model::Duet, Model::One, Model::GiO})
            EXPECT_EQ(ApogeeSetup::apogeeIsValid(Named(name, maker), model), model == expected)
                << name << ", " << maker;
    }
}

TEST(ApogeeUnits, followTheSystemsList)
{
    // The setup is not handed this list but has to find it by itself. Declared first, the list is
    // destroyed last and so outlives the setup.
    AudioDevices devices;
    ApogeeSetup setup(Model::Ensemble);
    EXPECT_EQ(setup.numberOfApogees(), 0);
    EXPECT_FALSE(setup.setValue("GeneralCDMode", 1, 0));
    const auto first = std::make_shared<SimulatedDevice>(Model::Ensemble);
    const auto second = std::make_shared<SimulatedDevice>(Model::Ensemble, 2);
    devices.add(first);
    // Stands between the two Ensembles in the list and must be skipped, so that "Ensemble 2"
    // becomes unit 1 and not unit 2.
    devices.add(std::make_shared<SimulatedDevice>(Model::Duet));
    devices.add(second);
    EXPECT_THAT(setup.updateDeviceList(), ElementsAre(first->id(), second->id()));
    EXPECT_EQ(setup.nameOfUnit(1), "Ensemble 2");
    devices.remove(second->id());
    // updateDeviceList() has not been called since the removal. Asking for the unit that is gone
    // must give no value.
    EXPECT_EQ(setup.value("GeneralCDMode", 1), std::nullopt) << "pulled out, and not yet told";
}

TEST(ApogeeUnits, tellChangesOnTheMainThreadAndNoneAfterTheirEnd)
{
    // Work for the main thread waits here until run() is called, so the test decides when events
    // arrive.
    ManualMainThread mainThread;
    AudioDevices devices;
    const auto device = std::make_shared<SimulatedDevice>(Model::Ensemble);
    devices.add(device);
    std::vector<AudioEvent> events;
    auto setup = std::make_unique<ApogeeSetup>(Model::Ensemble, [&](const AudioEvent& event) {
        // Leaves out events that carry no device number, so that the counts below concern only the
        // interface itself.
        if (event.device != 0)
            events.push_back(event);
    });
    // The remaining three bytes are 0, which makes this the number 1 in little-endian order.
    device->setMakersProperty(bytes::fourCC("AEph"), AudioSide::Input, 2, std::array<uint8_t, 4> {1});
    // Runs the main thread between the checks; without that the event would never be delivered.
    EXPECT_TRUE(eventually([&] { return !events.empty(); }, [&] { mainThread.run(); }));
    EXPECT_EQ(events[0].device, device->id());
    EXPECT_EQ(events[0].channel, 2U);
    const auto* property = apogee::find(Model::Ensemble, events[0]);
    ASSERT_TRUE(property);
    EXPECT_EQ(property->name, "InputsAnalogPhantomPowerOnChannel");

    // Atomic because the listener can be called on another thread than the one that waits for it.
    std::atomic<int> told = 0;
    const auto other = devices.listen([&](const AudioEvent&) { ++told; });
    device->setMakersProperty(bytes::fourCC("AEph"), AudioSide::Input, 2, std::array<uint8_t, 4> {0});
    // Waits without running the main thread. The change has then been announced, but the setup's
    // callback has not been called for it.
    EXPECT_TRUE(eventually([&] { return told > 0; }));
    // The setup must go before run(). What is still waiting for it is then dropped, and the count
    // stays at 1.
    setup.reset();
    mainThread.run();
    EXPECT_EQ(events.size(), 1U);
}

TEST(SimulatedInterfaces, areThoseOfTheSetting)
{
    settings::install(nullptr);
    AudioDevices devices;
    apogee::addSimulatedDevices(devices);
    // Without the setting nothing is added; the one device is the list's own.
    EXPECT_EQ(devices.devices().size(), 1U);
    // "Orchestra" is no model and must be passed over. The second Ensemble gets the number 2
    // although the GiO stands between them, since numbers count per model.
    settings::setValue("simulatedInterfaces", std::string("Ensemble, GiO, Ensemble, Orchestra"));
    apogee::addSimulatedDevices(devices);
    std::vector<std::string> names;
    for (const auto& device : devices.devices())
        names.push_back(device->name());
    // Removes the list's own device, which comes last even though the simulated ones were added
    // after it.
    names.pop_back();
    EXPECT_THAT(names, ElementsAre("Ensemble", "GiO", "Ensemble 2"));
    settings::install(nullptr);
}
