// Runs the audio engine on the chosen devices. On a sound server it moves between devices while it plays. Otherwise,
// and for another sample rate or more channels, it is restarted; clients must then recreate their streams. Main thread
// only.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "platform/audio/AudioEvents.h"

class CDriver;
class MDCoreAudioDriver;

namespace pelion {

class AudioHost {
public:
    // The user's choice of devices: driver names or "System Default"; for inputs also "None".
    struct Choice {
        std::array<std::string, 2> drivers;  // by AudioSide
        int32_t latencyStep = 0;
        bool hasSafetyBuffer = false;
        double sampleRate = 0;  // 0: keep the device's rate
    };

    // Callbacks of the engine's client.
    struct Client {
        std::function<void()> willStop = [] {};  // last chance to use the engine before it is destroyed
        std::function<void()> didStart = [] {};  // the engine exists but is not yet processing
        std::function<void()> didReset = [] {};  // the engine has lost all notes and controllers
        std::function<void()> devicesChanged = [] {};
        std::function<bool()> canLosePlugIns = [] { return true; };  // a restart waits until this is true
        std::function<bool()> isPlaying = [] { return false; };  // a song can be silent for a while
    };

    explicit AudioHost(Client client);
    ~AudioHost();
    AudioHost(const AudioHost&) = delete;
    AudioHost& operator=(const AudioHost&) = delete;

    // Starts the engine. Missing or failing devices are replaced by others, if necessary by a null device with a timer.
    // Returns 0 or the engine's error code.
    int32_t start(const Choice& choice);
    // Moves the running engine to other devices; all sound goes on. Restarts it only if that is not enough. If the
    // audio server does not respond, idle() does this as soon as it does.
    void use(const Choice& choice);
    // Later, in idle(), if the audio server does not respond or a plug-in must not be deleted now.
    void restart(const Choice& choice);
    void stop();
    // Null while the engine is not running.
    CDriver* engine() const;
    // False if a plug-in hangs in its process function, or the audio server does not respond.
    bool canStop() const;
    const Choice& choice() const { return m_choice; }
    // Takes effect at the next start.
    void setLatency(int32_t latencyStep, bool hasSafetyBuffer);
    // Lets the next use() change the block size even if the audio server shares it with other programs.
    void requestBlock() { m_requestsBlock = true; }

    // True if the engine has played two seconds of silence. Updated by idle(). Time without it does not count, as while
    // the audio server is away: held notes sound on when it is back.
    bool isSilent() const;

    // Processes reports of the engine's threads and devices. May restart the engine, so engine() can change.
    void idle();
    // Alerts the user if a plug-in hangs. May wait for the end of a block, so do not hold locks that a real-time thread
    // needs.
    void watchPlugIns();
    // Posts audioEngineResetNotification if the CPU was overloaded three times within ten seconds. `now` is the time in
    // microseconds.
    void watchOverload(uint64_t now);

    // The active driver for this side; -1: none.
    int activeDriver(AudioSide side) const;
    // The same, or the driver to which idle() will move, as the audio server does not respond now.
    int nextDriver(AudioSide side) const;
    bool isWanted(AudioSide side) const;  // true if the active driver is the user's choice, not a replacement

private:
    void installAnswers();
    int32_t launch();
    void end();
    bool isPlugInHanging() const;
    // Returns whether an audio server has changed its block size.
    bool requestBlockOf(const Choice& choice);
    // True if the user has chosen the null device, and the engine is still on an audio server.
    bool mustLeaveServer() const;
    // True if the device's rate, period or channels have changed since the engine started, as after a restart of the
    // sound server.
    bool hasOtherFormat() const;
    bool wantedDriverIsBack() const;
    bool isPlaying() const;
    std::array<Long, 2> devices() const;
    void tellMoves();
    // False if a plug-in hangs or the server does not respond. In the second case, idle() uses the choice later.
    bool checkBeforeChange(const Choice& choice);
    void watchSilence();
    void watchStarts();

    Client m_client;
    Choice m_choice;
    MDCoreAudioDriver* m_engine = nullptr;

    // Driver names as passed to the engine.
    std::array<std::string, 2> m_names;
    MDPref m_preferences;
    // Reports that arrived while the engine was busy.
    bool m_wantsRelaunch = false;
    bool m_wantsRestart = false;
    bool m_requestsBlock = false;
    bool m_hasNewDevices = false;
    bool m_hasNews = false;  // there are changes to report to the client
    std::vector<uint64_t> m_overloads;  // when they came, in microseconds

    std::array<Long, 2> m_devices {};  // ids when they were last told
    Long m_numStarts = 0;              // the engine's count of starts at the last check
    uint64_t m_playedSilence = 0;      // microseconds that the engine has played since the last sound
    Long m_position = 0;               // the engine's, at the last look
    uint64_t m_lastCheck = 0;
    int m_numHangs = 0;  // consecutive checks that found a hanging plug-in
};

}  // namespace pelion
