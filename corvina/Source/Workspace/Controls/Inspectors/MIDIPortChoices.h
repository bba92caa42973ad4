// The MIDI ports and channels among which an inspector lets the user choose, in the order of their menus. Main thread.
//
//     form.popUp(tr("MIDI Port:"), "deviceIndex", "deviceList");     // titlesOf(inputPortChoices())
#pragma once

#include <QList>
#include <QStringList>
#include <optional>

#include "platform/midi/WsMIDIPortReference.h"

struct MIDIPortChoice {
    QString title;                                 // in the format of Form::popUp()
    std::optional<WsMIDIPortReference> port = {};  // nullopt for separators and the like
};
using MIDIPortChoices = QList<MIDIPortChoice>;

// All inputs together, and each by itself.
MIDIPortChoices inputPortChoices();
// The item "None", then the outputs of the device that has this input.
MIDIPortChoices feedbackPortChoices(WsMIDIPortReference input);

QStringList titlesOf(const MIDIPortChoices& choices);
// -1 if the port is not in the list.
int indexOfPort(const MIDIPortChoices& choices, WsMIDIPortReference port);

// From `first` to 16. -1 is "Unassigned", and 0 means all channels.
QStringList channelTitles(int first, WsMIDIPortReference port);
