// Settings and the details of notices, between engine code and the application.
#pragma once

#include <QVariant>

#include "platform/base/Setting.h"

// None for what a setting cannot hold, such as bytes and objects.
Setting settingFrom(const QVariant& value);
QVariant variantFrom(const Setting& setting);
