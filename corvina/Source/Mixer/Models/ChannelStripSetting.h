// What a channel and its aliases remember of their strip's setting: its file, whether the strip has changed since, and
// the sound to compare it with. The operations of WsAbstractChannel that deal with settings stand on it. Main thread
// only.
#pragma once

#include <QString>
#include <cstdint>
#include <memory>
#include <vector>

class WsAbstractChannel;

class ChannelStripSetting {
public:
    static ChannelStripSetting& of(const WsAbstractChannel& channel);

    // ---- What the user sees

    struct Origin {
        QString path;
        QString name;
        QString category;
        friend bool operator==(const Origin&, const Origin&) = default;
    };
    const Origin& origin() const { return m_origin; }
    bool isDirty() const { return m_changes.sinceLoading; }
    // For a strip that was archived with its setting.
    void restore(const Origin& origin, bool isDirty);
    // The strip as it is has been written into a file.
    void didSave(WsAbstractChannel& channel, const Origin& origin);

    // ---- Changes of the strip

    // Before one that undo takes back: takes the mark back, too.
    void willEdit(WsAbstractChannel& channel);
    // After one that undo does not know.
    void didChange(WsAbstractChannel& channel);
    // Set during an edit that also reports such changes.
    bool isEditing = false;

    // ---- Loading

    struct Setting {
        std::vector<uint8_t> data;  // empty for an empty strip
        Origin origin;
        bool restoresInputMonitoring = false;
    };
    // One step of undo. False, with nothing changed, for data that the channel cannot take.
    bool load(WsAbstractChannel& channel, const Setting& setting, const QString& actionName);

    // ---- Comparing

    // The strip as it is now is what it can be compared with.
    void keepSound(const WsAbstractChannel& channel);
    bool isComparing() const { return m_isComparing; }
    bool canCompare() const { return m_isComparing || (m_kept && m_changes.sinceKept); }
    void compare(WsAbstractChannel& channel, bool withKeptSound);
    // The strip has gone, and will come back with the edited sound.
    void stripDidGo() { m_isComparing = false; }

private:
    using Sound = std::shared_ptr<const std::vector<uint8_t>>;
    struct Changes {
        bool sinceLoading = false;
        bool sinceKept = false;
        friend bool operator==(const Changes&, const Changes&) = default;
    };
    // All that loading replaces.
    struct State {
        std::vector<uint8_t> data;
        Origin origin;
        Changes changes;
        Sound kept;
        bool isBypassingInput = false;
    };

    State stateOf(const WsAbstractChannel& channel) const;
    bool replace(WsAbstractChannel& channel, const State& state, const QString& actionName);
    void setChanges(WsAbstractChannel& channel, Changes changes);
    void setKept(const Sound& sound);
    template <typename Change>
    void announcing(WsAbstractChannel& channel, Change change);

    Origin m_origin;
    Changes m_changes;
    Sound m_kept;
    std::shared_ptr<void> m_keptInstruments;
    bool m_isComparing = false;
    // Undo takes a mark back only when nothing else has changed the strip, or what it is measured by, in the meantime.
    int m_generation = 0;
};
