// The load of the machine, measured twice a second from the first call of sharedInstance() on. Main thread only.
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
    // Posted after each measurement, without a sender.
    static constexpr NotificationName<> measuredNotification {"LoadInfo Notification"};

    // Audio load of the busiest processor in per cent of the available time. 0 while documentIsLoading().
    int cpuLoad() const { return m_isLoading ? 0 : m_cpuLoad; }
    // Free memory in megabytes.
    uint64_t availableMemory() const { return m_freeMemory >> 20; }
    // Fractions of the machine's memory, from 0 to 1: used by this program, and used in total.
    float memoryLoadCorvina() const { return m_programLoad; }
    float memoryLoad() const { return m_machineLoad; }

    // True for ten seconds after a concert was read, when measurements are not meaningful.
    bool documentIsLoading() const { return m_isLoading; }

    // The results of one measurement.
    struct Figures {
        float highestProcessorLoad = 0;  // per cent
        uint64_t memory = 0;             // in bytes, like the next two
        uint64_t freeMemory = 0;
        uint64_t usedByProgram = 0;
    };
    void take(const Figures& figures);

    // ---- Offered: Corvina does not call these ----

    // Memory shortage: 0 normal, 1 low. Setting 2 shows a message and quits the program.
    int memoryLevel() const { return 0; }
    void setMemoryLevel(int level);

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
