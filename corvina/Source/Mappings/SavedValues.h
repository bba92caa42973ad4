// The values that are restored with a patch. Each mapping to a value of a channel stores one, and MappingEngine sends
// it when the patch is entered, unless the user has chosen otherwise under On Patch Change.
//
// Playing does not change saved values: what a screen control or the hardware has moved returns to the saved value.
// Editing does: what the user changes on the strip itself (in the mixer, an inspector or a plug-in's window) is saved
// at once, also by undo and redo. Saving the concert saves all values of the patch that is played. Where the patch has
// its own value for what its set drives as well, the set's control keeps the one of the other patches. Main thread
// only.
#pragma once

#include <QList>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

class WsAbstractChannel;
class WsAbstractChannelParameterMapping;
class WsAbstractNode;
class WsParameterMapping;

namespace savedValues {

// Saved values as they were before a change.
using Former = std::vector<std::pair<std::shared_ptr<WsAbstractChannelParameterMapping>, int32_t>>;
void giveBack(const Former& former);

// Call for a new mapping. If it starts a song or a loop, this is saved as stopped, even if the user has just started it
// to teach its button.
void save(WsParameterMapping& mapping);
// Saves the values of everything that screen controls drive in the node and in the folders around it, even where the
// node uses a control otherwise. A song that plays begins with the patch from now on.
void saveAll(const WsAbstractNode& node);
// Lets nodes be copied, or written to a file, as they sound: if the patch that is played is among them, its saved values
// are those that are heard until the end of this object.
class SavedForNow {
public:
    explicit SavedForNow(const QList<std::shared_ptr<WsAbstractNode>>& nodes);
    ~SavedForNow();
    SavedForNow(const SavedForNow&) = delete;
    SavedForNow& operator=(const SavedForNow&) = delete;

private:
    Former m_former;
};

// Call when the user has changed a value of the strip: see BaseplateParameter.
void didEditStrip(WsAbstractChannel& channel, int32_t parameter);
// Call when the user has changed a parameter of the plug-in in that slot.
void didEditPlugIn(WsAbstractChannel& channel, int slot, int32_t parameter);
// Call for an alias that was added by hand: its node keeps the sound that the strip has now.
void didAddAlias(const std::shared_ptr<WsAbstractChannel>& alias);
// Call before and after the strip, or the plug-in in that slot, gets another sound. The new values are saved in all
// patches that share the strip, except for the key of each song. Returns those of before, for undo.
void willReplaceSound(WsAbstractChannel& channel);
[[nodiscard]] Former didReplaceStrip(WsAbstractChannel& channel);
[[nodiscard]] Former didReplaceSetting(WsAbstractChannel& channel, int slot);

}  // namespace savedValues
