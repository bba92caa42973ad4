// The text of a MIDI message, such as "1 CC 7 100" for controller 7 on channel 1.
#pragma once

#include <QString>

QString textOfMessage(uint8_t status, int first, int second);
