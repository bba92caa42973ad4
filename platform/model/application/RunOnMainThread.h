#pragma once

#include <QCoreApplication>
#include <QThread>

#include "platform/base/MainThread.h"

inline bool isMainThread() { return QThread::currentThread() == QCoreApplication::instance()->thread(); }

// Runs `call` immediately if called on the main thread; otherwise queues it for the main thread and returns at once.
inline void runOnMainThread(std::function<void()> call)
{
    if (isMainThread())
        call();
    else
        callOnMainThread(std::move(call));
}
