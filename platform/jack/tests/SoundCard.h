// A further sound card on a JACK server, for tests: a client with hardware ports.
//
//     SoundCard headset(server.name(), "Headset", 2, 1);
//     headset.unplug();
//     headset.plug();
#pragma once

#include <atomic>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/base/Clock.h"
#include "platform/jack/JackLibrary.h"

inline namespace platform_tests {

class SoundCard {
public:
    SoundCard(const std::string& server, const std::string& name, int outputs, int inputs)
        : m_jack(JackLibrary::forRunningServer(server)), m_outputs(outputs), m_inputs(inputs)
    {
        constexpr auto options = JackNoStartServer | JackServerName | JackUseExactName;
        if (m_jack)
            m_client = m_jack->client_open(name.c_str(), jack_options_t(options), nullptr, server.c_str());
        if (!m_client)
            throw std::runtime_error("The server does not accept a sound card");
        // A server that waits for its clients would wait for one without it in each period.
        m_jack->set_process_callback(
            m_client, [](jack_nframes_t, void*) { return 0; }, nullptr);
        m_jack->set_port_connect_callback(
            m_client,
            [](jack_port_id_t, jack_port_id_t, int isMade, void* self) {
                if (isMade)
                    static_cast<SoundCard*>(self)->m_lastConnection = microsecondsNow();
            },
            this);
        m_jack->activate(m_client);
        plug();
    }
    ~SoundCard() { m_jack->client_close(m_client); }
    SoundCard(const SoundCard&) = delete;
    SoundCard& operator=(const SoundCard&) = delete;

    // Some cards have another number of outputs when they return.
    void plug(int outputs)
    {
        m_outputs = outputs;
        plug();
    }
    void plug()
    {
        addPorts("playback_", 1, m_outputs, JackPortIsInput);
        addPorts("capture_", 1, m_inputs, JackPortIsOutput);
    }
    // As some cards do while they start.
    void addOutput(int number) { addPorts("playback_", number, number, JackPortIsInput); }
    // Keeps the client: when one closes, JACK's library tells others in the same process of no further changes.
    void unplug()
    {
        for (auto* port : m_ports)
            m_jack->port_unregister(m_client, port);
        m_ports.clear();
    }

    // On a busy machine, a card that goes can lose single connections first.
    void loseConnection(const std::string& source, int output)
    {
        m_jack->disconnect(m_client, source.c_str(), m_jack->port_name(m_ports[size_t(output) - 1]));
    }

    // When ports on the server were last connected, in microseconds. 0: not yet.
    uint64_t lastConnection() const { return m_lastConnection; }

private:
    void addPorts(const std::string& name, int first, int last, unsigned long direction)
    {
        const auto flags = direction | JackPortIsPhysical | JackPortIsTerminal;
        for (int i = first; i <= last; ++i) {
            const auto port = name + std::to_string(i);
            m_ports.push_back(m_jack->port_register(m_client, port.c_str(), JACK_DEFAULT_AUDIO_TYPE, flags, 0));
        }
    }

    const JackLibrary* const m_jack;
    int m_outputs;
    const int m_inputs;
    jack_client_t* m_client = nullptr;
    std::vector<jack_port_t*> m_ports;
    std::atomic<uint64_t> m_lastConnection = 0;
};

}  // namespace platform_tests
