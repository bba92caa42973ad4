// Tells the user what a concert uses and this computer does not have. Main thread only.
#pragma once

#include <QStringList>
#include <string>

class WsDocument;

namespace missingThings {

// One sentence for each output, input and MIDI device that is missing, with the patches that use it, and what the user
// can do. Also names equal devices that may have changed places.
QStringList connectionsOf(const WsDocument& document);

// A sentence if the click cannot be heard here, or is heard on another output than where the concert was saved. There,
// only the drummer may have heard it. Outputs are counted in pairs, from 0.
QStringList metronomeOf(const WsDocument& document, int savedOutput);

// One sentence for each script of a screen control that is missing, with the patches that use it.
QStringList scriptsOf(const WsDocument& document);

// The patches whose strips use this file, instrument or plug-in, such as "Piano, Organ, Strings and 12 more". Empty if
// there are none.
QString patchesThatUse(const WsDocument& document, const std::string& subject);

}  // namespace missingThings
