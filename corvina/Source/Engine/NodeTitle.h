// The title of a node, as the window and the stage show it. Any thread.
#pragma once

#include <QString>

class WsNodeEngine;

// The node's name. A patch without a name is called after its first channel.
QString titleOf(const WsNodeEngine& node);
