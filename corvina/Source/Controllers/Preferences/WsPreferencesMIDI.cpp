/*
 * Shows how many MIDI inputs are connected, above a form tied to the MIDI preferences. While the
 * pane is in use, it counts again whenever the MIDI configuration changes, and a new name for
 * middle C is passed on to the whole user interface.
 */
#include "corvina/Source/Controllers/Preferences/WsPreferencesMIDI.h"

#include <QApplication>
#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>

#include "corvina/Source/Controllers/Preferences/AudioMIDISetup.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/audio/AudioEvents.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/Form.h"
#include "platform/ui/NumberField.h"

WsPreferencesMIDI::WsPreferencesMIDI() : m_midiDevices(new QLabel)
{
    auto* setup = new QPushButton(tr("Open MIDI Setup…"));
    setup->setAutoDefault(false);
    setup->setEnabled(hasAudioMIDISetup());
    connect(setup, &QPushButton::clicked, this, [] { openAudioMIDISetup(AudioSide::Input); });

    auto* form = new Form;
    form->title(tr("Notes"));
    form->popUp(tr("Middle C Is Called:"), "MiddleC", {{"C3", 0}, {"C4", 1}});
    form->number(tr("Drum Channel:"), "DefaultMIDIDrumChannel", {.minimum = 1, .maximum = 16});
    // The minimum is 1 because MIDI treats a note-on with velocity 0 as a note-off.
    form->number(tr("Velocity of the Computer's Keyboard:"), "defaultMIDIVelocity", {.minimum = 1, .maximum = 127});
    form->title(tr("Controllers"));
    form->checkBox(tr("Turn On MIDI Thru for Newly Learned Controls"), "AutoPassThrough");
    form->setObject(&UserSettings::standard());

    auto* inputs = new QHBoxLayout;
    inputs->addWidget(m_midiDevices, 1);
    inputs->addWidget(setup);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(inputs);
    layout->addWidget(form);
}

void WsPreferencesMIDI::awakeFromNib()
{
    m_observations.clear();
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        MIDIConfChangedNotification, nullptr, [this](const auto&) { updateMIDIInputs(); }));
    m_observations.push_back(UserSettings::standard().observe("MiddleC", [](const auto&) { middleCChanged(); }));
    // Changes were not observed while the pane was out of use, so the count is taken afresh.
    updateMIDIInputs();
}

void WsPreferencesMIDI::middleCChanged()
{
    NotificationCenter::defaultCenter().post(middleCNotification);
    // Names of notes are used in many widgets, which read them only when drawing or editing.
    for (auto* widget : QApplication::allWidgets()) {
        // The field keeps its text, so update() alone would draw the old name again.
        if (auto* field = qobject_cast<NumberField*>(widget))
            field->setPrefix(field->prefix());  // forces the field to update its text
        widget->update();
    }
}

void WsPreferencesMIDI::updateMIDIInputs()
{
    int count = 0;
    WsMIDIPortReference port;
    // The slots end at the first index without a port. Outputs, the entry that stands for all
    // ports, and offline ports do not count: with that entry, two connected inputs, an offline one
    // and an output, the result is 1 + 1 = 2.
    for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot)
        if (WsMIDIPortIsSource(port) && port != WsMIDIPortReference::all() && !WsMIDIPortIsOffline(port))
            ++count;
    m_midiDevices->setText(tr(" %1 MIDI Input(s) detected").arg(count));
}
