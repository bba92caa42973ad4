// Converts between Setting and QVariant, for settings and details of notices that pass between engine code and the
// application.
#pragma once

#include <QVariant>

#include "platform/base/Setting.h"

// Returns an empty setting for types that a Setting cannot hold, such as bytes and objects.
Setting settingFrom(const QVariant& value);
QVariant variantFrom(const Setting& setting);
