// The machine's audio devices: those of the JACK server, when one runs, and one that needs no hardware, which is always
// there. Thread-safe, but not real-time safe.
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
    // Without `jack` there is only the null device. `jack` must outlive this object. `system` is where the kernel
    // describes devices.
    explicit AudioDevices(JackClient* jack = nullptr, const std::string& system = "/sys");
    ~AudioDevices();
    AudioDevices(const AudioDevices&) = delete;
    AudioDevices& operator=(const AudioDevices&) = delete;

    // Global instance; null if none exists, as in most tests.
    static AudioDevices* current();

    // The null device comes last.
    std::vector<std::shared_ptr<AudioDevice>> devices() const;
    // Returns null if there is no such device, or it is gone.
    std::shared_ptr<AudioDevice> find(AudioDeviceId id) const;
    // Whether this device is there with this side: the output of a sound card can go while its microphone stays.
    bool has(AudioDeviceId id, AudioSide side) const;
    // The system's default device, or the null device if there is no other.
    std::shared_ptr<AudioDevice> defaultDevice(AudioSide side) const;
    NullDevice& nullDevice() const;
    bool isServerThere() const;
    // See JackClient. Streams can then be neither opened nor closed.
    bool isServerHanging() const;

    // Calls `hear` for every event, on the notification thread, until the returned token is destroyed. Destroying it
    // waits for a running call.
    [[nodiscard]] std::shared_ptr<void> listen(std::function<void(const AudioEvent&)> hear);

    // Add and remove devices that do not come from JACK, such as those of tests, and post events.
    void add(std::shared_ptr<AudioDevice> device);
    void remove(AudioDeviceId id);
    void post(const AudioEvent& event);

    // ---- Offered: Corvina does not call these ----

    std::shared_ptr<AudioDevice> findUniqueId(const std::string& uniqueId) const;

private:
    using List = std::vector<std::shared_ptr<AudioDevice>>;

    std::shared_ptr<AudioDevice> findIf(const std::function<bool(const AudioDevice&)>& isMeant) const;
    // Replaces one of the lists and notifies listeners of the difference.
    void replace(List& list, List next);
    void introduce(AudioDevice& device);

    JackClient* const m_jack;
    const std::shared_ptr<AudioEvents> m_events = std::make_shared<AudioEvents>();
    const std::shared_ptr<NullDevice> m_null;
    std::mutex m_editing;        // serialises changes
    mutable std::mutex m_mutex;  // guards the lists
    List m_serverDevices;
    List m_addedDevices;
    struct {
        AudioDeviceId output, input;
    } m_defaults;  // that listeners know
    std::unique_ptr<JackDevices> m_jackDevices;
};
