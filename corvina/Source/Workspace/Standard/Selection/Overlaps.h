// Which screen controls lie over each other.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"

// Those that overlap another one on the same shelf.
WsPluginFactory::Controls overlappingAmong(const WsPluginFactory::Controls& controls);
