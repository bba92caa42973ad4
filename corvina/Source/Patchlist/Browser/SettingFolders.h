// The folders with settings of channel strips, as browsers offer them. Main thread only.
#pragma once

#include <functional>
#include <memory>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

namespace settingFolders {

// The tag of all rows that stand for files; their references are the paths.
constexpr int fileTag = 100;

// Whether the user wants to see what comes with the program, and what is the user's own.
bool showsFactory();
bool showsUser();

// The settings for channels of that type; null when the user wants to see neither. Those that are not accepted are
// dimmed.
std::shared_ptr<WsBrowserItem> channelStripItem(
    WsBrowserMainController* parent, WsChannelType type, const std::function<bool(const QString& path)>& accepts = {});

// Tells the user that a chosen file cannot be used, with the reason if there is one to tell: in front of that window,
// or else of the active one. Returns at once.
void tellNotLoaded(const QString& name, const QString& reason = {}, QWidget* window = nullptr);

}  // namespace settingFolders
