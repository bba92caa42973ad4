// Pasteboard types of screen controls, for the clipboard and for drags.
#pragma once

#include <QLatin1StringView>

namespace pasteboardType {

// On the clipboard a copy of screen controls: see WsStandardWorkspace::encodedArchiveForCopyingTarget(). In a drag the
// property list that describes what is dragged: its "Width" and "Height" in blocks, "SitsOnShelf", and either "Class"
// or, with "MetaType", the copy of a group as "ArchiveData" and the "Path" of its file.
inline constexpr QLatin1StringView plugin {"WSPluginPboardType"};
// The class name of the object that has started the drag. WsPDragProxyPrototype means that controls are copied.
inline constexpr QLatin1StringView pluginSource {"WSPluginPboardSourceType"};
// For copied controls: the copy, and the archived identity of the control that the pointer holds.
inline constexpr QLatin1StringView pluginDragCopy {"WSPluginPboardDragCopyType"};
inline constexpr QLatin1StringView pluginIdentity {"WSPluginPboardIdentityType"};

}  // namespace pasteboardType
