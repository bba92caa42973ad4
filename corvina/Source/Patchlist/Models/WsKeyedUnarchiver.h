// The program's keyed unarchiver: versionForClassName() answers the versions that WsKeyedArchiver recorded.
#pragma once

#include "platform/model/archives/KeyedUnarchiver.h"

using WsKeyedUnarchiver = KeyedUnarchiver;
