// What the musician reads wherever a node is shown, in the window and on the stage. Any thread.
#pragma once

#include <QString>

class WsNodeEngine;

// Its name. A patch without one has that of its first channel.
QString titleOf(const WsNodeEngine& node);
