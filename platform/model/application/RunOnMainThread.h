#pragma once

#include <QCoreApplication>
#include <QThread>

#include "platform/base/MainThread.h"

// False on all threads while there is no application object.
inline bool isMainThread()
{
    const auto* application = QCoreApplication::instance();
    return application && QThread::currentThread() == application->thread();
}

// Runs `call` immediately if called on the main thread; otherwise queues it for the main thread and returns at once.
inline void runOnMainThread(std::function<void()> call)
{
    if (isMainThread())
        call();
    else
        callOnMainThread(std::move(call));
}
