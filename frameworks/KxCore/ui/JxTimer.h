#pragma once

#include <QTimer>
#include <chrono>
#include <functional>
#include <utility>

// Calls `fire` on the main thread every `interval`, from start() until stop(). Can be restarted.
class JxTimer : public QTimer {
public:
    JxTimer(std::chrono::milliseconds interval, std::function<void()> fire)
    {
        setInterval(interval);
        callOnTimeout(std::move(fire));
    }
};
