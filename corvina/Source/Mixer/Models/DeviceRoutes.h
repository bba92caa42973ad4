// The inputs and outputs of the audio device that a channel uses. Concerts from other computers can name ones that do
// not exist here; such a channel is silent. Main thread only.
#pragma once

#include <QString>

class WsAbstractChannel;

namespace deviceRoutes {

// True if the channel uses none. Also true without a sound server, when nothing is known.
bool hasInput(const WsAbstractChannel& channel);
bool hasOutput(const WsAbstractChannel& channel);

// Such as "Input 3" and "Output 5-6". Also for buses.
QString inputName(const WsAbstractChannel& channel);
QString outputName(const WsAbstractChannel& channel);

}  // namespace deviceRoutes
