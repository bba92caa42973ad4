// The audio devices of the JACK server. Each client that owns hardware ports is one: a plain JACK server has one,
// called "system", PipeWire one for each interface. A device that is played through stays in the list when its server
// dies; it then plays into nothing on a clock, until the server is back and has had time to find it.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/audio/AudioDevice.h"
#include "platform/jack/JackClient.h"

class JackDevice;
class JackStream;

class JackDevices : public JackPart {
public:
    using List = std::vector<std::shared_ptr<AudioDevice>>;

    // `changed` gets the list, the preferred device first, before the constructor returns and whenever it may be
    // another.
    JackDevices(JackClient& jack, std::function<void(const List&)> changed);
    ~JackDevices() override;

    void play(const JackCycle& cycle) override;
    void serverComes() override;
    void serverIsGone() override;
    void portsChanged() override;

private:
    friend class JackDevice;
    friend class JackStream;

    List played();
    bool isOutputUnconnected(const JackDevice& device);
    void publishStreams();

    JackClient& m_jack;
    const std::function<void(const List&)> m_changed;
    std::map<std::string, std::shared_ptr<JackDevice>> m_known;  // by client; only while ports change
    std::mutex m_mutex;
    std::vector<JackStream*> m_streams;  // under m_mutex
    Published<std::vector<JackStream*>> m_playing {m_jack.cycles()};
};
