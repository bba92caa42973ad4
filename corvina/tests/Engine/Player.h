// An instrument that is plugged into the program, for tests.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/jack/JackClient.h"
#include "platform/testing/Sound.h"

inline namespace corvina_tests {

// A client "Player" whose port "out" plays what sox makes, again and again.
class Player : public JackPart {
public:
    explicit Player(const std::string& server)
        : m_client("Player", server), m_port(m_client.addPort("out", JackPortKind::AudioOutput, {"Corvina:in 1"}))
    {
    }
    ~Player() override { stop(); }

    // As in "synth 1 sine 440". Begins at the start.
    void play(const std::string& effects)
    {
        stop();
        const auto bytes = outputOf("sox -n -r 48000 -c 1 -t f32 - " + effects);
        const auto* samples = reinterpret_cast<const float*>(bytes.data());
        m_samples.assign(samples, samples + bytes.size() / sizeof(float));
        m_next = 0;
        m_client.add(*this);
        m_isPlaying = true;
    }
    void stop()
    {
        if (std::exchange(m_isPlaying, false))
            m_client.remove(*this);
    }

private:
    void play(const JackCycle& cycle) override
    {
        auto* to = static_cast<float*>(m_port->buffer());
        for (uint32_t i = 0; to && !m_samples.empty() && i < cycle.frames; ++i)
            to[i] = m_samples[m_next++ % m_samples.size()];
    }

    JackClient m_client;
    const std::shared_ptr<JackPort> m_port;
    std::vector<float> m_samples;
    size_t m_next = 0;
    bool m_isPlaying = false;
};

}  // namespace corvina_tests
