// The folders with settings of channel strips, as browsers offer them. Main thread only.
#pragma once

#include <memory>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

namespace settingFolders {

// The tag of all rows that stand for files; their references are the paths.
constexpr int fileTag = 100;

// Whether the user wants to see what comes with the program, and what is the user's own.
bool showsFactory();
bool showsUser();

// The settings for channels of that type; null when the user wants to see neither.
std::shared_ptr<WsBrowserItem> channelStripItem(WsBrowserMainController* parent, WsChannelType type);

// Tells the user that a chosen setting is damaged or not there any more. Returns at once.
void tellNotLoaded(const QString& name);

}  // namespace settingFolders
