// A MIDI device on a JACK server, for tests.
//
//     JackClient client("Desk", server.name());
//     Desk desk(client);
//     desk.play({0xC0, 1});
#pragma once

#include <jack/midiport.h>

#include <memory>
#include <vector>

#include "platform/base/HandoffQueue.h"
#include "platform/jack/JackClient.h"

inline namespace corvina_tests {

// Sends whole messages, one in each period.
class Desk : public JackPart {
public:
    explicit Desk(JackClient& jack) : m_jack(jack), m_out(jack.addPort("out", JackPortKind::MidiOutput))
    {
        m_jack.add(*this);
    }
    ~Desk() override { m_jack.remove(*this); }

    using JackPart::play;
    void play(const std::vector<uint8_t>& message) { m_messages.add(message); }
    void play(std::initializer_list<uint8_t> message) { m_messages.add(message); }

private:
    void send(const JackCycle&) override
    {
        if (const auto message = m_out->buffer() ? m_messages.take() : std::nullopt)
            jack_midi_event_write(m_out->buffer(), 0, message->data(), message->size());
    }

    JackClient& m_jack;
    std::shared_ptr<JackPort> m_out;
    HandoffQueue<std::vector<uint8_t>> m_messages {64};
};

}  // namespace corvina_tests
