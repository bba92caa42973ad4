// What screen controls travel as, on the clipboard and in drags.
#pragma once

#include <QLatin1StringView>

namespace pasteboardType {

// On the clipboard a copy of screen controls: see WsStandardWorkspace::encodedArchiveForCopyingTarget(). In a drag the
// property list that describes what is dragged: its "Width" and "Height" in blocks, "SitsOnShelf", and either "Class"
// or, with "MetaType", the copy of a group as "ArchiveData" and the "Path" of its file.
inline constexpr QLatin1StringView plugin {"WSPluginPboardType"};
// The name of the class that has begun the drag. That of WsPDragProxyPrototype means that controls are copied.
inline constexpr QLatin1StringView pluginSource {"WSPluginPboardSourceType"};
// Of copied controls: the copy, and the archived identity of the one that the pointer holds.
inline constexpr QLatin1StringView pluginDragCopy {"WSPluginPboardDragCopyType"};
inline constexpr QLatin1StringView pluginIdentity {"WSPluginPboardIdentityType"};

}  // namespace pasteboardType
