// The program's keyed archiver: it records the versions of the classes that it writes.
#pragma once

#include "platform/model/archives/KeyedArchiver.h"

using WsKeyedArchiver = KeyedArchiver;
