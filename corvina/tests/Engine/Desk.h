// A MIDI device on a JACK server, for tests.
//
//     JackClient client("Desk", server.name());
//     Desk desk(client);
//     desk.play({0xC0, 1});
//     desk.finish();
#pragma once

#include <atomic>
#include <memory>
#include <stdexcept>
#include <vector>

#include "platform/base/HandoffQueue.h"
#include "platform/jack/JackClient.h"
#include "platform/jack/JackLibrary.h"
#include "platform/testing/Eventually.h"

inline namespace corvina_tests {

// Sends whole messages, one in each period. A knob that is turned through its range takes most of a second.
class Desk : public JackPart {
public:
    explicit Desk(JackClient& jack) : m_jack(jack), m_out(jack.addPort("out", JackPortKind::MidiOutput))
    {
        m_jack.add(*this);
    }
    ~Desk() override { m_jack.remove(*this); }

    using JackPart::play;
    void play(const std::vector<uint8_t>& message)
    {
        ++m_waiting;
        m_messages.add(message);
    }
    void play(std::initializer_list<uint8_t> message) { play(std::vector(message)); }

    // Waits until all of that is sent.
    void finish() const
    {
        if (!eventually([this] { return m_waiting == 0; }))
            throw std::runtime_error("Messages are not sent: the sound server has stopped");
    }

private:
    void send(const JackCycle& cycle) override
    {
        if (const auto message = m_out->buffer() ? m_messages.take() : std::nullopt) {
            cycle.library->midi_event_write(m_out->buffer(), 0, message->data(), message->size());
            --m_waiting;
        }
    }

    JackClient& m_jack;
    std::shared_ptr<JackPort> m_out;
    HandoffQueue<std::vector<uint8_t>> m_messages {64};
    std::atomic<int> m_waiting = 0;
};

}  // namespace corvina_tests
