#include "frameworks/KxCore/core/TallymanClient.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>

#include "platform/base/HelperProgram.h"
#include "platform/base/Log.h"

using namespace tallyman;

namespace {

// Starts the process, and returns its id or 0. Closes all other files in it: a sound server would otherwise assume that
// this program is still running.
pid_t start(key_t key)
{
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    return startHelperProgram("tallyman", actions, std::to_string(key));
}

}  // namespace

TallymanClient::TallymanClient() : m_segment(Segment::create())
{
    if (!m_segment) {
        logText("There is no shared memory for progress bars.");
        return;
    }
    m_segment->writeCommand({.code = Command::StartWatchdog, .integer = getpid()});
    m_process = start(m_segment->key());
}

// Tallyman is killed, as it has nothing to save and may hang.
TallymanClient::~TallymanClient()
{
    if (isAlive()) {
        kill(m_process, SIGKILL);
        waitpid(m_process, nullptr, 0);
    }
    if (m_segment)
        m_segment->remove();
}

bool TallymanClient::isAlive()
{
    if (m_process != 0 && waitpid(m_process, nullptr, WNOHANG) != 0) {
        logText("Tallyman has ended.");
        m_process = 0;
    }
    return m_process != 0;
}

TallymanClient::State TallymanClient::show(const Bars& bars)
{
    if (!isAlive())
        return State::Failed;
    bool isDone = remove(bars) && create(bars);
    for (auto& [name, shown] : m_shown) {
        if (const auto bar = bars.find(name); isDone && bar != bars.end())
            isDone = update(shown, bar->second);
    }
    return isDone ? State::UpToDate : State::Busy;
}

// The next three functions return true if nothing is left to do.

bool TallymanClient::remove(const Bars& bars)
{
    const auto isUnwanted = [&](const auto& shown) { return !bars.contains(shown.first); };
    std::erase_if(m_shown, [&](const auto& shown) {
        return isUnwanted(shown)
            && m_segment->writeCommand({.code = Command::RemoveProgressBar, .object = shown.second.id});
    });
    return std::ranges::none_of(m_shown, isUnwanted);
}

bool TallymanClient::create(const Bars& bars)
{
    if (m_created) {
        const auto reply = m_segment->takeReply();
        if (!reply)
            return false;
        m_shown[*m_created].id = reply->object;
        m_created.reset();
    }
    const auto next = std::ranges::find_if(bars, [&](const auto& bar) { return !m_shown.contains(bar.first); });
    if (next == bars.end())
        return true;
    if (m_segment->writeCommand({.code = Command::CreateProgressBar}))
        m_created = next->first;
    return false;
}

// If a command does not fit into the ring buffer, all are written again later.
bool TallymanClient::update(Shown& shown, const Bar& bar)
{
    const auto differs = [&](auto value) { return !shown.bar || (*shown.bar).*value != bar.*value; };
    bool isWritten = true;
    const auto write = [&](CommandRecord command) {
        command.object = shown.id;
        isWritten = isWritten && m_segment->writeCommand(command);
    };
    const bool hasNewRange = differs(&Bar::minimum) || differs(&Bar::maximum);
    if (hasNewRange) {
        // The order matters, as setting one limit beyond the other moves both.
        write({.code = Command::SetMaxValue, .number = float(bar.maximum)});
        write({.code = Command::SetMinValue, .number = float(bar.minimum)});
    }
    if (bar.isIndeterminate && (hasNewRange || differs(&Bar::isIndeterminate)))
        write({.code = Command::SetIndeterminate, .integer = 1});
    else if (!bar.isIndeterminate && (hasNewRange || differs(&Bar::isIndeterminate) || differs(&Bar::value)))
        write({.code = Command::SetProgress, .number = float(bar.value)});
    if (differs(&Bar::info))
        write({.code = Command::SetProgressInfo, .text = bar.info});
    if (bar.canBeAborted && differs(&Bar::canBeAborted))
        write({.code = Command::CheckAbort});
    if (differs(&Bar::label))
        write({.code = Command::SetLabel, .text = bar.label});  // also shows the bar
    if (isWritten)
        shown.bar = bar;
    return isWritten;
}

std::vector<uint32_t> TallymanClient::takeAborted()
{
    std::vector<uint32_t> aborted;
    while (const auto event = m_segment ? m_segment->readEvent() : std::nullopt) {
        if (event->code == Event::Ready)
            m_segment->remove();  // both processes are attached, so the segment is freed when both have ended
        if (event->code != Event::AbortRequested)
            continue;
        for (const auto& [name, shown] : m_shown)
            if (shown.id == event->object)
                aborted.push_back(name);
    }
    return aborted;
}
