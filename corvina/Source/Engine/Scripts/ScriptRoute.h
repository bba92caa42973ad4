// The way of a port's messages through its script and back. The MIDI thread adds them and takes what the script has made
// of them; the script runs on a thread of its own, so that other ports never wait for it.
//
// Where everything that is held at the port ends, a mark goes the same way: what the script lets through later was
// played before that.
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

    // False when the script is that far behind.
    [[nodiscard]] bool add(const CEv& event, Label label)
    {
        std::array<uint8_t, 3> room;
        return add(messageFromEvent(event, room), label);
    }
    [[nodiscard]] bool addEnd(Label label) { return add(std::span<const uint8_t>(), label); }

    // Calls `run(event, time)` with what the script has let through of all that came in before that period, and
    // `endAll()` at the marks.
    template <typename Run, typename EndAll>
    void takeResults(int32_t period, Run run, EndAll endAll)
    {
        for (auto message = m_results.front(); message && message->label.number < period; message = m_results.front()) {
            take(*message, run, endAll);
            m_results.pop();
        }
    }

    // Whether the script runs no more. Asked for before its last results are taken; what it has not seen is left then.
    bool hasFailed() const { return m_hasFailed.load(std::memory_order_acquire); }
    template <typename Run, typename EndAll>
    void takeUnseen(Run run, EndAll endAll)
    {
        for (; const auto message = m_messages.front(); m_messages.pop())
            take(*message, run, endAll);
    }

    // ---- The script's thread

    // The next message; one without bytes is a mark, and has to be returned as it is. Until pop().
    std::optional<MidiMessageQueue::Message> front() const { return m_messages.front(); }
    void pop() { m_messages.pop(); }
    // Waits while the MIDI thread has not taken enough of the last ones.
    void addResult(std::span<const uint8_t> message, Label label)
    {
        while (!m_results.tryAdd(message, label) && !m_isGivenUp)
            sleepMicroseconds(1000);
    }
    void fail() { m_hasFailed.store(true, std::memory_order_release); }

    // ---- Any thread

    // Wakes the script's thread.
    Semaphore wake;
    // Nobody takes results any more.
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
