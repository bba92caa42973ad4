// The program's keyed unarchiver: versionForClassName() answers the versions that WsKeyedArchiver recorded.
#pragma once

#include "platform/model/KeyedUnarchiver.h"

using WsKeyedUnarchiver = KeyedUnarchiver;
