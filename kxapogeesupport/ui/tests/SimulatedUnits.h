// Panels on simulated interfaces: what stands in the windows' fields, and what the units have.
//
//     SimulatedUnits units(Model::Ensemble, 2);
//     ApogeeSetupController panel;
//     find<QCheckBox>(panel, "Input 1", "48 V")->click();
//     EXPECT_EQ(units.get(0, "InputsAnalogPhantomPowerOnChannel"), 1);
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>

#include "kxapogeesupport/core/SimulatedApogee.h"
#include "kxapogeesupport/ui/ApogeePanel.h"
#include "platform/audio/AudioDevices.h"
#include "platform/model/application/EngineServices.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/Form.h"

// Inline, so that tests can use the names without a prefix.
inline namespace apogee_tests {

// Owns all that a panel needs: the units, the list of devices, and a settings folder of its own,
// so that saved settings do not pass from one test to the next. It must be made before the panel
// and outlive it.
struct SimulatedUnits {
    explicit SimulatedUnits(apogee::Model model, int count = 1) : model(model)
    {
        installEngineServices();
        for (int unit = 0; unit < count; ++unit)
            plugIn();
    }

    void plugIn()
    {
        // Numbers count from 1. After pullOut(), the next unit gets the number of the one that was
        // removed, but is a new device with fresh values.
        units.push_back(std::make_shared<apogee::SimulatedDevice>(model, int(units.size()) + 1));
        devices.add(units.back());
    }
    // Removes the unit that was added last; there must be one.
    void pullOut()
    {
        devices.remove(units.back()->id());
        units.pop_back();
    }

    // Units and channels count from 0. The setting must exist for the model. -999 stands for a
    // value that could not be read, and lies outside the ranges tested here.
    int32_t get(int unit, std::string_view setting, int channel = 0) const
    {
        return apogee::read(*units[size_t(unit)], *apogee::find(model, setting), channel).value_or(-999);
    }
    // As its own knobs do.
    void turn(int unit, std::string_view setting, int32_t value, int channel = 0) const
    {
        EXPECT_TRUE(apogee::write(*units[size_t(unit)], *apogee::find(model, setting), value, channel));
    }

    // Stands before configHome, which is initialized with its path, and is therefore destroyed
    // after it.
    const TemporaryFolder home;
    const EnvironmentVariable configHome {"XDG_CONFIG_HOME", home.path()};
    const apogee::Model model;
    AudioDevices devices;
    std::vector<std::shared_ptr<apogee::SimulatedDevice>> units;
};

// The field of that label, or the button of that title, in the form of that name.
template <typename Field>
Field* find(const ApogeePanel& panel, const QString& form, const QString& name)
{
    // A field is found by the label of its row, by its accessible name or by its own text. "Gain:"
    // is a row's label, while the slider and the number inside that row bear the accessible name
    // "Gain"; the template argument tells these two apart.
    for (auto* each : panel.window()->findChildren<Form*>()) {
        if (each->accessibleName() != form)
            continue;
        for (auto* field : each->findChildren<Field*>()) {
            const auto* layout = qobject_cast<QFormLayout*>(each->layout());
            const auto* label = qobject_cast<QLabel*>(layout->labelForField(field));
            const bool isLabelled = label && label->text() == name;
            if (isLabelled || field->accessibleName() == name || field->property("text") == name)
                return field;
        }
    }
    // An exception ends the test with the missing name, where a null pointer would crash it.
    throw std::runtime_error(qPrintable("There is no " + form + ", " + name));
}

// Chooses as the user does.
inline void choose(QComboBox* box, const QString& title)
{
    const int row = box->findText(title);
    ASSERT_GE(row, 0) << qPrintable(title);
    box->setCurrentIndex(row);
    // setCurrentIndex() does not emit activated(), which Qt reserves for choices by the user, so
    // it is emitted here.
    emit box->activated(row);
}

}  // namespace apogee_tests
