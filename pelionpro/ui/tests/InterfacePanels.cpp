// The setup panel of the audio interface that is there, and the settings that concerts keep for it.
#include <gtest/gtest.h>

#include <QApplication>

#include "kxapogeesupport/core/SimulatedApogee.h"
#include "pelionpro/core/Engine/PnApogee.h"
#include "pelionpro/core/tests/Stage.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "pelionpro/ui/PnApogeeDialog.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"

namespace {

using apogee::Model;
using apogee::SimulatedDevice;

// Simulated interfaces take the place of hardware: a test plugs one into the stage, opens the
// panel, and reads or writes the device directly to see what the program has told it.
struct InterfacePanels : testing::Test {
    InterfacePanels()
    {
        installEngineServices();
        PnAlertCollector::sharedInstance();
    }
    ~InterfacePanels() override
    {
        // Runs before the members are destroyed, so the panel closes while the stage's devices and
        // the alert collector are still there.
        closePanel();
        PnAlertCollector::releaseSharedInstance();
    }

    static QWidget* panel()
    {
        for (auto* window : QApplication::topLevelWidgets()) {
            // A closed panel may still be among the top-level widgets, so it has to be visible to
            // count.
            if (window->isVisible() && window->windowTitle().contains("Setup"))
                return window;
        }
        return nullptr;
    }
    static QString title() { return panel() ? panel()->windowTitle() : QString(); }
    static void closePanel()
    {
        if (auto* window = panel())
            window->close();
        deliverEvents();
    }
    std::shared_ptr<SimulatedDevice> plugIn(Model model)
    {
        const auto device = std::make_shared<SimulatedDevice>(model);
        stage.devices.add(device);
        return device;
    }
    static int level(const SimulatedDevice& device)
    {
        // A failed read gives 999, which no expected level equals, so it fails the comparison
        // instead of passing for a real value.
        return apogee::read(device, *apogee::find(Model::Ensemble, "OutputsMainLevel")).value_or(999);
    }
    static void setLevel(SimulatedDevice& device, int level)
    {
        apogee::write(device, *apogee::find(Model::Ensemble, "OutputsMainLevel"), level);
    }

    // Returns when the panel has heard of all that was set so far.
    void settleChanges()
    {
        // The marker is posted behind the earlier changes, so its arrival shows that they have
        // gone through the listeners too. Declared before the listener, the flag outlives it.
        std::atomic<bool> isTold = false;
        const auto marker = stage.devices.listen([&](const AudioEvent& event) {
            if (event.property == AudioProperty::Connections)
                isTold = true;
        });
        stage.devices.post({0, AudioProperty::Connections});
        EXPECT_TRUE(eventually([&] { return isTold.load(); }));
        deliverEvents();
    }

    Stage stage;
    // Needs the folder of the stage, so it must be declared after it: members are made in this
    // order.
    const EnvironmentVariable configHome {"XDG_CONFIG_HOME", stage.folder.path()};
};

}  // namespace

TEST_F(InterfacePanels, areThoseOfTheModelThatIsThere)
{
    EXPECT_FALSE(PnApplicationIsApogeeAvailable());
    PnApplicationOpenApogeeDialog();
    EXPECT_FALSE(panel());
    const std::pair<Model, const char*> cases[] {{Model::Ensemble, "Apogee Setup"}, {Model::Duet, "Apogee Duet Setup"},
        {Model::One, "Apogee ONE Setup"}, {Model::GiO, "Apogee GiO Setup"}};
    for (const auto& [model, expected] : cases) {
        const auto device = plugIn(model);
        EXPECT_TRUE(PnApplicationIsApogeeAvailable());
        PnApplicationOpenApogeeDialog();
        EXPECT_EQ(title(), expected);
        stage.devices.remove(device->id());
        EXPECT_FALSE(PnApplicationIsApogeeAvailable());
    }
}

TEST_F(InterfacePanels, concertsBringTheirSettingsAlong)
{
    const auto device = plugIn(Model::Ensemble);
    EXPECT_FALSE(PnDocumentGetData(stage.document).empty());
    PnApplicationOpenApogeeDialog();
    setLevel(*device, -44);
    // Without this wait the concert could be saved before the panel has heard of -44.
    settleChanges();
    const auto saved = PnDocumentGetData(stage.document);
    setLevel(*device, -11);
    settleChanges();
    closePanel();

    // The device stands at -11 now, so -44 can come from the saved concert alone. It is sent
    // during idle.
    EXPECT_EQ(PnDocumentOpen(saved, "", stage.document), 0);
    PnApplicationIdle(stage.document);
    EXPECT_EQ(level(*device), -44);
    setLevel(*device, -22);
    pelion::sendApogeeSettings();  // the engine has started again
    PnApplicationIdle(stage.document);
    EXPECT_EQ(level(*device), -22) << "as the user has set it since";

    // A new device has not been given the concert's settings yet, so it gets -44, although the
    // former one was last at the user's -22.
    stage.devices.remove(device->id());
    const auto again = plugIn(Model::Ensemble);
    pelion::sendApogeeSettings();
    PnApplicationIdle(stage.document);
    EXPECT_EQ(level(*again), -44);
}

// A musician who rehearses with one of two interfaces still needs the other one's settings on stage.
TEST_F(InterfacePanels, concertsKeepTheSettingsOfInterfacesThatAreNotThere)
{
    // The number in the key tells the interfaces apart: the Ensemble's level is read under 0
    // below, while 1 belongs to a device that is not plugged in.
    const auto kept = writePropertyList(QVariantMap {{"Apogee1_OutputsMainLevel", -7}}, PropertyListFormat::Binary);
    PnDocumentSetApogeeSettings(stage.document, {kept.begin(), kept.end()});
    const auto device = plugIn(Model::Ensemble);
    setLevel(*device, -33);
    PnApplicationOpenApogeeDialog();
    const auto keptLevels = [this] {
        const auto bytes = PnDocumentGetApogeeSettings(stage.document);
        const auto all =
            readPropertyList({reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size())}).toMap();
        // A lost key reads as 0, which differs from both expected levels.
        return std::pair(all["Apogee0_OutputsMainLevel"].toInt(), all["Apogee1_OutputsMainLevel"].toInt());
    };
    // Called for its effect: saving collects the settings of the device that is there.
    PnDocumentGetData(stage.document);
    EXPECT_EQ(keptLevels(), std::pair(-33, -7)) << "saved";
    closePanel();
    EXPECT_EQ(keptLevels(), std::pair(-33, -7)) << "closed";
}
