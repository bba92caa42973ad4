// How busy the machine is, measured twice a second from the first call of sharedInstance() on. Main thread only.
//
//     const int percent = WsLoadInfo::sharedInstance().cpuLoad();
#pragma once

#include <chrono>
#include <cstdint>

#include "frameworks/KxCore/ui/JxSingleton.h"
#include "frameworks/KxCore/ui/JxTimer.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/NotificationCenter.h"

class WsLoadInfo : public JxSingleton<WsLoadInfo> {
public:
    // After each measurement, without a sender.
    static constexpr NotificationName<> measuredNotification {"LoadInfo Notification"};

    // Per cent of the time that the busiest processor has for playing. 0 while documentIsLoading().
    int cpuLoad() const { return m_isLoading ? 0 : m_cpuLoad; }
    // Free memory in megabytes.
    uint64_t availableMemory() const { return m_freeMemory >> 20; }
    // The parts of the machine's memory that this program uses, and that are in use at all; 0 to 1.
    float memoryLoadCorvina() const { return m_programLoad; }
    float memoryLoad() const { return m_machineLoad; }

    // True for ten seconds after a concert has been read, when what is measured says little.
    bool documentIsLoading() const { return m_isLoading; }

    // How short memory is: 0 normal, 1 low. At 2 the user is told, and the program quits.
    int memoryLevel() const { return 0; }
    void setMemoryLevel(int level);

    // What one measurement finds.
    struct Figures {
        float highestProcessorLoad = 0;  // per cent
        uint64_t memory = 0;             // bytes, as the next two
        uint64_t freeMemory = 0;
        uint64_t usedByProgram = 0;
    };
    void take(const Figures& figures);

private:
    friend JxSingleton;
    WsLoadInfo();

    void updateCPU();
    void documentStartedLoading();
    void clearDocumentLoadingFlag() { m_isLoading = false; }

    int m_cpuLoad = 0;
    uint64_t m_freeMemory = 0;
    float m_programLoad = 0;
    float m_machineLoad = 0;
    bool m_isLoading = false;

    JxTimer m_updateTimer {std::chrono::milliseconds(500), [this] { updateCPU(); }};
    DelayedCalls m_delayed;
    Observation m_didLoad;
};
