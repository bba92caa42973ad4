// Plays a MIDI file as if it came in live. MIDI thread, except for play().
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

#include "corvina/Source/Engine/HeldControls.h"
#include "platform/base/Published.h"
#include "platform/midi/MidiFile.h"
#include "platform/midi/MidiMessage.h"
#include "platform/midi/WsMIDIPortReference.h"

class MIDIFilePlayer {
public:
    struct Song {
        MidiFile file;
        // One per track; "Unknown" for tracks that do not name a port.
        std::vector<WsMIDIPortReference> ports;
    };

    MIDIFilePlayer();

    // Replaces the song that is playing and ends its notes; null only ends it. Not real-time safe.
    void play(std::unique_ptr<const Song> song);
    bool isPlaying() const { return m_isPlaying; }

    // Runs the events that are due from `begin` until just before `end`, in microseconds. Tracks without a port use
    // `usualPort`.
    template <typename Run>
    void run(uint64_t begin, uint64_t end, WsMIDIPortReference usualPort, Run run)
    {
        const auto* published = m_song.get();
        const auto* song = published ? published->song.get() : nullptr;
        const auto number = published ? published->number : 0;
        if (number != m_number) {
            letGo(begin, run);
            m_number = number;
            m_next = 0;
            m_start = begin;
        }
        if (!song)
            return;
        const auto& messages = song->file.messages;
        for (; m_next < messages.size() && m_start + messages[m_next].time < end; ++m_next) {
            const auto& message = messages[m_next];
            const auto port = song->ports[message.track];
            const auto event = eventFromMessage(message.bytes);
            const auto target = port == WsMIDIPortReference::unknown() ? usualPort : port;
            if (m_held.note(target, event))  // skip notes that could not be released later
                run(target, event, std::max(begin, m_start + message.time));
        }
        if (m_next == messages.size() && m_isPlaying) {
            letGo(begin, run);
            m_isPlaying = false;
        }
    }

private:
    struct NumberedSong {
        std::unique_ptr<const Song> song;
        uint64_t number = 0;
    };

    template <typename Run>
    void letGo(uint64_t time, Run& run)
    {
        m_held.letGo([&](WsMIDIPortReference port, const CEv& event) { run(port, event, time); });
    }

    Published<NumberedSong> m_song;
    std::atomic<uint64_t> m_lastNumber = 0;
    std::atomic<bool> m_isPlaying = false;

    // MIDI thread only.
    uint64_t m_number = 0;
    size_t m_next = 0;
    uint64_t m_start = 0;
    HeldControls m_held;
};
