// The audio engine on the chosen devices. It ends and begins anew whenever devices, the block or the rate change; those
// who play through it then build their part again. Main thread.
#pragma once

#include <array>
#include <functional>
#include <string>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "platform/audio/AudioEvents.h"

class CDriver;

namespace pelion {

class AudioHost {
public:
    // What the user wants. Names are those of drivers, or "System Default"; an input also has "None".
    struct Choice {
        std::array<std::string, 2> drivers;  // by AudioSide
        int32_t latencyStep = 0;
        bool hasSafetyBuffer = false;
        double sampleRate = 0;  // 0: as the device has it
    };

    // Who plays through the engine.
    struct Client {
        std::function<void()> willStop = [] {};  // the last moment to ask the engine
        std::function<void()> didStart = [] {};  // it is there, and waits to play
        std::function<void()> didReset = [] {};  // it has forgotten all notes and controllers
        std::function<void()> devicesChanged = [] {};
    };

    explicit AudioHost(Client client);
    ~AudioHost();
    AudioHost(const AudioHost&) = delete;
    AudioHost& operator=(const AudioHost&) = delete;

    // Where the wanted devices are missing or fail, others take their place, and if need be one that only keeps the
    // time. 0, or the engine's error.
    int32_t start(const Choice& choice);
    void restart(const Choice& choice);
    void stop();
    // Null before the start and after the end.
    CDriver* engine() const { return m_engine; }
    // A plug-in does not come back from playing. Then the engine cannot be ended, nor made anew.
    bool isHanging() const;
    const Choice& choice() const { return m_choice; }
    // For the next start.
    void setLatency(int32_t latencyStep, bool hasSafetyBuffer);
    // Has the next restart ask for the block also where it is that of other programs, too.
    void requestBlock() { m_requestsBlock = true; }

    // Nothing has left the outputs for two seconds, as idle() has found.
    bool isSilent() const;

    // Lets the engine act on what its threads and devices reported; it may be another one afterwards.
    void idle();
    // Tells the user when a plug-in hangs. It may wait for the end of a block, so call it without a lock.
    void watchPlugIns();

    // The driver that plays or hears; -1 for none.
    int activeDriver(AudioSide side) const;
    bool isWanted(AudioSide side) const;  // it is the user's choice, not a replacement

private:
    void installAnswers();
    int32_t launch();
    void end();
    void requestBlockOf(const Choice& choice);
    // The device that plays has another period or other channels than it began with: a sound server was started anew.
    bool hasOtherFormat() const;
    std::array<uint32_t, 2> channelsOfDevices() const;
    bool wantedDriverIsBack() const;
    void watchSilence();
    void watchStarts();
    void watchOverload();

    Client m_client;
    Choice m_choice;
    CDriver* m_engine = nullptr;

    // What the engine is told.
    std::array<std::string, 2> m_names;
    MDPref m_preferences;
    // What it said while it was busy.
    bool m_wantsRelaunch = false;
    bool m_requestsBlock = false;
    bool m_hasNewDevices = false;
    bool m_hasNews = false;  // for the client
    int m_numOverloads = 0;

    std::array<uint32_t, 2> m_channels {};  // of the devices when they began, by AudioSide
    Long m_numStarts = 0;                   // of the engine, when it was asked last
    uint64_t m_lastSound = 0;  // microseconds
    uint64_t m_firstOverload = 0;
    uint64_t m_lastCheck = 0;
    int m_numHangs = 0;  // in a row
};

}  // namespace pelion
