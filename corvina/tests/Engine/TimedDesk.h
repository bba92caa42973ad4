// A keyboard and a listener on a JACK server, for tests of when things sound. It sends several messages in one period,
// each at its frame, and notes where the sound at its input begins.
//
//     TimedDesk desk(server.name());
//     desk.play({{0, {0xC0, 1}}, {100, {0x90, 60, 127}}});
#pragma once

#include <jack/midiport.h>

#include <atomic>
#include <memory>
#include <vector>

#include "platform/base/HandoffQueue.h"
#include "platform/jack/JackClient.h"

inline namespace corvina_tests {

class TimedDesk : public JackPart {
public:
    struct Message {
        uint32_t frame = 0;
        std::vector<uint8_t> bytes;
    };

    explicit TimedDesk(const std::string& server, const std::string& client = "Keys", std::string port = "out")
        : m_port(std::move(port)), m_keys(client, server), m_ear(server)
    {
        plugIn();
        m_keys.add(*this);
    }
    ~TimedDesk() override { m_keys.remove(*this); }

    using JackPart::play;
    void play(const std::vector<Message>& messages) { m_periods.add(messages); }
    // Its port goes, and is back at once under the same name.
    void jiggleCable()
    {
        m_keys.remove(*this);
        m_out.reset();
        plugIn();
        m_keys.add(*this);
    }

    // Whether the last period was silent, and the frame in its period at which the last sound began.
    bool hearsSilence() const { return m_ear.isSilent; }
    uint32_t onset() const { return m_ear.onset; }

private:
    // A client of its own, so that it runs after the program in each period.
    struct Ear : JackPart {
        explicit Ear(const std::string& server) : jack("Ear", server) { jack.add(*this); }
        ~Ear() override { jack.remove(*this); }
        void hear(const JackCycle& cycle) override
        {
            const auto* samples = static_cast<const float*>(in->buffer());
            if (!samples)
                return;
            const auto* first = std::find_if(samples, samples + cycle.frames, [](float sample) { return sample != 0; });
            if (isSilent && first != samples + cycle.frames)
                onset = uint32_t(first - samples);
            isSilent = first == samples + cycle.frames;
        }

        JackClient jack;
        std::shared_ptr<JackPort> in = jack.addPort("in", JackPortKind::AudioInput, {"Corvina:out 1"});
        std::atomic<bool> isSilent = true;
        std::atomic<uint32_t> onset = 0;
    };

    void plugIn() { m_out = m_keys.addPort(m_port, JackPortKind::MidiOutput); }
    void send(const JackCycle&) override
    {
        if (const auto messages = m_out->buffer() ? m_periods.take() : std::nullopt) {
            for (const auto& [frame, bytes] : *messages)
                jack_midi_event_write(m_out->buffer(), frame, bytes.data(), bytes.size());
        }
    }

    const std::string m_port;
    JackClient m_keys;
    std::shared_ptr<JackPort> m_out;
    HandoffQueue<std::vector<Message>> m_periods {64};
    Ear m_ear;
};

}  // namespace corvina_tests
