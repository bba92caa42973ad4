// The way to the client: has its commands carried out, one at a time and in their order, and sends events and replies.
// Main thread only; nothing here waits.
#pragma once

#include <QTimer>
#include <chrono>
#include <deque>
#include <functional>
#include <optional>

#include "frameworks/KxCore/core/TallymanSegment.h"

class ClientConnection {
public:
    // Carries out a command, and returns the reply to those that get one.
    using Execute = std::function<std::optional<tallyman::Reply>(const tallyman::CommandRecord&)>;

    // Waits for the segment of that key to appear, and says that it is ready then. `end` is called once: when the
    // client wants it, is gone, or has not told its process within 5 seconds.
    ClientConnection(key_t key, Execute execute, std::function<void()> end);
    ~ClientConnection();
    ClientConnection(const ClientConnection&) = delete;
    ClientConnection& operator=(const ClientConnection&) = delete;

    // An event that finds no place within a second is dropped.
    void write(const tallyman::EventRecord& event);

    // 0 until the client has told it.
    pid_t clientProcess() const { return m_client; }

private:
    using Clock = std::chrono::steady_clock;
    struct WaitingEvent {
        tallyman::EventRecord event;
        Clock::time_point since;
    };

    void open();
    void takeTurn();
    bool executeNextCommand();
    void writeEvents();
    void watchClient();
    void end();

    const key_t m_key;
    const Execute m_execute;
    const std::function<void()> m_end;
    const pid_t m_parent;
    std::optional<tallyman::Segment> m_segment;
    std::deque<WaitingEvent> m_events;
    QTimer m_turn;
    QTimer m_watchdog;
    Clock::time_point m_opened;
    Clock::time_point m_lastWork;
    bool m_isReplying = false;
    pid_t m_client = 0;
};
