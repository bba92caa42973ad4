// The program's keyed unarchiver: versionForClassName() returns the versions that WsKeyedArchiver recorded.
#pragma once

#include "platform/model/archives/KeyedUnarchiver.h"

using WsKeyedUnarchiver = KeyedUnarchiver;
