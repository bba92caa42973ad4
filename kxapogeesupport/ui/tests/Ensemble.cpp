// The Ensemble's panel and its units.
#include <gmock/gmock.h>

#include <QCheckBox>
#include <QDirIterator>
#include <QLineEdit>
#include <QPushButton>
#include <QSlider>
#include <QStandardItemModel>
#include <QTest>

#include "kxapogeesupport/ui/ApogeeSetupController.h"
#include "kxapogeesupport/ui/tests/SimulatedUnits.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using apogee::Model;

// Single rows of a box can be disabled, which shows in the items of its model, not in the box. The
// title must be one of the rows.
bool isOpen(const QComboBox* box, const QString& title)
{
    return qobject_cast<QStandardItemModel*>(box->model())->item(box->findText(title))->isEnabled();
}

// Enters text as a user does: the selection makes the keys replace the old number, and Return
// completes the entry. The events are delivered so that the field can show what became of it.
void type(QAbstractSpinBox* field, const QString& text)
{
    field->findChild<QLineEdit*>()->selectAll();
    QTest::keyClicks(field, text);
    QTest::keyClick(field, Qt::Key_Return);
    deliverEvents();
}

}  // namespace

// Each control is operated by its visible name, and the result is read from the unit itself, not
// from the panel.
TEST(EnsemblePanel, sendsWhatTheUserSets)
{
    const SimulatedUnits units(Model::Ensemble);
    const ApogeeSetupController panel;
    find<QCheckBox>(panel, "Front Panel", "CD Mode")->click();
    EXPECT_EQ(units.get(0, "GeneralCDMode"), 1);
    choose(find<QComboBox>(panel, "Clock", "Source:"), "Optical");
    EXPECT_EQ(units.get(0, "GeneralClockSelect"), 2);
    // The panel counts headphones from 1, the settings from 0: "Headphones 2" is Headphone1.
    choose(find<QComboBox>(panel, "Headphones 2", "Source:"), "Coaxial");
    EXPECT_EQ(units.get(0, "OutputsHeadphone1SourceSelect"), 12);
    find<QSlider>(panel, "Main Output", "Level")->setValue(-40);
    EXPECT_EQ(units.get(0, "OutputsMainLevel"), -40);
    find<QCheckBox>(panel, "Input 8", "Soft Limit")->click();
    // Channels count from 0, so "Input 8" is channel 7.
    EXPECT_EQ(units.get(0, "InputsAnalogSoftLimitOnChannel", 7), 1);
}

TEST(EnsemblePanel, keepsTypedLevelsInTheirRange)
{
    const SimulatedUnits units(Model::Ensemble);
    const ApogeeSetupController panel;
    // The gain can be set for a microphone, but not for a line, so the type has to be chosen
    // before a gain is typed.
    choose(find<QComboBox>(panel, "Input 2", "Type:"), "Microphone");
    deliverEvents();
    // Each row types a number just outside a range and names the limit that must come out: 90
    // becomes 75 and 5 becomes 10 for the gain, -140 becomes -128 and 3 becomes 0 for the level.
    const struct {
        const char* form;
        const char* name;
        const char* setting;
        int channel;
        const char* typed;
        int taken;
    } cases[] {{"Input 2", "Gain", "InputsAnalogGainOnChannel", 1, "90", 75},
        {"Input 2", "Gain", "InputsAnalogGainOnChannel", 1, "5", 10},
        {"Main Output", "Level", "OutputsMainLevel", 0, "-140", -128},
        {"Main Output", "Level", "OutputsMainLevel", 0, "3", 0}};
    for (const auto& [form, name, setting, channel, typed, taken] : cases) {
        auto* field = find<NumberField>(panel, form, name);
        type(field, typed);
        EXPECT_EQ(units.get(0, setting, channel), taken) << typed;
        // The field must not keep the typed number: it has to show the limited one that the unit
        // has.
        EXPECT_EQ(field->value(), taken) << typed;
    }
}

