/*
 * Keeps the bars in a map that the main thread edits and a background thread copies and passes to
 * a TallymanClient. The main thread's edits go through change(), which takes the lock, counts the
 * edit and wakes the thread. The thread talks to the client without the lock, so the main thread
 * only ever waits for short work on the map. Abort presses come back through a flag in the bar's
 * entry.
 */
#include "frameworks/KxCore/ui/ProgressBarManager.h"

#include <QApplication>
#include <QEvent>
#include <QWidget>
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The bars to show. A background thread sends them to Tallyman, as the main thread must not block.
struct ProgressBarManager::Bars {
    struct Entry {
        TallymanClient::Bar bar;
        // The bar is not sent before this time, so an operation that ends sooner never appears.
        Clock::time_point due;
        bool isAborted = false;
    };

    // Runs on the background thread.
    void show();
    bool isShown(uint32_t bar, const Entry& entry) const;

    std::mutex mutex;  // guards the following members
    std::condition_variable changed;
    // Tells the thread about edits made while it works without the lock, when a notification would
    // find nobody waiting.
    uint64_t numChanges = 0;
    std::map<uint32_t, Entry> entries;
    // Removing a bar does not lower this, so a newer bar has a higher number. The comparison with
    // lastFailed relies on that.
    uint32_t last = 0;
    uint32_t lastFailed = 0;  // bar with which Tallyman has failed; a newer bar starts it again
    // A new bar therefore stays invisible until a call with `updateWindow` names an existing bar.
    bool isHidden = true;
    bool isOver = false;
};

bool ProgressBarManager::Bars::isShown(uint32_t bar, const Entry& entry) const
{
    // Reads guarded members, so the caller must hold the mutex.
    return !isHidden && bar > lastFailed && entry.due <= Clock::now();
}

void ProgressBarManager::Bars::show()
{
    using State = TallymanClient::State;
    std::optional<TallymanClient> tallyman;
    std::unique_lock lock(mutex);
    while (!isOver) {
        const auto numSeen = numChanges;
        TallymanClient::Bars bars;
        // The earliest time at which a waiting bar falls due. Hidden bars and those up to
        // lastFailed don't count, as only an edit can make them visible.
        auto next = Clock::time_point::max();
        for (const auto& [name, entry] : entries) {
            if (isShown(name, entry))
                bars.emplace(name, entry.bar);
            else if (!isHidden && name > lastFailed)
                next = std::min(next, entry.due);
        }
        // Talking to Tallyman may take long. From here on only the copies are used, until the lock
        // is taken again.
        lock.unlock();
        auto state = State::UpToDate;
        std::vector<uint32_t> aborted;
        if (bars.empty()) {
            tallyman.reset();
        } else {
            if (!tallyman)
                tallyman.emplace();
            state = tallyman->show(bars);
            aborted = tallyman->takeAborted();
            // Without any edit, the thread still returns after 100 ms to collect abort presses, or
            // after 5 ms if the client was busy.
            next = std::min(next, Clock::now() + (state == State::Busy ? 5ms : 100ms));
        }
        if (state == State::Failed)
            tallyman.reset();
        lock.lock();
        // A failure implies that bars were sent, so there is a last one. If bars 3 and 4 were
        // sent, both stay unshown from now on, and bar 5 makes a new client.
        if (state == State::Failed)
            lastFailed = bars.rbegin()->first;
        // The bar may have been removed while the lock was released.
        for (const auto name : aborted)
            if (const auto found = entries.find(name); found != entries.end())
                found->second.isAborted = true;
        // Comparing the counters catches an edit made since the copy was taken, in which case this
        // doesn't wait at all.
        changed.wait_until(lock, next, [&] { return isOver || numChanges != numSeen; });
    }
}

ProgressBarManager::ProgressBarManager() : m_bars(std::make_unique<Bars>())
{
    m_thread = std::thread([this] { m_bars->show(); });
}

ProgressBarManager::~ProgressBarManager()
{
    // Goes through change() so that a waiting thread wakes up. Joining then lasts until a running
    // exchange with Tallyman has ended.
    change([](Bars& bars) { bars.isOver = true; });
    m_thread.join();
}

