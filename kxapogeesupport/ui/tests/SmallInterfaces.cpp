// The panels of Duet, ONE and GiO.
#include <gmock/gmock.h>

#include <QCheckBox>
#include <QRadioButton>
#include <QSlider>
#include <QTest>

#include "kxapogeesupport/ui/ApogeeDuetSetupController.h"
#include "kxapogeesupport/ui/ApogeeOneSetupController.h"
#include "kxapogeesupport/ui/tests/SimulatedUnits.h"
#include "platform/base/Bytes.h"
#include "platform/testing/Screen.h"

namespace {

using apogee::Model;
using bytes::fourCC;

std::pair<int, int> rangeOf(const QSlider* slider) { return {slider->minimum(), slider->maximum()}; }

}  // namespace

// One row of the type box stands for a combination of several settings, and the gain's range
// depends on that combination as well as on 48 V and the limited range.
TEST(DuetPanel, setsAnInputsTypeAndShowsTheGainsThatItHas)
{
    const SimulatedUnits units(Model::Duet);
    const ApogeeDuetSetupController panel;
    auto* type = find<QComboBox>(panel, "Input 2", "Type:");
    auto* gain = find<QSlider>(panel, "Input 2", "Gain");
    auto* phantom = find<QCheckBox>(panel, "Input 2", "48 V");
    EXPECT_EQ(type->currentText(), "XLR, Microphone");
    EXPECT_EQ(rangeOf(gain), std::pair(10, 75));

    choose(type, "Instrument");
    deliverEvents();
    // "Instrument" is these three settings together. Channel 1 is "Input 2".
    EXPECT_EQ(units.get(0, "InputsAnalogMicLineSelectOnChannel", 1), 1);
    EXPECT_EQ(units.get(0, "InputsAnalogGainSelectOnChannel", 1), 0);
    EXPECT_EQ(units.get(0, "InputsAnalogXLRInstrumentSelectOnChannel", 1), 1);
    EXPECT_TRUE(gain->isEnabled());
    EXPECT_FALSE(phantom->isEnabled());
    EXPECT_EQ(rangeOf(gain), std::pair(0, 65));
    // Limiting takes 10 dB off the upper end here: 0 to 65 becomes 0 to 55.
    units.turn(0, "LimitedGainRange", 1);
    EXPECT_TRUE(eventually([&] { return rangeOf(gain) == std::pair(0, 55); }));

    choose(type, "XLR, Microphone");
    deliverEvents();
    // The limited range is still on, so 10 to 75 has shrunk to 55 dB: 20 to 75 without 48 V, and
    // 10 to 65 with them.
    EXPECT_EQ(rangeOf(gain), std::pair(20, 75));
    phantom->click();
    deliverEvents();
    EXPECT_EQ(rangeOf(gain), std::pair(10, 65));
    choose(type, "XLR, Line −10 dBV");
    deliverEvents();
    // A line level is fixed and has no gain to set.
    EXPECT_FALSE(gain->isEnabled());

    units.turn(0, "InputsAnalogMicLineSelectOnChannel", 1, 1);  // a microphone with the level of a line
    // No row stands for this combination, so the box must show none and not the nearest one.
    EXPECT_TRUE(eventually([&] { return type->currentIndex() == -1; }));
}

TEST(DuetPanel, followsTheEncoder)
{
    SimulatedUnits units(Model::Duet);
    const ApogeeDuetSetupController panel;
    deliverEvents();
    auto* level = find<QSlider>(panel, "Output", "Level");
    auto* mutes = find<QComboBox>(panel, "Output", "Encoder Mutes:");
    // Collects the labels anew at each call, since the instructions change with the encoder's
    // function.
    const auto says = [&](const char* text) {
        const auto labels = panel.window()->findChildren<QLabel*>();
        return std::ranges::any_of(labels, [&](const auto* label) { return label->text().contains(text); });
    };
    units.units[0]->setGain(AudioSide::Output, {}, -33.7F);
    // The fraction is cut off, not rounded: -33.7 is shown as -33.
    EXPECT_TRUE(eventually([&] { return level->value() == -33; }));
    // Level and mute are changed through the general device interface, the encoder's function
    // through a setting. The panel has to notice both kinds.
    units.units[0]->setMuted(AudioSide::Output, true);
    EXPECT_TRUE(eventually([&] { return find<QCheckBox>(panel, "Output", "Mute")->isChecked(); }));
    units.turn(0, "MuteBehavior", 1);
    EXPECT_TRUE(eventually([&] { return mutes->currentText() == "Headphones" && says("to mute the headphones."); }));
    choose(find<QComboBox>(panel, "Output", "Type:"), "Fixed Level, +4 dBu");
    deliverEvents();
    // At a fixed level there is nothing to adjust, so the slider is disabled until the unit goes
    // back to a variable one.
    EXPECT_FALSE(level->isEnabled());
    units.turn(0, "OutputsAnalogLineGainSelectOnMainChannel", 0);  // as long as nobody has chosen
    EXPECT_TRUE(eventually([&] { return level->isEnabled(); }));
    units.pullOut();
    // Without a unit, the instructions for its encoder have to disappear, too.
    EXPECT_TRUE(eventually([&] { return !mutes->isEnabled() && !says("Press and hold"); }));
}