TEST(EnsemblePanel, offersWhatTheInputsTypeHas)
{
    const SimulatedUnits units(Model::Ensemble);
    const ApogeeSetupController panel;
    // Looks for a plain QWidget, since the rows have fields of different types.
    const auto isEnabled = [&](const char* name) { return find<QWidget>(panel, "Input 3", name)->isEnabled(); };
    // Microphone comes first and Line second, so the fields have to be enabled as well as disabled
    // again within one panel.
    for (const bool isMicrophone : {true, false}) {
        choose(find<QComboBox>(panel, "Input 3", "Type:"), isMicrophone ? "Microphone" : "Line");
        deliverEvents();
        for (const char* name : {"Gain:", "Group:", "48 V", "Invert Phase"})
            EXPECT_EQ(isEnabled(name), isMicrophone) << name;
        // The line level is the counterpart of the gain: one of the two is enabled for each type.
        // The soft limit is there for both.
        EXPECT_EQ(isEnabled("Line Level:"), !isMicrophone);
        EXPECT_TRUE(isEnabled("Soft Limit"));
        // The setting is 1 for a microphone and 0 for a line, which is what the bool becomes in
        // the comparison.
        EXPECT_EQ(units.get(0, "InputsAnalogMicLineSelectOnChannel", 2), isMicrophone);
    }
    auto* rate = find<QComboBox>(panel, "Digital", "Converted to:");
    choose(find<QComboBox>(panel, "Digital", "Rate Converter:"), "Coaxial Out");
    deliverEvents();
    EXPECT_TRUE(rate->isEnabled());
    auto* clock = find<QComboBox>(panel, "Clock", "Source:");
    EXPECT_TRUE(isOpen(clock, "Optical"));
    // A high rate closes single clock sources: at 176.4 kHz "Optical" can no longer be chosen,
    // while "Word Clock" stays open.
    choose(rate, "176.4 kHz");
    deliverEvents();
    EXPECT_FALSE(isOpen(clock, "Optical"));
    EXPECT_TRUE(isOpen(clock, "Word Clock"));
    // The rate can be chosen for a converter at the output. With the converter at the coaxial
    // input, the field is disabled.
    choose(find<QComboBox>(panel, "Digital", "Rate Converter:"), "Coaxial In");
    deliverEvents();
    EXPECT_FALSE(rate->isEnabled());
}

// The panel shows one of the two units at a time. A change made on the hidden one must switch the
// panel to it, and all fields must then show that unit's values.
TEST(EnsemblePanel, bringsTheUnitToTheFrontOnWhichSomethingChanges)
{
    const SimulatedUnits units(Model::Ensemble, 2);
    const ApogeeSetupController panel;
    deliverEvents();
    auto* unit = find<QComboBox>(panel, "Unit", "Unit:");
    auto* phantom = find<QCheckBox>(panel, "Input 4", "48 V");
    EXPECT_EQ(unit->currentText(), "Ensemble");
    // Unit 1 is the second one, "Ensemble 2", and channel 3 is "Input 4".
    units.turn(1, "InputsAnalogPhantomPowerOnChannel", 1, 3);
    // The change arrives through events, so the test waits until both the unit's name and the
    // field have followed.
    EXPECT_TRUE(eventually([&] { return unit->currentText() == "Ensemble 2" && phantom->isChecked(); }));
    // What is set here comes back as a change, too.
    choose(unit, "Ensemble");
    deliverEvents();
    // The 48 V were switched on for the second unit alone, so the first one shows them off.
    EXPECT_FALSE(phantom->isChecked());
    units.turn(0, "OutputsMainLevel", -7);
    EXPECT_TRUE(eventually([&] { return find<QSlider>(panel, "Main Output", "Level")->value() == -7; }));
    // IDs count from 0. A change on the unit that is already shown leaves it in front.
    EXPECT_EQ(panel.actUnitID(), 0);
}

// With two units, the first is the master and the second follows its word clock. A source chosen
// for the second is replaced until loop sync is disabled for it.
TEST(EnsemblePanel, giveUnitsThatFollowAnotherItsClock)
{
    const SimulatedUnits units(Model::Ensemble, 2);
    const ApogeeSetupController panel;
    deliverEvents();
    auto* clock = find<QComboBox>(panel, "Clock", "Source:");
    EXPECT_FALSE(isOpen(clock, "Word Clock")) << "of the master";
    EXPECT_FALSE(find<QComboBox>(panel, "Clock", "Loop Sync Master:")->isEnabled());
    choose(find<QComboBox>(panel, "Unit", "Unit:"), "Ensemble 2");
    deliverEvents();
    choose(clock, "Internal");
    deliverEvents();
    // "Internal" was chosen, but the field has to show what applies: word clock, which is 1 in the
    // unit.
    EXPECT_EQ(clock->currentText(), "Word Clock");
    EXPECT_EQ(units.get(1, "GeneralClockSelect"), 1);
    // Without loop sync the same choice holds, and the unit gets 0 for "Internal".
    find<QCheckBox>(panel, "Clock", "Disable Loop Sync")->click();
    choose(clock, "Internal");
    EXPECT_EQ(units.get(1, "GeneralClockSelect"), 0);
}

