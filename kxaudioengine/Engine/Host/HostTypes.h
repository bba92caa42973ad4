// Opaque host values that the engine only passes on.
#pragma once

#include "kxaudioengine/Engine/EngineTypes.h"

enum TAudioSync : Long {};
enum TChannelID : Long {};
enum TGroupID : Long {};
enum EProcessQuality : Long {};
enum TAutoCallbackHint : Long {};
struct SurroundPan;
