// Which channel strip settings fit which channels. Main thread only.
#pragma once

#include <QStringList>

#include "corvina/Source/Mixer/Models/WsChannelType.h"

// Settings whose names begin with this, such as "#Default Audio.cst", only define new strips: they are not offered to
// the user, and a strip that begins with one has no setting yet.
constexpr auto newStripPrefix = "#Default ";

// Settings of software instruments contain the instrument, and other strips have no slot for one.
bool channelStripSettingFits(WsChannelType setting, WsChannelType channel);

// The same for a file. Software and external instruments share one folder, but each is offered only what it can use.
// Unreadable files count as fitting, so that the user gets a message when choosing one.
bool channelStripFileFits(const QString& path, WsChannelType channel);
// Whether it begins like a setting. The rest can be damaged, and is not read.
bool isChannelStripFile(const QString& path);
// The settings that are listed together from these folders, by name.
QStringList channelStripFilesIn(const QStringList& folders);
// Why a file could not be loaded, for the user; empty if the file is not the reason.
QString channelStripFileProblem(const QString& path, WsChannelType channel);