// Follows one panel through the loss of its unit and the arrival of another, without being opened
// again.
TEST(EnsemblePanel, isDeadWhileNoUnitIsThere)
{
    SimulatedUnits units(Model::Ensemble);
    const ApogeeSetupController panel;
    auto* unit = find<QComboBox>(panel, "Unit", "Unit:");
    auto* mode = find<QCheckBox>(panel, "Front Panel", "CD Mode");
    EXPECT_TRUE(mode->isEnabled());
    // Switched on before the unit goes, so that the last check can tell the old unit's state from
    // that of the new one.
    units.turn(0, "GeneralCDMode", 1);
    units.pullOut();
    mode->click();  // it may not be known yet
    EXPECT_TRUE(eventually([&] { return !mode->isEnabled() && unit->currentText() == "-"; }));
    units.plugIn();
    EXPECT_TRUE(eventually([&] { return mode->isEnabled() && unit->currentText() == "Ensemble"; }));
    // plugIn() makes a new device with the same number and so the same name. It starts with CD
    // mode off, and nothing of the old unit's state may be carried over to it.
    EXPECT_FALSE(mode->isChecked());
}

// ---- Setups

TEST(EnsembleSetups, bringBackWhatTheUnitsHad)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString((folder.path() / "Live Rig.plist").string());
    const SimulatedUnits units(Model::Ensemble, 2);
    EnsembleSettings settings;
    units.turn(1, "OutputsMainLevel", -33);
    // The value comes before the channel: 44 dB on channel 2.
    units.turn(1, "InputsAnalogGainOnChannel", 44, 2);
    // The knobs were turned after the settings had been made, so the unit is read again before
    // saving.
    settings.readHardwareStates(1);
    EXPECT_EQ(settings.saveFile(path), QString());
    // Other values than the saved ones, so that loading has to write to the unit: -3 must go back
    // to -33, and 11 to 44.
    units.turn(1, "OutputsMainLevel", -3);
    units.turn(1, "InputsAnalogGainOnChannel", 11, 2);
    ASSERT_TRUE(settings.loadFile(path));
    EXPECT_EQ(units.get(1, "OutputsMainLevel"), -33);
    EXPECT_EQ(units.get(1, "InputsAnalogGainOnChannel", 2), 44);
    // The name without its folder is kept along with the settings.
    EXPECT_EQ(settings.prefs()["PreferencesFileName"], "Live Rig.plist");
}

// 0 dB is the full level: a unit that a setup does not know must not get it.
TEST(EnsembleSetups, leaveAloneWhatTheyLackOrCannotMean)
{
    // The levels differ from each other, from 0 and from the values in the setup, so a value
    // written to the wrong unit would be noticed.
    const SimulatedUnits units(Model::Ensemble, 2);
    units.turn(0, "OutputsMainLevel", -20);
    units.turn(1, "OutputsMainLevel", -30);
    EnsembleSettings settings;
    // Keys consist of the unit's number and the setting. The four entries are one that fits, a
    // level far above the range, a text in place of a number, and a unit that is not connected.
    settings.load({{"Apogee0_OutputsMainLevel", -10}, {"Apogee0_OutputsHeadphone0Level", 90},
        {"Apogee0_InputsAnalogGainOnChannel0", "loud"}, {"Apogee5_OutputsMainLevel", -1}});
    EXPECT_EQ(units.get(0, "OutputsMainLevel"), -10);
    // The refused 90 is not limited to the highest level, as a typed number would be, but dropped:
    // the unit keeps the -20 it started with.
    EXPECT_EQ(units.get(0, "OutputsHeadphone0Level"), -20);
    EXPECT_EQ(units.get(0, "InputsAnalogGainOnChannel", 0), 30);
    EXPECT_EQ(units.get(1, "OutputsMainLevel"), -30);
    // The settings must not show the refused value either.
    EXPECT_EQ(settings.valueForKey("OutputsHeadphone0Level"), -20);
    EXPECT_EQ(settings.prefs()["Apogee5_OutputsMainLevel"], -1) << "for when that unit is there again";
}

