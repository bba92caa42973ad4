// Values that belong to the host; the engine passes them on without looking at them.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

enum TAudioSync : Long {};
enum TChannelID : Long {};
enum TGroupID : Long {};
enum EProcessQuality : Long {};
enum TAutoCallbackHint : Long {};
struct SurroundPan;
