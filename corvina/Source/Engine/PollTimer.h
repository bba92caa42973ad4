// Calls a function on the main thread while it runs: 25 times a second, or 4 times while the program is at rest. The
// end of a rest calls it at once.
#pragma once

#include <QTimer>
#include <chrono>
#include <functional>
#include <utility>

#include "corvina/Source/Engine/Activity.h"
#include "platform/model/observing/NotificationCenter.h"

class PollTimer : public QTimer {
public:
    explicit PollTimer(std::function<void()> poll) : m_poll(std::move(poll))
    {
        setInterval(interval);
        callOnTimeout(m_poll);
    }

private:
    static constexpr std::chrono::milliseconds interval {40};
    // Qt fires this together with the timers of half a second (WsLoadInfo, MidiLayer): the processor wakes less often.
    static constexpr std::chrono::milliseconds intervalAtRest {250};

    const std::function<void()> m_poll;
    const Observation m_rest =
        NotificationCenter::defaultCenter().addObserver(activity::restNotification, [this](const activity::Rest& rest) {
            setInterval(rest.begins ? intervalAtRest : interval);
            if (!rest.begins && isActive())
                m_poll();
        });
};