TEST(EnsembleSetups, showWhatTheUnitMadeOfThem)
{
    const SimulatedUnits units(Model::Ensemble);
    EnsembleSettings settings;
    settings.load({{"Apogee0_GeneralClockSelect", 3}});
    // The loaded 3 is seen at first. The unit ends up with 0, and the settings have to follow it
    // without being loaded again.
    EXPECT_EQ(settings.valueForKey("GeneralClockSelect"), 3);
    EXPECT_TRUE(eventually([&] { return settings.valueForKey("GeneralClockSelect") == 0; }));
}

TEST(EnsembleSetups, thatAreNoneChangeNothing)
{
    const TemporaryFolder folder;
    const SimulatedUnits units(Model::Ensemble);
    EnsembleSettings settings;
    const auto before = settings.prefs();
    // An empty file, a text that is no property list, a list whose root is an array, and a
    // dictionary without a single known setting.
    for (const char* text :
        {"", "loud", "<plist><array/></plist>", "<plist><dict><key>volume</key><integer>3</integer></dict></plist>"}) {
        const auto path = folder.write("x.plist", text);
        EXPECT_FALSE(settings.loadFile(QString::fromStdString(std::filesystem::path(path).string()))) << text;
    }
    EXPECT_FALSE(settings.loadFile("/nowhere"));
    // The whole dictionary is compared, so traces of a partly loaded file would show, too.
    EXPECT_EQ(settings.prefs(), before);
    // A failure to save is reported as a text; an empty one would mean success.
    EXPECT_NE(settings.saveFile("/nowhere/x.plist"), QString());
}

TEST(EnsembleSetups, areKeptForSupportStaffOnceForEachChange)
{
    const SimulatedUnits units(Model::Ensemble);
    // Held by pointer, because the test has to destroy the panel before its end.
    auto panel = std::make_unique<ApogeeSetupController>();
    panel->saveApogeeSettingsIntoSong();
    // The configuration folder lies in the temporary home, so the file is searched for there, in
    // all subfolders.
    QDirIterator files(units.home.path().c_str(), {"*.lastSetting.plist"}, QDir::Files, QDirIterator::Subdirectories);
    ASSERT_TRUE(files.hasNext());
    QFile file(files.next());
    // Emptied to serve as a mark: as long as its size is 0, nobody has written the file again.
    ASSERT_TRUE(file.open(QFile::WriteOnly | QFile::Truncate));
    file.close();

    panel->window()->close();
    // A new QFileInfo reads the size from the disk. Closing the window without a change must not
    // write.
    EXPECT_EQ(QFileInfo(file).size(), 0) << "it was written again";
    find<QSlider>(*panel, "Main Output", "Level")->setValue(-1);
    // After a change, the file must have been written by the time the panel is gone.
    panel = nullptr;
    EXPECT_GT(QFileInfo(file).size(), 0);
}

TEST(EnsembleSetups, comeFromTheConcertWhenTheUserWantsThem)
{
    const SimulatedUnits units(Model::Ensemble);
    ApogeeSetupController panel;
    // Taken while the main level is still -20, the value that the recall has to bring back after
    // the -1 below.
    const auto kept = panel.saveApogeeSettingsIntoSong();
    // The function stands in for the concert: the button calls it, and it hands the kept settings
    // back to the panel.
    panel.setRefCon([&] { panel.loadApogeeSettingsFromSong(kept); });
    find<QSlider>(panel, "Main Output", "Level")->setValue(-1);
    for (auto* button : panel.window()->findChildren<QPushButton*>())
        if (button->text() == "Recall from Concert")
            button->click();
    EXPECT_EQ(units.get(0, "OutputsMainLevel"), -20);
    // A concert without settings changes nothing.
    panel.loadApogeeSettingsFromSong({});
    EXPECT_EQ(units.get(0, "OutputsMainLevel"), -20);
}
