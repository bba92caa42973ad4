// Which settings of channel strips a channel can take. Main thread only.
#pragma once

#include <QString>

#include "corvina/Source/Mixer/Models/WsChannelType.h"

// In bytes. No strip has so much; what else the user may have given that name is not read.
constexpr qint64 largestChannelStripFile = 64 << 20;

// The setting of a software instrument's strip holds the instrument, for which no other strip has a slot.
bool channelStripSettingFits(WsChannelType setting, WsChannelType channel);

// The same for a file. Software and external instruments keep theirs in one folder, and each is offered only what it
// can take. A file that cannot be read fits, so that whoever chooses it is told.
bool channelStripFileFits(const QString& path, WsChannelType channel);
// Why a file could not be loaded, for the user; empty for a reason that lies elsewhere.
QString channelStripFileProblem(const QString& path, WsChannelType channel);
