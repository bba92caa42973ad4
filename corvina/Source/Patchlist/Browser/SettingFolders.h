// The folders with settings of channel strips, as browsers offer them. Main thread only.
#pragma once

#include <functional>
#include <memory>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

namespace settingFolders {

// The tag of all rows that stand for files; their references are the paths.
constexpr int fileTag = 100;

// True if the user wants to see the settings that come with the program; and those of the user.
bool showsFactory();
bool showsUser();

// The settings for channels of that type; null if the user wants to see neither. Those that are not accepted are
// dimmed.
std::shared_ptr<WsBrowserItem> channelStripItem(
    WsBrowserMainController* parent, WsChannelType type, const std::function<bool(const QString& path)>& accepts = {});

// Shows an alert that a chosen file cannot be used, with the reason if it is known, in front of that window or else of
// the active one. Returns at once.
void tellNotLoaded(const QString& name, const QString& reason = {}, QWidget* window = nullptr);

}  // namespace settingFolders
