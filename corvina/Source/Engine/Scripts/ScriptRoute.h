// Carries a port's messages through its script and back. The MIDI thread adds messages and takes the results. The
// script runs on its own thread, so that other ports never wait for it.
//
// When everything held at the port is released, a mark takes the same route: results before the mark were played before
// the release, and must be released, too.
#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <span>

#include "platform/base/Clock.h"
#include "platform/base/Semaphore.h"
#include "platform/midi/MidiMessage.h"
#include "platform/midi/MidiMessageQueue.h"

class ScriptRoute {
public:
    using Label = MidiMessageQueue::Label;  // when the message has come in: the time, and the number of the period

    // ---- The MIDI thread

    // False if the queue is full because the script is too slow.
    [[nodiscard]] bool add(const CEv& event, Label label)
    {
        std::array<uint8_t, 3> room;
        return add(messageFromEvent(event, room), label);
    }
    [[nodiscard]] bool addEnd(Label label) { return add(std::span<const uint8_t>(), label); }

    // Calls `run(event, time)` with the results for messages that came in before this period, and `endAll()` at each
    // mark.
    template <typename Run, typename EndAll>
    void takeResults(int32_t period, Run run, EndAll endAll)
    {
        for (auto message = m_results.front(); message && message->label.number < period; message = m_results.front()) {
            take(*message, run, endAll);
            m_results.pop();
        }
    }

    // True if the script has stopped. Ask before taking its last results; takeUnseen() then returns the messages that
    // it has not processed.
    bool hasFailed() const { return m_hasFailed.load(std::memory_order_acquire); }
    template <typename Run, typename EndAll>
    void takeUnseen(Run run, EndAll endAll)
    {
        for (; const auto message = m_messages.front(); m_messages.pop())
            take(*message, run, endAll);
    }

    // ---- The script's thread

    // The next message, valid until pop(). A message without bytes is a mark and must be returned unchanged.
    std::optional<MidiMessageQueue::Message> front() const { return m_messages.front(); }
    void pop() { m_messages.pop(); }
    // Blocks while the queue of results is full.
    void addResult(std::span<const uint8_t> message, Label label)
    {
        while (!m_results.tryAdd(message, label) && !m_isGivenUp)
            sleepMicroseconds(1000);
    }
    void fail() { m_hasFailed.store(true, std::memory_order_release); }

    // ---- Any thread

    // Wakes the script's thread.
    Semaphore wake;
    // Call when results are no longer taken, so that addResult() does not block.
    void giveUp() { m_isGivenUp = true; }

private:
    static constexpr size_t room = 2 * MidiParser::longestSysEx + 4096;

    bool add(std::span<const uint8_t> bytes, Label label)
    {
        const bool isAdded = m_messages.tryAdd(bytes, label);
        wake.post();
        return isAdded;
    }

    template <typename Run, typename EndAll>
    static void take(const MidiMessageQueue::Message& message, Run& run, EndAll& endAll)
    {
        if (message.bytes.empty())
            endAll();
        else
            run(eventFromMessage(message.bytes), message.label.time);
    }

    MidiMessageQueue m_messages {room};
    MidiMessageQueue m_results {room};
    std::atomic<bool> m_hasFailed = false;
    std::atomic<bool> m_isGivenUp = false;
};