void ProgressBarManager::change(const std::function<void(Bars&)>& change)
{
    const std::lock_guard lock(m_bars->mutex);
    change(*m_bars);
    ++m_bars->numChanges;
    m_bars->changed.notify_one();
}

void ProgressBarManager::changeBar(
    uint32_t bar, bool updateWindow, const std::function<void(TallymanClient::Bar&)>& change)
{
    // The parameter hides the method of the same name, hence `this->`. For an unknown bar the
    // window isn't brought back either.
    this->change([&](Bars& bars) {
        const auto found = bars.entries.find(bar);
        if (found == bars.entries.end())
            return;
        change(found->second.bar);
        if (updateWindow)
            bars.isHidden = false;
    });
}

uint32_t ProgressBarManager::createProgressBar(Shown shown)
{
    // Qt keeps a filter only once per object, so installing it again for a second bar does not
    // double it.
    qApp->installEventFilter(this);
    uint32_t created = 0;
    change([&](Bars& bars) {
        created = ++bars.last;
        bars.entries[created].due = Clock::now() + (shown == Shown::AtOnce ? 300ms : 500ms);
    });
    return created;
}

void ProgressBarManager::removeProgressBar(uint32_t bar)
{
    change([&](Bars& bars) {
        bars.entries.erase(bar);
        // Hiding is reset with the last bar, so the next operation has to ask for the window
        // again. While other bars remain, the state is left alone.
        bars.isHidden |= bars.entries.empty();
        if (bars.entries.empty())
            qApp->removeEventFilter(this);
    });
}

bool ProgressBarManager::progressBarExists(uint32_t bar) const
{
    const std::lock_guard lock(m_bars->mutex);
    return m_bars->entries.contains(bar);
}

void ProgressBarManager::setLabelForProgressBarUpdateWindow(const QString& label, uint32_t bar, bool updateWindow)
{
    changeBar(bar, updateWindow, [&](auto& changed) { changed.label = label.toStdString(); });
}

void ProgressBarManager::setProgressInfoForProgressBarUpdateWindow(
    const QString& info, uint32_t bar, bool updateWindow)
{
    changeBar(bar, updateWindow, [&](auto& changed) { changed.info = info.toStdString(); });
}

void ProgressBarManager::setIndeterminateForProgressBar(bool isIndeterminate, uint32_t bar)
{
    changeBar(bar, false, [&](auto& changed) { changed.isIndeterminate = isIndeterminate; });
}

void ProgressBarManager::setMinValueForProgressBar(double value, uint32_t bar)
{
    changeBar(bar, false, [&](auto& changed) { changed.minimum = value; });
}

void ProgressBarManager::setMaxValueForProgressBar(double value, uint32_t bar)
{
    changeBar(bar, false, [&](auto& changed) { changed.maximum = value; });
}

void ProgressBarManager::setProgressForProgressBarUpdateWindow(double value, uint32_t bar, bool updateWindow)
{
    changeBar(bar, updateWindow, [&](auto& changed) { changed.value = value; });
}

bool ProgressBarManager::isProgressBarAborted(uint32_t bar)
{
    {
        // The inner block releases the mutex before changeBar() locks it again; it is not
        // recursive, so the thread would otherwise block itself. The first call for a bar finds
        // the button disabled and falls through to enable it, and later calls return the flag.
        const std::lock_guard lock(m_bars->mutex);
        const auto found = m_bars->entries.find(bar);
        if (found == m_bars->entries.end() || found->second.bar.canBeAborted)
            return found != m_bars->entries.end() && found->second.isAborted;
    }
    changeBar(bar, false, [](auto& changed) { changed.canBeAborted = true; });
    return false;
}

// Hides the progress window while a dialog is open, which it would cover.
bool ProgressBarManager::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() == QEvent::Show && object->isWidgetType() && static_cast<QWidget*>(object)->isModal())
        hideWindow();
    // The event is only observed and goes on to its receiver.
    return false;
}

void ProgressBarManager::hideWindow()
{
    change([](Bars& bars) { bars.isHidden = true; });
}
