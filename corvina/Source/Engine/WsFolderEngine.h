// The engine's side of a set or of the concert.
#pragma once

#include <QList>

#include "corvina/Source/Engine/WsNodeEngine.h"
#include "platform/midi/WsMIDIPortReference.h"

// A QList shares its data between copies, so returning one is cheap.
using NodeEngines = QList<std::shared_ptr<WsNodeEngine>>;

class WsFolderEngine : public WsNodeEngine {
public:
    NodeEngines children() const;
    // Only the main thread changes the children. An index past the end appends. Archives do not contain children: the
    // reader of the archive inserts them.
    void insertChildrenAtIndex(const NodeEngines& children, size_t index);
    void removeChildren(const NodeEngines& children);
    // All enabled patches below the folder, in order, without the contents of disabled sets.
    NodeEngines enabledChildren() const;
    // The enabled sets directly below this folder.
    NodeEngines enabledChildFolders() const;

    // The concert always has a tempo: its own, or the current one while it follows MIDI clock.
    float tempo() const override;
    bool hasTempo() const override;

    // For the concert only.
    bool followMIDITempo() const { return m_followMIDITempo; }
    void setFollowMIDITempo(bool follow) { storeForConcert(m_followMIDITempo, follow); }
    // The source of program changes that select patches; channel 0 means any channel.
    WsMIDIPortReference programChangePort() const { return m_programChangePort; }
    void setProgramChangePort(WsMIDIPortReference port) { storeForConcert(m_programChangePort, port); }
    int programChangeChannel() const { return m_programChangeChannel; }
    void setProgramChangeChannel(int channel) { storeForConcert(m_programChangeChannel, channel); }
    WsMIDIPortReference midiClockPort() const { return m_midiClockPort; }
    void setMidiClockPort(WsMIDIPortReference port) { storeForConcert(m_midiClockPort, port); }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    template <typename T>
    void storeForConcert(std::atomic<T>& field, T value)
    {
        field = value;
        updateConfiguration();
        reconfigureNodes();
    }
    // Other threads may still read the list that is replaced.
    void setChildren(const NodeEngines& children);

    mutable std::shared_mutex m_childrenLock;
    NodeEngines m_children;
    std::atomic<bool> m_followMIDITempo = false;
    std::atomic<WsMIDIPortReference> m_programChangePort;
    std::atomic<int> m_programChangeChannel = 0;
    std::atomic<WsMIDIPortReference> m_midiClockPort;
};
