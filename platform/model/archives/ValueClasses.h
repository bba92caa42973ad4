// How archives store Qt's value types: dates, points, sizes, rectangles and colours.
#pragma once

#include <QMetaType>
#include <utility>
#include <vector>

#include "platform/model/archives/ClassRegistry.h"

std::vector<std::pair<QMetaType, ClassInfo>> platformValueClasses();
