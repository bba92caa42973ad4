// The connection to the client: executes its commands in order, and sends events and replies. Main thread only; never
// blocks.
#pragma once

#include <QTimer>
#include <chrono>
#include <deque>
#include <functional>
#include <optional>

#include "frameworks/KxCore/core/TallymanSegment.h"

class ClientConnection {
public:
    // Executes a command and returns its reply, if it has one.
    using Execute = std::function<std::optional<tallyman::Reply>(const tallyman::CommandRecord&)>;

    // Waits for the shared memory segment with that key, then signals that it is ready. `end` is called once: when the
    // client requests it or has exited, or if it does not send its process id within 5 seconds.
    ClientConnection(key_t key, Execute execute, std::function<void()> end);
    ~ClientConnection();
    ClientConnection(const ClientConnection&) = delete;
    ClientConnection& operator=(const ClientConnection&) = delete;

    // Events are dropped if the ring stays full for a second.
    void write(const tallyman::EventRecord& event);

    // 0 until the client has sent its process id.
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
