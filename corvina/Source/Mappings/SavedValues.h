// The values that come back with a patch. Each mapping to a value of a channel keeps one, and MappingEngine sends it when
// the patch is entered, unless the user has chosen otherwise under On Patch Change.
//
// An edit is not a performance. What a screen control or the hardware has moved returns to the saved value. What the user
// changes on the strip itself, in the mixer, an inspector or the window of a plug-in, is saved at once, and so are undo and
// redo of it. Saving the concert saves all values of the patch that is played. Main thread only.
#pragma once

#include <cstdint>
#include <optional>

class WsAbstractChannel;
class WsAbstractNode;
class WsParameterMapping;

namespace savedValues {

void save(WsParameterMapping& mapping);
// What the node's screen controls drive, inherited ones too.
void saveAll(const WsAbstractNode& node);

// The user has changed a value of the strip: see BaseplateParameter.
void didEditStrip(WsAbstractChannel& channel, int32_t parameter);
// A parameter of the plug-in in that slot, or its whole setting.
void didEditPlugIn(WsAbstractChannel& channel, int slot, std::optional<int32_t> parameter = {});
// The strip has another sound, which is the new one in all patches that share it.
void didReplaceStrip(WsAbstractChannel& channel);

}  // namespace savedValues
