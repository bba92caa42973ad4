// The audio devices of the JACK server. Each JACK client that owns hardware ports counts as one device: a plain JACK
// server has one, "system"; PipeWire has one for each interface, and for each virtual microphone. A device with open
// streams stays listed when its server dies: its streams then run on a timer, without sound, until the server is back
// and has listed the device again.
#pragma once

#include <array>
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

    // `changed` receives the list, default device first: once before the constructor returns, and after each possible
    // change. `system`: see hardwareId().
    JackDevices(JackClient& jack, std::function<void(const List&)> changed, std::string system);
    ~JackDevices() override;

    void play(const JackCycle& cycle) override;
    void serverComes() override;
    void serverIsGone() override;
    void portsAreLost() override;
    void portsChanged() override;

private:
    friend class JackDevice;
    friend class JackStream;

    // Whether this device has no outputs any more. The ports of one that goes follow each other within a moment.
    bool hasOutputGone(const JackDevice& device) const;
    List played();
    bool isOutputUnconnected(const JackDevice& device);
    void publishStreams();

    JackClient& m_jack;
    const std::string m_system;
    const std::function<void(const List&)> m_changed;
    std::map<std::string, std::shared_ptr<JackDevice>> m_known;  // by client name; only accessed while ports change
    std::vector<std::string> m_order;  // the clients that were last there, the preferred one first; like m_known
    std::mutex m_mutex;
    std::vector<JackStream*> m_streams;  // this and the devices of each: guarded by m_mutex, like the next
    // By AudioSide and channel: the connections of the last stream to other programs, which the next one restores.
    std::array<std::vector<std::vector<std::string>>, 2> m_otherPrograms;
    Published<std::vector<JackStream*>> m_playing {m_jack.cycles()};
};
