// The state of a strip's setting, shared by a channel and its aliases: its file, whether the strip has changed since,
// the sound to compare it with, and the sends that were muted for feedback. WsAbstractChannel implements its operations
// for settings with this class. Main thread only.
#pragma once

#include <QString>
#include <bitset>
#include <cstdint>
#include <memory>
#include <vector>

#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/PlugInMappings.h"

class WsAbstractChannel;

class ChannelStripSetting {
public:
    static ChannelStripSetting& of(const WsAbstractChannel& channel);

    // ---- The file and its name

    struct Origin {
        QString path;
        QString name;
        QString category;
        friend bool operator==(const Origin&, const Origin&) = default;
    };
    const Origin& origin() const { return m_origin; }
    bool isDirty() const { return m_changes.sinceLoading; }
    // For a strip that was archived together with its setting.
    void restore(const Origin& origin, bool isDirty);
    // Call when the current state of the strip has been written into a file.
    void didSave(WsAbstractChannel& channel, const Origin& origin);

    // ---- Changes of the strip

    // Call before a change that can be undone: undo then restores the mark for changes, too.
    void willEdit(WsAbstractChannel& channel);
    // Call after a change that cannot be undone.
    void didChange(WsAbstractChannel& channel);
    // True during an edit that also reports changes by itself.
    bool isEditing = false;

    // ---- Loading

    struct Setting {
        std::vector<uint8_t> data;  // empty for an empty strip
        Origin origin;
        bool restoresInputMonitoring = false;
    };
    // One step of undo. Returns false and changes nothing if the channel cannot use the data.
    bool load(WsAbstractChannel& channel, const Setting& setting, const QString& actionName);

    // ---- Comparing

    // Makes the current sound of the strip the one to compare with.
    void keepSound(const WsAbstractChannel& channel);
    bool isComparing() const { return m_isComparing; }
    bool canCompare() const { return m_isComparing || (m_kept && m_changes.sinceKept); }
    void compare(WsAbstractChannel& channel, bool withKeptSound);

    // ---- Feedback

    // Mutes the channel and its sends, as far as they are audible. Unmuting the channel unmutes these sends, too,
    // except those that the user has switched meanwhile. Its patch then begins unmuted, also if a screen control has
    // unmuted it. Can be undone.
    void muteForFeedback(WsAbstractChannel& channel);
    // Call when the channel was unmuted.
    void unmuteSends(WsAbstractChannel& channel);
    // Call when the send was unmuted.
    void didUnmuteSend(WsAbstractChannel& channel, int slot);
    using Sends = std::bitset<sendSlotCount + 1>;  // the last one is the channel itself
    const Sends& sendsMutedForFeedback() const { return m_sendsMutedForFeedback; }
    // Without undo.
    void setSendsMutedForFeedback(const Sends& sends) { m_sendsMutedForFeedback = sends; }

private:
    using Sound = std::shared_ptr<const std::vector<uint8_t>>;
    struct Changes {
        bool sinceLoading = false;
        bool sinceKept = false;
        friend bool operator==(const Changes&, const Changes&) = default;
    };

    // Everything that is replaced by loading.
    struct State {
        std::vector<uint8_t> data;
        Origin origin;
        Changes changes;
        Sound kept;
        bool isBypassingInput = false;
        Sends sendsMutedForFeedback {};
        plugInMappings::RemovedByPlugIn removedMappings {};
    };

    State stateOf(const WsAbstractChannel& channel) const;
    // Which mappings to the strip's plug-ins stay. Undo keeps all, as it restores the plug-ins before their mappings.
    enum class Mappings { All, OfSamePlugIns };
    bool replace(WsAbstractChannel& channel, const State& state, const QString& actionName, Mappings mappings);
    void setChanges(WsAbstractChannel& channel, Changes changes);
    void setKept(const Sound& sound);
    void changeSendsMutedForFeedback(WsAbstractChannel& channel, const Sends& sends);
    template <typename Change>
    void announcing(WsAbstractChannel& channel, Change change);

    Origin m_origin;
    Changes m_changes;
    Sound m_kept;
    std::shared_ptr<void> m_keptInstruments;
    bool m_isComparing = false;
    Sends m_sendsMutedForFeedback;
    plugInMappings::RemovedByPlugIn m_removedMappings;
    // Detects changes that happened meanwhile: undo restores the mark only if neither the strip nor the sound to
    // compare with has changed otherwise.
    int m_generation = 0;
};