TEST(DuetPanel, takesChoicesByKeyboard)
{
    const SimulatedUnits units(Model::Duet);
    ApogeeDuetSetupController panel;
    panel.showWindow();
    // Key presses depend on the focus, which needs an active window.
    ASSERT_TRUE(becomesActive(*panel.window()));
    auto* inputs = find<QRadioButton>(panel, "Meters", "Inputs");
    auto* outputs = find<QRadioButton>(panel, "Meters", "Outputs");
    EXPECT_TRUE(outputs->isChecked());
    outputs->setFocus();
    // The arrow key moves the choice within the group and reports it like a click, so the unit
    // gets the value at once.
    QTest::keyClick(outputs, Qt::Key_Left);
    EXPECT_TRUE(inputs->isChecked());
    EXPECT_EQ(units.get(0, "GeneralMeterDisplaySelect"), 1);
}

// By Tab, in the order in which they stand.
TEST(DuetPanel, isReachedWholeByKeyboard)
{
    const SimulatedUnits units(Model::Duet);
    ApogeeDuetSetupController panel;
    panel.showWindow();
    ASSERT_TRUE(becomesActive(*panel.window()));
    std::vector<QWidget*> reached;
    // Twelve steps: five fields for each of the two inputs, then the common check box and the
    // output's type.
    for (int step = 0; step < 12; ++step) {
        // Noted before the key is pressed, so the first entry is the field that has the focus when
        // the window opens.
        reached.push_back(QApplication::focusWidget());
        // The key goes to the window, which passes it on to the field that has the focus at that
        // moment.
        QTest::keyClick(panel.window()->windowHandle(), Qt::Key_Tab);
    }
    std::vector<QWidget*> expected;
    for (const char* form : {"Input 1", "Input 2"}) {
        expected.push_back(find<QComboBox>(panel, form, "Type:"));
        expected.push_back(find<QSlider>(panel, form, "Gain"));
        // The slider and the number of a level are separate stops, although both are named "Gain".
        expected.push_back(find<NumberField>(panel, form, "Gain"));
        expected.push_back(find<QCheckBox>(panel, form, "48 V"));
        expected.push_back(find<QCheckBox>(panel, form, "Invert Phase"));
    }
    expected.push_back(find<QCheckBox>(panel, "Both Inputs", "Change Gains Together"));
    expected.push_back(find<QComboBox>(panel, "Output", "Type:"));
    // Compares the widgets themselves in their order, so a skipped, additional or exchanged stop
    // fails the test.
    EXPECT_EQ(reached, expected);
}

TEST(OnePanel, showsASecondGainInStereo)
{
    const SimulatedUnits units(Model::One);
    const auto& one = *units.units[0];
    const ApogeeOneSetupController panel;
    auto* second = find<QSlider>(panel, "Input", "Gain 2");
    // The window has not been shown, so isVisible() would be false for every field. isVisibleTo()
    // tells whether the field itself is hidden.
    EXPECT_FALSE(second->isVisibleTo(panel.window()));
    find<QCheckBox>(panel, "Input", "Stereo")->click();
    EXPECT_TRUE(eventually([&] { return second->isVisibleTo(panel.window()); }));
    // Stereo is no setting of its own: it is the number of channels in the input format of the
    // device.
    EXPECT_EQ(one.format(AudioSide::Input)->channels, 2U);
    second->setValue(33);
    EXPECT_EQ(one.gain(AudioSide::Input, 1), 33);
    // In stereo the first slider sets channel 0 alone; in mono, OneSettings names no channel.
    find<QSlider>(panel, "Input", "Gain")->setValue(22);
    EXPECT_EQ(one.gain(AudioSide::Input, 0), 22);
    units.units[0]->setGain(AudioSide::Input, 1, 23.7F);
    // Cut off to whole decibels, as 23.7 becomes 23.
    EXPECT_TRUE(eventually([&] { return second->value() == 23; }));
}

TEST(OnePanel, hasAVolumeForTheFirstOutputOnly)
{
    for (const auto model : {Model::One, Model::GiO}) {
        SimulatedUnits units(model);
        // The cast gives both branches a common type. The panel is declared after the units and so
        // is destroyed before them in each pass.
        const std::unique_ptr<ApogeePanel> panel(model == Model::One
                ? static_cast<ApogeePanel*>(new ApogeeOneSetupController)
                : new ApogeeGiOSetupController);
        auto* output = find<QComboBox>(*panel, "Output", "Output:");
        auto* volume = find<QSlider>(*panel, "Output", "Volume");
        EXPECT_TRUE(volume->isEnabled());
        choose(output, "Line Output");
        // The volume belongs to the first entry in the list of outputs, and "Line Output" is a
        // later one.
        EXPECT_TRUE(eventually([&] { return !volume->isEnabled(); }));
        EXPECT_EQ(units.units[0]->dataSource(AudioSide::Output), fourCC("line"));
        // Switched on the device, not in the panel, so the list and the volume both have to
        // follow.
        units.units[0]->setDataSource(AudioSide::Output, fourCC("hdpn"));
        EXPECT_TRUE(eventually([&] { return volume->isEnabled() && output->currentText() == "Headphones"; }));
        units.pullOut();
        EXPECT_TRUE(eventually([&] { return !volume->isEnabled() && !output->isEnabled(); }));
        // The new device starts with its first output, so the volume is available again.
        units.plugIn();
        EXPECT_TRUE(eventually([&] { return volume->isEnabled() && output->isEnabled(); }));
    }
}
