/*
 * Runs the connection on two timers. m_turn first retries open() until the segment exists; after
 * that each takeTurn() writes events, handles at most one command and starts the timer again.
 * m_watchdog checks independently whether the client still lives. Whatever ends the connection
 * goes through end(), which stops both timers.
 */
#include "progress/Tallyman/ClientConnection.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

#include "platform/base/Log.h"

using namespace std::chrono_literals;
using namespace tallyman;

ClientConnection::ClientConnection(key_t key, Execute execute, std::function<void()> end)
    : m_key(key), m_execute(std::move(execute)), m_end(std::move(end)), m_parent(getppid())
{
    m_turn.setSingleShot(true);
    m_turn.setTimerType(Qt::PreciseTimer);
    m_turn.callOnTimeout([this] { m_segment ? takeTurn() : open(); });
    m_watchdog.callOnTimeout([this] { watchClient(); });
    m_watchdog.start(1s);
    m_turn.start(0);
}

ClientConnection::~ClientConnection()
{
    if (m_segment)
        m_segment->remove();
}

void ClientConnection::open()
{
    int error = 0;
    if (auto segment = Segment::open(m_key, error)) {
        m_segment.emplace(std::move(*segment));
        m_opened = Clock::now();
        write({.code = Event::Ready});
        takeTurn();
    } else if (error == ENOENT) {
        // The client has not created its memory yet.
        m_turn.start(500ms);
    } else {
        logMessage("The shared memory %d cannot be used (%d).", m_key, error);
        end();
    }
}

void ClientConnection::write(const EventRecord& event)
{
    // New events also go through the queue, so that they cannot overtake waiting ones.
    m_events.push_back({event, Clock::now()});
    writeEvents();
}

void ClientConnection::writeEvents()
{
    // Writing is tried before the age is checked, so even an old event is sent if there is room.
    // Without a segment the events just wait.
    while (!m_events.empty() && m_segment
        && (m_segment->writeEvent(m_events.front().event) || Clock::now() - m_events.front().since > 1s))
        m_events.pop_front();
}

// Does all pending work, then schedules the next turn: the sooner, the more recent the last work was.
void ClientConnection::takeTurn()
{
    writeEvents();
    if (m_client == 0 && Clock::now() - m_opened > 5s)
        return end();
    if (m_isReplying && m_segment->withdrawTakenReply())
        m_isReplying = false;
    // While the client has not taken a reply, no further command is executed, as its reply would
    // need the same place.
    if (!m_isReplying && !executeNextCommand())
        return end();
    // For example, 60 ms after the last command the pause is 30 ms, or 10 ms if events are
    // waiting; within the first 10 ms there is none.
    const auto pause = (Clock::now() - m_lastWork) / 2;
    const auto longest = m_events.empty() ? 100ms : 10ms;
    m_turn.start(pause < 5ms ? 0ms : std::min(std::chrono::ceil<std::chrono::milliseconds>(pause), longest));
}

// Returns false if the program should end.
bool ClientConnection::executeNextCommand()
{
    const auto command = m_segment->readCommand();
    if (!command)
        return true;
    m_lastWork = Clock::now();
    if (command->code == Command::ShutDown)
        return false;
    if (command->code == Command::StartWatchdog) {
        // Only the first process id counts. It must be positive, because kill() takes 0 and
        // negative numbers for process groups.
        if (m_client == 0 && command->integer > 0)
            m_client = command->integer;
    } else if (const auto reply = m_execute(*command)) {
        m_segment->writeReply(*reply);
        m_isReplying = true;
    }
    return true;
}

// kill() also succeeds for zombies, until their parent has collected them. If the client has started this program, a
// changed parent process shows that it has exited.
void ClientConnection::watchClient()
{
    const bool hasLostParent = getppid() != m_parent;
    // Before the client is known, a lost parent matters only until the segment is open; from then
    // on takeTurn() limits the wait.
    const bool isGone = m_client != 0 ? kill(m_client, 0) != 0 || (m_client == m_parent && hasLostParent)
                                      : !m_segment && hasLostParent;
    if (isGone)
        end();
}

void ClientConnection::end()
{
    m_turn.stop();
    m_watchdog.stop();
    if (m_segment)
        m_segment->remove();
    m_end();
}
