// The machine's audio devices: those of the JACK server, when one runs, and one that needs no hardware, which is always
// there. From any thread but those that play.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/audio/AudioDevice.h"

class JackClient;
class JackDevices;
class NullDevice;

class AudioDevices {
public:
    // Without `jack` there is only the null device. `jack` outlives the object.
    explicit AudioDevices(JackClient* jack = nullptr);
    ~AudioDevices();
    AudioDevices(const AudioDevices&) = delete;
    AudioDevices& operator=(const AudioDevices&) = delete;

    // The program's devices, for code that nobody hands them to: the object that lives, or null.
    static AudioDevices* current();

    // The null device stands last.
    std::vector<std::shared_ptr<AudioDevice>> devices() const;
    // Null when there is no such device (any more).
    std::shared_ptr<AudioDevice> find(AudioDeviceId id) const;
    std::shared_ptr<AudioDevice> findUniqueId(const std::string& uniqueId) const;
    // The device that the system prefers; the null device when there is no other.
    std::shared_ptr<AudioDevice> defaultDevice(AudioSide side) const;
    NullDevice& nullDevice() const;

    // Calls `hear` for every event, on a thread of its own, until the returned object goes; no call runs afterwards.
    [[nodiscard]] std::shared_ptr<void> listen(std::function<void(const AudioEvent&)> hear);

    // For devices of another kind, such as those that tests make up: lists one, takes one away, tells listeners.
    void add(std::shared_ptr<AudioDevice> device);
    void remove(AudioDeviceId id);
    void post(const AudioEvent& event);

private:
    using List = std::vector<std::shared_ptr<AudioDevice>>;

    std::shared_ptr<AudioDevice> findIf(const std::function<bool(const AudioDevice&)>& isMeant) const;
    // Replaces one of the lists and tells what changed by that.
    void replace(List& list, List next);
    void introduce(AudioDevice& device);

    const std::shared_ptr<AudioEvents> m_events = std::make_shared<AudioEvents>();
    const std::shared_ptr<NullDevice> m_null;
    std::mutex m_editing;        // one change at a time
    mutable std::mutex m_mutex;  // of the lists
    List m_serverDevices;
    List m_addedDevices;
    std::unique_ptr<JackDevices> m_jackDevices;
};
