// The inputs and outputs of the audio device that a channel uses. Concerts from other computers can name ones that do
// not exist here; such a channel is silent. Also the outputs that the user has chosen for all concerts. Main thread
// only.
#pragma once

#include <QString>
#include <QStringList>

class WsAbstractChannel;

namespace deviceRoutes {

// False without a sound server, and while the only interface is unplugged.
bool isInterfaceThere();

// True if the channel uses none. Also true without an audio interface, when nothing is known.
bool hasInput(const WsAbstractChannel& channel);
bool hasOutput(const WsAbstractChannel& channel);

// Whether two channels have the same source: the same inputs, bus or output of an instrument, or none.
bool haveSameSource(const WsAbstractChannel& one, const WsAbstractChannel& other);

// Such as "Input 3" and "Output 5-6". Also for buses.
QString inputName(const WsAbstractChannel& channel);
QString outputName(const WsAbstractChannel& channel);

// The outputs and inputs that "I/O" uses in this channel, and that do not exist here.
QStringList missingOutsideEffects(const WsAbstractChannel& channel);

// The pair of outputs that the user has chosen in a preference, such as "metronomeOutputIndex". If the device lacks it
// and he chooses another one, his choice still returns with the larger device: a click for the stage's in-ears must not
// reach the audience after an evening at home.
int chosenOutput(const QString& preference);
void chooseOutput(int pair, const QString& preference);

}  // namespace deviceRoutes
